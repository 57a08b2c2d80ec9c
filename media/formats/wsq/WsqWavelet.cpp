#include "media/formats/wsq/WsqWavelet.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "core/base/KVectorised.h"

const WsqFilters& WsqFilters::Usual() {
  static constexpr WsqFilters filters{
      {9,
       {0.85269867900940344, 0.37740285561265380, -0.11062440441842342, -0.02384946501938000,
        0.03782845550699546}},
      {7, {0.78848561640566439, -0.41809227322221221, -0.04068941760955844, 0.06453888262893845}}};
  return filters;
}

namespace {

// A step in one direction takes two halves of a line and makes two others: analysis makes the low and the
// high frequencies of the samples at even and odd places, synthesis makes these of those.
struct Halves {
  KDouble* first[2];
  KSSizeType step;  // from one value of a half to the next
  KInt32 counts[2];

  void Move(KSSizeType distance) {
    for (KDouble*& pFirst : first) pFirst += distance;
  }
};

Halves OneAfterTheOther(KDouble* p, KInt32 length, KSSizeType step, bool isHighFirst) {
  const KInt32 lowCount = (length + 1) / 2, highCount = length / 2;
  KDouble *pLow = isHighFirst ? p + highCount * step : p, *pHigh = isHighFirst ? p : p + lowCount * step;
  return {{pLow, pHigh}, step, {lowCount, highCount}};
}

Halves Interleaved(KDouble* p, KInt32 length, KSSizeType step) {
  return {{p, p + step}, 2 * step, {(length + 1) / 2, length / 2}};
}

struct Term {          // of the sum that makes value k of a half
  KInt32 half, shift;  // value k + shift of this half goes in
  KDouble weight;
};

struct Step {
  std::vector<Term> terms[2];  // for each half that it makes
  bool isEven = false;         // so are the filters

  // Beyond its ends a line goes on as its mirror image. Gives where a value is found, and its sign.
  KInt32 Find(const KInt32 (&counts)[2], KInt32 half, KInt32 index, KDouble* pSign) const;
};

KInt32 Step::Find(const KInt32 (&counts)[2], KInt32 half, KInt32 index, KDouble* pSign) const {
  const KInt32 length = counts[0] + counts[1], count = counts[half];
  while (index < 0 || index >= count) {
    if (!isEven) {  // the mirror stands on the first or the last sample
      const KInt32 place = 2 * index + half;
      index = (std::abs(place < 0 ? place : 2 * (length - 1) - place) - half) / 2;
      continue;
    }
    // Even filters make values that lie between two samples, and so does the mirror: high ones change their
    // sign. The last low value of an odd line stands on the mirror itself, and the high one beside it is 0.
    if (half == 1) *pSign = -*pSign;
    if (index < 0)
      index = -1 - index;
    else if (length % 2 == 0)
      index = 2 * count - 1 - index;
    else if (half == 0)
      index = 2 * count - 2 - index;
    else if (index > count)
      index = 2 * count - index;
    else
      return *pSign = 0;
  }
  return index;
}

Step Analysis(const WsqFilters& filters) {
  Step step;
  for (const KInt32 made : {0, 1}) {
    const WsqFilter& filter = made == 0 ? filters.low : filters.high;
    for (KInt32 i = 1 - filter.TapCount(); i < filter.TapCount(); i++) {
      const KInt32 place = made + i, half = place & 1;
      step.terms[made].push_back({half, (place - half) / 2, filter.taps[std::abs(i)]});
    }
  }
  return step;
}

// The filters change their bands, and each second sign.
Step Synthesis(const WsqFilters& filters) {
  Step step;
  step.isEven = filters.low.length % 2 == 0;
  for (const KInt32 made : {0, 1})
    for (const KInt32 half : {0, 1}) {
      const WsqFilter& filter = half == 0 ? filters.high : filters.low;
      for (KInt32 shift = -filter.TapCount(); shift <= filter.TapCount(); shift++) {
        const KInt32 distance = made - 2 * shift;  // from the first sample of the pair k + shift
        const KInt32 tap = step.isEven ? (distance > 0 ? distance - 1 : -distance)
                           : half == 0 ? std::abs(distance)
                                       : std::abs(distance - 1);
        if (tap >= filter.TapCount()) continue;
        const bool isNegative = (tap % 2 != 0) != (step.isEven && half == 1 && distance > 0);
        step.terms[made].push_back({half, shift, isNegative ? -filter.taps[tap] : filter.taps[tap]});
      }
    }
  return step;
}

using Doubles4 [[gnu::vector_size(32)]] = KDouble;
using StoredDoubles4 [[gnu::aligned(8), gnu::may_alias]] = Doubles4;
constexpr KInt32 groupSize = 16;  // that are added at once; buffers have room for whole groups

K_VECTORISED void AddWeighted(const KDouble* const* arpSources, const KDouble* arWeights, KInt32 termCount,
                              KDouble* pResults, KInt32 count) {
  for (KInt32 i = 0; i < count; i += groupSize) {
    Doubles4 sum0 = {}, sum1 = {}, sum2 = {}, sum3 = {};
    for (KInt32 t = 0; t < termCount; t++) {
      const StoredDoubles4* pSource = reinterpret_cast<const StoredDoubles4*>(arpSources[t] + i);
      sum0 += arWeights[t] * pSource[0];
      sum1 += arWeights[t] * pSource[1];
      sum2 += arWeights[t] * pSource[2];
      sum3 += arWeights[t] * pSource[3];
    }
    StoredDoubles4* pResult = reinterpret_cast<StoredDoubles4*>(pResults + i);
    pResult[0] = sum0;
    pResult[1] = sum1;
    pResult[2] = sum2;
    pResult[3] = sum3;
  }
}

// Filters lines of equal length, so many at once as the type says. They are taken out of the plane first,
// together with as much of their mirror images as the filters reach.
template <KInt32 lineCount>
class LineFilter {
 public:
  LineFilter(const Step& step, const Halves& lines);
  void Run(const Halves& from, const Halves& to, KInt32 usedCount = lineCount);

