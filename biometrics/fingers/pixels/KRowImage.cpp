#include "biometrics/fingers/pixels/KRowImage.h"

#include <algorithm>

namespace {

KResult Wrap(const KFWorkImage& image, HKImage* phImage) {
  return KImageCreateFromBuffer(kpfGrayscale8U, KUInt32(image.Width()), KUInt32(image.Height()),
                                KSizeType(image.Stride()), const_cast<KUInt8*>(image.begin()), image.Size(),
                                KMemoryType::None, 0, phImage);
}

}  // namespace

KResult KRowImageFromImage(KFWorkImage& dstImage, HKImage hSrcImage) {
  K_NOT_NULL(hSrcImage);
  if (hSrcImage->width > KUInt32(dstImage.Width()))
    return KErrorReportW(keArgument, u"hSrcImage width is greater than dstWidth");
  if (hSrcImage->height > KUInt32(dstImage.Height()))
    return KErrorReportW(keArgument, u"hSrcImage height is greater than dstHeight");
  K_PIXEL_FORMAT(hSrcImage, kpfGrayscale8U);
  for (KUInt32 y = 0; y < hSrcImage->height; y++)
    std::copy_n(hSrcImage->Row(y), hSrcImage->width, dstImage[KInt32(y)]);
  return 0;
}

KResult KRowImageToImage(HKImage hDstImage, const KFWorkImage& srcImage) {
  K_NOT_NULL(hDstImage);
  if (KUInt32(srcImage.Width()) > hDstImage->width)
    return KErrorReportW(keArgument, u"srcWidth is greater than hDstImage width");
  if (KUInt32(srcImage.Height()) > hDstImage->height)
    return KErrorReportW(keArgument, u"srcHeight is greater than hDstImage height");
  K_PIXEL_FORMAT(hDstImage, kpfGrayscale8U);
  for (KInt32 y = 0; y < srcImage.Height(); y++)
    std::copy_n(srcImage[y], srcImage.Width(), hDstImage->Row(KUInt32(y)));
  return 0;
}

KResult KRowImageAsImage(KFWorkImage& srcImage, HKImage* phDstImage) {
  K_NOT_NULL(phDstImage);
  return Wrap(srcImage, phDstImage);
}

KResult KFResampleRowImage(const KFWorkImage& srcImage, KFWorkImage& dstImage,
                           KInterpolationMode interpolationMode) {
  KRef<KImage> source, target;
  K_TRY(Wrap(srcImage, source.Out()));
  K_TRY(Wrap(dstImage, target.Out()));
  return KImageTwoImageOp(source, 0, 0, srcImage.Width(), srcImage.Height(), target, 0, 0, dstImage.Width(),
                          dstImage.Height(), interpolationMode);
}

void KRowImageDrawLine(KFPixel from, KFPixel to, KFWorkImage& image, KUInt8 value) {
  if (from == to) return;
  image[to.y][to.x] = value;
  KFWalkLine(
      from, to, [&](KFPixel p) { image[p.y][p.x] = value; }, 51);
}

// Spokes leave out pixels of large discs, and reach every pixel of small ones.
void KFDrawDisc(KFWorkImage& image, KUInt8 value, KFPixel center, KInt32 radius) {
  const KFBox box{0, 0, image.Width() - 1, image.Height() - 1};
  const auto darken = [&](KFPixel p) {
    if (box.Holds(p)) image[p.y][p.x] = std::min(image[p.y][p.x], value);
  };
  darken(center);
  for (KInt32 x = 0, y = radius, decision = 1 - radius; x <= y; x++) {  // an eighth of the circle
    for (const auto& [dx, dy] : {KFPixel{x, y}, KFPixel{y, x}})
      for (const KInt32 signX : {-1, 1})
        for (const KInt32 signY : {-1, 1}) KFWalkSpoke(center, signX * dx, signY * dy, darken);
    decision += decision < 0 ? 2 * x + 3 : 2 * (x - y--) + 5;
  }
}
