#include "biometrics/faces/points/KLImagePart.h"

#include <algorithm>

KRect KLClipToImage(const KRect& part, const KImage& image) {
  const auto clip = [](KInt32 begin, KInt32 length, KUInt32 imageLength, KInt32* pBegin, KInt32* pLength) {
    const KInt64 end = std::min(KInt64(begin) + length, KInt64(imageLength));
    *pBegin = std::max(begin, 0);
    *pLength = KInt32(std::max<KInt64>(end - *pBegin, 0));
  };
  KRect clipped;
  clip(part.x, part.width, image.width, &clipped.x, &clipped.width);
  clip(part.y, part.height, image.height, &clipped.y, &clipped.height);
  return clipped;
}

void KLFillRect(const KImage& image, const KRect& part, KUInt8 value) {
  const KRect area = KLClipToImage(part, image);
  for (KInt32 y = area.y; y < area.y + area.height; y++)
    std::fill_n(image.Row(KUInt32(y)) + area.x, area.width, value);
}

std::array<KSingle, 3> KLMeanColor(const KImage& image, const KRect& part) {
  const KRect area = KLClipToImage(part, image);
  const KInt64 pixelCount = KInt64(area.width) * area.height;
  const KInt32 channelCount = image.pixelFormat == kpfRgb8U ? 3 : 1;
  KUInt64 sums[3] = {};
  for (KInt32 y = 0; y < area.height; y++) {
    const KUInt8* pPixel = image.Row(KUInt32(area.y + y)) + area.x * channelCount;
    for (KInt32 x = 0; x < area.width; x++)
      for (KInt32 channel = 0; channel < channelCount; channel++) sums[channel] += *pPixel++;
  }
  std::array<KSingle, 3> means = {};
  if (pixelCount > 0)
    std::ranges::transform(sums, means.begin(),
                           [&](KUInt64 sum) { return KSingle(double(sum) / double(pixelCount)); });
  return means;
}
