#include "biometrics/irises/extraction/KEIrisExtraction.h"

#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/irises/extraction/KEIrisEncoding.h"
#include "biometrics/irises/extraction/KEIrisFeatures.h"
#include "biometrics/irises/extraction/KEIrisImage.h"
#include "biometrics/irises/extraction/KEIrisImageQuality.h"
#include "biometrics/irises/extraction/KEIrisInterlace.h"
#include "biometrics/irises/segmentation/KEBoundaryPoints.h"
#include "biometrics/irises/segmentation/KEIrisCurveSampling.h"
#include "biometrics/irises/segmentation/KEIrisNormalization.h"
#include "biometrics/irises/segmentation/KEIrisSegmentation.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImages.h"

namespace {

using Status = KBiometricStatus;

constexpr KUInt16 productType = 0x0502;

KResult CreateMask(HKImage hImage, HKImage* phMask) {
  return KImageCreate(kpfGrayscale8U, hImage->width, hImage->height, 0, 0, phMask);
}

// An image that has combs without them, or the same one.
KResult Deinterlace(const KEIrisSegmentParams& params, HKImage hImage, HKEAttributes hAttributes,
                    HKImage* phResult) {
  constexpr KUInt8 leastScore = 75, perfectScore = 100;
  KRef<KImage> image(hImage);
  if (params.deinterlace) {
    KUInt8 score;
    K_TRY(KEIrisDeinterlaceScore(hImage, &score));
    if (score < leastScore) {
      K_TRY(KImageCrop(hImage, 0, 0, hImage->width, hImage->height, image.Out()));
      K_TRY(KImageDeinterlace(image, 0));
      score = perfectScore;
    }
    K_TRY(KEAttributesSetInterlace(hAttributes, score));
  }
  *phResult = image.Detach();
  return 0;
}

// Masked images have this grey from the lids to their upper and lower border.
void MarkLidsOfMaskedImage(HKImage hImage, HKImage hMask) {
  constexpr KUInt8 lid = 128, mark = 255;
  const KInt32 height = KInt32(hImage->height);
  for (KUInt32 x = 0; x < hImage->width; x++) {
    const auto walk = [&](KInt32 y, KInt32 step) {
      for (; y >= 0 && y < height && hImage->Row(KUInt32(y))[x] == lid; y += step)
        hMask->Row(KUInt32(y))[x] = mark;
    };
    walk(0, 1);
    walk(height - 1, -1);
  }
}

void JoinMasks(HKImage hOther, HKImage hMask) {
  for (KUInt32 y = 0; y < hMask->height; y++)
    for (KUInt32 x = 0; x < hMask->width; x++) hMask->Row(y)[x] |= hOther->Row(y)[x];
}

KResult TakeExternalBoundaries(const KEIrisExtractParams& params, KEIrisEye* pEye) {
  const auto isWhole = [](const std::vector<KPointF>& points) { return points.size() == kEIrisPointCount; };
  K_VALID_AS(isWhole(params.innerBoundary) && isWhole(params.outerBoundary), u"pExtract");
  std::ranges::copy(params.innerBoundary, pEye->inner);
  std::ranges::copy(params.outerBoundary, pEye->outer);
  pEye->curves = {};
  return 0;
}

KResult TakeConfidences(const KEIrisEye& eye, HKEAttributes hAttributes) {
  K_TRY(KBiometricAttributesSetDetectionConfidence(hAttributes, eye.detectionConfidence));
  return KEAttributesSetNoCosmeticLensesConfidence(hAttributes, eye.noCosmeticLensConfidence);
}

KResult Encode(const KEIrisExtractParams& params, HKImage hImage, HKImage hMask, const KEIrisEye& eye,
               HKERecord hRecord) {
  K_TRY(KEIrisCheckCodeSize(params));
  const KSizeType count = KSizeType(params.width) * KSizeType(params.height);
  std::vector<KUInt16> samples(count);
  std::vector<KUInt8> mask(count);
  K_TRY(eye.curves.isPresent ? KEIrisNormalizeByCurves(hImage, hMask, eye.curves, params.width, params.height,
                                                       samples.data(), mask.data())
                             : KEIrisNormalizeByPoints(hImage, hMask, eye, params.width, params.height,
                                                       samples.data(), mask.data()));
  K_TRY(KEIrisEncode(samples.data(), mask.data(), params, hRecord));
  return params.templateSize == KTemplateSize::Compact
             ? KResult(0)
             : KEIrisAddFeatureBlock(samples.data(), params.width, params.height, hRecord,
                                     u"irises/create-template/bnf", 0x100);
}

}  // namespace

