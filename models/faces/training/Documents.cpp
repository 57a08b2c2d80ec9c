#include <algorithm>
#include <cmath>
#include <cstdio>

#include "biometrics/faces/enrolment/KLPhoto.h"
#include "biometrics/faces/liveness/KLLivenessEyePoints.h"
#include "core/object/KType.h"
#include "models/faces/training/Measure.h"
#include "models/faces/training/Paint.h"

namespace {

struct Judged {
  KRef<KLAttributes> face;  // none: nobody was found
  std::string warnings;
};

Judged Judge(HKImage hPhoto) {
  const KLParams params{.icao = {.checkIcaoCompliance = true}};
  KRef<KFace> sample;
  KRef<KType> type;
  KRef<KString> text;
  KBiometricStatus status;
  Check(KFaceCreate(sample.Out()), "sample");
  Check(KFaceSetImage(sample, hPhoto), "image");
  Check(KLCreateTemplateFromPhoto(sample, &params, &status), "photo");
  if (sample->objects.count == 0) return {{}, "nobody is found"};
  const KRef<KLAttributes> face(KLAttributesOf(sample->objects[0]));
  Check(KIcaoWarningsTypeOf(type.Out()), "type");
  Check(KTypeValueToString(type, &face->icaoWarnings, sizeof face->icaoWarnings, nullptr, text.Out()),
        "warnings");
  return {face, std::string(KStringViewA(text))};
}

Points EyesOf(const KLAttributes& face) {  // as KnownFace has them
  Points eyes;
  for (const KInt32 first : {36, 42}) {
    const KLFeaturePoint &a = face.featurePoints[first], &b = face.featurePoints[first + 3];
    const KSingle x = KSingle(a.x + b.x) / 2, y = KSingle(a.y + b.y) / 2,
                  size = std::hypot(KSingle(a.x - b.x), KSingle(a.y - b.y));
    KLPlace found[KLLivenessEyePointCount];
    KSingle score;
    Check(KleDetectEyePoints(face.grayImage, x - 1.5f * size, y - 0.75f * size, 3 * size, 1.5f * size, found,
                             &score),
          "eyes");
    for (const KLPlace& p : found) eyes.push_back({p.x, p.y});
  }
  return eyes;
}

// ---- What can be wrong ----

template <class Change>
KRef<KImage> Changed(const KImage& image, Change change) {  // each pixel
  const KRef<KImage> changed = CopyOf(image);
  for (KUInt32 y = 0; y < image.height; y++)
    for (KUInt32 x = 0; x < image.width; x++) change(changed->Row(y) + 3 * x, int(x), int(y));
  return changed;
}

KRef<KImage> Blurred(const KImage& image, int reach) {
  return Changed(image, [&](KUInt8* pPixel, int x, int y) {
    int sums[3] = {}, count = 0;
    for (int v = std::max(0, y - reach); v <= std::min(int(image.height) - 1, y + reach); v++)
      for (int u = std::max(0, x - reach); u <= std::min(int(image.width) - 1, x + reach); u++, count++)
        for (int i = 0; i < 3; i++) sums[i] += image.Row(KUInt32(v))[3 * u + i];
    for (int i = 0; i < 3; i++) pPixel[i] = KUInt8(sums[i] / count);
  });
}

KRef<KImage> Dark(const KImage& image) {
  return Changed(image, [](KUInt8* pPixel, int, int) {
    for (int i = 0; i < 3; i++) pPixel[i] = KUInt8(pPixel[i] * 3 / 10);
  });
}

KRef<KImage> WithRedEyes(const KImage& image, const Points& eyes, float radius) {
  constexpr KUInt8 flash[] = {205, 30, 70};
  return Changed(image, [&](KUInt8* pPixel, int x, int y) {
    for (const Point& pupil : {eyes[1], eyes[eyePointCount + 1]})
      if (std::hypot(float(x) - pupil.x, float(y) - pupil.y) < radius) std::copy_n(flash, 3, pPixel);
  });
}

}  // namespace

void MeasureWarnings(const std::string& name) {
  const KRef<KImage> photo = ReadPhoto(name);
  if (!photo) return;
  const auto [good, warnings] = Judge(photo);
  std::printf("%s: %s\n", name.c_str(), warnings.c_str());
  if (!good || good->featurePoints.count != pointCount) return;
  Face face{photo, {}};
  for (const KLFeaturePoint& p : good->featurePoints) face.points.push_back({float(p.x), float(p.y)});
  const KLHeadPose pose{good->yaw, good->pitch, good->roll};
  const Points eyes = EyesOf(*good);
  const Point middle = face.points[27];
  const float distance = EyeDistance(face.points);
  const std::pair<const char*, KRef<KImage>> bad[] = {
      {"turned by 20 degrees", Turned(face, pose, {20, 0, 0}).image},
      {"nose up by 15 degrees", Turned(face, pose, {0, 15, 0}).image},
      {"leaning by 15 degrees", Cut(photo, middle, float(photo->width) / 2, int(photo->width), 15)},
      {"too near", Cut(photo, middle, 1.6f * distance, 480)},
      {"too far", Cut(photo, middle, 6 * distance, 480)},
      {"eyes shut", Closed(*photo, eyes, 1)},
      {"blurred", Blurred(*photo, int(distance / 25))},
      {"dark", Dark(*photo)},
      {"red eyes", WithRedEyes(*photo, eyes, 0.055f * distance)},
      {"dark glasses", WithGlasses(*photo, eyes, true)},
  };
  for (const auto& [what, image] : bad) std::printf("  %s: %s\n", what, Judge(image).warnings.c_str());
}
