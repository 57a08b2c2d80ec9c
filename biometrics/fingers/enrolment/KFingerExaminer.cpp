#include "biometrics/fingers/enrolment/KFingerExaminer.h"

#include <algorithm>
#include <cmath>

#include "biometrics/fingers/extraction/KFSkeleton.h"
#include "biometrics/fingers/pixels/KFBinarization.h"
#include "biometrics/fingers/pixels/KRowImage.h"
#include "core/object/KType.h"
#include "media/image/KImageCopy.h"

namespace {

struct Position {
  double x = 0, y = 0;
};

// Tells ridges from single pixels: a ridge, and a valley that ends it, have at least three samples in a row.
class RidgeCounter {
 public:
  KResult AddValley() {
    if (++valleySamples < leastSamples) return 0;
    K_TRY(EndRidge());
    ridgeSamples = 0;
    sum = {};
    return 0;
  }
  void AddRidge(Position at) {
    sum.x += at.x;
    sum.y += at.y;
    if (++ridgeSamples >= leastSamples) valleySamples = 0;
  }
  KResult End() { return valleySamples == 0 ? EndRidge() : KResult(0); }

  KListOf<KPoint> ridges;

 private:
  static constexpr KInt32 leastSamples = 3;

  KResult EndRidge() {
    if (ridgeSamples < leastSamples) return 0;
    return ridges.Add({KInt32(std::lround(sum.x / ridgeSamples)), KInt32(std::lround(sum.y / ridgeSamples))});
  }

  KInt32 valleySamples = 0, ridgeSamples = 0;
  Position sum;
};

#define K_EXAMINER(hExaminer, pResult) \
  K_NOT_NULL(hExaminer);               \
  K_NOT_NULL(pResult);                 \
  if (!(hExaminer)->binarizedImage) return KErrorReportW(keInvalidOperation, u"Not initialized with image")

}  // namespace

K_OBJECT_TYPE(KFingerExaminer, KObject)

KResult KFingerExaminerCreate(HKFingerExaminer* phExaminer) { return KCreate(phExaminer); }

KResult KFingerExaminerSetBinarizedImage(HKFingerExaminer hExaminer, HKImage hImage) {
  K_NOT_NULL(hExaminer);
  K_NOT_NULL(hImage);
  if (hImage->pixelFormat != kpfGrayscale8U)
    return KErrorReportW(keArgument, u"The binarized image should be grayscale 8-bit image.");
  for (KUInt32 y = 0; y < hImage->height; y++)
    if (std::any_of(hImage->Row(y), hImage->Row(y) + hImage->width,
                    [](KUInt8 value) { return value != kfRidge && value != kfNoRidge; }))
      return KErrorReportW(keArgument, u"The binarized image should contain only black or white pixels.");
  hExaminer->binarizedImage = hImage;
  return 0;
}

KResult KFingerExaminerGetLinePoints(HKFingerExaminer hExaminer, KInt32 x1, KInt32 y1, KInt32 x2, KInt32 y2,
                                     KPoint** parPoints, KInt32* pPointCount) {
  K_EXAMINER(hExaminer, pPointCount);
  const KImage& image = *hExaminer->binarizedImage;
  const Position first = x1 < x2 ? Position{double(x1), double(y1)} : Position{double(x2), double(y2)};
  const double dx = std::fabs(double(x2) - x1), dy = x1 < x2 ? double(y2) - y1 : double(y1) - y2;
  const double longer = std::max(dx, std::fabs(dy));
  constexpr double step = 0.5;  // along the longer axis
  RidgeCounter counter;
  for (double way = 0; way < longer; way += step) {
    const Position at{first.x + way * dx / longer, first.y + way * dy / longer};
    const double x = std::round(at.x), y = std::round(at.y);
    if (x < 0 || y < 0 || x >= image.width || y >= image.height) continue;
    if (image.Row(KUInt32(y))[KSizeType(x)] == kfRidge)
      counter.AddRidge(at);
    else
      K_TRY(counter.AddValley());
  }
  K_TRY(counter.End());
  if (parPoints) {
    void* pPoints;
    K_TRY(KListToArray(&counter.ridges, sizeof(KPoint), KPointTypeOf, &pPoints, pPointCount));
    *parPoints = static_cast<KPoint*>(pPoints);
  }
  *pPointCount = counter.ridges.count;
  return 0;
}

KResult KFingerExaminerGetSkeletonImage(HKFingerExaminer hExaminer, HKImage* phSkeletonImage) {
  K_EXAMINER(hExaminer, phSkeletonImage);
  const HKImage hImage = hExaminer->binarizedImage;
  KRef<KImage> result;
  K_TRY(KImageCrop(hImage, 0, 0, hImage->width, hImage->height, result.Out()));
  constexpr KUInt32 smallest = 32;
  if (hImage->width >= smallest && hImage->height >= smallest) {
    constexpr KInt32 thinningIterations = 6;
    KFWorkImage image;
    KFSkeleton skeleton;
    K_TRY(KFWorkImageCreate(KInt32(hImage->width), KInt32(hImage->height), &image));
    K_TRY(KRowImageFromImage(image, hImage));
    K_TRY(KFMajority3x3(image));
    K_TRY(skeleton.Load(image, false));
    skeleton.Thin(thinningIterations);
    skeleton.Store(image);
    K_TRY(KRowImageToImage(result, image));
  }
  *phSkeletonImage = result.Detach();
  return 0;
}
