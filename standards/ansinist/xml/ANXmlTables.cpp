#include "standards/ansinist/xml/ANXmlTables.h"

#include <algorithm>

#include "standards/ansinist/pictures/ANType8Record.h"
#include "standards/ansinist/xml/ANXmlValues.h"

template <bool isGmt, bool hasMonth, bool hasDay>
static const KWChar* ReadDate(std::string& text) {
  KDateTime value;
  const KWChar* const fault = ANXmlDateTimeFaultOf(text, isGmt, hasMonth, hasDay, &value);
  if (!fault) std::erase_if(text, [](KAChar c) { return c == '-' || c == ':' || c == 'T'; });
  return fault;
}
template <bool isGmt, bool hasMonth, bool hasDay>
static bool WriteDate(std::string& text) {
  constexpr std::string_view form = isGmt      ? "yyyy-mm-ddThh:mm:ssZ"
                                    : hasDay   ? "yyyy-mm-dd"
                                    : hasMonth ? "yyyy-mm"
                                               : "yyyy";
  std::string said(form);
  KSizeType used = 0;
  for (KAChar& c : said)
    if ((c >= 'a' || c == 'Z') && used < text.size()) c = text[used++];
  KDateTime value;
  const bool isSaid = used == text.size() && !ANXmlDateTimeFaultOf(said, isGmt, hasMonth, hasDay, &value);
  if (isSaid) text = said;
  return isSaid;
}
template <bool isGmt, bool hasMonth, bool hasDay>
static constexpr ANXmlForm dateForm{ReadDate<isGmt, hasMonth, hasDay>, WriteDate<isGmt, hasMonth, hasDay>};

namespace anxml {

constexpr ANXmlForm moment = dateForm<true, true, true>, day = dateForm<false, true, true>,
                    month = dateForm<false, true, false>, year = dateForm<false, false, false>;
constexpr ANXmlForm dateRange{ANDateEstimateRangeFromXml, [](std::string& text) {
                                KRef<KString> said;
                                if (ANDateEstimateRangeToXml(text, said.Out()) < 0) return false;
                                text = KStringViewA(said);
                                return true;
                              }};
constexpr std::string_view datums[] = {
    "AIRY", "AUST", "BES",  "BESN",  "CLK66", "CLK80",  "EVER", "FIS60", "FIS68", "GRS67", "HELM",
    "HOUG", "INT",  "KRAS", "AIRYM", "EVERM", "FIS60M", "SA69", "WGS60", "WGS66", "WGS72", "WGS84"};
constexpr ANXmlForm datumCode{
    [](std::string&) -> const KWChar* { return nullptr; },
    [](std::string& text) { return std::ranges::find(datums, text) != std::end(datums); }};

}  // namespace anxml

