// Templates that hold records of one modality. What they differ in is a KModality: KLTemplate shows how
// little a new one takes.

#pragma once

#include "biometrics/model/KStoredTemplate.h"
#include "core/services/lists/KCollection.h"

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

// A modality's createRecord, of the operation that loads its records.
template <auto createFromMemory>
KResult KCreateRecordWith(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, HKObject* phRecord) {
  const auto create = [&]<class R>(KResult (*load)(const void*, KSizeType, KUInt32, KSizeType*, R**)) {
    R* hRecord;
    K_TRY(load(pBuffer, bufferSize, flags, nullptr, &hRecord));
    *phRecord = hRecord;
    return KResult(0);
  };
  return create(createFromMemory);
}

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

// The type and the operations of a template without palms. pSize of CreateFromMemory and all that ParseBuffer
// tells may be NULL; its arrays have room for kMaxTemplateRecordCount records.
#define K_DECLARE_RECORD_TEMPLATE(Type, RecordType, modality)                                                \
  extern const KModality modality;                                                                           \
  struct Type final : KRecordTemplate {                                                                      \
    Type() : KRecordTemplate(::modality) {}                                                                  \
  };                                                                                                         \
  using H##Type = Type*;                                                                                     \
  K_DECLARE_TYPE(Type);                                                                                      \
  K_DECLARE_OBJECT_COLLECTION(Type, hTemplate, Record, Records, RecordType);                                 \
  KResult Type##CreateEx(KUInt32 flags, H##Type* phTemplate);                                                \
  KResult Type##CreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize, \
                                 H##Type* phTemplate);                                                       \
  KResult Type##CalculateSize(KInt32 recordCount, const KSizeType* arRecordSizes, KSizeType* pSize);         \
  KResult Type##Pack(KInt32 recordCount, const void* const* arpRecords, const KSizeType* arRecordSizes,      \
                     void* pBuffer, KSizeType bufferSize, KSizeType* pSize);                                 \
  KResult Type##ParseBuffer(const void* pBuffer, KSizeType bufferSize, KUInt16* pVersion, KSizeType* pSize,  \
                            KSizeType* pHeaderSize, KInt32* pRecordCount, const void** arpRecords,           \
                            KSizeType* arRecordSizes);                                                       \
  KResult Type##GetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue)

#define K_RECORD_TEMPLATE(Type, RecordType, modality)                                                        \
  static constexpr KCollectionMember Type##Collections[] = {                                                 \
      K_OBJECT_COLLECTION_OF(Type, Record, Records, RecordType)};                                            \
  K_OBJECT_TYPE(Type, KObject, .collections = Type##Collections)                                             \
  K_OBJECT_COLLECTION(Type, hTemplate, Record, Records, RecordType, hTemplate->records,                      \
                      KRecordTemplateCheckRoom)                                                              \
  KResult Type##CreateEx(KUInt32, H##Type* phTemplate) {                                                     \
    K_NOT_NULL(phTemplate);                                                                                  \
    return KCreate(phTemplate);                                                                              \
  }                                                                                                          \
  KResult Type##CreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize, \
                                 H##Type* phTemplate) {                                                      \
    if (pSize) *pSize = 0;                                                                                   \
    K_NOT_NULL(phTemplate);                                                                                  \
    KRef<KRecordTemplate> created;                                                                           \
    K_TRY(KRecordTemplateCreateFromMemory(modality, pBuffer, bufferSize, flags, pSize, created.Out()));      \
    *phTemplate = static_cast<H##Type>(created.Detach());                                                    \
    return 0;                                                                                                \
  }                                                                                                          \
  KResult Type##CalculateSize(KInt32 recordCount, const KSizeType* arRecordSizes, KSizeType* pSize) {        \
    return KRecordTemplateCalculateSize(modality, recordCount, arRecordSizes, pSize);                        \
  }                                                                                                          \
  KResult Type##Pack(KInt32 recordCount, const void* const* arpRecords, const KSizeType* arRecordSizes,      \
                     void* pBuffer, KSizeType bufferSize, KSizeType* pSize) {                                \
    return KRecordTemplatePack(modality, false, recordCount, arpRecords, arRecordSizes, pBuffer, bufferSize, \
                               pSize);                                                                       \
  }                                                                                                          \
  KResult Type##ParseBuffer(const void* pBuffer, KSizeType bufferSize, KUInt16* pVersion, KSizeType* pSize,  \
                            KSizeType* pHeaderSize, KInt32* pRecordCount, const void** arpRecords,           \
                            KSizeType* arRecordSizes) {                                                      \
    KStoredTemplate stored;                                                                                  \
    K_TRY(KRecordTemplateParse(modality, pBuffer, bufferSize, &stored, arpRecords, arRecordSizes));          \
    stored.Tell(pVersion, pSize, pHeaderSize);                                                               \
    if (pRecordCount) *pRecordCount = stored.partCount;                                                      \
    return 0;                                                                                                \
  }                                                                                                          \
  KResult Type##GetSizeFromMemory(const void* pBuffer, KSizeType bufferSize, KSizeType* pValue) {            \
    K_NOT_NULL(pValue);                                                                                      \
    KStoredTemplate stored;                                                                                  \
    K_TRY(KRecordTemplateParse(modality, pBuffer, bufferSize, &stored));                                     \
    *pValue = stored.size;                                                                                   \
    return 0;                                                                                                \
  }
