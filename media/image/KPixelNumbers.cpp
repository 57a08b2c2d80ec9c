#include "media/image/KPixelNumbers.h"

#include "media/image/KChannelNumbers.h"

KResult KPixelNumbers::Read(const KPixelLayout& layout, const KUInt8* const* arpPlanes, KInt32 count) {
  if (layout.Type() == KPixelType::Undefined)
    return KErrorReportW(keNotSupported, u"Undefined pixel type read is not supported");
  const auto readChannel = [&](KInt32 channel, double* arNumbers) {
    KReadNumbers(layout.pixelFormat, layout.ranges[channel], layout.Channel(arpPlanes, channel),
                 layout.Step(), count, arNumbers);
  };
  colorCount = layout.colorCount;
  for (KInt32 i = 0; i < colorCount; i++) readChannel(i, colors[i]);
  if (layout.Extra() == KExtraChannel::None)
    std::fill_n(opacities, count, 1.0);
  else
    readChannel(colorCount, opacities);
  if (layout.Extra() == KExtraChannel::PAlpha)
    for (KInt32 i = 0; i < colorCount; i++)
      for (KInt32 x = 0; x < count; x++)
        colors[i][x] = colors[i][x] < opacities[x] ? colors[i][x] / opacities[x] : opacities[x] > 0;
  return 0;
}

KResult KPixelNumbers::Write(const KPixelLayout& layout, KUInt8* const* arpPlanes, KInt32 count) const {
  if (layout.Type() == KPixelType::Undefined) return KErrorReportW(keNotImplemented);
  const auto writeChannel = [&](KInt32 channel, const double* arNumbers) {
    KWriteNumbers(layout.pixelFormat, layout.ranges[channel], layout.Channel(arpPlanes, channel),
                  layout.Step(), count, arNumbers);
  };
  for (KInt32 i = 0; i < layout.colorCount; i++) {
    const double* arNumbers = colors[colorCount == 1 ? 0 : i];
    double arProducts[capacity];
    if (layout.Extra() == KExtraChannel::PAlpha) {
      for (KInt32 x = 0; x < count; x++) arProducts[x] = arNumbers[x] * opacities[x];
      arNumbers = arProducts;
    }
    writeChannel(i, arNumbers);
  }
  if (layout.Extra() != KExtraChannel::None) writeChannel(layout.colorCount, opacities);
  return 0;
}

void KPixelNumbers::MakeGray(KInt32 count) {
  if (colorCount == 1) return;
  for (KInt32 x = 0; x < count; x++)
    colors[0][x] = (299 * colors[0][x] + 587 * colors[1][x] + 114 * colors[2][x]) / 1000;
  colorCount = 1;
}

void KPixelNumbers::MakeMeanGray(KInt32 count) {
  for (KInt32 x = 0; x < count; x++) colors[0][x] = (colors[0][x] + colors[1][x] + colors[2][x]) / 3;
  colorCount = 1;
}
