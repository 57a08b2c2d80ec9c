// One image of one finger, or of several at once, in a record of finger images. Its record fixes the edition,
// and with it which of the values there are.

#pragma once

#include "standards/iso/common/BdifCaptureDateTime.h"
#include "standards/iso/common/BdifChildren.h"
#include "standards/iso/common/BdifQualityBlock.h"
#include "standards/iso/common/BdifValues.h"
#include "standards/iso/fingers/FirFingerViewSegment.h"
#include "standards/iso/fingers/FirImageSettings.h"

struct FIRecord;

inline constexpr KInt32 FIRFV_MAX_FINGER_SEGMENT_COUNT = 4, FIRFV_MAX_ANNOTATION_COUNT = 4,
                        FIRFV_MAX_VENDOR_SPECIFIED_EXTENDED_BLOCK_COUNT = 65279;

// How the fingers of an image were told apart.
struct FirSegmentation {
  BdifFPSegmentationStatus status = BdifFPSegmentationStatus(0);  // not tried: nothing else is given
  KUInt16 ownerId = 0, algorithmId = 0;
  KUInt8 qualityScore = 254;
  KUInt16 qualityAlgorithmOwnerId = 0, qualityAlgorithmId = 0;  // of the fingers' images

  bool operator==(const FirSegmentation&) const = default;
};

struct FirFingerView final : BdifView {
  BdifFPPosition position = BdifFPPosition::Unknown;
  BdifCaptureDateTime captureDateAndTime;
  BdifFPCaptureDeviceTechnology captureDeviceTechnology = BdifFPCaptureDeviceTechnology::Undefined;
  KUInt16 captureDeviceVendorId = 0, captureDeviceTypeId = 0;
  KListOf<BdifQualityBlock> qualityBlocks;
  KListOf<BdifCertificationBlock> certificationBlocks;
  KUInt8 imageQuality = 0;
  FirImageSettings image;  // what the record doesn't say
  BdifFPImpressionType impressionType = BdifFPImpressionType::LiveScanPlain;
  KUInt16 horzLineLength = 0, vertLineLength = 0;  // width and height of the image
  KRef<KBuffer> imageData;
  FirSegmentation segmentation;
  BdifChildren<FirFingerViewSegment> fingerSegments;
  KListOf<BdifFPAnnotation> annotations;
  KRef<KString> comment;
  KListOf<BdifFPExtendedData> vendorExtendedData;

  KInt32 Group() const override { return KInt32(position); }
  KInt32 Number() const { return BdifViewGetNumber(*this); }
  KResult Close() override;
};
using HFirFingerView = FirFingerView*;
K_DECLARE_TYPE(FirFingerView);

KResult FirFingerViewCreate(BdifStandard standard, KVersion version, KUInt32 flags,
                            HFirFingerView* phFingerView);

