// Pictures of irises as other systems exchange them: ISO/IEC 19794-6 in two editions and ANSI INCITS 379.
//
//   K_TRY(IIRecordCreateFromMemory(pBuffer, size, BDIF_LENIENT_READ, BdifStandard::Iso, NULL, record.Out()));
//   K_TRY(IIRecordGetIrisImage(record, 0, irisImage.Out()));
//   K_TRY(IirIrisImageToKImage(irisImage, 0, image.Out()));  // IirImages.h

#pragma once

#include "core/object/KGuid.h"
#include "standards/iso/irises/IirIrisImage.h"

struct IirHeader {  // of 1.0; since then each image says it for itself
  KUInt32 cbeffProductId = 0;
  KUInt16 captureDeviceId = 0;
  BdifIrisOrientation irisHorzOrientation = BdifIrisOrientation::Undefined,
                      irisVertOrientation = BdifIrisOrientation::Undefined;
  BdifIrisScanType irisScanType = BdifIrisScanType::Corrected;
  IirIrisOcclusions irisOcclusions = IirIrisOcclusions::Undefined;
  IirIrisOcclusionFilling irisOcclusionFilling = IirIrisOcclusionFilling::Zero;
  IirIrisBoundary irisBoundaryExtraction = IirIrisBoundary::Undefined;
  KUInt16 irisDiameter = 0;
  IirImageFormat imageFormat = IirImageFormat::Mono_Raw;
  KUInt16 rawImageWidth = 0, rawImageHeight = 0;
  KUInt8 intensityDepth = 0;
  IirImageTransformation imageTransformation = IirImageTransformation::Undefined;
  KRef<KString> deviceUniqueIdentifier;
  KGuid guid;
};

struct IIRecord final : BdifRecord, IirHeader {
  const BdifViewRules& ViewRules() const override;
  KResult Write(BdifWriter& io) const override;
  KResult Clone(HKObject* phClone) override;

  void ShareWith(IirIrisImage& image) const;  // what it says for all its images
};
using HIIRecord = IIRecord*;
K_DECLARE_TYPE(IIRecord);

KResult IIRecordCreate(BdifStandard standard, KVersion version, KUInt32 flags, HIIRecord* phRecord);
KResult IIRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                                 BdifStandard standard, KSizeType* pSize, HIIRecord* phRecord);
KResult IIRecordCreateFromBuffer(HKBuffer hBuffer, KUInt32 flags, BdifStandard standard, KSizeType* pSize,
                                 HIIRecord* phRecord);
KResult IIRecordCreateFromIIRecord(HIIRecord hSrcRecord, KUInt32 flags, BdifStandard standard,
                                   KVersion version, HIIRecord* phRecord);  // in another edition

#define II_RECORD_FIELDS(GETTER, FIELD, ...)                                                                \
  GETTER(__VA_ARGS__, Standard, BdifStandard, edition.standard, BdifInAllEditions)                          \
  GETTER(__VA_ARGS__, Version, KVersion, edition.version, BdifInAllEditions)                                \
  FIELD(__VA_ARGS__, CaptureDeviceId, KUInt16, captureDeviceId, In10, KAcceptAny)                           \
  FIELD(__VA_ARGS__, IrisHorzOrientation, BdifIrisOrientation, irisHorzOrientation, In10, CheckKnown)       \
  FIELD(__VA_ARGS__, IrisVertOrientation, BdifIrisOrientation, irisVertOrientation, In10, CheckKnown)       \
  FIELD(__VA_ARGS__, IrisScanType, BdifIrisScanType, irisScanType, In10, CheckKnown)                        \
  FIELD(__VA_ARGS__, IrisOcclusions, IirIrisOcclusions, irisOcclusions, In10, CheckKnown)                   \
  FIELD(__VA_ARGS__, IrisOcclusionFilling, IirIrisOcclusionFilling, irisOcclusionFilling, In10, CheckKnown) \
  FIELD(__VA_ARGS__, IrisBoundaryExtraction, IirIrisBoundary, irisBoundaryExtraction, In10, CheckKnown)     \
  FIELD(__VA_ARGS__, IrisDiameter, KUInt16, irisDiameter, In10, KAcceptAny)                                 \
  FIELD(__VA_ARGS__, ImageFormat, IirImageFormat, imageFormat, In10, SetFormatOfAll)                        \
  FIELD(__VA_ARGS__, RawImageWidth, KUInt16, rawImageWidth, In10, KAcceptAny)                               \
  FIELD(__VA_ARGS__, RawImageHeight, KUInt16, rawImageHeight, In10, KAcceptAny)                             \
  FIELD(__VA_ARGS__, IntensityDepth, KUInt8, intensityDepth, In10, SetDepthOfAll)                           \
  FIELD(__VA_ARGS__, ImageTransformation, IirImageTransformation, imageTransformation, In10, CheckKnown)
II_RECORD_FIELDS(K_DECLARE_GETTER, K_DECLARE_FIELD, IIRecord, hRecord)
KResult IIRecordGetCbeffProductId(HIIRecord hRecord, KUInt32* pValue);
KResult IIRecordSetCbeffProductId(HIIRecord hRecord, KUInt32 value);
KResult IIRecordGetDeviceUniqueIdentifier(HIIRecord hRecord, HKString* phValue);
KResult IIRecordSetDeviceUniqueIdentifier(HIIRecord hRecord, const KText& hValue);
KResult IIRecordGetGuid(HIIRecord hRecord, KGuid* pValue);
KResult IIRecordSetGuid(HIIRecord hRecord, KGuid value);  // ISO records have none, and stay so

// The image must be of the record's edition. In 1.0 it takes over what the record says for all.
KResult IIRecordAddIrisImage(HIIRecord hRecord, HIirIrisImage hIrisImage, KInt32* pIndex = nullptr);
K_DECLARE_VIEWS(IIRecord, hRecord, IrisImage, IrisImages, IirIrisImage);

inline constexpr KWChar iirOtherFormat[] = u"Inconsistent IirIrisImage and IIRecord imageFormat values.",
                        iirOtherDepth[] = u"Inconsistent IirIrisImage and IIRecord intensityDepth values.",
                        iirOtherSize[] =
                            u"Image dimensions inconsistent width IIRecord raw image dimensions.";
