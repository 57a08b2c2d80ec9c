#include "knet/KNetFeatures.h"

namespace {

constexpr KInt32 maxCode = 15;
constexpr KSingle limit = 0.125f;  // codes stand for -0.125 to 0.125

KInt32 CodeOf(KSingle value, KSingle gain) {
  const KSingle place = (value * gain / limit + 1) * (maxCode / 2.f);
  return place >= maxCode ? maxCode : place > 0 ? KInt32(place + 0.5f) : 0;  // 0 for what is no number, too
}

KSingle SquaredLength(std::span<const KSingle> values, KSingle gain) {
  KSingle sum = 0;
  for (const KSingle value : values) {
    const KSingle decoded = (KSingle(CodeOf(value, gain)) * 2 / maxCode - 1) * limit;
    sum += decoded * decoded;
  }
  return sum;
}

KSingle FindGain(std::span<const KSingle> values) {
  KSingle gain = 1, step = 0.5f;
  for (KInt32 i = 0; i < 20; i++, step /= 2) {
    const KSingle length = SquaredLength(values, gain);
    gain += length > 1 ? -step : length < 1 ? step : 0;
  }
  return gain;
}

}  // namespace

KResult KNetQuantizeFeatures4(std::span<const KSingle> values, HKBuffer* phBuffer) {
  K_NOT_NULL(phBuffer);
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreate(values.size() / 2, buffer.Out()));
  const KSingle gain = FindGain(values);
  for (KUInt8& byte : KBufferBytes(buffer)) {
    byte = KUInt8(CodeOf(values[0], gain) | CodeOf(values[1], gain) << 4);
    values = values.subspan(2);
  }
  *phBuffer = buffer.Detach();
  return 0;
}