namespace {

using namespace anxml;

// ---- Type-1 ----

constexpr ANXmlItem destinationItems[] = {{"nc:OrganizationName", 0}};
constexpr ANXmlItems destination{destinationItems, 2};
constexpr ANXmlItem originItems[] = {
    {"nc:OrganizationName", 1, nullptr, nullptr,
     u"TransactionDestinationOrganization->OrganizationName must be defined before "
     u"TransactionOriginatingOrganization->OrganizationName element in PackageInformationRecord"}};
constexpr ANXmlItems origin{originItems, 2};
constexpr ANXmlRow destinationRows[] = {{"nc:OrganizationIdentification", 7, &identification},
                                        {nullptr, 17, &destination}};
constexpr ANXmlRow originRows[] = {{"nc:OrganizationIdentification", 8, &identification},
                                   {nullptr, 17, &origin}};

constexpr ANXmlItem domainItems[] = {{"biom:DomainVersionNumberIdentification", 1, id},
                                     {"biom:TransactionDomainName", 0}};
constexpr ANXmlItems domain{domainItems, 2, 1};
constexpr ANXmlItem profileItems[] = {{"biom:ApplicationProfileOrganizationName", 0},
                                      {"biom:ApplicationProfileName", 1},
                                      {"biom:ApplicationProfileVersionIdentification", 2, id}};
constexpr ANXmlItems profile{profileItems, 3};

constexpr KInt32 nsrField = 11, ntrField = 12;
constexpr ANXmlRow resolutionRows[] = {{"biom:NativeScanningResolutionValue", nsrField},
                                       {"biom:NominalTransmittingResolutionValue", ntrField}};
const KWChar* FaultOfResolutions(const ANRecord& record) {
  return record.Find(nsrField) && !record.Find(ntrField)
             ? u"NominalTransmittingResolutionValue element must be defined if NativeScanningResolutionValue "
               u"exists"
             : nullptr;
}

constexpr ANXmlItem versionItems[] = {{"biom:TransactionMajorVersionValue", 0},
                                      {"biom:TransactionMinorVersionValue", 1}};
void SplitVersion(ANXmlTexts& texts) {  // "0502"
  std::string minor = texts[0];
  minor.erase(0, 2);
  texts = {texts[0].substr(0, 2), minor};
}
constexpr ANXmlItems version{.items = versionItems, .count = 2, .write = SplitVersion};

constexpr ANXmlItem contentItems[] = {{"biom:ContentFirstRecordCategoryCode", 0},
                                      {"biom:ContentRecordQuantity", 1}};
constexpr ANXmlItems content{contentItems, 2};
constexpr ANXmlItem contentRecordItems[] = {{"biom:ImageReferenceIdentification", 1, id},
                                            {"biom:RecordCategoryCode", 0}};
constexpr ANXmlItems contentRecord{contentRecordItems, 2};
constexpr ANXmlRow contentRows[] = {
    {.element = nullptr, .field = anContentField, .items = &content, .lastSubField = 0},
    {.element = "biom:ContentRecordSummary",
     .field = anContentField,
     .items = &contentRecord,
     .firstSubField = 1}};

constexpr ANXmlItem charsetItems[] = {{"biom:CharacterSetCommonNameCode", 1},
                                      {"biom:CharacterSetIndexCode", 0},
                                      {"biom:CharacterSetVersionIdentification", 2, id}};
constexpr ANXmlItems charset{charsetItems, 3, 2};

constexpr ANXmlRow transactionRows[] = {
    {"biom:TransactionDate", 5, &date},
    ANXmlHolder("biom:TransactionDestinationOrganization", destinationRows),
    ANXmlHolder("biom:TransactionOriginatingOrganization", originRows),
    {"biom:TransactionUTCDate", 14, &date},
    {"biom:TransactionControlIdentification", 9, &identification},
    {"biom:TransactionControlReferenceIdentification", 10, &identification},
    {"biom:TransactionDomain", 13, &domain},
    {"biom:TransactionApplicationProfile", 16, &profile},
    {.element = "biom:TransactionImageResolutionDetails",
     .field = ntrField,
     .inside = resolutionRows,
     .faultOf = FaultOfResolutions},
    {nullptr, anIdcField, &version},
    {"biom:TransactionPriorityValue", 6},
    {"biom:TransactionCategoryCode", 4},
    ANXmlHolder("biom:TransactionContentSummary", contentRows),
    {"biom:TransactionCharacterSetDirectory", 15, &charset},
    {"biom:TransactionGeographicNameSetCode", 18}};
constexpr ANXmlRow type1Rows[] = {ANXmlHolder("biom:Transaction", transactionRows)};

// ---- Type-2 ----

constexpr ANXmlRow detailRows[] = {{"*", anOwnFields}};  // the detail of a domain, and others
constexpr ANXmlRow type2Rows[] = {ANXmlHolder("itl:UserDefinedDescriptiveDetail", detailRows)};

// ---- Types 4, 7 and 8: numbers of a binary head ----

template <class T>
const KWChar* ReadNumber(std::string& text, const KWChar* fault) {
  T value;
  return ANReadNumber(text, &value) ? nullptr : fault;
}
bool WriteAsItIs(std::string&) { return true; }
template <class T>
constexpr ANXmlForm number{
    [](std::string& text) { return ReadNumber<T>(text, u"{S} contains invalid value format in {S}"); },
    WriteAsItIs};
template <class T>
constexpr ANXmlItem numberItems[] = {{"", 0, nullptr, &number<T>}};
template <class T>
constexpr ANXmlItems numberText{numberItems<T>};
constexpr auto &byte = numberText<KUInt8>, &word = numberText<KUInt16>;

constexpr ANXmlForm position{
    [](std::string& text) { return ReadNumber<KUInt8>(text, u"{S} contains invalid value format"); },
    WriteAsItIs};
constexpr ANXmlItem positionItems[] = {{"", 0, nullptr, &position}};
constexpr ANXmlItems positionText{positionItems};

constexpr ANXmlRow scanRows[] = {{"biom:CaptureResolutionCode", 5, &byte}};
constexpr ANXmlRow positionRows[] = {{"biom:FingerPositionCode", 4, &positionText}};
constexpr ANXmlRow fingerprintRows[] = {{"nc:BinaryBase64Object", anDataField},
                                        ANXmlHolder("biom:ImageCaptureDetail", scanRows),
                                        {"biom:ImageCompressionAlgorithmCode", 8, &byte},
                                        {"biom:ImageHorizontalLineLengthPixelQuantity", 6, &word},
                                        {"biom:ImageVerticalLineLengthPixelQuantity", 7, &word},
                                        ANXmlHolder("biom:FingerprintImagePosition", positionRows),
                                        {"biom:FingerprintImageImpressionCaptureCategoryCode", 3, &byte}};
constexpr ANXmlRow type4Rows[] = {ANXmlHolder("biom:FingerprintImage", fingerprintRows)};

constexpr ANXmlRow dataRows[] = {{"nc:BinaryBase64Object", anDataField}};
constexpr ANXmlRow type7Rows[] = {{"itl:UserDefinedFields", anOwnFields},
                                  ANXmlHolder("biom:BiometricImage", dataRows)};

bool HasVectors(const ANRecord& record) { return static_cast<const ANType8Record&>(record).IsVectorData(); }
template <class T>
constexpr ANXmlForm coordinate{
    [](std::string& text) { return ReadNumber<T>(text, u"{S} has invalid format in {S}"); }, WriteAsItIs};
constexpr ANXmlItem vectorItems[] = {
    {"biom:VectorPenPressureValue", 2, nullptr, &coordinate<KUInt8>},
    {"biom:VectorPositionVerticalCoordinateValue", 1, nullptr, &coordinate<KUInt16>},
    {"biom:VectorPositionHorizontalCoordinateValue", 0, nullptr, &coordinate<KUInt16>}};
constexpr ANXmlItems vector{vectorItems, 3};
constexpr ANXmlRow vectorRows[] = {{"biom:SignatureImageVector", anDataField, &vector}};
constexpr ANXmlRow signatureRows[] = {
    {"nc:BinaryBase64Object", anDataField},
    ANXmlHolder("biom:ImageCaptureDetail", scanRows),
    {"biom:ImageHorizontalLineLengthPixelQuantity", 6, &word},
    {"biom:ImageVerticalLineLengthPixelQuantity", 7, &word},
    ANXmlHolder("biom:SignatureImageVectorRepresentation", vectorRows, HasVectors),
    {"biom:SignatureRepresentationCode", 4, &byte},
    {"biom:SignatureCategoryCode", 3, &byte}};
constexpr ANXmlRow type8Rows[] = {ANXmlHolder("biom:SignatureImage", signatureRows)};

}  // namespace

static constexpr KWChar unknownField[] = u"Not supported XML element found in Type-{I} record";
constexpr ANXmlTable anType1Xml{.rows = type1Rows, .unknownField = unknownField},
    anType2Xml{.rows = type2Rows, .unknownField = unknownField, .needsElements = true},
    anType4Xml{.rows = type4Rows, .unknownField = unknownField},
    anType7Xml{.rows = type7Rows, .unknownField = unknownField},
    anType8Xml{.rows = type8Rows, .unknownField = unknownField};
