// A signature, as a picture in black and white or as the strokes of the pen.

#pragma once

#include "standards/ansinist/pictures/ANImageBinaryRecord.h"
#include "standards/ansinist/pictures/ANImageCompression.h"
#include "standards/ansinist/pictures/SignatureDrawing.h"

K_ENUM(ANSignatureType, "ANST", Subject = 0, Official = 1);
K_ENUM(ANSignatureRepresentationType, "ANSRT", ScannedUncompressed = 0, ScannedCompressed = 1,
       VectorData = 2);

struct ANType8Record final : ANImageBinaryRecord {
  enum : KInt32 { sigField = 3, srtField };

  bool IsVectorData() const { return Value(srtField) == KInt32(ANSignatureRepresentationType::VectorData); }
  KInt32 VectorCount() const { return (head.count - Layout().size) / vectorSize; }  // they end the head
  ANPenVector Vector(KInt32 index) const;
  KResult GetVectors(KListOf<ANPenVector>* pVectors) const;
  KResult SetVector(KInt32 index, const ANPenVector& vector);
  KResult InsertVector(KInt32 index, const ANPenVector& vector);
  KResult RemoveVectors(KInt32 index, KInt32 count);

  bool IsLineLength(KInt32 value) const override {  // strokes have none
    return value == 0 || ANImageBinaryRecord::IsLineLength(value);
  }
  KResult CanSetData() const override;
  KResult CheckConsistency(const ANCheck& check) override;
  KResult GetScanResolution(KUInt32* pValue) override;
  KResult GetImageResolution(KUInt32* pValue) override;
  KResult ToImage(KUInt32 imageFlags, HKImage* phImage) override;
  KResult SetImage(HKImage hImage) override;

 protected:
  const ANHeadLayout& Layout() const override;
  KSizeType GetHeadSize(std::span<const KUInt8> bytes) const override;
  KResult Mend() override;
  KResult MakeFields() override;
  KResult TakeFields() override;
  KResult CheckData(const ANCheck& check) override;

 private:
  static constexpr KInt32 vectorSize = 5;
  KInt32 OffsetOf(KInt32 index) const { return Layout().size + index * vectorSize; }
  KResult MirrorVector(KInt32 index, const ANPenVector& vector);
  ANBinaryImageCompressionAlgorithm Compression() const;
};
using HANType8Record = ANType8Record*;
K_DECLARE_TYPE(ANType8Record);
extern const ANFieldTable anSignatureFields;

KResult ANType8RecordGetSignatureType(HANType8Record hRecord, ANSignatureType* pValue);
KResult ANType8RecordSetSignatureType(HANType8Record hRecord, ANSignatureType value);
KResult ANType8RecordGetSignatureRepresentationType(HANType8Record hRecord,
                                                    ANSignatureRepresentationType* pValue);
KResult ANType8RecordSetSignatureRepresentationType(HANType8Record hRecord,
                                                    ANSignatureRepresentationType value);

KResult ANType8RecordGetPenVectorCount(HANType8Record hRecord, KInt32* pValue);
KResult ANType8RecordGetPenVector(HANType8Record hRecord, KInt32 index, ANPenVector* pValue);
KResult ANType8RecordGetPenVectors(HANType8Record hRecord, ANPenVector** parValues, KInt32* pValueCount);
KResult ANType8RecordSetPenVector(HANType8Record hRecord, KInt32 index, const ANPenVector* pValue);
KResult ANType8RecordAddPenVectorEx(HANType8Record hRecord, const ANPenVector* pValue,
                                    KInt32* pIndex = nullptr);
KResult ANType8RecordInsertPenVector(HANType8Record hRecord, KInt32 index, const ANPenVector* pValue);
KResult ANType8RecordRemovePenVectorAt(HANType8Record hRecord, KInt32 index);
KResult ANType8RecordClearPenVectors(HANType8Record hRecord);
