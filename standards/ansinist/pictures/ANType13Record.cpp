#include "standards/ansinist/pictures/ANType13Record.h"

namespace {

// ---- SPD ----

constexpr ANLayout descriptors{
    .items = anDescriptorItems,
    .value = &KValueOperationsOf<ANFPositionDescriptor>,
    .frame = anDescriptorFrame,
    .badCount = u"an invalid format in",
    .errorCode = keArgumentFormat,
    .limit = ANAtMost<9>,
    .tooMany = u"SPD field has more than maximal defined number of subfields in Type-13 record",
    .full = u"Type-13 record already contains maximal allowed number of search position descriptors",
    .notAvailable = u"SPD field is not available in the Type-13 record",
};

// ---- RSP ----

const KWChar* FaultOfRuler(const ANRuler& value) {
  const bool hasRuler = value.units != ANMeasurementUnits::Unspecified || !KStringIsNullOrEmpty(value.make) ||
                        !KStringIsNullOrEmpty(value.model);
  const bool hasForm = !KStringIsNullOrEmpty(value.fpFormNumber);
  return hasRuler && hasForm
             ? u"Standard fingerprint form number (RSF) can be set if only other Ruler or scale "
               u"presence (RSP) items are not set"
         : hasRuler || hasForm ? nullptr
                               : AN_RSP(u"invalid value");
}
constexpr ANLayout ruler{
    .items = anRulerItems,
    .value = &KValueOperationsOf<ANRuler>,
    .frame = u"{S} in Type-13 record",
    .badCount = AN_RSP(u"an invalid number of items"),
    .errorCode = keArgumentFormat,
    .faultOf = ANFaultOf<FaultOfRuler>,
    .notAvailable = u"Ruler or scale presence (RSP) field is not available in the Type-13 record",
};

// ---- REM ----

using Method = ANResolutionMethod;
using enum ANResolutionDetermination;
constexpr KNamedValue determinations[] = {{u"FLATBED", 1}, {u"FIXED", 2},     {u"RULER", 3},
                                          {u"FORM", 4},    {u"EST-HUMAN", 5}, {u"EST-AUTO", 6}};

bool IsScaleLength(KInt32 value) { return value == -1 || (value >= 1 && value <= 99900); }
bool IsScaleUnits(ANMeasurementUnits value) {
  return KEnumIsValid(value) && value != ANMeasurementUnits::InchesAndMillimeters;
}
bool IsPoint(KInt32 value) { return value >= -1 && value <= 99999; }
const KWChar* FaultOfMethod(const Method& value) {
  const bool given[] = {value.scaleLength != -1, value.scaleUnits != ANMeasurementUnits::Unspecified,
                        value.pointAX != -1,     value.pointAY != -1,
                        value.pointBX != -1,     value.pointBY != -1};
  KInt32 count = 0;
  for (const bool isGiven : given) count += isGiven;
  const bool canHaveScale =
      value.resolutionDetermination == Ruler || value.resolutionDetermination == StandardForm;
  if (count > 0 && !canHaveScale)
    return u"Resolution method(REM) field can NOT contain values for second through the seventh items for "
           u"specified means of determining resolution";
  if (count == 0 && value.resolutionDetermination == Ruler)
    return u"Resolution method(REM) field MUST contain values for second through the seventh items for "
           u"specified "
           u"means of determining resolution";
  if (count == 0 || count == 6) return nullptr;
  return value.resolutionDetermination == Ruler
             ? u"Resolution method(REM) field must contain values for second through the seventh items for "
               u"specified means of determining resolution"
             : u"Resolution method(REM) field must contain values for second through the seventh items or "
               u"none";
}
#define REM(fault) u"Resolution method (REM) field has invalid " fault
template <KInt32 Method::*field, auto suits>
constexpr ANItem NumberItemOf(const KWChar* badFormat, const KWChar* badValue) {
  return ANItemOf<ANMaybe<ANNumber, -1>, field, suits>(badFormat, badValue);
}
constexpr ANItem methodItems[] = {
    ANItemOf<ANCode<determinations>, &Method::resolutionDetermination,
             KEnumIsValid<ANResolutionDetermination>>(
        u"Resolution method(REM) field has invalid means of determining resolution format"),
    NumberItemOf<&Method::scaleLength, IsScaleLength>(REM(u"known scale length format"),
                                                      REM(u"known scale length value")),
    ANItemOf<ANMeasurementUnitsText, &Method::scaleUnits, IsScaleUnits>(REM(u"known scale units format"),
                                                                        REM(u"known scale units value")),
    NumberItemOf<&Method::pointAX, IsPoint>(REM(u"X coordinate for point A format"),
                                            REM(u"X coordinate for point A value")),
    NumberItemOf<&Method::pointAY, IsPoint>(REM(u"Y coordinate for point A format"),
                                            REM(u"Y coordinate for point A value")),
    NumberItemOf<&Method::pointBX, IsPoint>(REM(u"X coordinate for point B format"),
                                            REM(u"X coordinate for point B value")),
    NumberItemOf<&Method::pointBY, IsPoint>(REM(u"Y coordinate for point B format"),
                                            REM(u"Y coordinate for point B value")),
    ANItemOf<ANPlainText, &Method::comment,
             [](const KRef<KString>& value) { return KStringViewW(value).size() <= 99; }>(
        REM(u"comment value")),
};
constexpr ANLayout resolutionMethod{
    .items = methodItems,
    .value = &KValueOperationsOf<Method>,
    .frame = u"{S} in Type-13 record",
    .badCount = u"Resolution method(REM) field has an invalid number of items",
    .errorCode = keArgumentFormat,
    .faultOf = ANFaultOf<FaultOfMethod>,
    .notAvailable = u"Resolution method (REM) field is not available in the Type-13 record",
};

constexpr ANFieldInfo fields[] = {
    {3, an30, u"IMP", u"Impression type", true, &anImpressionType},
    {4, an30, u"SRC", u"Source agency / ORI", true, &anSourceAgency},
    {5, an30, u"LCD", u"Latent capture date", true, &anCaptureDate},
    {6, an30, u"HLL", u"Horizontal line length", true, &anHorzLineLength},
    {7, an30, u"VLL", u"Vertical line length", true, &anVertLineLength},
    {8, an30, u"SLC", u"Scale units", true, &anScaleUnits},
    {9, an30, u"HPS", u"Horizontal pixel scale", true, &anHorzPixelScale},
    {10, an30, u"VPS", u"Vertical pixel scale", true, &anVertPixelScale},
    {11, an30, u"CGA", u"Compression algorithm", true, &anCompressionAlgorithm},
    {12, an30, u"BPX", u"Bits per pixel", true, &anBitsPerPixel},
    {13, an30, u"FGP", u"Finger / palm position", true, &anPositions},
    {14, an40, u"SPD", u"Search position descriptors", false, &descriptors},
    {15, an40, u"PPC", u"Print position coordinates", false, &anPrintPositions},
    {16, an40, u"SHPS", u"Scanned horizontal pixel scale", false, &anScanHorzPixelScale},
    {17, an40, u"SVPS", u"Scanned vertical pixel scale", false, &anScanVertPixelScale},
    {18, an51, u"RSP", u"Ruler or scale presence", false, &ruler},
    {19, an51, u"REM", u"Resolution method", false, &resolutionMethod},
    {20, an30, u"COM", u"Comment", false, &anComment},
    {24, an40, u"LQM", u"Latent quality metric", false, &anFPQualityMetrics},
    {46, an51, u"SUB", u"Image subject condition", false, &anSubjectCondition},
    {47, an51, u"CON", u"Capture organization name", false, &anCaptureOrganizationName},
    {901, an52, u"FCT", u"Friction ridge capture technology", false, &anCaptureTechnology},
};

constexpr KMember methodFields[] = {
    KFieldOf<&Method::resolutionDetermination>(u"ResolutionDetermination"),
    KFieldOf<&Method::scaleLength>(u"ScaleLength"),
    KFieldOf<&Method::scaleUnits>(u"ScaleUnits"),
    KFieldOf<&Method::pointAX>(u"PointAX"),
    KFieldOf<&Method::pointAY>(u"PointAY"),
    KFieldOf<&Method::pointBX>(u"PointBX"),
    KFieldOf<&Method::pointBY>(u"pointBY"),
    KFieldOf<&Method::comment>(u"Comment"),
};
constexpr KMember properties[] = {
    K_AN_PROPERTY_OF(ANType13Record, Ruler),
    K_AN_PROPERTY_OF(ANType13Record, ResolutionMethod),
};
constexpr KCollectionMember collections[] = {
    K_AN_COLLECTION_OF(ANType13Record, SearchPositionDescriptor, SearchPositionDescriptors)};
constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

}  // namespace

constexpr ANFieldTable anType13Fields{fields, anCommonFields};
K_ENUM_TYPE(ANResolutionDetermination)
K_STRUCT_TYPE(ANResolutionMethod, .fields = methodFields)
K_OBJECT_TYPE(ANType13Record, ANFPImageAsciiBinaryRecord, .constructors = constructors,
              .properties = properties, .collections = collections)

K_AN_OPTIONAL(ANType13Record, Ruler, ANRuler, ruler)
K_AN_OPTIONAL(ANType13Record, ResolutionMethod, ANResolutionMethod, resolutionMethod)
K_AN_COLLECTION(ANType13Record, SearchPositionDescriptor, SearchPositionDescriptors, ANFPositionDescriptor,
                descriptors, Ex)
