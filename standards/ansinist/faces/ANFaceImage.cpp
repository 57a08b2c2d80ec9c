#include "standards/ansinist/faces/ANFaceImage.h"

#include <algorithm>

namespace {

#define STAYS_NOT(name) \
  u"Can not change version of the Type-10 record because " name u" field " \
  u"value is invalid in the specified version"
constexpr ANRefusal notACode{keArgumentEnum, u"value is an invalid enum value", u"value"};
constexpr KWChar badFormat[] = u"an invalid format", badValue[] = u"invalid value";

template <KInt32 low, KInt32 high>
bool IsWithin(KInt32 value) {
  return value >= low && value <= high;
}
bool IsCode(auto value) { return KEnumIsValid(value); }

// ---- SAP, TMC ----

struct Profile {
  KInt32 code;
  KVersion since;
};
constexpr Profile profiles[] = {{0, an21},  {1, an21},  {10, an21}, {11, an21}, {12, an21}, {13, an21},
                                {14, an21}, {15, an21}, {20, an21}, {30, an21}, {32, an50}, {40, an21},
                                {42, an50}, {50, an21}, {51, an21}, {52, an50}};
constexpr ANItem profileItems[] = {
    ANOnlyItemOf<ANNumber, KInt32, ANSubjectAcquisitionProfileIsAvailable>(badFormat, badValue)};
constexpr ANItem markupItems[] = {ANOnlyItemOf<ANNumber, KInt32, IsWithin<1, 5>>(badValue)};

// ---- FIP, FPFI ----

constexpr KNamedValue positions[] = {{u"", 0}, {u"S", 1}, {u"H", 2}, {u"F", 3}, {u"N", 4}, {u"X", 5}};

template <KInt32 sizeField>  // 5.0 counts from 1
bool IsPlace(KUInt32 value, const ANContext& context) {
  const KInt64 first = context.version == an50, size = ANNumberIn(context.record, sizeField);
  return value >= first && (!context.isStored || size < 0 || value < size + first);
}
#define COORDINATE(field, size, name)                                                                       \
  ANItemOf<ANNumber, &ANFaceImageBoundingBox::field, IsPlace<size>>(u"invalid " name u" coordinate format", \
                                                                    u"invalid " name u" coordinate value")
constexpr ANItem boxItems[] = {
    COORDINATE(left, anWidthField, u"left horizontal"), COORDINATE(right, anWidthField, u"right horizontal"),
    COORDINATE(top, anHeightField, u"top vertical"), COORDINATE(bottom, anHeightField, u"bottom vertical"),
    ANItemOf<ANCode<positions>, &ANFaceImageBoundingBox::position, IsCode<ANFacePosition>>(
        u"invalid bounding box head position code format")};

// ---- DIST, LAF ----

constexpr KNamedValue distortions[] = {{u"Barrel", 1}, {u"Inflated", 2}, {u"Pincushion", 3}};
constexpr KNamedValue measurements[] = {{u"E", 1}, {u"C", 2}};
constexpr KNamedValue severities[] = {{u"Mild", 1}, {u"Moderate", 2}, {u"Severe", 3}};
constexpr ANItem distortionItems[] = {
    ANItemOf<ANCode<distortions>, &ANDistortion::code, IsCode<ANDistortionCode>>(
        u"invalid distortion code format", u"invalid distortion code value"),
    ANItemOf<ANCode<measurements>, &ANDistortion::measurementCode, IsCode<ANDistortionMeasurementCode>>(
        u"invalid measurement code format", u"invalid measurement code value"),
    ANItemOf<ANCode<severities>, &ANDistortion::severityCode, IsCode<ANDistortionSeverityCode>>(
        u"invalid severity code format", u"invalid severity code value"),
};
constexpr KNamedValue artifacts[] = {{u"F", 1}, {u"H", 2}, {u"R", 3}};
constexpr ANItem artifactItems[] = {
    ANOnlyItemOf<ANCode<artifacts>, ANLightingArtifact, IsCode<ANLightingArtifact>>(badFormat, badValue)};

// ---- POS, POA, SPA ----

constexpr KNamedValue poses[] = {{u"F", 1}, {u"R", 2}, {u"L", 3}, {u"A", 4}, {u"D", 5}};
constexpr ANItem poseItems[] = {
    ANOnlyItemOf<ANCode<poses>, ANSubjectPose, [](ANSubjectPose value, KVersion version) {
      return value >= ANSubjectPose::FullFaceFrontal &&
             value <= (version < an40 ? ANSubjectPose::Angled : ANSubjectPose::Determined_3D);
    }>(badValue)};
constexpr ANItem offsetItems[] = {
    ANOnlyItemOf<ANNumber, KInt32, IsWithin<-180, 180>>(u"an invalid format in Type-10 record", badValue)};

using Angles = ANPoseAngles;
#define SPA u"SPA field has "
#define UNCERTAINTY(field, name)                                                     \
  ANItemOf<ANMaybe<ANNumber, -1>, &Angles::field##Uncertainty, IsWithin<-180, 180>>( \
      SPA u"invalid " name u" uncertainty format", SPA u"invalid " name u" value")
