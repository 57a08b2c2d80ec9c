#include "standards/ansinist/pictures/ANType16Record.h"

namespace {

using Text = KRef<KString>;

constexpr ANItem nameItems[] = {ANOnlyItemOf<ANPlainText, Text, ANHasLength<1, 34>>(u"an invalid format")};
constexpr ANLayout name{
    .items = nameItems,
    .value = &KValueOperationsOf<Text>,
    .frame = u"UDI field has {S} in Type-16 record",
    .refusal = {keArgumentFormat, u"hValue format is invalid", u"hValue"},
    .notFound = u"UDI field not found in Type-16 record",
    .notAvailable = u"UDI field is not available in the Type-16 record",
};

KInt32 MostScores(KVersion version) { return version > an40 ? 9 : 1; }
constexpr ANItem scoreItems[] = {AN_QUALITY_ITEMS(ANQualityMetric)};
constexpr ANLayout scores{
    .items = scoreItems,
    .value = &KValueOperationsOf<ANQualityMetric>,
    .frame = u"Subfield of Quality field {S} ASCII-binary record",
    .badCount = u"has invalid item count in",
    .limit = [](const ANContext& context) { return MostScores(context.version); },
    .tooMany = u"UQS field has more than maximal defined number of subfields in Type-16 record",
    .full = u"Type-16 record already contains maximal allowed number of image quality scores",
    .tooManyCode = keArgumentFormat,
    .notAvailable = u"UQS field is not available in the Type-16 record",
};

constexpr ANFieldInfo fields[] = {
    {3, an40, u"UDI", u"User-defined image", true, &name},
    {4, an40, u"SRC", u"Source agency / ORI", true, &anSourceAgency},
    {5, an40, u"UTD", u"User-defined testing date", true, &anCaptureDate},
    {6, an30, u"HLL", u"Horizontal line length", true, &anHorzLineLength},
    {7, an30, u"VLL", u"Vertical line length", true, &anVertLineLength},
    {8, an30, u"SLC", u"Scale units", true, &anScaleUnits},
    {9, an30, u"HPS", u"Horizontal pixel scale", true, &anHorzPixelScale},
    {10, an30, u"VPS", u"Vertical pixel scale", true, &anVertPixelScale},
    {11, an30, u"CGA", u"Compression algorithm", true, &anCompressionAlgorithm},
    {12, an30, u"BPX", u"Bits per pixel", true, &anBitsPerPixel},
    {13, an40, u"CSP", u"Color space", false, &anColorSpace},
    {16, an40, u"SHPS", u"Scanned horizontal pixel scale", false, &anScanHorzPixelScale},
    {17, an40, u"SVPS", u"Scanned vertical pixel scale", false, &anScanVertPixelScale},
    {20, an40, u"COM", u"Comment", false, &anComment},
    {24, an40, u"UQS", u"User-defined testing image quality score", false, &scores},
    {30, an40, u"DMM", u"Device monitoring mode", false, &anDeviceMonitoringMode},
};

constexpr KMember properties[] = {K_AN_PROPERTY_OF(ANType16Record, UserDefinedImage)};
constexpr KCollectionMember collections[] = {
    K_AN_COLLECTION_OF(ANType16Record, UserDefinedQualityScore, UserDefinedQualityScores)};
constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

}  // namespace

constexpr ANFieldTable anType16Fields{fields, anCommonFields};
K_OBJECT_TYPE(ANType16Record, ANImageAsciiBinaryRecord, .constructors = constructors,
              .properties = properties, .collections = collections)

K_AN_TEXT(ANType16Record, UserDefinedImage, name, hRecord && hRecord->version < an40)
K_AN_COLLECTION(ANType16Record, UserDefinedQualityScore, UserDefinedQualityScores, ANQualityMetric, scores)

KResult ANType16Record::CanChangeVersion(KVersion newVersion) {
  KInt32 count;
  K_TRY(ANImageAsciiBinaryRecord::CanChangeVersion(newVersion));
  K_TRY(ANType16RecordGetUserDefinedQualityScoreCount(this, &count));
  return newVersion < an40 || count <= MostScores(newVersion)
             ? KResult(0)
             : KErrorReportW(
                   keInvalidOperation,
                   u"Can not change version of the Type-16 record because User-defined image quality "
                   u"metric (UQS) field has more subfields than is maximal allowed in the specified "
                   u"version");
}
KResult ANType16Record::ChangeVersion(KVersion oldVersion) {
  K_TRY(ANImageAsciiBinaryRecord::ChangeVersion(oldVersion));
  const bool isNew = oldVersion < an40 && version >= an40;  // but its number was the users' own before
  return isNew && !Find(3) ? ANType16RecordSetUserDefinedImage(this, u"UDI") : KResult(0);
}
