// Tags of the data objects on smart cards.

#pragma once

#include "standards/iso/cards/SCardCode.h"

K_SCARD_CODE(SimpleTag, KUInt8);  // of SIMPLE-TLV
K_SCARD_CODE(BerTag, KInt32);     // of BER-TLV: its one to four bytes, the first one highest

K_ENUM(BerTagClass, "BTC", Universal = 0, Application = 1, ContextSpecific = 2, Private = 3);
K_ENUM(BerTagEncoding, "BTE", Primitive = 0, Constructed = 1);

constexpr bool SimpleTagIsValid(SimpleTag tag) { return tag.value != 0 && tag.value != 0xFF; }

constexpr KInt32 BerTagGetSize(BerTag tag) {
  const KUInt32 value = KUInt32(tag.value);
  return value > 0xFFFFFF ? 4 : value > 0xFFFF ? 3 : value > 0xFF ? 2 : 1;
}
constexpr KInt32 SCardCodeGetSize(const BerTag& tag) { return BerTagGetSize(tag); }
constexpr KUInt8 BerTagGetByte(BerTag tag, KInt32 index) {  // from the first one on
  return KUInt8(KUInt32(tag.value) >> 8 * (BerTagGetSize(tag) - 1 - index));
}
constexpr bool BerTagIsConstructed(BerTag tag) { return BerTagGetByte(tag, 0) & 0x20; }
bool BerTagIsValid(BerTag tag, bool allowFF);  // 0xFF as the first byte

// pSize may be NULL. It takes the number of bytes that the tag has or, after a failure, would need.
KResult BerTagReadFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pSize, BerTag* pTag);
KResult BerTagSaveToMemory(BerTag tag, void* pBuffer, KSizeType bufferSize, KSizeType* pSize);
