// Faces with glasses, closed lids and open mouths: 128 x 160 pixels, and how certainly each has an open
// mouth, glasses, dark ones, and closed eyes.

#include <cmath>

#include "biometrics/faces/points/KLFaceCrop.h"
#include "models/faces/training/Paint.h"
#include "models/faces/training/Pictures.h"

namespace {

struct Seen {
  float openMouth = 0, glasses = 0, darkGlasses = 0, closedEyes = 0;
};

Seen LooksOf(const KnownFace& face) {
  const Points& p = face.points;
  const float opening = (Opening(face.eyes, 0) + Opening(face.eyes, eyePointCount)) / 2,
              gap = (p[65].y + p[66].y + p[67].y - p[61].y - p[62].y - p[63].y) / 3 /
                    std::hypot(p[54].x - p[48].x, p[54].y - p[48].y);
  const bool areDark = face.glasses == "dark";
  return {.openMouth = (gap - 0.1f) / 0.08f,
          .glasses = face.glasses.empty() ? 0.f : 1.f,
          .darkGlasses = areDark ? 1.f : 0.f,
          .closedEyes = areDark ? 0 : (0.19f - opening) / 0.1f};
}

void Add(HKImage hImage, const Points& points, const Seen& seen, Pictures& pictures) {
  std::vector<KLPlace> places = Places(points, 0, 0);
  constexpr float reach = 2;
  const KLPlace eyesOff{Between(-reach, reach), Between(-reach, reach)},
      mouthOff{Between(-reach, reach), Between(-reach, reach)};  // each errs for itself
  for (std::size_t i = 36; i < pointCount; i++) {
    places[i].x += i < 48 ? eyesOff.x : mouthOff.x;
    places[i].y += i < 48 ? eyesOff.y : mouthOff.y;
  }
  KRef<KImage> crop;
  if (KLCropFace(hImage, KLFaceAxis(places.data()), KLCropShape::ForSmallModel({}), crop.Out()) >= 0)
    pictures.Add(*crop, {seen.openMouth, seen.glasses, seen.darkGlasses, seen.closedEyes});
}

void Change(KnownFace& face,
            Seen& seen) {  // now and then each look that it doesn't have
  if (seen.darkGlasses == 0 && Chance(0.5f)) {
    face.image = Closed(*face.image, face.eyes, 1);
    seen.closedEyes = 1;
  }
  if (seen.openMouth <= 0.2f && Chance(0.5f)) {
    face.image = WithOpenMouth(face);
    seen.openMouth = 1;
  }
  if (seen.glasses == 0 && Chance(0.5f)) {
    const bool areDark = Chance(0.5f);
    face.image = WithGlasses(*face.image, face.eyes, areDark);
    seen.glasses = 1;
    if (areDark) seen.darkGlasses = 1, seen.closedEyes = 0;
  }
}

}  // namespace

void WriteLooks(const std::vector<KnownFace>& faces, Pictures& pictures) {
  for (KnownFace face : faces) {
    Seen seen = LooksOf(face);
    Add(face.image, face.points, seen, pictures);
    Change(face, seen);
    Add(face.image, face.points, seen, pictures);
  }
}
