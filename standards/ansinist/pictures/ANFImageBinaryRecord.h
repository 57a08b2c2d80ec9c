// Types 3 to 6: fingerprints of low or high resolution, in grey or in black and white.

#pragma once

#include "biometrics/model/KFPosition.h"
#include "standards/ansinist/pictures/ANImageBinaryRecord.h"
#include "standards/ansinist/pictures/ANImageCompression.h"

struct ANFImageBinaryRecord : ANImageBinaryRecord {
  enum : KInt32 { impField = 3, fgpField = 4, compressionField = 8 };

  bool IsLowResolution() const { return recordType->isLowResolution; }
  bool IsGrayscale() const;
  std::span<const KUInt8> Positions() const;
  KResult ReplacePositions(KInt32 index, KInt32 oldCount, std::span<const KUInt8> values);

  // By the version; what it doesn't know is a vendor's own.
  ANImageCompressionAlgorithm Compression() const;
  ANBinaryImageCompressionAlgorithm BinaryCompression() const;

  KResult Init() override;
  KResult SetCompression(KInt32 algorithm) override;
  KResult CanChangeVersion(KVersion newVersion) override;
  KVersion GetMinimalVersion() const override;
  KResult CheckConsistency(const ANCheck& check) override;
  KResult GetScanResolution(KUInt32* pValue) override;
  KResult GetImageResolution(KUInt32* pValue) override;
  KResult ToImage(KUInt32 imageFlags, HKImage* phImage) override;
  KResult SetImage(HKImage hImage) override;

 protected:
  const ANHeadLayout& Layout() const override;
  KResult Mend() override;
  KResult MakeFields() override;
  KResult TakeFields() override;
  KResult CheckData(const ANCheck& check) override;

 private:
  KVersion SinceOfCompression() const;
  KResult CheckCompression(const ANCheck& check) const;
  KResult CheckResolutions(const ANCheck& check);
};
using HANFImageBinaryRecord = ANFImageBinaryRecord*;
K_DECLARE_TYPE(ANFImageBinaryRecord);
extern const ANFieldTable anGrayscaleImageFields, anBinaryImageFields;

KResult ANFImageBinaryRecordGetImpressionType(HANFImageBinaryRecord hRecord, KFImpressionType* pValue);
KResult ANFImageBinaryRecordSetImpressionType(HANFImageBinaryRecord hRecord, KFImpressionType value);

KResult ANFImageBinaryRecordGetPositionCount(HANFImageBinaryRecord hRecord, KInt32* pValue);
KResult ANFImageBinaryRecordGetPosition(HANFImageBinaryRecord hRecord, KInt32 index, KFPosition* pValue);
KResult ANFImageBinaryRecordGetPositions(HANFImageBinaryRecord hRecord, KFPosition** parValues,
                                         KInt32* pValueCount);
KResult ANFImageBinaryRecordSetPosition(HANFImageBinaryRecord hRecord, KInt32 index, KFPosition value);
KResult ANFImageBinaryRecordAddPositionEx(HANFImageBinaryRecord hRecord, KFPosition value,
                                          KInt32* pIndex = nullptr);
KResult ANFImageBinaryRecordInsertPosition(HANFImageBinaryRecord hRecord, KInt32 index, KFPosition value);
KResult ANFImageBinaryRecordRemovePositionAt(HANFImageBinaryRecord hRecord, KInt32 index);
KResult ANFImageBinaryRecordClearPositions(HANFImageBinaryRecord hRecord);

// A vendor's own algorithm is a number; else it is 0.
#define K_DECLARE_AN_FINGER_RECORD(Name, Algorithm)                          \
  struct Name final : ANFImageBinaryRecord {};                               \
  using H##Name = Name*;                                                     \
  K_DECLARE_TYPE(Name);                                                      \
  KResult Name##GetCompressionAlgorithm(H##Name hRecord, Algorithm* pValue); \
  KResult Name##GetVendorCompressionAlgorithm(H##Name hRecord, KUInt8* pValue)
K_DECLARE_AN_FINGER_RECORD(ANType3Record, ANImageCompressionAlgorithm);
K_DECLARE_AN_FINGER_RECORD(ANType4Record, ANImageCompressionAlgorithm);
K_DECLARE_AN_FINGER_RECORD(ANType5Record, ANBinaryImageCompressionAlgorithm);
K_DECLARE_AN_FINGER_RECORD(ANType6Record, ANBinaryImageCompressionAlgorithm);
