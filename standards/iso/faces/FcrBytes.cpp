#include "standards/iso/common/BdifHead.h"
#include "standards/iso/common/BdifQualityBytes.h"
#include "standards/iso/faces/FCRecord.h"

namespace {

constexpr BdifHead head{0x46414300,  // "FAC"
                        u"Invalid FCRecord format identifier",
                        u"Invalid FCRecord version",
                        u"FCRecord saved length is less than expected",
                        nullptr,
                        u"FCRecord size is greater than expected"};
constexpr BdifQualityMessages qualityMessages{
    u"Face image Quality Block contains quality score with invalid value"};

bool Is30(const auto& face) { return face.edition.version == fcr30; }
bool IsAnsi(const auto& face) { return face.edition.standard == BdifStandard::Ansi; }

// From 0x80 on, codes are those of a vendor. `place` stands for the others.
auto OrVendor(auto& value, auto& vendorValue, auto place) {
  using T = std::remove_cvref_t<decltype(value)>;
  return BdifPlace{
      1, [=, &value, &vendorValue] { return value == T::Vendor ? BdifGet(vendorValue) : BdifGet(place); },
      [=, &value, &vendorValue](auto code) mutable {
        const bool isVendor = code >= 0x80;
        BdifSet(vendorValue, isVendor ? code : 0);
        if (isVendor)
          BdifSet(value, decltype(code)(T::Vendor));
        else
          BdifSet(place, code);
      }};
}
auto SourceType(auto& capture) {
  return OrVendor(capture.sourceType, capture.vendorSourceType, BdifIn<1>(capture.sourceType));
}

// ---- How it was taken ----

KResult CheckSourceType(auto& io, const FcrCapture& capture) {
  return io.Require(
      capture.sourceType <= BdifImageSourceType::Unknown || capture.sourceType == BdifImageSourceType::Vendor,
      u"FcrFaceImage saved SourceType value is invalid");
}

KResult CaptureBytes(auto& io, auto& face) {  // of 3.0
  auto& capture = face.capture;
  K_TRY(BdifCaptureDateTimeBytes(io, capture.dateAndTime));
  K_TRY(io.Require(BdifIsCaptureDateTimeValid(capture.dateAndTime),
                   u"FcrFaceView saved capture dateTime value is not valid"));
  K_TRY(io(SourceType(capture), capture.deviceVendorId, capture.deviceType));
  K_TRY(CheckSourceType(io, capture));
  const KResult result =
      BdifQualityBlocksBytes(io, face.qualityBlocks, face.edition.standard, qualityMessages);
  return result == keEndOfStream
             ? KErrorReportW(keFormat,
                             u"FcrFaceImage saved length is less than expected to read quality blocks")
             : result;
}

// ---- Whom it shows ----

KResult ExpressionBytes(BdifReader& io, FcrFaceImage& face) {  // and what else can be seen
  KUInt32 properties;
  KUInt16 code;
  K_TRY(io(BdifIn<3>(properties), code));
  K_TRY(FcrFaceImageSetProperties(&face, FcrPropertiesFromBits(face.edition, properties)));
  const bool isVendor = code >= 0x8000;
  if (!Is30(face))
    return FcrFaceImageSetExpression(&face, isVendor ? BdifFaceExpression::Vendor : BdifFaceExpression(code),
                                     {}, isVendor ? code : 0);
  const auto bits = isVendor ? BdifFaceExpressionBitMask::Vendor | BdifFaceExpressionBitMask::Specified
                             : BdifFaceExpressionBitMask(code);
  return FcrFaceImageSetExpression(&face, BdifFaceExpression::Unspecified, bits, isVendor ? code : 0);
}
KResult ExpressionBytes(BdifWriter& io, const FcrFaceImage& face) {
  const BdifExpression& own = face.person.expression;
  const KUInt64 code = own.vendorValue ? own.vendorValue : BdifGet(own.expression) | BdifGet(own.bitMask);
  return io(BdifIn<3>(FcrPropertiesToBits(face.edition, face.person.properties)), BdifIn<2>(code));
}

KResult CheckPose(const BdifReader& io, const FcrPerson& person) {
  const FcrPose &pose = person.pose, &uncertainty = person.poseUncertainty;
  const struct {
    KUInt8 code;
    const KWChar* invalid;
  } angles[] = {
      {pose.yaw, u"FcrFaceImage saved PoseAngleYaw value is invalid"},
      {pose.pitch, u"FcrFaceImage saved PoseAnglePitch value is invalid"},
      {pose.roll, u"FcrFaceImage saved PoseAngleRoll value is invalid"},
      {uncertainty.yaw, u"FcrFaceImage saved PoseAngleUncertaintyYaw value is invalid"},
      {uncertainty.pitch, u"FcrFaceImage saved PoseAngleUncertaintyPitch value is invalid"},
      {uncertainty.roll, u"FcrFaceImage saved PoseAngleUncertaintyRoll value is invalid"},
  };
  for (const auto& angle : angles) K_TRY(io.Require(angle.code <= fcrMaxPoseCode, angle.invalid));
  const KInt32 givenCount = (uncertainty.yaw != 0) + (uncertainty.pitch != 0) + (uncertainty.roll != 0);
  if (givenCount == 0 || givenCount == 3) return 0;
  return KErrorReportW(keArgument,
                       u"FcrFaceImage saved PoseAngleUncertainty neither all three value yaw, pitch and roll "
                       u"are zero nor neither of them is zero");
}
KResult CheckPose(const BdifWriter&, const FcrPerson&) { return 0; }

KResult PersonBytes(auto& io, auto& face) {
  auto& person = face.person;
  K_TRY(io(BdifCoded(FcrGenders(face.edition), person.gender),
           BdifCoded(FcrEyeColors(face.edition), person.eyeColor),
           BdifCoded(FcrHairColors(face.edition), person.hairColor)));
  K_TRY(io.Require(KEnumIsValid(person.gender), u"FcrFaceImage saved Gender value is invalid"));
  K_TRY(io.Require(KEnumIsValid(person.eyeColor), IsAnsi(face)
                                                      ? u"FcrFaceImage saved ANSI EyeColor value is invalid"
                                                      : u"FcrFaceImage saved ISO EyeColor value is invalid"));
  K_TRY(io.Require(KEnumIsValid(person.hairColor),
                   IsAnsi(face) ? u"FcrFaceImage saved ANSI HairColor value is invalid"
                                : u"FcrFaceImage saved ISO HairColor value is invalid"));
  if (Is30(face)) K_TRY(io(person.height));
  K_TRY(ExpressionBytes(io, face));
  for (auto* pPose : {&person.pose, &person.poseUncertainty})
    K_TRY(io(pPose->yaw, pPose->pitch, pPose->roll));
  return CheckPose(io, person);
}

// ---- Feature points ----

KResult PointBytes(auto& io, auto& point) {
  constexpr auto withDepth = BdifFaceFeaturePointType::Anthropometric3DLandmark;
  KUInt16 z = point.type == withDepth ? point.z : 0;
  K_TRY(io(point.type, point.code, point.x, point.y, z));
  io.Set(point.z, z);
  return io.Require(z == 0 || point.type == withDepth, u"FcrFaceImage saved feature point is invalid");
}

KResult PointsBytes(BdifReader& io, FcrFaceImage& face, KInt32 count) {
  constexpr KSizeType pointSize = 8;
  const KSizeType size = KSizeType(count) * pointSize;
  K_TRY(io.Require(size <= io.Rest(),
                   u"FcrFaceImage saved length is less than expected to read landmark points"));
  if (io.flags & FCR_SKIP_FEATURE_POINTS) {
    io.at += size;
    return 0;
  }
  K_TRY(face.featurePoints.SetCount(count));
  for (BdifFaceFeaturePoint& point : face.featurePoints) K_TRY(PointBytes(io, point));
  return 0;
}
KResult PointsBytes(BdifWriter& io, const FcrFaceImage& face, KInt32 count) {
  for (const auto& point : face.featurePoints.Span().first(KSizeType(count))) K_TRY(PointBytes(io, point));
  return 0;
}

// ---- The picture ----

KResult CheckPicture(auto& io, auto& face) {
  auto& picture = face.picture;
  K_TRY(io.Require(FcrIsFaceImageTypeValid(face.edition, picture.type),
                   u"FcrFaceImage saved FaceImageType value is invalid"));
  K_TRY(io.Require(FcrIsImageDataTypeValid(face.edition.version, picture.dataType),
                   u"FcrFaceImage saved ImageDataType value is invalid"));
  K_TRY(io.Require(FcrIsSizeValid(picture.type, picture.width, picture.height),
                   u"FcrFaceImage saved Width or Height value is invalid for the saved FaceImageType"));
  if (io.IsLenient() && FcrIsFrontal(picture.type) && picture.colorSpace == FcrImageColorSpace::Unspecified)
    io.Set(picture.colorSpace, FcrImageColorSpace::RGB_24_Bit);  // some passports leave it open
  K_TRY(io.Require(FcrIsColorSpaceValid(face.edition.version, picture.type, picture.colorSpace),
                   u"FcrFaceImage saved ImageColorSpace value is invalid"));
  return io.Require(FcrAreCompatible(picture.dataType, picture.colorSpace),
                    u"FCRecord saved ImageDataType and ImageColorSpace values are incompatible");
}

KResult PictureBytes(auto& io, auto& face) {
  auto& picture = face.picture;
  auto colorSpace = OrVendor(picture.colorSpace, picture.vendorColorSpace,
                             BdifCoded(FcrColorSpaces(face.edition), picture.colorSpace));
  KSizeType size = KBufferBytes(face.imageData).size();
  K_TRY(io(BdifCoded(FcrFaceImageTypes(face.edition), picture.type), picture.dataType, picture.width,
           picture.height));
  if (Is30(face)) {
    K_TRY(io(picture.samplingLevel, BdifIn<2>(picture.processing), BdifIn<1>(picture.crossReference),
             colorSpace));
    K_TRY(CheckPicture(io, face));
    K_TRY(io(BdifIn<4>(size)));
  } else {
    K_TRY(io(colorSpace, SourceType(face.capture), face.capture.deviceType, picture.quality));
    K_TRY(CheckPicture(io, face));
    K_TRY(CheckSourceType(io, face.capture));
    K_TRY(io.Require(picture.quality == 0, u"FcrFaceImage saved Quality value is invalid"));
    io.Set(size, io.Rest());
  }
  K_TRY(io.Require(size > 0, u"FcrFaceImage must have image data"));
  K_TRY(io.Data(size, face.imageData));
  return io.Require(io.Rest() == 0, u"3D Information Block and the 3D data Block are not supported");
}

// ---- Faces ----

KResult FaceBytes(auto& io, auto& face) {
  return io.Part(KUInt32(), 0, u"FcrFaceImage saved length is less than expected", [&](auto& part) {
    KInt32 pointCount = part.flags & FCR_SKIP_FEATURE_POINTS ? 0 : face.featurePoints.count;
    if (Is30(face)) K_TRY(CaptureBytes(part, face));
    K_TRY(part(BdifIn<2>(pointCount)));
    K_TRY(PersonBytes(part, face));
    K_TRY(PointsBytes(part, face, pointCount));
    return PictureBytes(part, face);
  });
}

bool ArePointsValid(const FcrFaceImage& face) {  // 3.0 takes any
  return Is30(face) || std::ranges::all_of(face.featurePoints,
                                           [&](auto& point) { return FcrFaceImageAllows(face, point); });
}

KResult FacesBytes(BdifReader& io, FCRecord& record, KInt32 count) {
  if (count == 0) return KErrorReportW(keFormat, u"FCRecord with zero face image count");
  for (KInt32 i = 0; i < (io.flags & FCR_FIRST_FACE_IMAGE_ONLY ? 1 : count); i++) {
    KRef<FcrFaceImage> face;
    K_TRY(FcrFaceImageCreate(record.edition.standard, record.edition.version, io.flags, face.Out()));
    K_TRY(FaceBytes(io, *face));
    K_TRY(io.Require(ArePointsValid(*face), u"FcrFaceImage saved feature point is invalid"));
    K_TRY(record.Attach(face));
  }
  return 0;
}
KResult FacesBytes(BdifWriter& io, const FCRecord& record, KInt32 count) {
  for (const KRef<BdifView>& view : record.views.Span().first(KSizeType(count))) {
    auto& face = static_cast<FcrFaceImage&>(*view);
    if (!io.IsMeasuring()) {
      if (KBufferBytes(face.imageData).empty())
        return KErrorReportW(keIndexOutOfRange, u"FcrFaceImage desn't have image data");
      K_TRY(FcrFaceImageValidate(&face));
      K_VALID_AS(io.flags & FCR_SKIP_FEATURE_POINTS || ArePointsValid(face), u"featurePoints");
    }
    K_TRY(FaceBytes(io, std::as_const(face)));
  }
  return 0;
}

// ---- The record ----

auto TemporalSemantics(auto& record) {  // a code, or from 4 on milliseconds
  using enum BdifFaceTemporalSemantics;
  return BdifPlace{2,
                   [&] {
                     return record.temporalSemantics == NumberOfMilliseconds
                                ? BdifGet(record.temporalSemanticsInMilliseconds)
                                : BdifGet(record.temporalSemantics);
                   },
                   [&](auto stored) {
                     const bool isInterval = stored >= KUInt64(NumberOfMilliseconds) &&
                                             stored < KUInt64(RegularIntervalsExceedingFFFE);
                     BdifSet(record.temporalSemantics, isInterval ? KUInt64(NumberOfMilliseconds) : stored);
                     BdifSet(record.temporalSemanticsInMilliseconds, isInterval ? stored : 0);
                   }};
}

KResult BodyBytes(auto& io, auto& record) {
  KInt32 count = io.flags & FCR_FIRST_FACE_IMAGE_ONLY ? 1 : record.views.count;
  KUInt8 certificationFlag = 0;
  K_TRY(io(BdifIn<2>(count)));
  if (record.edition.version == fcr30) K_TRY(io(certificationFlag, TemporalSemantics(record)));
  return FacesBytes(io, record, count);
}

KResult Read(BdifReader& io, BdifStandard standard, HFCRecord* phRecord) {
  const KUInt8* const pStart = io.at;
  KVersion version;
  KUInt32 length;
  KRef<FCRecord> record;
  K_TRY(BdifHeadBytes(io, head, '0', version));
  if (version != fcr10 && (version != fcr30 || standard == BdifStandard::Ansi))
    return KErrorReportW(keNotSupported, u"FCRecord version is not supported");
  K_TRY(FCRecordCreate(standard, version, io.flags, record.Out()));
  K_TRY(io(length));
  K_TRY(io.Require(length >= (version == fcr10 ? 57 : 79), head.tooShort));
  K_TRY(BdifReadBody(io, head, pStart, length, [&](BdifReader& body) { return BodyBytes(body, *record); }));
  *phRecord = record.Detach();
  return 0;
}

}  // namespace

