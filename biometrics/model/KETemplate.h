// The records of a person's eyes.

#pragma once

#include "biometrics/model/KERecordStorage.h"
#include "biometrics/model/KRecordTemplate.h"
#include "core/services/lists/KCollection.h"

inline constexpr KInt32 ketMaxRecordCount = kMaxTemplateRecordCount;

extern const KModality keModality;

struct KETemplate final : KRecordTemplate {
  KETemplate() : KRecordTemplate(keModality) {}
};
using HKETemplate = KETemplate*;
K_DECLARE_TYPE(KETemplate);

KResult KETemplateCreateEx(KUInt32 flags, HKETemplate* phTemplate);
KResult KETemplateCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                   HKETemplate* phTemplate);  // pSize may be NULL
K_DECLARE_OBJECT_COLLECTION(KETemplate, hTemplate, Record, Records, KERecord);

// Stored templates, without objects. What parsing tells may each be NULL; the arrays have room for
// ketMaxRecordCount records.
KResult KETemplateCalculateSize(KInt32 recordCount, const KSizeType* arRecordSizes, KSizeType* pSize);
KResult KETemplatePack(KInt32 recordCount, const void* const* arpRecords, const KSizeType* arRecordSizes,
                       void* pBuffer, KSizeType bufferSize, KSizeType* pSize);
KResult KETemplateParseBuffer(const void* pBuffer, KSizeType bufferSize, KUInt16* pVersion, KSizeType* pSize,
                              KSizeType* pHeaderSize, KInt32* pRecordCount, const void** arpRecords,
                              KSizeType* arRecordSizes);
KResult KETemplateGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue);
