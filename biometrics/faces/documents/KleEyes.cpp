/*
 * Finds corners and pupils of both eyes in a token image and draws two things from them: how far
 * the pupils are from the middle of the eyes, and how much of the pupils is red. FindEyes comes
 * first in both public functions and leaves the eyes without width if the feature points give them
 * none, which later steps treat as not seen. Removal uses the same red score as measuring, and
 * changes the token's own pixels.
 */
#include "biometrics/faces/documents/KleEyes.h"

#include <cmath>

#include "biometrics/faces/liveness/KLLivenessEyePoints.h"
#include "biometrics/faces/points/KLImagePart.h"
#include "biometrics/faces/points/KleColors.h"
#include "media/image/KImageCopy.h"

namespace {

// The first eye has points 36 to 41 and the second 42 to 47. The point three after the first is
// the opposite corner.
constexpr KInt32 firstEye = 36, secondEye = 42, eyePointCount = 6;

struct Eye {
  KLPlace points[KLLivenessEyePointCount];  // corner, pupil, corner, two lids
  KSingle confidence = 0;

  KLPlace Pupil() const { return points[1]; }
  KSingle Width() const { return points[2].x - points[0].x; }
  KLPlace Middle() const {  // between the corners
    return {(points[0].x + points[2].x) / 2, (points[0].y + points[2].y) / 2};
  }
};

KResult FindEyes(const KLAttributes& token, Eye (&eyes)[2]) {
  const std::span<const KLFeaturePoint> points = token.featurePoints.Span();
  // The fixed indexes below need the full set of points.
  if (points.size() != FpHead::pointCount) return KErrorReportW(keArgument);
  const auto width = [&](KSizeType eye) {
    return std::hypot(KSingle(points[eye].x - points[eye + 3].x), KSingle(points[eye].y - points[eye + 3].y));
  };
  const KSingle size = (width(firstEye) + width(secondEye)) / 2;
  if (size == 0) return 0;  // the eyes keep theirs, which is none
  for (const KInt32 first : {firstEye, secondEye}) {
    KLPlace center;
    for (const KLFeaturePoint& point : points.subspan(KSizeType(first), eyePointCount))
      center = {center.x + KSingle(point.x) / eyePointCount, center.y + KSingle(point.y) / eyePointCount};
    Eye& eye = eyes[first == secondEye];
    // The search box is centred on the eye and sized by the mean width of both: with eyes 40 and
    // 44 wide, size is 42 and the box is 105 by 63.
    K_TRY(KleDetectEyePoints(token.grayImage, center.x - 1.25f * size, center.y - 0.75f * size, 2.5f * size,
                             1.5f * size, eye.points, &eye.confidence));
  }
  return 0;
}

// ---- Red eyes ----

KRect PupilOf(const Eye& eye, const KImage& image, KSingle share) {
  // An empty rectangle stands for an eye that wasn't found, and makes KleRedEyeScore divide zero
  // by zero.
  if (!(eye.Width() > 0)) return {};
  const auto round = [](KSingle value) { return KInt32(std::floor(std::clamp(value, -1e6f, 1e6f) + 0.5f)); };
  // A square with the pupil's pixel in its middle, so its side is odd. For an eye 40 wide a share
  // of 0.11 gives a half of 4 and 9 by 9 pixels, and 0.23 gives 19 by 19.
  const KInt32 half = round(share * eye.Width());
  return KLClipToImage({round(eye.Pupil().x) - half, round(eye.Pupil().y) - half, 2 * half + 1, 2 * half + 1},
                       image);
}

KSingle KleRedEyeScore(const Eye& eye, const KImage& image) {  // 100: not red; no number: not seen
  const KRect pupil = PupilOf(eye, image, 0.11f);
  KInt32 redCount = 0;
  KLEachPixel(pupil, [&](KInt32 x, KInt32 y) {
    const auto [hue, saturation, value] = KleColors{image}.HsvAt(x, y);
    redCount += hue > 150 && hue < 180 && saturation > 60 && saturation < 255 && value > 50 && value < 255;
  });
  // With 27 red pixels of 81 the score is 67.
  return std::round(100 - 100 * KSingle(redCount) / KSingle(pupil.width * pupil.height));
}

// If one eye has no score the mean has none either, so both must be seen.
KSingle MeanRedEyeScore(const Eye (&eyes)[2], const KImage& image) {
  return std::trunc((KleRedEyeScore(eyes[0], image) + KleRedEyeScore(eyes[1], image)) / 2);
}

// Covers a wider square than the score does, to reach the rim of the pupil. A pixel changes only
// if its red is over one and a half times the mean of green and blue, which it then gets: 200, 60,
// 50 becomes 55, 60, 50, while 100, 80, 70 stays.
void RemoveRed(const Eye& eye, const KImage& image) {
  const KleColors colors{image};
  KLEachPixel(PupilOf(eye, image, 0.23f), [&](KInt32 x, KInt32 y) {
    KUInt8& red = colors.At(x, y, 0);
    const KInt32 others = colors.At(x, y, 1) + colors.At(x, y, 2);
    if (4 * red > 3 * others) red = KUInt8(others / 2);
  });
}

// ---- Where they look ----

KUInt8 KleMeasureLookingAway(const Eye (&eyes)[2], const KLAttributes& source) {
  constexpr KSingle certain = 80;
  const auto& [a, b] = eyes;
  const KSingle distance = std::hypot(b.Middle().x - a.Middle().x, b.Middle().y - a.Middle().y);
  // Eyes that weren't found have the same middle, so they end here instead of dividing by zero.
  if (!(distance > 0)) return kbqFailed;
  const auto offsetOf = [=](const Eye& eye) {
    // Only sideways movement counts, in whole pixels, so less than one pixel is none. Dividing by
    // the distance of the eyes makes it independent of the image size.
    return std::abs(std::trunc(eye.Middle().x - eye.Pupil().x)) / distance * 9.09f;
  };
  // The list form of std::minmax returns copies. The form with two arguments would return
  // references to temporaries that are gone by the next line.
  const auto [smaller, larger] = std::minmax({offsetOf(a), offsetOf(b)});
  // Rounding makes this true from a ratio of 1.5 on. If the smaller offset is 0 the ratio is
  // infinite, which counts as away too.
  const bool isOneEyeAway = larger > 0 && std::floor(larger / smaller + 0.5f) > 1.99f;
  const KSingle mean = (smaller + larger) / 2;
  // If just one eye is certain it decides, and if neither is, the mean does. Otherwise the larger
  // offset counts when it stands out, so that one straying eye isn't averaged away.
  const KSingle offset = a.confidence < certain && b.confidence > certain   ? offsetOf(b)
                         : b.confidence < certain && a.confidence > certain ? offsetOf(a)
                         : a.confidence < certain && b.confidence < certain ? mean
                         : isOneEyeAway                                     ? larger
                                                                            : mean;
  const KSingle roll = KLUprightRoll(source.roll, source.originalImage->info->transform),
                turn = std::abs(source.yaw) + std::abs(source.pitch) + std::abs(roll);
  // An offset of 4 pixels at a distance of 100 gives 0.364. Angles that add up to 10 degrees bring
  // 0.09 more, and the result is 54.
  return KUInt8(100 * (1 - std::clamp(offset + 0.009f * turn, 0.f, 1.f)));
}

}  // namespace