#define FIR_FINGER_VIEW_FIELDS(GETTER, FIELD, ...)                                                          \
  GETTER(__VA_ARGS__, Standard, BdifStandard, edition.standard, BdifInAllEditions)                          \
  GETTER(__VA_ARGS__, Version, KVersion, edition.version, BdifInAllEditions)                                \
  FIELD(__VA_ARGS__, Position, BdifFPPosition, position, BdifInAllEditions, GoToPosition)                   \
  GETTER(__VA_ARGS__, ViewNumber, KInt32, Number(), BdifInAllEditions) /* -1: without a record */           \
  FIELD(__VA_ARGS__, ImageQuality, KUInt8, imageQuality, In10, CheckImageQuality)                           \
  FIELD(__VA_ARGS__, ImpressionType, BdifFPImpressionType, impressionType, BdifInAllEditions,               \
        CheckImpressionType)                                                                                \
  FIELD(__VA_ARGS__, HorzLineLength, KUInt16, horzLineLength, BdifInAllEditions, KAcceptAny)                \
  FIELD(__VA_ARGS__, VertLineLength, KUInt16, vertLineLength, BdifInAllEditions, KAcceptAny)                \
  FIELD(__VA_ARGS__, ImageData, HKBuffer, imageData, BdifInAllEditions, CheckImageData)                     \
  FIELD(__VA_ARGS__, CaptureDateAndTime, BdifCaptureDateTime, captureDateAndTime, In20,                     \
        BdifCheckCaptureDateTime)                                                                           \
  FIELD(__VA_ARGS__, CaptureDeviceTechnology, BdifFPCaptureDeviceTechnology, captureDeviceTechnology, In20, \
        KAcceptAny)                                                                                         \
  FIELD(__VA_ARGS__, CaptureDeviceVendorId, KUInt16, captureDeviceVendorId, In20, KAcceptAny)               \
  FIELD(__VA_ARGS__, CaptureDeviceTypeId, KUInt16, captureDeviceTypeId, In20, KAcceptAny)                   \
  FIR_IMAGE_FIELDS(FIELD, __VA_ARGS__)                                                                      \
  FIELD(__VA_ARGS__, SegmentationStatus, BdifFPSegmentationStatus, segmentation.status, Since20,            \
        CheckSegmentationStatus)                                                                            \
  FIELD(__VA_ARGS__, SegmentationOwnerId, KUInt16, segmentation.ownerId, Since20, KAcceptAny)               \
  FIELD(__VA_ARGS__, SegmentationAlgorithmId, KUInt16, segmentation.algorithmId, Since20, KAcceptAny)       \
  FIELD(__VA_ARGS__, SegmentationQualityScore, KUInt8, segmentation.qualityScore, Since20,                  \
        CheckSegmentationQuality)                                                                           \
  FIELD(__VA_ARGS__, SegmentationFingerImageQualityAlgorithmOwnerId, KUInt16,                               \
        segmentation.qualityAlgorithmOwnerId, Since20, KAcceptAny)                                          \
  FIELD(__VA_ARGS__, SegmentationFingerImageQualityAlgorithmId, KUInt16, segmentation.qualityAlgorithmId,   \
        Since20, KAcceptAny)
FIR_FINGER_VIEW_FIELDS(K_DECLARE_GETTER, K_DECLARE_FIELD, FirFingerView, hFingerView)
KResult FirFingerViewGetComment(HFirFingerView hFingerView, HKString* phValue);
KResult FirFingerViewSetComment(HFirFingerView hFingerView, const KText& hValue);  // ASCII

K_DECLARE_COLLECTION(FirFingerView, hFingerView, QualityBlock, QualityBlocks, BdifQualityBlock);
K_DECLARE_COLLECTION(FirFingerView, hFingerView, CertificationBlock, CertificationBlocks,
                     BdifCertificationBlock);
K_DECLARE_COLLECTION(FirFingerView, hFingerView, Annotation, Annotations, BdifFPAnnotation);
K_DECLARE_COLLECTION(FirFingerView, hFingerView, VendorExtendedData, VendorExtendedDatas, BdifFPExtendedData);
inline constexpr auto& FirFingerViewClearVendorExtendedData = FirFingerViewClearVendorExtendedDatas;

// A segment belongs to one view at most.
K_DECLARE_ITEMS_REMOVAL(FirFingerView, hFingerView, FingerSegment, FingerSegments);
K_DECLARE_ITEMS_CAPACITY(FirFingerView, hFingerView, FingerSegment);
KResult FirFingerViewGetFingerSegment(HFirFingerView hFingerView, KInt32 index,
                                      HFirFingerViewSegment* phValue);
KResult FirFingerViewGetFingerSegments(HFirFingerView hFingerView, HFirFingerViewSegment** parhValues,
                                       KInt32* pCount);
KResult FirFingerViewSetFingerSegment(HFirFingerView hFingerView, KInt32 index, HFirFingerViewSegment hValue);
KResult FirFingerViewAddFingerSegment(HFirFingerView hFingerView, HFirFingerViewSegment hValue,
                                      KInt32* pIndex = nullptr);
KResult FirFingerViewInsertFingerSegment(HFirFingerView hFingerView, KInt32 index,
                                         HFirFingerViewSegment hValue);

// All settings of the view's image, the record's among them. Views of 2.0 need no record.
FirImageSettings FirFingerViewGetImageSettings(const FirFingerView& view, const FIRecord* hRecord);
KResult FirFingerViewCheck(const FirFingerView& view, const FIRecord& record);  // before it is saved
