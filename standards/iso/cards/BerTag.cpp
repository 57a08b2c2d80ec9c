#include "standards/iso/cards/BerTag.h"

#include "core/object/KError.h"

K_SCARD_CODE_TYPE(SimpleTag, KUInt8)
K_SCARD_CODE_TYPE(BerTag, KInt32)
K_ENUM_TYPE(BerTagClass, .upperName = u"BER_Tag_Class")
K_ENUM_TYPE(BerTagEncoding, .upperName = u"BER_Tag_Encoding")

static constexpr bool AnnouncesMore(KUInt8 firstByte) { return (firstByte & 0x1F) == 0x1F; }

bool BerTagIsValid(BerTag tag, bool allowFF) {
  const KInt32 size = BerTagGetSize(tag);
  const KUInt8 first = BerTagGetByte(tag, 0);
  if (size == 4 || first == 0 || (first == 0xFF && !allowFF)) return false;
  if (size == 1) return !AnnouncesMore(first);
  const KUInt8 second = BerTagGetByte(tag, 1);  // what a single byte can hold must stand in one
  if (!AnnouncesMore(first) || second <= 0x1E || second == 0x80) return false;
  return size == 2 ? second < 0x80 : second > 0x80 && BerTagGetByte(tag, 2) < 0x80;
}

KResult BerTagReadFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pSize, BerTag* pTag) {
  KSizeType size = 0;
  if (!pSize) pSize = &size;
  *pSize = 0;
  K_NOT_NULL(pBuffer);
  K_NOT_NULL(pTag);
  KUInt32 tag = 0;
  for (bool goesOn = true; goesOn;) {
    if (++*pSize > sizeof tag) return KErrorReportW(keFormat, u"BER tag length is greater than four bytes");
    if (*pSize > bufferSize) return KErrorReportW(keEndOfStream);
    const KUInt8 byte = static_cast<const KUInt8*>(pBuffer)[*pSize - 1];
    tag = tag << 8 | byte;
    goesOn = *pSize == 1 ? AnnouncesMore(byte) : byte >= 0x80;
  }
  *pTag = KInt32(tag);
  return 0;
}

KResult BerTagSaveToMemory(BerTag tag, void* pBuffer, KSizeType bufferSize, KSizeType* pSize) {
  const KInt32 size = BerTagGetSize(tag);
  K_NOT_NULL(pBuffer);
  K_NOT_NULL(pSize);
  K_ARGUMENT(bufferSize >= KSizeType(size), bufferSize, keArgument, "is insufficient");
  for (KInt32 i = 0; i < size; i++) static_cast<KUInt8*>(pBuffer)[i] = BerTagGetByte(tag, i);
  *pSize = KSizeType(size);
  return 0;
}