constexpr ANItem angleItems[] = {ANItemOf<ANNumber, &Angles::yaw, IsWithin<-180, 180>>(
                                     SPA u"invalid yaw format", SPA u"invalid yaw value"),
                                 ANItemOf<ANNumber, &Angles::pitch, IsWithin<-90, 90>>(
                                     SPA u"invalid pitch format", SPA u"invalid pitch value"),
                                 ANItemOf<ANNumber, &Angles::roll, IsWithin<-180, 180>>(
                                     SPA u"invalid roll format", SPA u"invalid roll value"),
                                 UNCERTAINTY(yaw, u"yaw"),
                                 UNCERTAINTY(pitch, u"pitch"),
                                 UNCERTAINTY(roll, u"roll")};

bool AreUncertainties(const Angles& value, KInt32 most) {
  const KInt32 all[] = {value.yawUncertainty, value.pitchUncertainty, value.rollUncertainty};
  const auto isNone = [](KInt32 angle) { return angle == -1; };
  return std::ranges::all_of(all, isNone) ||
         std::ranges::all_of(all, [most](KInt32 angle) { return angle >= 0 && angle <= most; });
}
const KWChar* FaultOfAngleTexts(const ANTexts& texts, const ANContext& context) {
  return texts.count == 6 || (texts.count == 3 && context.version >= an50) ? nullptr
                                                                           : SPA u"an invalid format";
}
const KWChar* FaultOfAngles(const Angles& value) {
  const bool hasYaw = value.yawUncertainty != -1, hasPitch = value.pitchUncertainty != -1,
             hasRoll = value.rollUncertainty != -1;
  if (hasYaw != hasPitch || hasYaw != hasRoll)
    return u"Subject's pose uncertainties in degrees must be all set or NOT set in SPA field";
  return ANHolds(ANPoseAnglesIsValid, &value) ? nullptr : u"SPA field is invalid";
}
void LoosenAngles(ANTexts& texts, const ANContext& context) {
  Angles value;
  anPoseAngles.Read(texts, &value);
  if (context.version > an40 || texts.count < 6 || !anPoseAngles.Means(texts, &value) ||
      !ANHolds(ANPoseAnglesIsValidUnsigned, &value))
    return;
  (void)ANPoseAnglesFromUnsigned(&value, &value);
  if (anPoseAngles.Write(&value, &texts) < 0) throw std::bad_alloc();  // nothing else can fail
}

// ---- PAS ----

template <bool isOld>
constexpr KNamedValue sources[] = {{u"UNKNOWN PHOTO", 1},
                                   {u"DIGITAL CAMERA", 2},
                                   {u"SCANNER", 3},
                                   {u"UNKNOWN VIDEO", 4},
                                   {isOld ? u"ANALOGUE VIDEO" : u"ANALOG VIDEO", 5},
                                   {u"DIGITAL VIDEO", 6},
                                   {u"UNSPECIFIED", 7},
                                   {u"TYPE20", 8},
                                   {u"OTHER", 9},
                                   {u"VENDOR", 128}};
