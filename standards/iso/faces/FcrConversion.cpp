#include "standards/iso/faces/FcrConversion.h"

namespace {

constexpr bool IsAnsi(const BdifEdition& edition) { return edition.standard == BdifStandard::Ansi; }

// ---- The person ----

BdifEyeColor ConvertEyeColor(BdifEyeColor value, const BdifEdition& target) {
  if (FcrEyeColors(target).Has(value)) return value;
  return IsAnsi(target) ? BdifEyeColor::Unknown : BdifEyeColor::Brown;
}

BdifHairColor ConvertHairColor(BdifHairColor value, const BdifEdition& target) {
  using enum BdifHairColor;
  if (FcrHairColors(target).Has(value)) return value;
  return value == Sandy ? Blonde : value == Auburn ? Brown : value == Strawberry ? Red : Unknown;
}

BdifFaceProperties ConvertProperties(BdifFaceProperties value, const BdifEdition& target) {
  using enum BdifFaceProperties;
  if (!KHas(value, Specified) && !IsAnsi(target)) return NotSpecified;
  if (!IsAnsi(target)) value = value & ~BothEyePatch;
  if (target.version == fcr10) value = value & BdifFaceProperties(KInt32(HeadCoverings) - 1);
  return (value & ~Specified) == NotSpecified ? NotSpecified : value;
}

KResult ConvertPerson(FcrPerson& person, const BdifEdition& source, const BdifEdition& target) {
  person.eyeColor = ConvertEyeColor(person.eyeColor, target);
  person.hairColor = ConvertHairColor(person.hairColor, target);
  person.properties = ConvertProperties(person.properties, target);
  person.height = 0;
  return BdifFaceExpressionConvert(source.version, BdifExpression(person.expression), target.standard,
                                   target.version, &person.expression);
}

// ---- The picture ----

KResult ConvertPicture(FcrPicture& picture, const BdifEdition& source, const BdifEdition& target) {
  const bool isOther = IsAnsi(source) && picture.type == FcrFaceImageType::Other;  // ISO means another one
  if (isOther || !FcrIsFaceImageTypeValid(target, picture.type)) picture.type = FcrFaceImageType::Basic;
  if (!FcrIsImageDataTypeValid(target.version, picture.dataType))
    return KErrorReportW(keFailed, u"Image data type is not supprted in given version");
  if (!FcrIsColorSpaceValid(target.version, FcrFaceImageType::Basic, picture.colorSpace))
    picture.colorSpace = FcrImageColorSpace::Other;
  picture.samplingLevel = {};
  picture.processing = {};
  picture.crossReference = 0;
  return 0;
}

void ConvertCapture(FcrCapture& capture, const BdifEdition& source, const BdifEdition& target) {
  capture.dateAndTime = {};
  capture.deviceVendorId = 0;
  if (source.version != target.version && capture.sourceType == BdifImageSourceType::Unknown)
    capture.sourceType = BdifImageSourceType::Unspecified;
}

KResult CopyPoints(const FcrFaceImage& source, FcrFaceImage& face) {
  if (source.edition == face.edition) return face.featurePoints.CopyFrom(source.featurePoints);
  for (const BdifFaceFeaturePoint& point : source.featurePoints)
    if (point.type == BdifFaceFeaturePointType::Point2D && FcrFaceImageAllows(face, point))
      K_TRY(face.featurePoints.Add(point));
  return 0;
}

}  // namespace

KResult FcrFaceImageConvert(HFCRecord hRecord, HFcrFaceImage hSrcFaceImage, KUInt32,
                            HFcrFaceImage* phFaceImage) {
  K_NOT_NULL(hSrcFaceImage);
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phFaceImage);
  const BdifEdition &from = hSrcFaceImage->edition, &to = hRecord->edition;
  KRef<FcrFaceImage> face;
  K_TRY(FcrFaceImageCreate(to.standard, to.version, hRecord->flags, face.Out()));
  face->capture = hSrcFaceImage->capture;
  face->person = hSrcFaceImage->person;
  face->picture = hSrcFaceImage->picture;
  if (from == to) {
    K_TRY(face->qualityBlocks.CopyFrom(hSrcFaceImage->qualityBlocks));
  } else {
    ConvertCapture(face->capture, from, to);
    K_TRY(ConvertPerson(face->person, from, to));
    K_TRY(ConvertPicture(face->picture, from, to));
  }
  K_TRY(CopyPoints(*hSrcFaceImage, *face));
  K_TRY(BdifClone<KBuffer>(hSrcFaceImage->imageData, &face->imageData));
  *phFaceImage = face.Detach();
  return 0;
}

KResult FCRecordConvert(HFCRecord hSrcRecord, KUInt32 flags, BdifStandard standard, KVersion version,
                        HFCRecord* phRecord) {
  K_NOT_NULL(hSrcRecord);
  K_NOT_NULL(phRecord);
  if (standard == BdifStandard::Ansi && version == fcr30)
    return KErrorReportW(keNotImplemented, u"Ansi standard is not supported in version 3.0.");
  KRef<FCRecord> record;
  K_TRY(FCRecordCreate(standard, version, flags, record.Out()));
  if (hSrcRecord->edition.version == version) {
    record->temporalSemantics = hSrcRecord->temporalSemantics;
    record->temporalSemanticsInMilliseconds = hSrcRecord->temporalSemanticsInMilliseconds;
  }
  for (const KRef<BdifView>& source : hSrcRecord->views) {
    KRef<FcrFaceImage> face;
    K_TRY(FcrFaceImageConvert(record, static_cast<HFcrFaceImage>(&*source), 0, face.Out()));
    K_TRY(record->Attach(face));
  }
  *phRecord = record.Detach();
  return 0;
}

KResult FCRecord::Clone(HKObject* phClone) {
  HFCRecord hClone;
  K_TRY(FCRecordConvert(this, flags, edition.standard, edition.version, &hClone));
  *phClone = hClone;
  return 0;
}
