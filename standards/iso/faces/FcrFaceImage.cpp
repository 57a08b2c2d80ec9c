#include "standards/iso/faces/FcrFaceImage.h"

#include "core/object/KType.h"
#include "standards/iso/faces/FCRecord.h"

namespace {

// ---- Which edition has what ----

KResult In10(const BdifEdition& edition) {
  if (edition.version == fcr10) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FcrFaceImage version 1.0.");
}
KResult In30(const BdifEdition& edition) {
  if (edition.version == fcr30) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FcrFaceImage version 3.0.");
}
KResult BlocksIn30(const BdifEdition& edition, BdifAccess access) {
  using enum BdifAccess;
  return access == Count || access == Capacity || access == Removal ? KResult(0) : In30(edition);
}
KResult Always(const BdifEdition&, BdifAccess) { return 0; }

// ---- What values may be ----

KResult CheckGender(HFcrFaceImage hFaceImage, BdifGender value) {
  K_VALID(FcrGenders(hFaceImage->edition).Has(value), value);
  return 0;
}
KResult CheckEyeColor(HFcrFaceImage hFaceImage, BdifEyeColor value) {
  K_VALID(FcrEyeColors(hFaceImage->edition).Has(value), value);
  return 0;
}
KResult CheckHairColor(HFcrFaceImage hFaceImage, BdifHairColor value) {
  K_VALID(FcrHairColors(hFaceImage->edition).Has(value), value);
  return 0;
}
KResult CheckProperties(HFcrFaceImage hFaceImage, BdifFaceProperties value) {
  K_VALID(FcrArePropertiesValid(hFaceImage->edition, value), value);
  return 0;
}
KResult CheckPose(HFcrFaceImage, KUInt8 value) {
  K_IN_RANGE(value, 0, fcrMaxPoseCode);
  return 0;
}
KResult CheckFaceImageType(HFcrFaceImage hFaceImage, FcrFaceImageType value) {
  K_ARGUMENT(FcrIsFaceImageTypeValid(hFaceImage->edition, value), value, keArgumentOutOfRange,
             "is out of range");
  return 0;
}
KResult CheckImageDataType(HFcrFaceImage hFaceImage, FcrImageDataType value) {
  K_ARGUMENT(FcrIsImageDataTypeValid(hFaceImage->edition.version, value), value, keArgumentOutOfRange,
             "is out of range");
  return 0;
}
KResult CheckProcessing(HFcrFaceImage, BdifFacePostAcquisitionProcessing value) {
  K_ARGUMENT(BdifFits(BdifGet(value), 16), value, keArgumentOutOfRange, "is out of range");
  return 0;
}
KResult CheckCrossReference(HFcrFaceImage, KUInt16 value) {
  K_IN_RANGE(value, 0, 255);
  return 0;
}
KResult CheckQuality(HFcrFaceImage, KUInt16 value) {
  K_IN_RANGE(value, 0, 0);
  return 0;
}

KResult CheckQualityBlock(HFcrFaceImage hFaceImage, const BdifQualityBlock& value, KInt32 index, bool isNew) {
  const BdifStandard standard = hFaceImage->edition.standard;
  if (!BdifIsQualityScoreValid(value.score, standard))
    return KErrorReportW(keArgument, u"pValue is invalid", u"pValue");
  return BdifQualityBlocksCheckPlace(hFaceImage->qualityBlocks, standard, value, index, isNew);
}

KResult CheckFeaturePoint(HFcrFaceImage hFaceImage, const BdifFaceFeaturePoint& value, KInt32, bool isNew) {
  if (!FcrFaceImageAllows(*hFaceImage, value))
    return KErrorReportW(keArgument, u"Value pValue points to is invalid", u"pValue");
  if (isNew && hFaceImage->featurePoints.count >= FCRFI_MAX_FEATURE_POINT_COUNT)
    return KErrorReportW(keInvalidOperation,
                         u"FcrFaceImage already contains FCRFI_MAX_FEATURE_POINT_COUNT feature points");
  return 0;
}

}  // namespace

FCR_FACE_IMAGE_FIELDS(K_GETTER, K_FIELD, FcrFaceImage, hFaceImage)

K_COLLECTION(FcrFaceImage, hFaceImage, QualityBlock, QualityBlocks, BdifQualityBlock,
             hFaceImage->qualityBlocks, BlocksIn30, CheckQualityBlock)
K_COLLECTION(FcrFaceImage, hFaceImage, FeaturePoint, FeaturePoints, BdifFaceFeaturePoint,
             hFaceImage->featurePoints, Always, CheckFeaturePoint)

static constexpr KMember properties[] = {
    FCR_FACE_IMAGE_FIELDS(K_GETTER_ROW, K_FIELD_ROW, FcrFaceImage, hFaceImage)  //
};
static constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(FcrFaceImage, QualityBlock, QualityBlocks),
    K_COLLECTION_OF(FcrFaceImage, FeaturePoint, FeaturePoints),
};
static constexpr KMethod constructors[] = {KMethodOf<FcrFaceImageCreate>(u"FcrFaceImageCreate")};
K_OBJECT_TYPE(FcrFaceImage, KObject, .upperName = u"FCR_Face_Image", .constructors = constructors,
              .properties = properties, .collections = collections, .ownerTypeOf = FCRecordTypeOf)

KResult FcrFaceImageCreate(BdifStandard standard, KVersion version, KUInt32 flags,
                           HFcrFaceImage* phFaceImage) {
  K_NOT_NULL(phFaceImage);
  K_TRY(FcrCheckEdition(standard, version));
  KRef<FcrFaceImage> face;
  K_TRY(KCreate(face.Out()));
  face->edition = {standard, version};
  face->flags |= flags & FCR_NO_POINT_BOUNDS_CHECK;
  *phFaceImage = face.Detach();
  return 0;
}

