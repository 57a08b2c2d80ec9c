#include "knet/layers/KConvolution.h"

#include <numeric>

#include "core/base/KVectorised.h"
#include "knet/layers/KWinograd.h"

namespace {

// Weights that are a whole number of strides apart find their inputs in the same packed rows: those rows hold
// every stride-th input, beginning at the phase of the weight.
struct Axis : KConvolutionAxis {
  Axis(const KConvolutionAxis& a)
      : KConvolutionAxis(a), period(stride / std::gcd(stride, dilation)), phases(std::min(kernel, period)) {}

  KInt32 period, phases;
  KInt32 PhaseOf(KInt32 weight) const { return weight % period; }
  KInt32 ShiftOf(KInt32 weight) const { return KInt32(KInt64(weight) * dilation / stride); }
  KInt32 Reach() const { return ShiftOf(kernel - 1); }
  KInt64 FirstInput(KInt32 phase) const { return KInt64(phase) * dilation % stride - pad; }
};

struct Layout {
  Axis y, x;
  KInt32 channels;
  KInt32 width;   // of packed rows
  KInt32 height;  // output rows at a time
  KInt64 planeSize, size;

  explicit Layout(const KConvolution& c) : y(c.y), x(c.x), channels(c.channels), width(x.output + x.Reach()) {
    constexpr KInt64 cacheSize = 1 << 18, leastHeight = 4;
    const KInt64 planeCount = KInt64(channels) * y.phases * x.phases;
    height = KInt32(std::clamp<KInt64>(cacheSize / (planeCount * width) - y.Reach(),
                                       std::min<KInt64>(leastHeight, y.output), y.output));
    planeSize = (KInt64(height) + y.Reach()) * width;
    size = planeCount * planeSize + KConvolutionVariant::maxColumns;  // the last tile may read beyond
  }
  KInt64 OffsetOf(KInt32 channel, KInt32 phaseY, KInt32 phaseX) const {
    return ((KInt64(channel) * y.phases + phaseY) * x.phases + phaseX) * planeSize;
  }
};

void FillTaps(const Layout& layout, KConvolutionTap* pTap) {
  const Axis &y = layout.y, &x = layout.x;
  for (KInt32 channel = 0; channel < layout.channels; channel++)
    for (KInt32 i = 0; i < y.kernel; i++)
      for (KInt32 j = 0; j < x.kernel; j++)
        *pTap++ = {.weight = (channel * y.StoredCount() + y.skipped + i) * x.StoredCount() + x.skipped + j,
                   .input = KInt32(layout.OffsetOf(channel, y.PhaseOf(i), x.PhaseOf(j)) +
                                   KInt64(y.ShiftOf(i)) * layout.width + x.ShiftOf(j))};
}

// Every stride-th value of the row from `begin` on; what lies outside is 0.
[[gnu::always_inline]] inline void PackRow(const KSingle* pInput, const Axis& x, KInt64 begin,
                                           KSingle* pPacked, KInt32 width) {
  const KInt64 stride = x.stride;
  const KPlacesInside inside(begin, stride, x.input, width);
  std::fill(pPacked, pPacked + inside.first, 0.f);
  if (stride == 1)
    std::copy(pInput + begin + inside.first, pInput + begin + inside.last, pPacked + inside.first);
  else if (stride == 2)  // a constant makes vectors of it
    for (KInt64 i = inside.first; i < inside.last; i++) pPacked[i] = pInput[begin + 2 * i];
  else
    for (KInt64 i = inside.first; i < inside.last; i++) pPacked[i] = pInput[begin + stride * i];
  std::fill(pPacked + inside.last, pPacked + width, 0.f);
}

K_VECTORISED void Pack(const Layout& layout, const KConvolutionData& data, KRows rows, KSingle* pPacked) {
  const Axis &y = layout.y, &x = layout.x;
  const KInt64 lastInput = std::min<KInt64>(y.Seen(rows).last, y.input);
  const KSingle* pInput = data.input;
  for (KInt32 channel = 0; channel < layout.channels; channel++, pInput += data.inputPlane)
    for (KInt32 phaseY = 0; phaseY < y.phases; phaseY++)
      for (KInt32 phaseX = 0; phaseX < x.phases; phaseX++) {
        KSingle* pRow = pPacked + layout.OffsetOf(channel, phaseY, phaseX);
        for (KInt64 i = rows.first; i < rows.last + y.Reach(); i++, pRow += layout.width) {
          const KInt64 row = i * y.stride + y.FirstInput(phaseY);
          if (row >= 0 && row < lastInput)
            PackRow(pInput + row * x.input, x, x.FirstInput(phaseX), pRow, layout.width);
          else
            std::fill_n(pRow, layout.width, 0.f);
        }
      }
}

// A tile runs on from one packed row to the next, over places behind the last column that have no output.
struct TileOutput {
  KSingle* output;  // of the tile's first channel, at the first row of those packed
  KSSizeType channelSize;
  KInt32 width, packedWidth, height;