template <bool isOld>
constexpr ANItem sourceItems[] = {
    ANItemOf<ANCode<sources<isOld>>, &ANImageSourceType::value>(u"has invalid format"),
    ANItemOf<ANPlainText, &ANImageSourceType::vendorValue>()};

bool HasWrongCount(const ANTexts& texts) {  // until 4.0, only a vendor's source has a text
  BdifImageSourceType source;
  return ANCode<sources<true>>::Read(texts[0], source) &&
         texts.count != (source == BdifImageSourceType::Vendor ? 2 : 1);
}
const KWChar* FaultOfSource(const ANImageSourceType& value, KVersion version) {
  if (ANHolds(ANImageSourceTypeIsValid, &value, version)) return nullptr;
  return value.value == BdifImageSourceType::Vendor ? u"has invalid vendor value" : u"has invalid value";
}
constexpr ANLayout SourceLayout(std::span<const ANItem> items) {
  return {
      .items = items,
      .value = &KValueOperationsOf<ANImageSourceType>,
      .frame = u"PAS field {S}",
      .badCount = u"has an invalid format",
      .hasAllItems = true,
      .errorCode = keArgumentFormat,
      .faultOf = ANFaultOf<FaultOfSource>,
      .notAvailable = u"PAS field is not available in the Type-10 record",
  };
}

// ---- ITX ----

constexpr KNamedValue transforms[] = {
    {u"AGE", 0x200},       {u"AXIS", 0x10000},     {u"COLORSHIFT", 0x20000}, {u"CONTRAST", 0x40},
    {u"CROP", 0x2},        {u"DIST", 0x40000},     {u"DOWNSAMPLE", 0x4},     {u"GRAY", 0x80000},
    {u"ILLUM", 0x100000},  {u"IMGFUSE", 0x200000}, {u"INTERPOLATE", 0x20},   {u"MULTCOMP", 0x10},
    {u"MULTIVIEW", 0x100}, {u"POSE", 0x80},        {u"ROTATE", 0x1},         {u"SNIR", 0x400000},
    {u"SUPERRES", 0x400},  {u"WHITE", 0x8}};
constexpr ANItem transformItems[] = {
    ANOnlyItemOf<ANCode<transforms>, KUInt32, [](KUInt32 value) { return !(value & 0xFF80F800); }>(badFormat,
                                                                                                   badValue)};

constexpr KMember angleFields[] = {
    KFieldOf<&Angles::yaw>(u"Yaw"),
    KFieldOf<&Angles::pitch>(u"Pitch"),
    KFieldOf<&Angles::roll>(u"Roll"),
    KFieldOf<&Angles::yawUncertainty>(u"YawUncertainty"),
    KFieldOf<&Angles::pitchUncertainty>(u"PitchUncertainty"),
    KFieldOf<&Angles::rollUncertainty>(u"RollUncertainty"),
};
constexpr KMember distortionFields[] = {
    KFieldOf<&ANDistortion::code>(u"Code"),
    KFieldOf<&ANDistortion::measurementCode>(u"MeasurementCode"),
    KFieldOf<&ANDistortion::severityCode>(u"SeverityCode"),
};
constexpr KMember sourceFields[] = {
    KFieldOf<&ANImageSourceType::value>(u"Value"),
    KFieldOf<&ANImageSourceType::vendorValue>(u"VendorValue"),
};

}  // namespace

K_ENUM_TYPE(ANSubjectPose)
K_ENUM_TYPE(ANFacePosition)
K_ENUM_TYPE(ANDistortionCode)
K_ENUM_TYPE(ANDistortionMeasurementCode)
K_ENUM_TYPE(ANDistortionSeverityCode)
K_ENUM_TYPE(ANLightingArtifact)
K_STRUCT_TYPE(ANPoseAngles, .fields = angleFields)
K_STRUCT_TYPE(ANDistortion, .fields = distortionFields)
K_STRUCT_TYPE(ANImageSourceType, .fields = sourceFields)

