#include "core/services/streams/KCrc32C.h"

#include <array>
#include <cstring>

#include "core/services/system/KProcessorInfo.h"

#if defined(__x86_64__)
#include <nmmintrin.h>
#endif

namespace {

constexpr KUInt32 polynomial = 0x82F63B78;  // the highest power stands in the lowest bit, here and below

constexpr KUInt32 Multiply(KUInt32 a, KUInt32 b) {  // modulo the polynomial
  KUInt32 product = 0;
  for (; a; a <<= 1) {
    if (a >> 31) product ^= b;
    b = b & 1 ? b >> 1 ^ polynomial : b >> 1;
  }
  return product;
}

// What zero bytes make of a running value, for each value of each of its four bytes.
using ZeroBytes = std::array<std::array<KUInt32, 256>, 4>;

constexpr ZeroBytes MakeZeroBytes(KSizeType count) {  // a power of two
  KUInt32 power = 1u << (31 - 8);
  for (; count > 1; count /= 2) power = Multiply(power, power);
  ZeroBytes table{};
  for (KUInt32 place = 0; place < 4; place++)
    for (KUInt32 byte = 0; byte < 256; byte++) table[place][byte] = Multiply(byte << 8 * place, power);
  return table;
}

template <KSizeType count>
constexpr ZeroBytes zeroBytes = MakeZeroBytes(count);

inline KUInt32 Pass(const ZeroBytes& bytes, KUInt32 value) {
  return bytes[0][value & 0xFF] ^ bytes[1][value >> 8 & 0xFF] ^ bytes[2][value >> 16 & 0xFF] ^
         bytes[3][value >> 24];
}

template <class T>
inline T Load(const KUInt8* p) {
  T value;
  std::memcpy(&value, p, sizeof value);
  return value;
}

}  // namespace

KUInt32 KCrc32CByTable(KUInt32 value, const void* pData, KSizeType length) {
  const KUInt8* p = static_cast<const KUInt8*>(pData);
  for (; length >= 4; p += 4, length -= 4) value = Pass(zeroBytes<4>, value ^ Load<KUInt32>(p));
  for (; length > 0; p++, length--) value = Pass(zeroBytes<1>, value ^ *p);
  return value;
}

#if defined(__x86_64__)

// The instruction takes three cycles, but one can begin in each: three neighbouring streams run at once, and
// each is then carried over the bytes of the next.
template <KSizeType size>
[[gnu::target("sse4.2")]] static KUInt64 RunStreams(KUInt64 value, const KUInt8*& p, KSizeType& length) {
  for (; length >= 3 * size; p += 3 * size, length -= 3 * size) {
    KUInt64 second = 0, third = 0;
    for (KSizeType i = 0; i < size; i += 8) {
      value = _mm_crc32_u64(value, Load<KUInt64>(p + i));
      second = _mm_crc32_u64(second, Load<KUInt64>(p + size + i));
      third = _mm_crc32_u64(third, Load<KUInt64>(p + 2 * size + i));
    }
    value = Pass(zeroBytes<size>, KUInt32(value)) ^ second;
    value = Pass(zeroBytes<size>, KUInt32(value)) ^ third;
  }
  return value;
}

[[gnu::target("sse4.2")]] KUInt32 KProcessorCrc32CUpdate(KUInt32 value, const void* pData, KSizeType length) {
  const KUInt8* p = static_cast<const KUInt8*>(pData);
  KUInt64 running = RunStreams<4096>(value, p, length);
  running = RunStreams<256>(running, p, length);
  for (; length >= 8; p += 8, length -= 8) running = _mm_crc32_u64(running, Load<KUInt64>(p));
  for (; length > 0; p++, length--) running = _mm_crc32_u8(KUInt32(running), *p);
  return KUInt32(running);
}

#else

KUInt32 KProcessorCrc32CUpdate(KUInt32 value, const void* pData, KSizeType length) {
  return KCrc32CByTable(value, pData, length);
}

#endif

KUInt32 KCrc32C(KUInt32 value, const void* pData, KSizeType length) {
  static const KChecksumProc fastest = [] {
    KBoolean isSupported;
    return KProcessorInfoIsSupported(kpfCrc32, &isSupported) >= 0 && isSupported ? KProcessorCrc32CUpdate
                                                                                 : KCrc32CByTable;
  }();
  return fastest(value, pData, length);
}
