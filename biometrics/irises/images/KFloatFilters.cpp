#include "biometrics/irises/images/KFloatFilters.h"

#include <algorithm>

#include "core/object/KError.h"

namespace {

struct Box {
  KInt32 left, top, right, bottom;
};

void Smooth(const KFloatImage& image, const Box& box, KSingle part) {
  const auto follow = [=](KSingle before, KSingle& value) { value = before + part * (value - before); };
  const auto goDown = [&](KInt32 y, KInt32 yBefore) {
    for (KInt32 x = box.left; x < box.right; x++) follow(image.Row(yBefore)[x], image.Row(y)[x]);
  };
  for (KInt32 y = box.top + 1; y < box.bottom; y++) goDown(y, y - 1);
  for (KInt32 y = box.top; y < box.bottom; y++)
    for (KInt32 x = box.left + 1; x < box.right; x++) follow(image.Row(y)[x - 1], image.Row(y)[x]);
  for (KInt32 y = box.bottom - 2; y >= box.top; y--) goDown(y, y + 1);
  for (KInt32 y = box.top; y < box.bottom; y++)
    for (KInt32 x = box.right - 2; x >= box.left; x--) follow(image.Row(y)[x + 1], image.Row(y)[x]);
}

KInt32 Mirrored(KInt32 place, KInt32 count) {  // within an image that may be narrower than its margin
  const KInt32 period = std::max(2 * count - 2, 1), inPeriod = (place % period + period) % period;
  return std::min(inPeriod, period - inPeriod);
}

}  // namespace

void KFloatExponentialSmooth(KFloatImage* pImage, KSingle alpha) {
  Smooth(*pImage, {0, 0, pImage->width, pImage->height}, alpha);
}

KResult KFloatImageSmoothRecursive(KFloatImage* pImage, const KRectF& rect, KSingle coefficient) {
  if (!pImage || pImage->pixels.count == 0)
    return KErrorReportW(keArgumentNull, u"One of fImage elements is NULL", u"fImage");
  const auto within = [](KSingle value, KInt32 length) { return std::clamp(KToPixel(value), 0, length); };
  Smooth(*pImage,
         {within(rect.x, pImage->width), within(rect.y, pImage->height),
          within(rect.x + rect.width, pImage->width), within(rect.y + rect.height, pImage->height)},
         coefficient);
  return 0;
}

KFloatRange KFloatMinMax(const KFloatImage& image) {
  if (image.pixels.count == 0) return {0, 0};
  KFloatRange range{image.Row(0)[0], image.Row(0)[0]};
  for (KInt32 y = 0; y < image.height; y++) {
    const auto [least, greatest] = std::minmax_element(image.Row(y), image.Row(y) + image.width);
    range = {std::min(range.least, *least), std::max(range.greatest, *greatest)};
  }
  return range;
}

void KFloatNormalizeRange(KFloatImage* pImage) {
  const auto [least, greatest] = KFloatMinMax(*pImage);
  const KSingle scale = greatest > least ? 1 / (greatest - least) : 0;
  for (KInt32 y = 0; y < pImage->height; y++)
    for (KInt32 x = 0; x < pImage->width; x++) pImage->Row(y)[x] = (pImage->Row(y)[x] - least) * scale;
}

KResult KFloatPadMirror(const KFloatImage& image, KInt32 margin, KFloatImage* pPadded) {
  K_VALID(image.pixels.count > 0, image);
  K_TRY(KFloatImageCreate(image.width + 2 * margin, image.height + 2 * margin, pPadded));
  for (KInt32 y = 0; y < image.height; y++)
    std::copy_n(image.Row(y), image.width, pPadded->Row(y + margin) + margin);
  KFloatRefreshMirrorPadding(pPadded, margin);
  return 0;
}

void KFloatRefreshMirrorPadding(KFloatImage* pPadded, KInt32 margin) {
  const KInt32 width = pPadded->width - 2 * margin, height = pPadded->height - 2 * margin;
  for (KInt32 y = 0; y < pPadded->height; y++) {
    const KInt32 source = margin + Mirrored(y - margin, height);
    if (source != y) std::copy_n(pPadded->Row(source) + margin, width, pPadded->Row(y) + margin);
  }
  for (KInt32 y = 0; y < pPadded->height; y++)
    for (KInt32 i = 0; i < 2 * margin; i++) {
      const KInt32 x = i < margin ? i : i + width;
      pPadded->Row(y)[x] = pPadded->Row(y)[margin + Mirrored(x - margin, width)];
    }
}
