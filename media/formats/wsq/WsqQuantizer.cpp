/*
 * Chooses how coarsely each subband is rounded, and turns transformed values into 16-bit numbers
 * and back. WsqChooseBins goes from variances to relative widths, then to one scale that fits them
 * to the bit rate. WsqQuantize and WsqDequantize walk the plane through the same ForEachRow, so
 * they agree on the order of the values and on the subbands left out. The caller provides room for
 * as many values as WsqValueCount finds over all subbands.
 */
#include "media/formats/wsq/WsqQuantizer.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/base/KVectorised.h"

namespace {

constexpr KDouble least = std::numeric_limits<KDouble>::epsilon();

// For an area of 64 by 64 this starts 8 to the right and 18 down, and is 48 wide and 28 high.
// Divisions round down.
KRect CentreOf(const KRect& area) {  // where a finger is most likely to be
  return {area.x + area.width / 8, area.y + 9 * area.height / 32, 3 * area.width / 4, 7 * area.height / 16};
}

// Values have no more than 16 bits: narrower bins would cut the greatest ones.
KDouble LeastBinWidth(const KDouble* pPlane, KSSizeType stride, const KRect& area) {
  KDouble greatest = 0;
  for (KInt32 y = area.y; y < area.y + area.height; y++)
    for (KInt32 x = area.x; x < area.x + area.width; x++)
      greatest = std::max(greatest, std::abs(pPlane[y * stride + x]));
  // With a zero bin of 1.2 widths, the greatest value gets 32766 - 0.6 + 1 = 32766.4, cut to
  // 32766, which still fits a KInt16.
  return greatest / 32766;
}

// Needs an area of at least two values, as it divides by count - 1. One pass is enough, since the
// sum and the sum of squares give the variance.
KDouble Variance(const KDouble* pPlane, KSSizeType stride, const KRect& area) {
  KDouble sum = 0, squares = 0;
  for (KInt32 y = area.y; y < area.y + area.height; y++)
    for (KInt32 x = area.x; x < area.x + area.width; x++) {
      const KDouble value = pPlane[y * stride + x];
      sum += value;
      squares += value * value;
    }
  const KDouble count = KDouble(area.width) * area.height;
  return std::max((squares - sum * sum / count) / (count - 1), 0.);  // rounding may take it below
}

std::array<KDouble, wsqCodedSubbandCount> Variances(const WsqSubbands& subbands, const KDouble* pPlane) {
  const KSSizeType stride = subbands.splits[0].width;
  constexpr KDouble uneven = 20000;
  KDouble lowest = 0;
  // The four lowest subbands decide for the others: if the variances of their centres add up to
  // more than 20000, only centres are measured, otherwise whole areas.
  for (KInt32 i = 0; i < 4; i++) lowest += Variance(pPlane, stride, CentreOf(subbands.areas[i]));
  std::array<KDouble, wsqCodedSubbandCount> variances;
  for (KInt32 i = 0; i < wsqCodedSubbandCount; i++) {
    const KRect& area = subbands.areas[i];
    variances[i] = Variance(pPlane, stride, lowest > uneven ? CentreOf(area) : area);
  }
  return variances;
}

// How fine the bins of a subband are for its variance. The last ones are the least that one sees.
KDouble RelativeBinWidth(KInt32 subband, KDouble variance) {
  constexpr KDouble weights[] = {1.32, 1.08, 1.42, 1.08, 1.32, 1.42, 1.08, 1.08};
  constexpr KInt32 firstWeighted = wsqCodedSubbandCount - std::size(weights);
  if (subband < 4) return 1;
  // The logarithm is 0 at a variance of 1 and negative below, so the width would explode or change
  // its sign. The 0 drops the subband instead. A variance of 100 gives 10 / 4.605 = 2.17 at weight
  // 1 and 1.53 at weight 1.42.
  if (variance < 1.01) return 0;
  return 10 / ((subband < firstWeighted ? 1 : weights[subband - firstWeighted]) * std::log(variance));
}

// Nominal shares, not taken from the areas. The first four subbands make up 4/1024 and the next 47
// make up 47/256, together 3/16.
KDouble ShareOfPixels(KInt32 subband) { return subband < 4 ? 1 / 1024. : subband < 51 ? 1 / 256. : 1 / 16.; }

// By what the relative widths are to be divided. Subbands whose bins get so wide that nothing is left of them
// leave their bits to the others.
KDouble FindScale(const std::array<KDouble, wsqSubbandCount>& widths,
                  const std::array<KDouble, wsqCodedSubbandCount>& variances, KDouble bitRate) {
  std::vector<KInt32> active;
  for (KInt32 i = 0; i < wsqCodedSubbandCount; i++)
    if (widths[i] != 0) active.push_back(i);
  // The scale depends on which subbands take part, so it is worked out again after any are
  // dropped. A further round means that at least one has gone, so the loop ends.
  while (!active.empty()) {
    KDouble share = 0, product = 1;
    for (const KInt32 i : active) {
      share += ShareOfPixels(i);
      product *= std::pow(std::sqrt(variances[i]) / widths[i], ShareOfPixels(i));
    }
    // A higher bit rate gives a greater scale and narrower bins. With one active subband of share
    // 1/16 and a rate of 0.75, the first factor is 2^11 / 2.5 = 819.2, and the bin becomes the
    // standard deviation divided by 819.2.
    const KDouble scale = std::pow(2, bitRate / share - 1) / 2.5 / std::pow(product, 1 / share);
    const auto isLost = [&](KInt32 i) { return widths[i] / scale >= 5 * std::sqrt(variances[i]) - least; };
    // A scale so great that its inverse vanishes would shrink the widths to almost nothing; 1
    // leaves them as they are.
    if (std::erase_if(active, isLost) == 0) return 1 / scale < least ? 1 : scale;
  }
  return 1;
}

K_VECTORISED void QuantizeRow(const KDouble* __restrict pRow, KDouble binWidth, KDouble zeroBinWidth,
                              KInt16* __restrict pValues, KInt32 count) {
  // The zero bin lies evenly around 0, half on either side. With widths 2 and 2.4 the edge is 1.2:
  // 1 becomes 0, and 5 becomes 3.8 / 2 + 1 = 2.9, cut to 2.
  const KDouble edge = zeroBinWidth / 2;
  for (KInt32 i = 0; i < count; i++) {
    const KDouble value = pRow[i], size = std::abs(value), limit = value < 0 ? 32768 : 32767;
    // The limit is applied before the conversion, where a number too large for KInt16 would wrap.
    const KDouble bin = std::min((size - edge) / binWidth + 1, limit), index = size > edge + least ? bin : 0;
    pValues[i] = KInt16(KInt32(value < 0 ? -index : index));
  }
}

// The values stand for places in their bins: towards zero, where more of what was quantised lay.
K_VECTORISED void DequantizeRow(const KInt16* __restrict pValues, KDouble binWidth, KDouble distance,
                                KDouble* __restrict pRow, KInt32 count) {
  for (KInt32 i = 0; i < count; i++) {
    // The sign of 0 is 0, so the distance is not added and zeros come back as exact zeros.
    const KInt32 value = pValues[i], sign = (value > 0) - (value < 0);
    pRow[i] = value * binWidth + sign * distance;
  }
}

// Calls row(subband, pRow, pValues, count); without values where the quantiser leaves nothing of the subband.
template <class Plane, class Values, class Row>
void ForEachRow(const WsqSubbands& subbands, const WsqQuantization& quantization, Plane* pPlane,
                Values* pValues, Row row) {
  const KSSizeType stride = subbands.splits[0].width;
  for (KInt32 i = 0; i < wsqSubbandCount; i++) {
    const KRect& area = subbands.areas[i];
    const bool hasValues = quantization.binWidths[i] != 0;
    for (KInt32 y = area.y; y < area.y + area.height; y++) {
      row(i, pPlane + y * stride + area.x, hasValues ? pValues : nullptr, area.width);
      // Moves on only for subbands that have values: these lie packed without gaps, while the
      // plane keeps its stride.
      if (hasValues) pValues += area.width;
    }
  }
}

}  // namespace

