#include "standards/ansinist/pictures/ANType15Record.h"

#include "standards/ansinist/pictures/ANAcquisitionProfile.h"
#include "standards/ansinist/records/ANCheck.h"

namespace {

constexpr KWChar
    is500[] = u"For PAP Levels 70 and 80 acceptable image resolution is 500 +- 1% ppi in Type-15 record",
    is1000[] = u"For PAP levels 170 and 180 acceptable image resolution is 1000 +- 1% ppi in Type-15 record";
constexpr ANAcquisitionLevel levels[] = {
    {70, an52, false, {495, 505}, {195, 205}, is500},
    {80, an52, false, {495, 505}, {195, 205}, is500},
    {170, an52, true, {990, 1010}, {390, 405}, is1000},  // 1000 pixels per inch are 394 per centimetre
    {180, an52, true, {990, 1010}, {390, 405}, is1000},
};
constexpr ANAcquisitionProfile profile{
    levels, u"Compression algorithm is invalid for defined PAP level in Type-15 record"};

constexpr ANItem profileItems[] = {ANOnlyItemOf<ANNumber, KInt32, ANIsAcquisitionLevel<profile>>(
    u"has an invalid format in", u"has invalid value in a")};
constexpr ANLayout acquisitionProfile{
    .items = profileItems,
    .value = &KValueOperationsOf<KInt32>,
    .frame = u"PAP field {S} Type-15 record",
    .errorCode = keArgumentFormat,
    .refusal = {keArgument, u"value is invalid", u"value"},
    .notValidInVersion =
        u"Can not change version of the Type-15 record because Subject acquisition profile - palm "
        u"print (PAP) field's value is invalid in the specified version",
    .notAvailable =
        u"Subject acquisiton profile - palm print (PAP) field is not available in the Type-15 record",
};

constexpr ANFieldInfo fields[] = {
    {3, an30, u"IMP", u"Impression type", true, &anImpressionType},
    {4, an30, u"SRC", u"Source agency / ORI", true, &anSourceAgency},
    {5, an30, u"PCD", u"Palmprint capture date", true, &anCaptureDate},
    {6, an30, u"HLL", u"Horizontal line length", false, &anHorzLineLength},
    {7, an30, u"VLL", u"Vertical line length", false, &anVertLineLength},
    {8, an30, u"SLC", u"Scale units", false, &anScaleUnits},
    {9, an30, u"HPS", u"Horizontal pixel scale", false, &anHorzPixelScale},
    {10, an30, u"VPS", u"Vertical pixel scale", false, &anVertPixelScale},
    {11, an30, u"CGA", u"Compression algorithm", false, &anCompressionAlgorithm},
    {12, an30, u"BPX", u"Bits per pixel", false, &anBitsPerPixel},
    {13, an30, u"PLP", u"Palmprint position", true, &anPositions},
    {16, an40, u"SHPS", u"Scanned horizontal pixel scale", false, &anScanHorzPixelScale},
    {17, an40, u"SVPS", u"Scanned vertical pixel scale", false, &anScanVertPixelScale},
    {18, an50, u"AMP", u"Amputated or bandaged", false, &anAmputations},
    {20, an30, u"COM", u"Comment", false, &anComment},
    {21, an51, u"SEG", u"Palm segment position(s)", false, &anSegments},
    {24, an40, u"PQM", u"Palmprint quality metric", false, &anFPQualityMetrics},
    {30, an40, u"DMM", u"Device monitoring mode", false, &anDeviceMonitoringMode},
    {31, an52, u"PAP", u"Subject acquisition profile - palm print", false, &acquisitionProfile},
    {46, an51, u"SUB", u"Image subject condition", false, &anSubjectCondition},
    {47, an51, u"CON", u"Capture organization name", false, &anCaptureOrganizationName},
    {901, an52, u"FCT", u"Friction ridge capture technology", false, &anCaptureTechnology},
};

constexpr KMember properties[] = {K_AN_PROPERTY_OF(ANType15Record, SubjectAcquisitionProfile)};
constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

}  // namespace

constexpr ANFieldTable anType15Fields{fields, anCommonFields};
K_OBJECT_TYPE(ANType15Record, ANFPImageAsciiBinaryRecord, .constructors = constructors,
              .properties = properties)

KResult ANType15RecordGetSubjectAcquisitionProfile(HANType15Record hRecord, KInt32* pValue) {
  return ANGetValue(hRecord, acquisitionProfile, -1, pValue);
}
KResult ANType15RecordSetSubjectAcquisitionProfile(HANType15Record hRecord, KInt32 value) {
  return ANSetProfile(hRecord, acquisitionProfile, value);
}

KResult ANType15Record::CheckConsistency(const ANCheck& check) {
  K_TRY(ANFPImageAsciiBinaryRecord::CheckConsistency(check));
  return profile.Check(check, acquisitionProfile);
}