  bool IsInOneRow(KInt32 place, KInt32 columns) const { return place % packedWidth + columns <= width; }
  KSingle* At(KInt32 place) const {
    return output + KInt64(place / packedWidth) * width + place % packedWidth;
  }

  void Copy(const KSingle* pTile, KInt32 rows, KInt32 columns, KInt32 place) const {
    KInt32 count;
    for (KInt32 i = 0; i < columns && place / packedWidth < height; i += count, place += count) {
      const KInt32 column = place % packedWidth;
      count = std::min(columns - i, packedWidth - column);
      const KInt32 outputCount = std::min(count, width - column);
      for (KInt32 row = 0; row < rows && outputCount > 0; row++)
        std::copy_n(pTile + row * columns + i, outputCount, At(place) + row * channelSize);
    }
  }
};

bool IsPointwise(const KConvolution& c) {  // each output sees one place of the input
  const auto fits = [](const KConvolutionAxis& axis) {
    return axis.StoredCount() == 1 && axis.stride == 1 && axis.pad == 0;
  };
  return fits(c.y) && fits(c.x);
}

// To such a convolution, an image is one long row. The inputs of a tile are gathered first: they lie so far
// apart that the processor's cache would keep only a few.
void ConvolvePoints(const KConvolution& c, const KConvolutionData& data, const KConvolutionVariant& variant) {
  const KInt32 largestTile = variant.width * variant.maxVectors;
  const KSSizeType lastPlace = data.rows.last * c.x.output;
  const std::span taps(reinterpret_cast<KConvolutionTap*>(data.workspace), KSizeType(c.channels));
  KSingle *pGathered = data.workspace + 2 * c.channels, results[variant.maxRows * variant.maxColumns];
  for (KSSizeType place = data.rows.first * c.x.output; place < lastPlace; place += largestTile) {
    const KInt32 count = KInt32(std::min<KSSizeType>(largestTile, lastPlace - place)),
                 vectorCount = variant.VectorsFor(count), columns = vectorCount * variant.width;
    for (KInt32 i = 0; i < c.channels; i++) taps[KSizeType(i)] = {i, i * columns};
    if (count == largestTile) {
      variant.gatherColumns(data.input + place, data.inputPlane, c.channels, pGathered);
    } else {
      for (KInt32 i = 0; i < c.channels; i++)
        std::fill(std::copy_n(data.input + place + i * data.inputPlane, count, pGathered + i * columns),
                  pGathered + (i + 1) * columns, 0.f);
    }
    for (KInt32 channel = 0; channel < c.outputs; channel += variant.rows) {
      const KInt32 rows = std::min(variant.rows, c.outputs - channel);
      const KConvolutionTile tile{.weights = data.weights + KSSizeType(channel) * c.channels,
                                  .bias = data.bias ? data.bias + channel : nullptr,
                                  .weightCount = c.channels,
                                  .inputs = pGathered,
                                  .taps = taps,
                                  .vectorCount = vectorCount,
                                  .rectification = data.rectification};
      KSingle* pOutput = data.output + channel * data.outputPlane + place;
      if (count == columns) {
        variant.computers[rows - 1](tile, pOutput, data.outputPlane);
      } else {
        variant.computers[rows - 1](tile, results, columns);
        for (KInt32 row = 0; row < rows; row++)
          std::copy_n(results + row * columns, count, pOutput + row * data.outputPlane);
      }
    }
  }
}

}  // namespace