WsqQuantization WsqChooseBins(const WsqSubbands& subbands, const KDouble* pPlane, KDouble bitRate) {
  const auto variances = Variances(subbands, pPlane);
  // Subbands from wsqCodedSubbandCount on keep the width 0 and are left out. binCenter also stays
  // 0, as quantising does not use it.
  WsqQuantization quantization;
  auto& widths = quantization.binWidths;
  for (KInt32 i = 0; i < wsqCodedSubbandCount; i++) widths[i] = RelativeBinWidth(i, variances[i]);
  const KDouble scale = FindScale(widths, variances, bitRate);
  for (KInt32 i = 0; i < wsqCodedSubbandCount; i++) {
    // Subbands that FindScale dropped are divided too. Their widths are not 0, so their values are
    // still counted and quantised.
    widths[i] /= scale;
    // A width of 0 must stay 0, as it marks a subband that is left out.
    if (widths[i] > 0 && widths[i] < 1)
      widths[i] = std::max(widths[i], LeastBinWidth(pPlane, subbands.splits[0].width, subbands.areas[i]));
    quantization.zeroBinWidths[i] = 1.2 * widths[i];
  }
  return quantization;
}

// Counts the subbands from first up to but not including end, so a part of them can be sized by
// itself.
KSizeType WsqValueCount(const WsqSubbands& subbands, const WsqQuantization& quantization, KInt32 first,
                        KInt32 end) {
  KSizeType count = 0;
  for (KInt32 i = first; i < end; i++)
    if (quantization.binWidths[i] != 0)
      count += KSizeType(subbands.areas[i].width) * subbands.areas[i].height;
  return count;
}

void WsqQuantize(const WsqSubbands& subbands, const WsqQuantization& quantization, const KDouble* pPlane,
                 KInt16* pValues) {
  const auto& [binCenter, binWidths, zeroBinWidths] = quantization;
  ForEachRow(subbands, quantization, pPlane, pValues,
             [&](KInt32 i, const KDouble* pRow, KInt16* pRowValues, KInt32 count) {
               if (pRowValues) QuantizeRow(pRow, binWidths[i], zeroBinWidths[i], pRowValues, count);
             });
}

void WsqDequantize(const WsqSubbands& subbands, const WsqQuantization& quantization, const KInt16* pValues,
                   KDouble* pPlane) {
  const auto& [binCenter, binWidths, zeroBinWidths] = quantization;
  ForEachRow(subbands, quantization, pPlane, pValues,
             [&](KInt32 i, KDouble* pRow, const KInt16* pRowValues, KInt32 count) {
               // Puts a value at its place within the bin. With widths 2 and 2.4 and a binCenter
               // of 0.5 the distance is 1.2 - 1 = 0.2, so 2 comes back as 4.2, the middle of the
               // bin from 3.2 to 5.2.
               const KDouble distance = zeroBinWidths[i] / 2 - binCenter * binWidths[i];
               // Subbands without values are filled with zeros, or the plane would keep its
               // earlier contents there.
               if (pRowValues)
                 DequantizeRow(pRowValues, binWidths[i], distance, pRow, count);
               else
                 std::fill_n(pRow, count, 0);
             });
}
