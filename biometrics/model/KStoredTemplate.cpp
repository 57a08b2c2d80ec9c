#include "biometrics/model/KStoredTemplate.h"

#include "biometrics/model/KFBytes.h"
#include "core/object/KError.h"
#include "core/services/streams/KObjectSaving.h"

static constexpr KUInt8 version = 0x10;

KResult KStoredTemplateRefuse(KWChar letter, KInt32 code, const KWChar* message, const KWChar* param) {
  std::u16string text(message);
  for (KSizeType at = 0; (at = text.find(u"KF", at)) != text.npos; at++)
    text.replace(at + 1, 1, letter ? 1 : 0, letter);
  return KErrorReportN(code, text, param);
}

KResult KStoredTemplateReadHeader(KWChar letter, std::span<const KUInt8> data, KStoredTemplate* pTemplate) {
  constexpr KSizeType minHeaderSize = KStoredTemplate::minHeaderSize;
  if (data.size() < minHeaderSize) return KErrorReportW(keEndOfStream);
  if (data[3] >> 4 != version >> 4)
    return KStoredTemplateRefuse(letter, keFormat, u"Invalid KFTemplate version");
  const KSizeType size = KFBytesAt<KUInt32>(&data[4]), headerSize = data[8];
  if (headerSize < minHeaderSize)
    return KStoredTemplateRefuse(letter, keFormat,
                                 u"KFTemplate stored header size is less than minimal possible value");
  if (size < headerSize)
    return KStoredTemplateRefuse(letter, keFormat, u"KFTemplate stored size is less than expected");
  if (data.size() < size) return KErrorReportW(keEndOfStream);
  pTemplate->version = KUInt16(data[3] >> 4 << 8 | (data[3] & 15));
  pTemplate->size = size;
  pTemplate->headerSize = headerSize;
  pTemplate->partCount = data[9];
  return 0;
}

KResult KStoredTemplateAddSize(KWChar letter, KSizeType partSize, KSizeType* pSize) {
  if (partSize > K_UINT_MAX - *pSize)
    return KStoredTemplateRefuse(letter, keOverflow, u"KFTemplate size is greater than K_UINT_MAX");
  *pSize += partSize;
  return 0;
}

KUInt8* KStoredTemplateWriteHeader(const KAChar* identifier, KSizeType size, KInt32 partCount,
                                   void* pBuffer) {
  KFByteWriter out{static_cast<KUInt8*>(pBuffer)};
  for (int i = 0; i < 3; i++) out.Put<KUInt8>(KUInt8(identifier[i]));
  out.Put<KUInt8>(version);
  out.Put<KUInt32>(KUInt32(size));
  out.Put<KUInt8>(KUInt8(KStoredTemplate::minHeaderSize));
  out.Put<KUInt8>(KUInt8(partCount));
  return out.at;
}

KUInt8* KStoredTemplateWritePart(const void* pPart, KSizeType size, KUInt8* at) {
  if (at != pPart) std::memmove(at, pPart, size);
  return at + size;
}

KResult KStoredTemplateSaveParts(std::span<const KRef<KObject>> parts, KUInt32 flags, void* pBuffer,
                                 KSizeType bufferSize, const void** arpParts, KSizeType* arSizes) {
  KUInt8* at = static_cast<KUInt8*>(pBuffer) + KStoredTemplate::minHeaderSize;
  KSizeType room = bufferSize - KStoredTemplate::minHeaderSize;
  for (KSizeType i = 0; i < parts.size(); i++) {
    arpParts[i] = nullptr;
    arSizes[i] = 0;
    if (!parts[i]) continue;
    K_TRY(KObjectSaveToMemoryDst(parts[i], at, room, flags, &arSizes[i]));
    arpParts[i] = at;
    at += arSizes[i];
    room -= arSizes[i];
  }
  return 0;
}
