#include "biometrics/irises/extraction/KEIrisImage.h"

#include <array>
#include <cmath>

#include "biometrics/irises/segmentation/KEIrisEyelids.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageFilter.h"

namespace {

enum : KUInt8 { markIris, markSclera, markLid };  // of a mask

struct Span {  // along one side of an image
  KInt32 from, length;
};

// As much of the image as fits, round the iris if possible.
Span FindUsualSpan(KSingle boxFrom, KSingle boxLength, KInt32 imageLength, KInt32 length) {
  KInt32 from = std::max(KToPixel(boxFrom + boxLength / 2 - KSingle(length) / 2), 0);
  if (imageLength < from + length) from = imageLength - length;
  return {from < 0 ? from / 2 : from, length};
}

KResult CropFill(const KEIrisCreateParams& params, HKImage hImage, const KRect& rect, HKImage* phImage) {
  KRef<KImage> image;
  K_TRY(KImageCreateLike(hImage, KUInt32(rect.width), KUInt32(rect.height), image.Out()));
  const KInt32 left = std::clamp(-rect.x, 0, rect.width),
               right = std::clamp(KInt32(hImage->width) - rect.x, left, rect.width);
  for (KInt32 y = 0; y < rect.height; y++) {
    KUInt8* const row = image->Row(KUInt32(y));
    const KInt32 source = y + rect.y;
    std::fill_n(row, rect.width, params.upperEyelidMaskValue);
    if (source >= 0 && source < KInt32(hImage->height))
      std::copy_n(hImage->Row(KUInt32(source)) + rect.x + left, right - left, row + left);
  }
  *phImage = image.Detach();
  return 0;
}

KResult CropRoundIris(const KEIrisCreateParams& params, HKImage hImage, const KRectF& box,
                      KBiometricStatus* pStatus, KRect* pCropRect, HKImage* phImage) {
  const KSingle radius = KCircleFromRect(box).radius;
  const KInt32 left = KToPixel(box.x), right = KToPixel(box.x + box.width), top = KToPixel(box.y),
               bottom = KToPixel(box.y + box.height);
  const KInt32 marginX = KToPixel(params.horizontalMargin * radius),
               marginY = KToPixel(params.verticalMargin * radius);
  const bool isInside =
      radius > 0 && left >= 0 && top >= 0 && right < KInt32(hImage->width) && bottom < KInt32(hImage->height);
  *pStatus = isInside ? KBiometricStatus::Ok : KBiometricStatus::BadPosition;
  if (!isInside) return 0;
  *pCropRect = {left - marginX, top - marginY, right - left + 2 * marginX + 1,
                bottom - top + 2 * marginY + 1};
  return CropFill(params, hImage, *pCropRect, phImage);
}

KResult ApplyMask(const KEIrisCreateParams& params, HKImage hImage, HKImage hMask, HKImage* phImage) {
  K_VALID_AS(params.upperEyelidMaskValue == params.lowerEyelidMaskValue, u"pCreate");
  const KUInt8 fills[] = {0, params.scleraMaskValue, params.lowerEyelidMaskValue};
  KRef<KImage> image;
  K_TRY(KImageCrop(hImage, 0, 0, hImage->width, hImage->height, image.Out()));
  for (KUInt32 y = 0; y < hImage->height; y++)
    for (KUInt32 x = 0; x < hImage->width; x++)
      if (const KUInt8 mark = hMask->Row(y)[x]; mark != markIris) image->Row(y)[x] = fills[mark];
  *phImage = image.Detach();
  return 0;
}

KResult FindMaskBorder(HKImage hMask, HKImage* phBand) {
  constexpr KInt32 window = 3;
  KRef<KImage> wide, narrow;
  K_TRY(KImageDilate(hMask, window, wide.Out()));
  K_TRY(KImageErode(hMask, window, narrow.Out()));
  return KImageAbsDiff(wide, narrow, phBand);
}

// Hard edges would look like texture to others.
KResult BlendMaskBorder(HKImage hImage, HKImage hBand, HKImage* phImage) {
  constexpr KInt32 weights[] = {1, 6, 15, 20, 15, 6, 1}, reach = std::size(weights) / 2;
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height);
  const auto blendAt = [&](KInt32 column, KInt32 row) {
    KInt32 total = 0, sum = 0;
    for (KInt32 y = std::max(row - reach, 0); y <= std::min(row + reach, height - 1); y++)
      for (KInt32 x = std::max(column - reach, 0); x <= std::min(column + reach, width - 1); x++) {
        const KInt32 weight = weights[y - row + reach] * weights[x - column + reach];
        total += weight;
        sum += weight * hImage->Row(KUInt32(y))[x];
      }
    return KUInt8((total + 2 * sum) / (2 * total));
  };
  KRef<KImage> image;
  K_TRY(KImageCrop(hImage, 0, 0, hImage->width, hImage->height, image.Out()));
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      if (hBand->Row(KUInt32(y))[x] == 0) continue;
      if (const KUInt8 blended = blendAt(x, y); blended != 0) image->Row(KUInt32(y))[x] = blended;
    }
  *phImage = image.Detach();
  return 0;
}

