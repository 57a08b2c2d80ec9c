/*
 * Builds the detector's model from one record of a data file. The header is checked against the
 * exact size of the payload before anything behind it is read, since the copying that follows has
 * no bounds checks of its own. The lists are then taken in the order of the file, the bin ranges
 * and frequencies are verified, and the kernel is spread into one filter row per pitch. The caller
 * gets the model only after every step has succeeded.
 */
#include "biometrics/voices/KSRobustVadModel.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/object/KBuffer.h"
#include "core/object/KError.h"
#include "knet/KBlas.h"

K_OBJECT_TYPE(KSRobustVadModel, KObject, .initialize = KBlasUseOneThread)

namespace {

constexpr KInt32 binCount = KSRobustVadModel::binCount;

struct Header {
  char magic[3];
  KUInt8 unused;
  KUInt32 payloadSize;
  KInt32 binCount, spareCount, weightCount, kernelLength;

  bool IsValid(KUInt32 size) const {
    // The longest reach of MakeHarmonicFilter ends at kernel index 409 + 410 = 819, hence 820
    // values. The 15 per bin are three lists of numbers, the first and last bins of both sums, and
    // the eight linear weights.
    constexpr KInt32 leastKernelLength = 820, valuesPerBin = 15;
    // Counted in 64 bits, so that huge counts in a damaged header can't wrap around to a size that
    // fits.
    const KInt64 valueCount = KInt64(spareCount) + weightCount + kernelLength + valuesPerBin * ::binCount;
    return std::memcmp(magic, "KCR", sizeof magic) == 0 && payloadSize == size && binCount == ::binCount &&
           spareCount >= 0 && weightCount == KSRobustVadModel::logarithmicTerms * binCount &&
           kernelLength >= leastKernelLength && KInt64(sizeof(Header)) + 4 * valueCount == size;
  }
};

// Take trusts that the payload is long enough, which IsValid has to establish first. The order of
// the calls is the layout of the file.
struct Values {  // as they follow each other in the payload
  const KUInt8* next;

  template <class T>
  KResult Take(KInt32 count, KListOf<T>* pValues) {
    K_TRY(pValues->SetCount(count));
    std::copy_n(next, sizeof(T) * KSizeType(count), reinterpret_cast<KUInt8*>(pValues->begin()));
    next += sizeof(T) * KSizeType(count);
    return 0;
  }
};

// Keeps KSBinSums::Get inside its source and inside the weights of its own bin. A first bin beyond
// the last one passes, as it only makes an empty sum.
bool AreWithin(const KSBinSums& sums, KInt32 sourceCount) {
  for (KInt32 i = 0; i < binCount; i++) {
    const KInt32 first = sums.first[i], last = sums.last[i];
    if (first < 0 || last < 0 || last >= sourceCount || last - first >= sums.mostTerms) return false;
  }
  return true;
}

// Each row is the kernel shifted so that its index 409 falls on the pitch. Pitch 200 fills bins 80
// to 609 from kernel values 289 to 818.
KResult MakeHarmonicFilter(const KListOf<KSingle>& kernel, KListOf<KSingle>* pFilter) {
  constexpr KInt32 middle = 409, before = 120;
  K_TRY(pFilter->SetCount(KSRobustVadModel::pitchCount * binCount));
  for (KInt32 row = 0; row < KSRobustVadModel::pitchCount; row++) {
    const KInt32 pitch = KSRobustVadModel::firstPitch + row, after = pitch < before ? middle + 1 : middle;
    for (KInt32 bin = std::max(0, pitch - before); bin <= std::min(pitch + after, binCount - 2); bin++)
      (*pFilter)[row * binCount + bin] = kernel[middle + bin - pitch];
  }
  return 0;
}

}  // namespace

KResult KSRobustVadModelLoad(HKBinaryReader hReader, KUInt32 payloadSize, HKSRobustVadModel* phModel) {
  K_NOT_NULL(phModel);
  KRef<KBuffer> payload;
  K_TRY(KBinaryReaderReadNewBuffer(hReader, payloadSize, true, payload.Out()));
  const auto bytes = KBufferBytes(payload);
  Header header;
  if (bytes.size() < sizeof header) return KErrorReportW(keFormat);
  std::memcpy(&header, bytes.data(), sizeof header);
  if (!header.IsValid(payloadSize)) return KErrorReportW(keFormat);

  KRef<KSRobustVadModel> model;
  K_TRY(KCreate(model.Out()));
  KListOf<KSingle> kernel;
  // The spare values between the header and the first list are skipped.
  Values values{bytes.data() + sizeof header + sizeof(KSingle) * KSizeType(header.spareCount)};
  for (KListOf<KSingle>* list : {&model->frequencies, &model->longTermTarget, &model->scales})
    K_TRY(values.Take(binCount, list));
  K_TRY(values.Take(binCount, &model->logarithmic.first));
  K_TRY(values.Take(binCount, &model->logarithmic.last));
  K_TRY(values.Take(header.weightCount, &model->logarithmic.weights));
  K_TRY(values.Take(header.kernelLength, &kernel));
  K_TRY(values.Take(binCount, &model->linear.first));
  K_TRY(values.Take(binCount, &model->linear.last));
  K_TRY(values.Take(model->linearTerms * binCount, &model->linear.weights));
  // Comparing with zero also turns away NaN.
  const auto isFrequency = [](KSingle value) { return value > 0 && std::isfinite(value); };
  // Linear bins draw on the FFT's 2049 bins, logarithmic ones on the 801 linear bins, so each has
  // its own limit.
  if (!AreWithin(model->linear, model->fftBinCount) || !AreWithin(model->logarithmic, binCount) ||
      !std::ranges::all_of(model->frequencies, isFrequency))
    return KErrorReportW(keFormat);
  K_TRY(MakeHarmonicFilter(kernel, &model->harmonicFilter));
  K_TRY(model->fft.Init(model->fftSize));
  *phModel = model.Detach();
  return 0;
}