KInt64 KConvolutionGetWorkspaceSize(const KConvolution& c) {
  if (KConvolutionIsDepthwise(c)) return 0;
  if (IsPointwise(c)) return KInt64(c.channels) * (2 + KConvolutionVariant::maxColumns);
  if (KWinogradFits(c)) return KWinogradGetWorkspaceSize(c);
  return Layout(c).size + 2 * KInt64(c.channels) * c.y.kernel * c.x.kernel;
}

void KConvolve(const KConvolution& c, const KConvolutionData& data, const KConvolutionVariant& variant) {
  if (KConvolutionIsDepthwise(c)) return variant.convolveDepthwise(c, data);
  if (IsPointwise(c)) return ConvolvePoints(c, data, variant);
  if (KWinogradFits(c)) return KWinogradConvolve(c, data, variant);
  const Layout layout(c);
  const KInt32 weightCount = c.channels * c.y.StoredCount() * c.x.StoredCount(),
               tapCount = c.channels * c.y.kernel * c.x.kernel,
               largestTile = variant.width * variant.maxVectors;
  const std::span taps(reinterpret_cast<KConvolutionTap*>(data.workspace), KSizeType(tapCount));
  KSingle* pPacked = data.workspace + 2 * tapCount;
  FillTaps(layout, taps.data());
  std::fill_n(pPacked + layout.size - KConvolutionVariant::maxColumns, KConvolutionVariant::maxColumns, 0.f);

  KSingle results[KConvolutionVariant::maxRows * KConvolutionVariant::maxColumns];
  for (KInt64 first = data.rows.first; first < data.rows.last; first += layout.height) {
    const KInt32 height = KInt32(std::min<KInt64>(layout.height, data.rows.last - first));
    Pack(layout, data, {first, first + height}, pPacked);
    const KInt32 placeCount = (height - 1) * layout.width + c.x.output;
    for (KInt32 place = 0; place < placeCount; place += largestTile) {
      const KInt32 vectorCount = variant.VectorsFor(placeCount - place),
                   columns = vectorCount * variant.width;
      for (KInt32 channel = 0; channel < c.outputs; channel += variant.rows) {
        const KInt32 rows = std::min(variant.rows, c.outputs - channel);
        const KConvolutionTile tile{.weights = data.weights + KSSizeType(channel) * weightCount,
                                    .bias = data.bias ? data.bias + channel : nullptr,
                                    .weightCount = weightCount,
                                    .inputs = pPacked + place,
                                    .taps = taps,
                                    .vectorCount = vectorCount,
                                    .rectification = data.rectification};
        const TileOutput output{data.output + channel * data.outputPlane + first * c.x.output,
                                data.outputPlane, c.x.output, layout.width, height};
        if (output.IsInOneRow(place, columns)) {
          variant.computers[rows - 1](tile, output.At(place), data.outputPlane);
        } else {
          variant.computers[rows - 1](tile, results, columns);
          output.Copy(results, rows, columns, place);
        }
      }
    }
  }
}

bool KConvolutionIsDepthwise(const KConvolution& c) {
  const auto fits = [](const KConvolutionAxis& axis) {
    const bool isWhole = axis.stride == 1 && axis.pad == 1, isHalved = axis.stride == 2 && axis.pad <= 1;
    return axis.kernel == 3 && axis.dilation == 1 && (isWhole || isHalved) &&
           axis.input == axis.stride * axis.output;
  };
  return c.channels == 1 && c.outputs == 1 && fits(c.y) && fits(c.x) && c.y.stride == c.x.stride &&
         c.y.pad == c.x.pad && c.x.output >= KConvolutionVariant::leastWidth;
}