constexpr ANLayout anAcquisitionProfile{
    .items = profileItems,
    .value = &KValueOperationsOf<KInt32>,
    .frame = u"SAP field has {S}",
    .errorCode = keArgumentFormat,
    .refusal = {keArgument, u"value is invalid", u"value"},
    .notAvailable = u"SAP field is not available in the Type-10 record",
};
constexpr ANLayout anMarkupCollection{
    .items = markupItems,
    .value = &KValueOperationsOf<KInt32>,
    .frame = u"Tiered markup collection (TMC) field has {S}",
    .errorCode = keArgumentFormat,
    .refusal = notACode,
    .notAvailable = u"Tiered markup collection is not available in the Type-10 record for specified version",
};
constexpr ANLayout anBoundingBox{
    .items = boxItems,
    .value = &KValueOperationsOf<ANFaceImageBoundingBox>,
    .frame = u"Face image bounding box coordinates(FIP) field has {S}",
    .errorCode = keArgumentFormat,
    .notValidInVersion = STAYS_NOT(u"FIP"),
    .notAvailable =
        u"Face image bounding box coordinates are not not available in the Type-10 record for "
        u"specified version",
};
constexpr ANLayout anImagePath{
    .items = anBoundaryItems,
    .value = &KValueOperationsOf<ANBoundaryCode>,
    .frame = u"Face image path coordinates(FPFI) field {S} in Type-10 record",
    .badCount = anBadOutlineSize,
    .faultOfTexts = ANFaultOfBoundaryTexts,
    .group = &anBoundaryPoints,
    .groupFull = u"Type-10 record already contains maximal allowed number of Face image path coordinates",
    .noOwner = u"Image path boundary code must be set first in the Type-10 record",
    .errorCode = keArgumentFormat,
    .refusal = notACode,
    .notAvailable = u"Face image path coordinates are not available in the Type-10 record",
};
constexpr ANLayout anDistortion{
    .items = distortionItems,
    .value = &KValueOperationsOf<ANDistortion>,
    .frame = u"Distortion (DIST) field has {S}",
    .errorCode = keArgumentFormat,
    .notAvailable = u"Distortion field is not not available in the Type-10 record for specified version",
};
constexpr ANLayout anLightingArtifacts{
    .items = artifactItems,
    .value = &KValueOperationsOf<ANLightingArtifact>,
    .frame = u"Subfield of LAF field has {S}",
    .errorCode = keArgumentFormat,
    .refusal = notACode,
    .limit = ANAtMost<3>,
    .tooMany = u"Lighting artifacts (LAF) field has an invalid format",
    .full = u"Type-10 record already contains maximal allowed number of lighting artifacts",
    .notAvailable = u"Lighting artifacts are not available in the Type-10 record for specified version",
};
constexpr ANLayout anSubjectPose{
    .items = poseItems,
    .value = &KValueOperationsOf<ANSubjectPose>,
    .frame = u"POS field has {S}",
    .errorCode = keArgumentFormat,
    .refusal = notACode,
    .notValidInVersion = STAYS_NOT(u"POS"),
};
constexpr ANLayout anPoseOffset{
    .items = offsetItems,
    .value = &KValueOperationsOf<KInt32>,
    .frame = u"POA field has {S}",
    .errorCode = keArgumentFormat,
    .refusal = {keArgument, u"Value value points to is invalid", u"value"},
};
constexpr ANLayout anPoseAngles{
    .items = angleItems,
    .value = &KValueOperationsOf<ANPoseAngles>,
    .frame = u"{S}",
    .badCount = SPA u"an invalid format",
    .faultOfTexts = FaultOfAngleTexts,
    .leastItems = 3,
    .hasAllItems = true,
    .errorCode = keArgumentFormat,
    .faultOf = ANFaultOf<FaultOfAngles>,
    .loosen = LoosenAngles,
    .notAvailable = u"SPA field is not available in the Type-10 record",
};
constexpr ANLayout anPhotoSource40 = [] {
  ANLayout layout = SourceLayout(sourceItems<true>);
  layout.leastItems = 1;
  layout.hasAllItems = false;
  layout.faultOfTexts = [](const ANTexts& texts, const ANContext&) -> const KWChar* {
    return HasWrongCount(texts) ? u"has an invalid format" : nullptr;
  };
  layout.loosen = [](ANTexts& texts, const ANContext&) {
    if (texts.count == 2 && HasWrongCount(texts)) (void)texts.SetCount(1);
  };
  return layout;
}();
constexpr ANLayout anPhotoSource = SourceLayout(sourceItems<false>);
constexpr ANLayout anImageTransforms{
    .items = transformItems,
    .value = &KValueOperationsOf<KUInt32>,
    .frame = u"Subfield of ITX field has {S}",
    .errorCode = keArgumentFormat,
    .refusal = {keArgumentOutOfRange, u"value is out of range", u"value"},
    .limit = ANAtMost<18>,
    .tooMany = u"Image transform (ITX) field has more than maximal defined number of subfields",
    .full = u"Type-10 record contains more than maximal allowed number of image transformations",
    .notAvailable = u"Image transform field is not available in the Type-10 record for specified version",
};