 private:
  struct Mirrored {
    KInt32 half, index, source;
    KDouble sign;
  };
  KDouble* At(KInt32 half, KInt32 index) { return &halves[half][(margin + index) * lineCount]; }

  KInt32 counts[2], margin = 0;
  std::vector<KDouble> halves[2], results;
  std::vector<Mirrored> mirrored;
  std::vector<const KDouble*> sources[2];
  std::vector<KDouble> weights[2];
};

template <KInt32 lineCount>
LineFilter<lineCount>::LineFilter(const Step& step, const Halves& lines)
    : counts{lines.counts[0], lines.counts[1]}, results(counts[0] * lineCount + groupSize) {
  for (const auto& terms : step.terms)
    for (const Term& term : terms) margin = std::max(margin, std::abs(term.shift) + 1);
  for (const KInt32 half : {0, 1}) {
    halves[half].resize((counts[half] + 2 * margin) * lineCount + groupSize);
    for (KInt32 i = 1; i <= margin; i++)
      for (const KInt32 index : {-i, counts[half] - 1 + i}) {
        KDouble sign = 1;
        const KInt32 source = step.Find(counts, half, index, &sign);
        mirrored.push_back({half, index, source, sign});
      }
  }
  for (const KInt32 made : {0, 1})
    for (const Term& term : step.terms[made]) {
      sources[made].push_back(At(term.half, term.shift));
      weights[made].push_back(term.weight);
    }
}

template <KInt32 lineCount>
void CopyLines(const KDouble* pFrom, KInt32 usedCount, KDouble* pTo) {
  if (usedCount == lineCount)  // a constant makes it quick
    std::copy_n(pFrom, lineCount, pTo);
  else
    std::copy_n(pFrom, usedCount, pTo);
}

template <KInt32 lineCount>
void LineFilter<lineCount>::Run(const Halves& from, const Halves& to, KInt32 usedCount) {
  for (const KInt32 half : {0, 1})
    for (KInt32 i = 0; i < counts[half]; i++)
      CopyLines<lineCount>(from.first[half] + i * from.step, usedCount, At(half, i));
  for (const Mirrored& m : mirrored)
    for (KInt32 i = 0; i < lineCount; i++) At(m.half, m.index)[i] = m.sign * At(m.half, m.source)[i];
  for (const KInt32 made : {0, 1}) {
    AddWeighted(sources[made].data(), weights[made].data(), KInt32(weights[made].size()), results.data(),
                counts[made] * lineCount);
    for (KInt32 i = 0; i < counts[made]; i++)
      CopyLines<lineCount>(&results[i * lineCount], usedCount, to.first[made] + i * to.step);
  }
}

void FilterRows(const Step& step, Halves from, Halves to, KInt32 height, KSSizeType stride) {
  LineFilter<1> filter(step, from);
  for (KInt32 y = 0; y < height; y++) {
    filter.Run(from, to);
    from.Move(stride);
    to.Move(stride);
  }
}

void FilterColumns(const Step& step, Halves from, Halves to, KInt32 width) {
  constexpr KInt32 atOnce = 16;
  LineFilter<atOnce> filter(step, from);
  for (KInt32 x = 0; x < width; x += atOnce) {
    filter.Run(from, to, std::min(atOnce, width - x));
    from.Move(atOnce);
    to.Move(atOnce);
  }
}

}  // namespace

void WsqAnalyze(const WsqSubbands& subbands, const WsqFilters& filters, KDouble* pPlane) {
  const Step step = Analysis(filters);
  const KSSizeType stride = subbands.splits[0].width;
  for (const WsqArea& area : subbands.splits) {
    KDouble* pArea = pPlane + area.y * stride + area.x;
    FilterRows(step, Interleaved(pArea, area.width, 1), OneAfterTheOther(pArea, area.width, 1, area.isRight),
               area.height, stride);
    FilterColumns(step, Interleaved(pArea, area.height, stride),
                  OneAfterTheOther(pArea, area.height, stride, area.isBelow), area.width);
  }
}

void WsqSynthesize(const WsqSubbands& subbands, const WsqFilters& filters, KDouble* pPlane) {
  const Step step = Synthesis(filters);
  const KSSizeType stride = subbands.splits[0].width;
  for (KSizeType i = subbands.splits.size(); i-- > 0;) {
    const WsqArea& area = subbands.splits[i];
    KDouble* pArea = pPlane + area.y * stride + area.x;
    FilterColumns(step, OneAfterTheOther(pArea, area.height, stride, area.isBelow),
                  Interleaved(pArea, area.height, stride), area.width);
    FilterRows(step, OneAfterTheOther(pArea, area.width, 1, area.isRight), Interleaved(pArea, area.width, 1),
               area.height, stride);
  }
}
