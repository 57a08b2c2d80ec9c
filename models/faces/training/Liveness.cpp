#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <thread>

#include "biometrics/faces/enrolment/KLStream.h"
#include "examples/heads/KDrawnHead.h"
#include "media/image/KImageCopy.h"
#include "models/faces/training/Measure.h"

namespace {

constexpr int width = 640, height = 480;

struct Look {
  float yaw = 0, pitch = 0, closed = 0;
};
using Person = std::function<KRef<KImage>(const Look& look, int frame)>;

KRef<KImage> InPicture(HKImage hFace, float turn = 0, Point shift = {}) {
  constexpr float half = Face::side / 2.f;
  const KRef<KImage> square = Cut(hFace, {half + shift.x, half + shift.y}, half * 1.2f, width, turn);
  KRef<KImage> image;
  Check(KImageCrop(square, 0, (width - height) / 2, width, height, image.Out()), "crop");
  return image;
}

KRef<KImage> DrawnPerson(const Look& look, int frame) {
  KDrawnHead head;
  Check(KDrawHead({.width = width,
                   .height = height,
                   .eyesX = width / 2,
                   .eyesY = 200,
                   .eyeDistance = 90,
                   .yaw = look.yaw,
                   .pitch = look.pitch,
                   .eyeOpening = 1 - look.closed,
                   .seed = KUInt64(frame)},
                  &head),
        "draw");
  return head.image;
}

Person Puppet(const KnownFace& face) {  // a photo that is bent as if its head turned
  return [&face, pose = PoseOf(face.points)](const Look& look, int) {
    const KRef<KImage> image = look.closed > 0 ? Closed(*face.image, face.eyes, look.closed) : face.image;
    return InPicture(
        Turned({image, face.points}, pose, {look.yaw - pose.yaw, look.pitch - pose.pitch, 0}).image);
  };
}

Person FlatPhoto(const KnownFace& face) {  // held into the camera, and turned there
  return [&face](const Look&, int frame) {
    const float t = float(frame) / 12, squeeze = 0.88f - 0.12f * std::sin(t);
    const KRef<KImage> whole = InPicture(face.image, 10 * std::sin(0.7f * t),
                                         {12 * std::sin(0.9f * t), 8 * std::sin(1.1f * t)}),
                       squeezed = NewImage(width, height);
    for (KUInt32 y = 0; y < height; y++)
      for (int x = 0; x < width; x++) {
        const int from = std::clamp(int(width / 2 + float(x - width / 2) / squeeze), 0, width - 1);
        std::copy_n(whole->Row(y) + 3 * from, 3, squeezed->Row(y) + 3 * x);
      }
    return squeezed;
  };
}

// Does what the stream asks for.
class Obedience {
 public:
  Look look;

  void Act(const KLAttributes& a) {
    using Action = KLivenessAction;
    if (KHas(a.livenessAction, Action::KeepRotatingYaw)) {
      if (std::fabs(look.yaw) > 18) direction = look.yaw > 0 ? -1 : 1;
      look.yaw += direction * step;
    } else if ((a.livenessAction & ~(Action::Blink | Action::KeepStill)) != Action::None) {
      Seek(a.livenessTargetYaw, a.yaw, look.yaw);
      Seek(a.livenessTargetPitch, a.pitch, look.pitch);
    }
    askedToBlink = KHas(a.livenessAction, Action::Blink) ? askedToBlink + 1 : 0;
    if (askedToBlink > reactionTime && blink == 0) blink = std::size(lids);
    look.closed = blink > 0 ? lids[--blink] : 0;
  }

 private:
  static constexpr float step = 2;  // degrees in a frame
  static constexpr int reactionTime = 8;
  static constexpr float lids[] = {0.5f, 0.5f, 1, 1, 1, 0.5f};  // of a blink, backwards

  static void Seek(float target, float shown, float& angle) {  // until the screen is content
    angle = std::clamp(angle + std::clamp(1.15f * target - shown, -step, step), -32.f, 32.f);
  }

  float direction = 1;
  int askedToBlink = 0;
  std::size_t blink = 0;
};

bool IsFoundAlive(KLivenessMode mode, bool obeys, const Person& person) {
  const int patience = obeys ? 500 : 200;  // frames
  const KLParams params{.stream = {.livenessMode = mode, .livenessConstDeltaTime = 40}};
  KLStream stream;
  KRef<KLAttributes> face;
  KBiometricStatus status = KBiometricStatus::None;
  Obedience obedience;
  Check(KLAttributesCreate(face.Out()), "attributes");
  Check(KLStreamParamsInit(&params, &stream), "stream");
  Check(KLStreamStart(&stream), "start");
  for (int frame = 0; status == KBiometricStatus::None && frame < patience; frame++) {
    if (obeys) obedience.Act(*face);
    Check(KLAttributesSetOriginalImage(face, person(obedience.look, frame), nullptr), "image");
    Check(KLStreamAddFrame(&stream, face, &status), "frame");
    if (stream.liveness->active.IsFinished())  // templates are made while pictures come
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  Check(KLStreamFinish(&stream, face, nullptr, &status), "finish");
  return status == KBiometricStatus::Ok;
}

}  // namespace

void MeasureLiveness(const std::vector<KnownFace>& faces) {
  constexpr std::size_t mostFaces = 8;
  const char* const modes[] = {"passive", "active", "passive and active", "simple", "custom"};
  const std::size_t count = std::min(faces.size(), mostFaces);
  std::printf("Of %zu people: who does what is asked, who does nothing, flat photos; and a drawn head\n",
              count);
  for (int mode = 1; mode <= int(std::size(modes)); mode++) {
    int obeying = 0, idle = 0, flat = 0;
    for (std::size_t i = 0; i < count; i++) {
      obeying += IsFoundAlive(KLivenessMode(mode), true, Puppet(faces[i]));
      idle += IsFoundAlive(KLivenessMode(mode), false, Puppet(faces[i]));
      flat += IsFoundAlive(KLivenessMode(mode), false, FlatPhoto(faces[i]));
    }
    std::printf("%-18s  %2d %2d %2d   %d\n", modes[mode - 1], obeying, idle, flat,
                IsFoundAlive(KLivenessMode(mode), true, DrawnPerson));
    std::fflush(stdout);
  }
}
