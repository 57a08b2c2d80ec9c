// The records of a person's fingers, or of the palms.

#pragma once

#include "biometrics/model/KFRecordStorage.h"
#include "biometrics/model/KRecordTemplate.h"

inline constexpr KInt32 kftMaxRecordCount = kMaxTemplateRecordCount;

extern const KModality kfModality;

struct KFTemplate final : KRecordTemplate {
  KFTemplate() : KRecordTemplate(kfModality) {}

  KResult GetSize(KUInt32 saveFlags, KSizeType* pSize) override;
};
using HKFTemplate = KFTemplate*;
K_DECLARE_TYPE(KFTemplate);

KResult KFTemplateCreateEx(KBoolean isPalm, KUInt32 flags, HKFTemplate* phTemplate);
KResult KFTemplateCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                   HKFTemplate* phTemplate);  // pSize may be NULL
KResult KFTemplateGetIsPalm(HKFTemplate hTemplate, KBoolean* pValue);
K_DECLARE_OBJECT_COLLECTION(KFTemplate, hTemplate, Record, Records, KFRecord);

// Stored templates, without objects. What parsing tells may each be NULL; the arrays have room for
// kftMaxRecordCount records.
KResult KFTemplateCalculateSize(KBoolean isPalm, KInt32 recordCount, const KSizeType* arRecordSizes,
                                KSizeType* pSize);
KResult KFTemplatePack(KBoolean isPalm, KInt32 recordCount, const void* const* arpRecords,
                       const KSizeType* arRecordSizes, void* pBuffer, KSizeType bufferSize, KSizeType* pSize);
KResult KFTemplateParseBuffer(const void* pBuffer, KSizeType bufferSize, KBoolean* pIsPalm, KUInt16* pVersion,
                              KSizeType* pSize, KSizeType* pHeaderSize, KInt32* pRecordCount,
                              const void** arpRecords, KSizeType* arRecordSizes);
KResult KFTemplateGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue);
KResult KFTemplateIsPalmFromMemory(const void* pBuffer, KSizeType bufferSize, KBoolean* pValue);
