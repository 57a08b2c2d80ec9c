// What networks make of a face: vectors that tell it from others, with the few facts that came with them.

#pragma once

#include "biometrics/model/KBiometricTypes.h"
#include "biometrics/model/KLTypes.h"
#include "core/object/KRect.h"
#include "core/services/lists/KList.h"

inline constexpr KUInt32 KLR_RELOADABLE = 0x04000000;  // of a record: another one may be read into it
inline constexpr KUInt32 KLR_OF_GALLERY = 0x08000000;  // for the caller
inline constexpr KUInt32 klrKeptFlags = KLR_RELOADABLE | KLR_OF_GALLERY;

struct KLFeatureBlock {
  KUInt16 formatVersion;  // its high byte is the kind: vectors of one kind are compared
  KUInt8 modelMajor;      // of the network, by which scores are calibrated: every copy keeps it
  KInt32 count, offset;   // in the record's featureValues

  KUInt8 Kind() const { return KUInt8(formatVersion >> 8); }
};

struct KLRecord final : KObject {
  KUInt8 quality = kbqFailed, formatByte = 1;
  KUInt16 cbeffProductType = 0, eyeDistance = 0;  // in pixels
  KUInt32 templateSize = 0;                       // of each sub-record
  KInt32 subRecordCount = 0;
  KListOf<KUInt8> subRecords;  // back to back
  KListOf<KLFeatureBlock> featureBlocks;
  KListOf<KSingle> featureValues;
  bool isCompact = false;  // the values are levels of 4 bits
  bool hasRectangle = false;
  KRect rectangle;
  KListOf<KLFeaturePoint> featurePoints;

  std::span<KSingle> Values(const KLFeatureBlock& block) const {
    return featureValues.Span().subspan(KSizeType(block.offset), KSizeType(block.count));
  }
  std::span<KUInt8> SubRecord(KInt32 index) const {
    return subRecords.Span().subspan(KSizeType(index) * templateSize, templateSize);
  }
  KResult ClearFeatures();
  KResult AddFeatures(KUInt16 formatVersion, KUInt8 modelMajor, std::span<const KSingle> values);

  KResult Clone(HKObject* phClone) override;
  KResult GetSize(KUInt32 saveFlags, KSizeType* pSize) override;
  KResult SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) override;
};
using HKLRecord = KLRecord*;
K_DECLARE_TYPE(KLRecord);

KResult KLRecordCreateEx(KUInt32 flags, HKLRecord* phRecord);

KResult KLRecordGetQuality(HKLRecord hRecord, KUInt8* pValue);
KResult KLRecordSetQuality(HKLRecord hRecord, KUInt8 value);
KResult KLRecordGetCbeffProductType(HKLRecord hRecord, KUInt16* pValue);
KResult KLRecordSetCbeffProductType(HKLRecord hRecord, KUInt16 value);

// Sub-records are cut to templateSize; features of other kinds stay behind, unless no kinds are named.
KResult KLRecordCopyContents(HKLRecord pSrcRecord, KInt32 subrecordCount, KUInt32 templateSize,
                             std::span<const KUInt8> kinds, HKLRecord pDstRecord);
KResult KLRecordCopy(HKLRecord pSrcRecord, HKLRecord pDstRecord);
KResult KLRecordCloneEx(HKLRecord hRecord, KInt32 subrecordCount, KUInt32 templateSize,
                        std::span<const KUInt8> kinds, HKLRecord* phClonedRecord);

// A record of feature vectors alone, whose values are rounded to levels.
KResult KLRecordConvertSize(HKLRecord hSrcRecord, KTemplateSize dstTemplateSize, KInt32 reserved,
                            KBoolean allowCompact, HKLRecord* phDstRecord);