bool ANSubjectAcquisitionProfileIsAvailable(KInt32 profile, KVersion version) {
  const auto found = std::ranges::find(profiles, profile, &Profile::code);
  return found != std::end(profiles) && version >= found->since;
}

KResult ANPoseAnglesIsValid(const ANPoseAngles* pValue, KBoolean* pResult) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  *pResult = IsWithin<-180, 180>(pValue->yaw) && IsWithin<-90, 90>(pValue->pitch) &&
             IsWithin<-180, 180>(pValue->roll) && AreUncertainties(*pValue, 90);
  return 0;
}
KResult ANPoseAnglesIsValidUnsigned(const ANPoseAngles* pValue, KBoolean* pResult) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  *pResult = IsWithin<0, 359>(pValue->yaw) && IsWithin<0, 359>(pValue->pitch) &&
             IsWithin<0, 359>(pValue->roll) && AreUncertainties(*pValue, 180);
  return 0;
}
KResult ANPoseAnglesFromUnsigned(const ANPoseAngles* pSrcValue, ANPoseAngles* pDstValue) {
  K_NOT_NULL(pSrcValue);
  K_NOT_NULL(pDstValue);
  const auto turn = [](KInt32 angle) { return angle > 180 ? angle - 360 : angle; };
  const auto limit = [](KInt32 uncertainty) { return std::min(uncertainty, 90); };
  const Angles& source = *pSrcValue;
  const KInt32 pitch = std::clamp(turn(source.pitch), -90, 90);
  *pDstValue = {turn(source.yaw),
                pitch,
                turn(source.roll),
                limit(source.yawUncertainty),
                limit(source.pitchUncertainty),
                limit(source.rollUncertainty)};
  return 0;
}

KResult ANImageSourceTypeVendorValueIsValid(HKString hVendorValue, KVersion version, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  const KSizeType length = KStringViewW(hVendorValue).size();
  *pResult = length >= 1 && length <= (version <= an40 ? 7 : 64);
  return 0;
}
KResult ANImageSourceTypeIsValid(const ANImageSourceType* pValue, KVersion version, KBoolean* pResult) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  if (pValue->value == BdifImageSourceType::Vendor)
    return ANImageSourceTypeVendorValueIsValid(pValue->vendorValue, version, pResult);
  *pResult = KInt32(pValue->value) >= 1 && KInt32(pValue->value) <= (version <= an40 ? 7 : 9) &&
             KStringIsNullOrEmpty(pValue->vendorValue);
  return 0;
}
