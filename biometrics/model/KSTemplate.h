// The records of the phrases that a person has spoken.

#pragma once

#include "biometrics/model/KRecordTemplate.h"
#include "biometrics/model/KSRecordStorage.h"
#include "core/services/lists/KCollection.h"

inline constexpr KInt32 kstMaxRecordCount = kMaxTemplateRecordCount;

extern const KModality ksModality;

struct KSTemplate final : KRecordTemplate {
  KSTemplate() : KRecordTemplate(ksModality) {}
};
using HKSTemplate = KSTemplate*;
K_DECLARE_TYPE(KSTemplate);

KResult KSTemplateCreateEx(KUInt32 flags, HKSTemplate* phTemplate);
KResult KSTemplateCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                   HKSTemplate* phTemplate);  // pSize may be NULL
K_DECLARE_OBJECT_COLLECTION(KSTemplate, hTemplate, Record, Records, KSRecord);

// Stored templates, without objects. What parsing tells may each be NULL; the arrays have room for
// kstMaxRecordCount records.
KResult KSTemplateCalculateSize(KInt32 recordCount, const KSizeType* arRecordSizes, KSizeType* pSize);
KResult KSTemplatePack(KInt32 recordCount, const void* const* arpRecords, const KSizeType* arRecordSizes,
                       void* pBuffer, KSizeType bufferSize, KSizeType* pSize);
KResult KSTemplateParseBuffer(const void* pBuffer, KSizeType bufferSize, KUInt16* pVersion, KSizeType* pSize,
                              KSizeType* pHeaderSize, KInt32* pRecordCount, const void** arpRecords,
                              KSizeType* arRecordSizes);
KResult KSTemplateGetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue);
