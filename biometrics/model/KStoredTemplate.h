// What all stored templates have in common: a header of three letters, the version, the whole size in four
// bytes, the header's own size and the number of parts, and then the parts, back to back.

#pragma once

#include <span>

#include "core/object/KObject.h"

struct KStoredTemplate {
  static constexpr KSizeType minHeaderSize = 10;

  KUInt16 version = 0;  // 0x0100; 0, as the header's size, of a part that stands for a template
  KSizeType size = 0, headerSize = 0;
  KInt32 partCount = 0;
  bool isPalm = false;

  void Tell(KUInt16* pVersion, KSizeType* pSize, KSizeType* pHeaderSize) const {
    if (pVersion) *pVersion = version;
    if (pSize) *pSize = size;
    if (pHeaderSize) *pHeaderSize = headerSize;
  }
};

// Messages are written as those of KFTemplate. `letter` stands for the F in them: none is that of KTemplate.
KResult KStoredTemplateRefuse(KWChar letter, KInt32 code, const KWChar* message,
                              const KWChar* param = nullptr);

KResult KStoredTemplateReadHeader(KWChar letter, std::span<const KUInt8> data, KStoredTemplate* pTemplate);

// Writing gives where the next part belongs. A part that is there already is not copied.
KResult KStoredTemplateAddSize(KWChar letter, KSizeType partSize, KSizeType* pSize);
KUInt8* KStoredTemplateWriteHeader(const KAChar* identifier, KSizeType size, KInt32 partCount, void* pBuffer);
KUInt8* KStoredTemplateWritePart(const void* pPart, KSizeType size, KUInt8* at);

// Saves objects where the parts belong, and tells where each lies. NULL ones are left out.
KResult KStoredTemplateSaveParts(std::span<const KRef<KObject>> parts, KUInt32 flags, void* pBuffer,
                                 KSizeType bufferSize, const void** arpParts, KSizeType* arSizes);
