// Eyes with open, half closed and closed lids, and covered ones: 60 x 60 pixels, how far each is closed, and
// whether it is covered.

#include <algorithm>
#include <cmath>

#include "biometrics/faces/liveness/KLBlinkDetection.h"
#include "examples/heads/KDrawnHead.h"
#include "media/image/KImageRotateFlip.h"
#include "models/faces/training/Pictures.h"

namespace {

constexpr KUInt32 size = 60;

// A hand, hair or a sheet of paper: something else from the picture, or one colour. None: it would be an eye.
KRef<KImage> Cover(HKImage hImage, const Points& points) {
  const Point from{Between(0, float(hImage->width)), Between(0, float(hImage->height))};
  for (const Point& corner : {points[39], points[42]})
    if (std::hypot(from.x - corner.x, from.y - corner.y) < 25) return {};
  const KRef<KImage> cover = Cut(hImage, from, Between(10, 40), size, Between(0, 360));
  if (Chance(0.33f))
    for (KUInt32 y = 0; y < size; y++)
      for (KUInt32 x = 0; x < size; x++) std::copy_n(cover->Row(0), 3, cover->Row(y) + 3 * x);
  return cover;
}

void AddEyes(HKImage hImage, const Points& points, float firstClosed, float secondClosed,
             Pictures& pictures) {
  KRef<KImage> first, second, mirrored;
  if (KLBlinkEyeCrops(hImage, Places(points, 1.5f, 1).data(), size, size, first.Out(), second.Out()) < 0)
    return;
  Check(KImageRotateFlip(second, KImageRotateFlipType::FlipX, mirrored.Out()),
        "mirror");  // as the engine does
  pictures.Add(*first, {firstClosed, 0});
  pictures.Add(*mirrored, {secondClosed, 0});
  if (Chance(0.33f))
    if (const KRef<KImage> cover = Cover(hImage, points)) pictures.Add(*cover, {0, 1});
}

float ClosedPart(float opening) { return (0.17f - opening) / 0.09f; }

void AddDrawnHeads(Pictures& pictures) {
  constexpr int count = 400;  // for each folder
  const auto color = [](double r, double g, double b) {
    const double light = Between(0.4f, 1.1f);
    return KDrawnColor{r * light, g * light, b * light};
  };
  for (int i = 0; i < count; i++) {
    const float opening = i % 2 == 0 ? Between(0, 0.25f) : Between(0.25f, 1.1f),
                closed = (0.45f - opening) / 0.25f;
    KDrawnHead head;
    Check(KDrawHead({.width = Face::side,
                     .height = Face::side,
                     .eyesX = Face::side / 2.,
                     .eyesY = Face::side * 0.4,
                     .eyeDistance = Between(50, 90),
                     .proportions = i % FpHead::count,
                     .yaw = Between(-25, 25),
                     .pitch = Between(-15, 15),
                     .eyeOpening = opening,
                     .skin = color(206, 152, 124),
                     .hair = color(90, 70, 60),
                     .iris = color(90, 110, 120),
                     .light = Between(0.7f, 1.1f),
                     .seed = KUInt64(i)},
                    &head),
          "draw");
    Points points;
    for (const KDrawnPoint& p : head.points) points.push_back({float(p.x), float(p.y)});
    AddEyes(head.image, points, closed, closed, pictures);
  }
}

}  // namespace

void WriteBlinks(const std::vector<KnownFace>& faces, Pictures& pictures) {
  for (const KnownFace& face : faces)
    for (const float part : {0.f, Between(0.1f, 0.9f), Between(0.9f, 1)})
      AddEyes(part > 0 ? Closed(*face.image, face.eyes, part) : face.image, face.points,
              ClosedPart(Opening(face.eyes, 0) * (1 - part)),
              ClosedPart(Opening(face.eyes, eyePointCount) * (1 - part)), pictures);
  AddDrawnHeads(pictures);
}
