#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <numbers>

#include "biometrics/faces/detection/KLFaceDetection.h"
#include "biometrics/faces/points/KLFeaturePointDetection.h"
#include "biometrics/faces/points/KLTrackingParams.h"
#include "examples/heads/KDrawnHead.h"
#include "media/image/KImageCopy.h"
#include "models/faces/training/Measure.h"

namespace {

constexpr int width = 640, height = 480, frameCount = 60;

struct Frame {
  KRef<KImage> image;
  Points points;  // as they are
};
using Film = std::function<Frame(int index)>;

struct Tally {
  int filmCount = 0, frameCount = 0;  // of frames that follow a face
  std::vector<float> errors;          // of those that were followed, against the distance between the eyes

  void Print(const char* name) {
    std::ranges::sort(errors);
    const auto at = [&](double share) {
      return 100 * errors[std::size_t(share * double(errors.size() - 1))];
    };
    std::printf("%s: %d films, %zu of %d pictures followed", name, filmCount, errors.size(), frameCount);
    if (!errors.empty())
      std::printf(", points off by %.1f%%, 19 of 20 by less than %.1f%%", at(0.5), at(0.95));
    std::printf("\n");
  }
};

float ErrorOf(const KLAttributes& face, const Points& truth) {
  constexpr std::size_t jawCount = 17;
  float sum = 0;
  for (std::size_t i = jawCount; i < pointCount; i++) {
    const KLFeaturePoint& point = face.featurePoints[KInt32(i)];
    sum += std::hypot(float(point.x) - truth[i].x, float(point.y) - truth[i].y);
  }
  return sum / (pointCount - jawCount) / EyeDistance(truth);
}

// Where the face was in the picture before, or else anywhere.
bool Find(HKLAttributes hBefore, HKLAttributes hFace) {
  const KLParams params;
  if (hBefore) {
    KLTrackingParams tracking;
    Check(KLTrackingUpdate(&tracking, hBefore, true, params.featurePoints.ffpConfidenceThreshold),
          "tracking");
    Check(KLTrackingSetFace(&tracking.face, hFace), "face");
    return true;
  }
  KListOf<KDetectedFace> faces;
  Check(KleDetectFaces(hFace->originalImage, &params.detection, &faces), "detection");
  if (faces.count > 0) Check(KleSetAttributesFromDetectedFace(hFace, &faces[0], 50, true, false), "face");
  return faces.count > 0;
}

void Follow(const Film& film, Tally* pTally) {
  const KLParams params;
  KRef<KLAttributes> before;  // none: the face was lost
  pTally->filmCount++;
  for (int i = 0; i < frameCount; i++) {
    const Frame frame = film(i);
    KRef<KLAttributes> face;
    KBiometricStatus status = KBiometricStatus::ObjectNotFound;
    Check(KLAttributesCreate(face.Out()), "attributes");
    Check(KLAttributesSetOriginalImage(face, frame.image, nullptr), "image");
    const KUpdating updating(face);
    if (Find(before, face)) Check(KLDetectFeaturePoints(&params.featurePoints, face, &status), "points");
    const bool isFound = status == KBiometricStatus::Ok;
    if (i > 0) pTally->frameCount++;
    if (i > 0 && before && isFound) pTally->errors.push_back(ErrorOf(*face, frame.points));
    before = isFound ? face : nullptr;
  }
}

// The camera moves, so that the face is 60 to 110 pixels from eye to eye.
Frame Shake(const KnownFace& face, int index) {
  const float t = float(index) / 10, scale = (85 + 25 * std::sin(t)) / Face::eyeDistance,
              turn = 15 * std::sin(0.8f * t), c = std::cos(turn * std::numbers::pi_v<float> / 180),
              s = std::sin(turn * std::numbers::pi_v<float> / 180);
  const Point nose = face.points[30], center{nose.x + 0.8f * Face::eyeDistance * std::sin(1.3f * t),
                                             nose.y + 0.5f * Face::eyeDistance * std::sin(1.1f * t)};
  const KRef<KImage> square = Cut(face.image, center, width / 2 / scale, width, turn);
  Frame frame;
  Check(KImageCrop(square, 0, (width - height) / 2, width, height, frame.image.Out()), "crop");
  for (const Point& p : face.points) {
    const float dx = (p.x - center.x) * scale, dy = (p.y - center.y) * scale;
    frame.points.push_back({width / 2 + c * dx + s * dy, height / 2 - s * dx + c * dy});
  }
  return frame;
}

Frame DrawTurning(int person, int index) {
  const double t = index / 10.;
  KDrawnHead head;
  Check(KDrawHead({.width = width,
                   .height = height,
                   .eyesX = width / 2 + 40 * std::sin(t),
                   .eyesY = 200,
                   .eyeDistance = 90,
                   .proportions = person,
                   .yaw = 25 * std::sin(1.2 * t),
                   .pitch = 12 * std::sin(0.7 * t),
                   .roll = 8 * std::sin(0.9 * t),
                   .eyeOpening = index % 20 < 3 ? 0.1 : 1.0,
                   .seed = KUInt64(index)},
                  &head),
        "draw");
  Frame frame{head.image, {}};
  for (const KDrawnPoint& p : head.points) frame.points.push_back({float(p.x), float(p.y)});
  return frame;
}

}  // namespace

void MeasureFollowing(const std::vector<KnownFace>& faces) {
  Tally photos, drawn;
  for (const KnownFace& face : faces) Follow([&](int i) { return Shake(face, i); }, &photos);
  for (int person = 0; person < FpHead::count; person += 3)
    Follow([&](int i) { return DrawTurning(person, i); }, &drawn);
  photos.Print("Faces of photos");
  drawn.Print("Drawn heads that turn and blink");
}
