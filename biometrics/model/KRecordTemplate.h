// Templates that hold records of one modality. What they differ in is a KModality: the types of a new one are
// made like KFTemplate, of a description and operations of a line each.

#pragma once

#include "biometrics/model/KStoredTemplate.h"
#include "core/services/lists/KList.h"

inline constexpr KInt32 kMaxTemplateRecordCount = 255;

// For saving and for loading, together with those of the records: the first record only.
inline constexpr KUInt32 KT_FIRST_RECORD_ONLY = 0x100;

struct KModality {
  KAChar letter;  // a "KFT" holds "KFR"s
  KTypeOfProc templateTypeOf;
  KResult (*createRecord)(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, HKObject* phRecord);
  KSizeType minRecordSize;
  KSizeType (*sizeOfRecord)(const KUInt8* pRecord);  // as its header says
  KResult (*getRecordSize)(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue);  // and checks it
  bool (*isPalmRecord)(const KUInt8* pRecord) = nullptr;  // only where there are palms, in "KPT"s

  bool IsRecord(const KUInt8* p) const { return p[0] == 'K' && p[1] == KUInt8(letter) && p[2] == 'R'; }
  bool IsPalmRecord(const KUInt8* p) const { return isPalmRecord && isPalmRecord(p); }
};

struct KRecordTemplate : KObject {  // no type of its own
  const KModality& modality;
  KBoolean isPalm;
  KListOf<KRef<KObject>> records;

  explicit KRecordTemplate(const KModality& m) : modality(m) {}

  KResult Clone(HKObject* phClone) override;
  KResult GetSize(KUInt32 saveFlags, KSizeType* pSize) override;
  KResult SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) override;
};

KResult KRecordTemplateCheckRoom(KRecordTemplate* hTemplate, HKObject hRecord, KInt32 replacedIndex);
KResult KRecordTemplateCreateFromMemory(const KModality& modality, const void* pBuffer, KSizeType bufferSize,
                                        KUInt32 flags, KSizeType* pSize, KRecordTemplate** phTemplate);

KResult KRecordTemplateCalculateSize(const KModality& modality, KInt32 recordCount,
                                     const KSizeType* arRecordSizes, KSizeType* pSize);
KResult KRecordTemplatePack(const KModality& modality, bool isPalm, KInt32 recordCount,
                            const void* const* arpRecords, const KSizeType* arRecordSizes, void* pBuffer,
                            KSizeType bufferSize, KSizeType* pSize);

// A record that stands alone is taken for a template. Records are looked at only when they are asked for.
KResult KRecordTemplateParse(const KModality& modality, const void* pBuffer, KSizeType bufferSize,
                             KStoredTemplate* pTemplate, const void** arpRecords = nullptr,
                             KSizeType* arRecordSizes = nullptr);