KResult FCRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                                 BdifStandard standard, KSizeType* pSize, HFCRecord* phRecord) {
  K_NOT_NULL(phRecord);
  K_NOT_NULL(pBuffer);
  return BdifReadMemory(pBuffer, bufferSize, flags, pSize,
                        [&](BdifReader& io) { return Read(io, standard, phRecord); });
}

KResult FCRecordCreateFromBuffer(HKBuffer hBuffer, KUInt32 flags, BdifStandard standard, KSizeType* pSize,
                                 HFCRecord* phRecord) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(hBuffer);
  return FCRecordCreateFromMemory(hBuffer->ptr, hBuffer->size, flags, standard, pSize, phRecord);
}

KResult FCRecord::Write(BdifWriter& io) const {
  constexpr KInt32 lengthStart = 8;
  if (views.count == 0)
    return KErrorReportW(keInvalidOperation, u"FCRecord must have at least one face image");
  if (edition.version == fcr30 && views.count > 1 && !(io.flags & FCR_FIRST_FACE_IMAGE_ONLY) &&
      temporalSemantics == BdifFaceTemporalSemantics::OneRepresentationIsPresent)
    return KErrorReportW(keFailed,
                         u"Termporal semantics must be set when more than one representation is present");
  K_TRY(BdifHeadBytes(io, head, '0', edition.version));
  return io.Part(KUInt32(), lengthStart, nullptr, [&](auto& body) { return BodyBytes(body, *this); });
}