KResult FcrFaceImageSetExpression(HFcrFaceImage hFaceImage, BdifFaceExpression expression,
                                  BdifFaceExpressionBitMask expressionBitMask, KUInt16 vendorValue) {
  using Bits = BdifFaceExpressionBitMask;
  constexpr Bits none = Bits(0), own = Bits::Vendor | Bits::Specified;
  K_NOT_NULL(hFaceImage);
  const bool is30 = hFaceImage->edition.version == fcr30, hasExpression = expression != BdifFaceExpression(0),
             hasBits = expressionBitMask != none;
  if (hasExpression && hasBits)
    return KErrorReportW(keArgument,
                         u"BdifFaceExpression or BdifFaceExpressionBitMask must be set as unspecified");
  if (is30 ? hasExpression : hasBits)
    return KErrorReportW(keArgument, u"Not usable face expression is set for given version");
  const bool isVendor = expression == BdifFaceExpression::Vendor || KHas(expressionBitMask, Bits::Vendor);
  K_VALID_AS(is30 ? KEnumIsValid(expressionBitMask) && (!isVendor || (expressionBitMask & own) == own)
                  : KEnumIsValid(expression) && expression != BdifFaceExpression::Unknown,
             u"value");
  if (isVendor)
    K_IN_RANGE(vendorValue, 0x8000, 0xFFFF);
  else
    K_ARGUMENT(vendorValue == 0, vendorValue, keArgument, "is not zero");
  return KSet(hFaceImage, hFaceImage->person.expression,
              {expression, hasBits ? expressionBitMask | Bits::Specified : none, vendorValue},
              is30 ? u"ExpressionBitMask" : u"Expression");
}

bool FcrFaceImageAllows(const FcrFaceImage& face, const BdifFaceFeaturePoint& point) {
  return FcrIsFeaturePointValid(face.edition.version, point) &&
         (face.flags & FCR_NO_POINT_BOUNDS_CHECK ||
          (point.x < face.picture.width && point.y < face.picture.height));
}

// ---- Before a face is saved ----

namespace {

struct Turn {  // how far a head may be turned to either side
  KUInt8 lastCode, firstNegativeCode;

  bool Has(KUInt8 code) const { return code <= lastCode || code >= firstNegativeCode; }
};

KResult CheckFrontal(const FcrFaceImage& face) {
  using enum BdifFacePostAcquisitionProcessing;
  constexpr auto allowed = Rotated | Cropped | Downsampled | MultiplyCompressed;
  if ((face.picture.processing & ~allowed) != NoPostAcquisitionProcessing)
    return KErrorReportW(keArgument,
                         u"Post-acquisition processing and faceImageType values are incompatible");
  const FcrPose& pose = face.person.pose;
  constexpr Turn small{3, 178}, large{5, 177};
  return small.Has(pose.yaw) && small.Has(pose.pitch) &&
                 (face.edition.version == fcr30 ? large : small).Has(pose.roll)
             ? KResult(0)
             : KErrorReportW(keArgument, u"PoseAngle and faceImageType values are incompatible");
}

KResult CheckPostProcessed(const FcrFaceImage& face) {
  const FcrPicture& picture = face.picture;
  if (picture.processing == BdifFacePostAcquisitionProcessing::NoPostAcquisitionProcessing)
    return KErrorReportW(keArgument,
                         u"Post-acquisition processing and faceImageType values are incompatible");
  if (picture.crossReference == 0)
    return KErrorReportW(keArgument,
                         u"With post-processed frontal face type, cross reference value shall not be zero");
  const KRef<FCRecord> hRecord = BdifViewRecord<FCRecord>(face);
  K_NOT_NULL(hRecord);
  if (picture.crossReference > hRecord->views.count || hRecord->views[picture.crossReference - 1] == &face)
    return KErrorReportW(keArgument, u"Cross reference value is invalid");
  const auto& original = static_cast<const FcrFaceImage&>(*hRecord->views[picture.crossReference - 1]);
  if (original.picture.type == FcrFaceImageType::PostProcessedFrontal)
    return KErrorReportW(keArgument,
                         u"Cross reference value of post-processed FcrFaceImage references to another "
                         u"post-processed FcrFaceImage");
  return 0;
}

}  // namespace

KResult FcrFaceImageValidate(HFcrFaceImage hFaceImage) {
  K_NOT_NULL(hFaceImage);
  const FcrPicture& picture = hFaceImage->picture;
  if (picture.type >= FcrFaceImageType::Basic3D)
    return KErrorReportW(keArgument, u"3D FaceImage type is not supported");
  if (!hFaceImage->imageData)
    return KErrorReportW(keArgument, u"Specified FcrFaceImage doesn't have hImageData");
  if (!FcrIsSizeValid(picture.type, picture.width, picture.height))
    return KErrorReportW(keArgument, u"width or height is invalid for the specified faceImageType");
  K_VALID_AS(FcrIsColorSpaceValid(hFaceImage->edition.version, picture.type, picture.colorSpace),
             u"imageColorSpace");
  if (!FcrAreCompatible(picture.dataType, picture.colorSpace))
    return KErrorReportW(keArgument, u"Specified imageDataType and imageColorSpace values are incompatible");
  if (FcrIsFrontal(picture.type)) return CheckFrontal(*hFaceImage);
  return picture.type == FcrFaceImageType::PostProcessedFrontal ? CheckPostProcessed(*hFaceImage)
                                                                : KResult(0);
}