KResult KEIrisCheckImage(HKImage hImage) {
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_TRY(KFCheckLevels(hImage));
  return KFCheckSides(hImage);
}

KResult KEIrisMaskUniformLines(HKImage hImage, HKImage hImageMask) {
  constexpr KUInt8 mark = 2;
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_PIXEL_FORMAT(hImageMask, kpfGrayscale8U);
  const KUInt32 width = hImage->width, height = hImage->height;
  K_VALID(hImageMask->width == width && hImageMask->height == height, hImageMask);
  std::vector<KUInt8> isVaried(width);
  for (KUInt32 y = 0; y < height; y++) {
    const KUInt8* const row = hImage->Row(y);
    for (KUInt32 x = 0; x < width; x++) isVaried[x] |= row[x] != hImage->Row(0)[x];
    if (std::all_of(row, row + width, [=](KUInt8 grey) { return grey == row[0]; }))
      std::fill_n(hImageMask->Row(y), width, mark);
  }
  for (KUInt32 y = 0; y < height; y++)
    for (KUInt32 x = 0; x < width; x++)
      if (!isVaried[x]) hImageMask->Row(y)[x] = mark;
  return 0;
}

KResult KEIrisSegmentForRecord(const KEIrisSegmentParams* pSegment, HKImage hImage, HKImage* phOcclusionMask,
                               HKERecord hRecord, KEIrisDetails* pDetails) {
  constexpr KUInt32 leastSide = 64;
  K_NOT_NULL(hRecord);
  K_TRY(KEIrisCheckImage(hImage));
  K_NOT_NULL(pSegment);
  K_NOT_NULL(pDetails);
  if (std::min(hImage->width, hImage->height) < leastSide) return 0;
  KEIrisDetails details;
  K_TRY(
      KEIrisSegmentImage(pSegment, hImage, &details.status, &details.eye, phOcclusionMask, &details.quality));
  const bool isFound = details.status == Status::Ok;
  hRecord->hasInnerBoundary = hRecord->hasOuterBoundary = isFound;
  if (!isFound) {
    pDetails->status = details.status;
    return 0;
  }
  *pDetails = details;
  hRecord->innerBoundary = KEIrisBoundsFromPoints(details.eye.inner);
  hRecord->outerBoundary = KEIrisBoundsFromPoints(details.eye.outer);
  hRecord->curves = details.eye.curves;
  return 0;
}

KResult KEIrisExtract(const KEIrisExtractParams* pExtract, const KEIrisSegmentParams* pSegment,
                      HKImage hImage, HKImage hMask, KEPosition position, KEIrisDetails* pDetails,
                      HKEAttributes hAttributes, HKERecord* phRecord) {
  K_NOT_NULL(pExtract);
  K_NOT_NULL(pSegment);
  K_TRY(KEIrisCheckImage(hImage));
  K_NOT_NULL(pDetails);
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(phRecord);
  K_TRY(KBiometricAttributesSetStatus(hAttributes, Status::ObjectNotFound));
  KRef<KImage> image, mask, occlusion;
  KRef<KERecord> record;
  K_TRY(Deinterlace(*pSegment, hImage, hAttributes, image.Out()));
  K_TRY(CreateMask(image, mask.Out()));
  if (hMask) {
    K_PIXEL_FORMAT(hMask, kpfGrayscale8U);
    K_VALID(hMask->width == image->width && hMask->height == image->height, hMask);
    JoinMasks(hMask, mask);
  }
  K_TRY(KEIrisMaskUniformLines(image, mask));
  K_TRY(KERecordCreate(KUInt16(image->width), KUInt16(image->height), 0, record.Out()));
  K_TRY(KERecordSetPosition(record, position));
  record->cbeffProductType = productType;

  *pDetails = {};
  KEIrisEye& eye = pDetails->eye;
  if (pExtract->useExternalBoundaries) {
    K_TRY(TakeExternalBoundaries(*pExtract, &eye));
  } else {
    K_TRY(KEIrisSegmentForRecord(pSegment, image, occlusion.Out(), record, pDetails));
    if (pDetails->status != Status::Ok) return KBiometricAttributesSetStatus(hAttributes, pDetails->status);
    K_TRY(TakeConfidences(eye, hAttributes));
    JoinMasks(occlusion, mask);
  }
  K_TRY(Encode(*pExtract, image, mask, eye, record));
  K_TRY(pExtract->useExternalBoundaries
            ? KEIrisQualityFromPoints(image, mask, eye, hAttributes)
            : KEIrisQualityToAttributes(image, mask, eye, pDetails->quality, hAttributes));
  record->quality = hAttributes->quality;
  const bool isGood = hAttributes->quality >= pSegment->qualityThreshold;
  K_TRY(KBiometricAttributesSetStatus(hAttributes, isGood ? Status::Ok : Status::BadObject));
  if (isGood) *phRecord = record.Detach();
  return 0;
}