KResult CreateMaskedImage(const KEIrisCreateParams& params, HKImage hImage, const KEIrisEye& eye,
                          HKImage* phImage) {
  KRef<KImage> mask, masked, band;
  K_TRY(KImageCreate(kpfGrayscale8U, hImage->width, hImage->height, 0, 0, mask.Out()));
  if (params.scleraMaskValue != 0) K_TRY(KEIrisMaskSclera(eye, markSclera, mask));
  if (params.upperEyelidMaskValue != 0 || params.lowerEyelidMaskValue != 0)
    K_TRY(KEIrisDrawEyelids(eye.eyelids, markLid, mask));
  K_TRY(ApplyMask(params, hImage, mask, masked.Out()));
  K_TRY(FindMaskBorder(mask, band.Out()));
  return BlendMaskBorder(masked, band, phImage);
}

// ---- Sclera ----

constexpr KInt32 degreeCount = 360;

// The distance of the iris' edge from the middle at each whole degree.
std::array<KSingle, degreeCount + 1> FindEdge(const KEIrisEye& eye, KPointF middle) {
  struct Place {
    KSingle angle, distance;
  };
  constexpr KInt32 count = kEIrisPointCount;
  Place places[count + 2];  // the last one also before the first one, and the first one behind it
  for (KInt32 i = 0; i < count; i++) {
    Place& place = places[i + 1];
    KPointDistanceAngle(middle, eye.outer[i], 1, &place.distance, &place.angle);
    if (place.angle < 0) place.angle += degreeCount;
  }
  std::sort(places + 1, places + 1 + count, [](Place a, Place b) { return a.angle < b.angle; });
  places[0] = {places[count].angle - degreeCount, places[count].distance};
  places[count + 1] = {places[1].angle + degreeCount, places[1].distance};
  std::array<KSingle, degreeCount + 1> edge;
  for (KInt32 degree = 0, next = 1; degree <= degreeCount; degree++) {
    while (next <= count && places[next].angle < KSingle(degree)) next++;
    const Place &before = places[next - 1], &after = places[next];
    const KSingle gap = after.angle - before.angle;
    const KSingle part = gap > 0 ? (KSingle(degree) - before.angle) / gap : 0;
    edge[KSizeType(degree)] = before.distance + part * (after.distance - before.distance);
  }
  return edge;
}

}  // namespace

KResult KEIrisMaskSclera(const KEIrisEye& eye, KUInt8 value, HKImage hMask) {
  constexpr KSingle tolerance = 0.1f;  // of squared distances, within which the angle matters
  K_PIXEL_FORMAT(hMask, kpfGrayscale8U);
  K_VALID(std::ranges::all_of(eye.outer, KPointIsFinite), eye);
  KRectF box;
  K_TRY(KPointsBoundingRect(eye.outer, kEIrisPointCount, &box));
  const KPointF middle{std::round(box.x + box.width / 2), std::round(box.y + box.height / 2)};
  const auto edge = FindEdge(eye, middle);
  KSingle nearest = K_INT_MAX, farthest = 0;
  for (const KPointF& p : eye.outer) {
    const KSingle distance = std::hypot(p.x - middle.x, p.y - middle.y);
    nearest = std::min(nearest, distance);
    farthest = std::max(farthest, distance);
  }
  const KSingle surelyInside = (1 - tolerance) * nearest * nearest,
                surelyOutside = (1 + tolerance) * farthest * farthest;
  const auto isOutside = [&](KPointF p) {
    const KSingle dx = p.x - middle.x, dy = p.y - middle.y, squared = dx * dx + dy * dy;
    if (squared > surelyOutside) return true;
    if (squared <= surelyInside) return false;
    KSingle distance, angle;
    KPointDistanceAngle(middle, p, 1, &distance, &angle);
    return distance > edge[KSizeType(std::round(angle < 0 ? angle + degreeCount : angle))];
  };
  for (KUInt32 y = 0; y < hMask->height; y++)
    for (KUInt32 x = 0; x < hMask->width; x++)
      if (hMask->Row(y)[x] == 0 && isOutside({KSingle(x), KSingle(y)})) hMask->Row(y)[x] = value;
  return 0;
}

KResult KEIrisCreateImage(const KEIrisCreateParams& params, KEImageType imageType, HKImage hImage,
                          const KEIrisEye& eye, KBiometricStatus* pStatus, KRect* pCropRect,
                          HKImage* phImage) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(pStatus);
  K_NOT_NULL(pCropRect);
  K_NOT_NULL(phImage);
  const KRectF box = KEIrisOuterBox(eye);
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height);
  KRef<KImage> masked;
  *pStatus = KBiometricStatus::Ok;
  switch (imageType) {
    case KEImageType::Uncropped:
      *pCropRect = {0, 0, width, height};
      return KImageCrop(hImage, 0, 0, hImage->width, hImage->height, phImage);
    case KEImageType::Vga: {
      const Span across = FindUsualSpan(box.x, box.width, width, 640),
                 down = FindUsualSpan(box.y, box.height, height, 480);
      *pCropRect = {across.from, down.from, across.length, down.length};
      return CropFill(params, hImage, *pCropRect, phImage);
    }
    case KEImageType::Cropped:
      return CropRoundIris(params, hImage, box, pStatus, pCropRect, phImage);
    case KEImageType::CroppedAndMasked:
      K_TRY(CreateMaskedImage(params, hImage, eye, masked.Out()));
      return CropRoundIris(params, masked, box, pStatus, pCropRect, phImage);
  }
  return KErrorReportW(keArgument, u"type is invalid", u"type");
}