KResult KleMeasureEyes(HKLAttributes hTokenAttributes, HKLAttributes hSourceAttributes) {
  K_NOT_NULL(hTokenAttributes);
  K_ARGUMENT_AS(hSourceAttributes, u"hAttributes", keArgumentNull, "is NULL");
  KLAttributes& token = *hTokenAttributes;
  Eye eyes[2];
  K_TRY(FindEyes(token, eyes));
  token.lookingAwayConfidence = KleMeasureLookingAway(eyes, *hSourceAttributes);
  // Comes after the gaze, which needs no colours, so a grey image still gets that confidence.
  if (!KleColors::AreIn(*token.originalImage, *hSourceAttributes->originalImage)) return 0;
  const KSingle score = MeanRedEyeScore(eyes, *token.originalImage);
  // Two straight lines that meet at a score of 70, which becomes 50: 40 gives 28 and 83 gives 71.
  token.redEyeConfidence =
      score != score
          ? kbqFailed
          : KUInt8(score < 70 ? 0.71428573f * score : std::min(1.6666666f * (score - 70) + 50, 100.f));
  return 0;
}

KResult KleRemoveRedEye(HKLAttributes hTokenAttributes) {
  K_NOT_NULL(hTokenAttributes);
  KLAttributes& token = *hTokenAttributes;
  const HKImage hImage = token.originalImage;
  K_NOT_NULL(hImage);
  if (!KleColors::AreIn(*hImage))
    return KErrorReportW(keArgument, u"One of hImage elements type is not the one that is expected",
                         u"hImage");
  Eye eyes[2];
  K_TRY(FindEyes(token, eyes));
  // Written as a negation so that a score that is no number also leaves the image alone.
  if (!(MeanRedEyeScore(eyes, *hImage) < 50)) return 0;
  for (const Eye& eye : eyes) RemoveRed(eye, *hImage);
  // The grey image is made anew from the corrected one, so that the two still show the same eyes.
  return KImageCopy(hImage, token.grayImage, 0, 0);
}