KResult KEIrisCreateTemplate(const KEIrisExtractParams* pExtract, const KEIrisSegmentParams* pSegment,
                             HKImage hImage, KEImageType imageType, HKEAttributes hAttributes,
                             KBiometricStatus* pStatus) {
  K_NOT_NULL(pSegment);
  K_NOT_NULL(pExtract);
  K_NOT_NULL(pStatus);
  K_NOT_NULL(hAttributes);
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  KRef<KImage> mask;
  KEIrisDetails details;
  KRef<KERecord> record;
  if (imageType == KEImageType::CroppedAndMasked) {
    K_TRY(CreateMask(hImage, mask.Out()));
    MarkLidsOfMaskedImage(hImage, mask);
  }
  K_TRY(KEAttributesAttachTemplate(hAttributes, nullptr));  // of an earlier extraction
  K_TRY(KEIrisExtract(pExtract, pSegment, hImage, mask, hAttributes->position, &details, hAttributes,
                      record.Out()));
  *pStatus = hAttributes->status;
  if (*pStatus != Status::Ok) return 0;
  K_TRY(KEAttributesAttachTemplate(hAttributes, record));
  K_TRY(
      KEAttributesSetBoundaryPointsF(hAttributes, &hAttributes->inner, details.eye.inner, kEIrisPointCount));
  return KEAttributesSetBoundaryPointsF(hAttributes, &hAttributes->outer, details.eye.outer,
                                        kEIrisPointCount);
}

KResult KEIrisExtractSample(const KEIrisExtractParams& extractParams,
                            const KEIrisSegmentParams& segmentParams, HKIris hIris) {
  K_NOT_NULL(hIris);
  const KRef<KImage> source = hIris->image.Get();
  K_VALID(source, hIris);
  if (KEPositionIsBoth(hIris->position))
    return KErrorReportW(keInvalidOperation, u"The sample shows more than one eye", u"hIris");
  KInt32 objectCount;
  KRef<KEAttributes> attributes;
  KRef<KImage> image;
  Status status;
  K_TRY(KIrisGetObjectCount(hIris, &objectCount));
  if (objectCount == 0) {
    K_TRY(KEAttributesCreate(hIris->position, attributes.Out()));
  } else {
    K_TRY(KIrisGetObject(hIris, 0, attributes.Out()));
  }
  K_TRY(KImagesConvert(source, kpfGrayscale8U, nullptr, nullptr, image.Out()));
  K_TRY(KEIrisCreateTemplate(&extractParams, &segmentParams, image, hIris->imageType, attributes, &status));
  K_TRY(KBiometricAttributesAddOperations(attributes, KBiometricOperations::CreateTemplate));
  if (objectCount == 0) K_TRY(KIrisAddObject(hIris, attributes));
  return KBiometricSetStatus(hIris, status);
}

KResult KEIrisSegment(const KEIrisExtractParams* pExtract, const KEIrisSegmentParams* pSegment,
                      const KEIrisCreateParams* pCreate, HKImage hImage, KEImageType imageType,
                      HKEAttributes* phAttributes, KBiometricStatus* pStatus, HKImage* phImage) {
  K_NOT_NULL(pExtract);
  K_NOT_NULL(pSegment);
  K_NOT_NULL(pCreate);
  K_NOT_NULL(pStatus);
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  KRef<KEAttributes> attributes;
  KRef<KImage> image, mask, result;
  KEIrisDetails details;
  K_TRY(KEAttributesCreate(KEPosition::Unknown, attributes.Out()));
  K_TRY(Deinterlace(*pSegment, hImage, attributes, image.Out()));
  K_TRY(KEIrisSegmentImage(pSegment, image, pStatus, &details.eye, mask.Out(), &details.quality));
  if (*pStatus != Status::Ok) return 0;
  K_TRY(TakeConfidences(details.eye, attributes));
  if (phAttributes) K_TRY(KEIrisQualityToAttributes(image, mask, details.eye, details.quality, attributes));
  if (phImage) {
    K_TRY(KEIrisCreateImage(*pCreate, imageType, image, details.eye, pStatus, &attributes->cropRect,
                            result.Out()));
    if (*pStatus != Status::Ok) return 0;
    *phImage = result.Detach();
  }
  if (phAttributes) *phAttributes = attributes.Detach();
  return 0;
}
