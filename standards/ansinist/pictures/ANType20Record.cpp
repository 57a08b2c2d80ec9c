#include "standards/ansinist/pictures/ANType20Record.h"

#include "standards/ansinist/records/ANCheck.h"

namespace {

using Text = KRef<KString>;

constexpr KNamedValue cardinalities[] = {{u"S", 1}, {u"D", 2}, {u"M", 3}};
constexpr ANSrnCardinality noCardinality{};
using CardinalityText = ANMaybe<ANCode<cardinalities>, noCardinality>;
constexpr ANItem cardinalityItems[] = {ANOnlyItemOf<CardinalityText, ANSrnCardinality>(u"invalid value")};
void LoosenCardinality(ANTexts& texts, const ANContext&) {
  ANSrnCardinality value;
  if (!CardinalityText::Read(texts[0], value)) texts[0] = {};
}
constexpr ANLayout cardinality{
    .items = cardinalityItems,
    .value = &KValueOperationsOf<ANSrnCardinality>,
    .frame = u"SRN cardinality (CAR) field has {S} in a Type-20 record",
    .errorCode = keArgumentFormat,
    .loosen = LoosenCardinality,
    .notFound = u"SRN cardinality (CAR) field not found in Type-20 record",
};

// ---- AQS ----

using Source = ANAcquisitionSource;
bool IsType(ANAcquisitionSourceType value) { return KEnumIsValid(value); }
bool IsText(const Text& value) { return KStringViewW(value).size() <= 200; }
const KWChar* FaultOfSource(const Source& value) {
  const KInt32 type = KInt32(value.acquisitionSourceType);
  if ((type == 9 || type == 13) && KStringIsNullOrEmpty(value.analogToDigital))
    return u"invalid A2D item's value, when acquisition source type is analog stored in digital format in a";
  if ((type == 23 || type == 24) && KStringIsNullOrEmpty(value.radioTransmissionFormat))
    return u"invalid AQT item's value, when acquisition source type is 23 or 24 in a";
  return nullptr;
}
constexpr ANItem sourceItems[] = {
    ANItemOf<ANNumber, &Source::acquisitionSourceType, IsType>(u"invalid type format in a",
                                                               u"invalid type value in a"),
    ANItemOf<ANPlainText, &Source::analogToDigital, IsText>(u"invalid A2D item's value in a"),
    ANItemOf<ANPlainText, &Source::radioTransmissionFormat, IsText>(u"invalid AQT item's value in a"),
    ANItemOf<ANPlainText, &Source::specialCharacteristics, IsText>(u"invalid AQSC item's value in a"),
};
constexpr ANLayout sources{
    .items = sourceItems,
    .value = &KValueOperationsOf<Source>,
    .frame = u"Subfield of Acquisition source (CAR) field has {S} Type-20 record",
    .badCount = u"an invalid format in",
    .errorCode = keArgumentFormat,
    .faultOf = ANFaultOf<FaultOfSource>,
    .limit = ANAtMost<9>,
    .tooMany =
        u"Acquisition source (CAR) field contains more than maximal allowed subfields in Type-20 record",
    .full = u"Type-20 record already contains maximal allowed acquisition source count",
    .fullCode = keArgumentOutOfRange,
    .notFound = u"Acquisition source (AQS) field not found in Type-20 record",
};

constexpr ANLayout sourceFormat AN_FILE_FORMAT_LAYOUT(u"Type-20", u"Source representation format (SFT)");
constexpr ANLayout segments AN_SEGMENTS_LAYOUT(u"Type-20");
constexpr ANLayout timeIndexes AN_TIME_INDEXES_LAYOUT(u"Type-20");
constexpr ANLayout number AN_REPRESENTATION_NUMBER_LAYOUT(u"Type-20", u"Source representation number (SRN)");
constexpr ANLayout dateRange AN_DATE_RANGE_LAYOUT(u"Type-20");

constexpr ANFieldInfo fields[] = {
    {3, an50, u"CAR", u"SRN cardinality", true, &cardinality},
    {4, an50, u"SRC", u"Source agency", true, &anSourceAgency},
    {5, an50, u"SRD", u"Source representation date", false, &anCaptureDate},
    {6, an50, u"HLL", u"Horizontal line length", false, &anHorzLineLength},
    {7, an50, u"VLL", u"Vertical line length", false, &anVertLineLength},
    {8, an50, u"SLC", u"Scale units", false, &anScaleUnits},
    {9, an50, u"THPS", u"Transmitted horizontal pixel scale", false, &anHorzPixelScale},
    {10, an50, u"TVPS", u"Transmitted vertical pixel scale", false, &anVertPixelScale},
    {11, an50, u"CGA", u"Compression algorithm", false, &anCompressionAlgorithm},
    {12, an50, u"BPX", u"Bits per pixel", false, &anBitsPerPixel},
    {13, an50, u"CSP", u"Color space", false, &anColorSpace},
    {14, an50, u"AQS", u"Acquisition source", true, &sources},
    {15, an50, u"SFT", u"Source representation format", true, &sourceFormat},
    {16, an50, u"SEG", u"Segments", false, &segments},
    {17, an50, u"SHPS", u"Scanned horizontal pixel scale", false, &anScanHorzPixelScale},
    {18, an50, u"SVPS", u"Scanned vertical pixel scale", false, &anScanVertPixelScale},
    {19, an50, u"TIX", u"Time index", false, &timeIndexes},
    {20, an50, u"COM", u"Comment", false, &anComment},
    {21, an50, u"SRN", u"Source representation number", true, &number},
    {22, an51, u"ICDR", u"Image capture range estimate", false, &dateRange},
    {902, an50, u"ANN", u"Annotation information", false, &anAnnotations},
    {903, an50, u"DUI", u"Device unique identifier", false, &anDeviceUniqueIdentifier},
    {904, an50, u"MMS", u"Make/Model/Serial number", false, &anMakeModelSerialNumber},
    {993, an50, u"SAN", u"Source agency name", false, &anSourceAgencyName},
    {994, an50, u"EFR", u"External file reference", false, &anExternalFileReference},
    {995, an50, u"ASC", u"Associated text", false, &anAssociatedContexts},
    {996, an50, u"HAS", u"HASH", false, &anDataHash},
    {998, an50, u"GEO", u"Geographic sample acquisition location", false, &anGeographicLocation},
};

constexpr KMember sourceFields[] = {
    KFieldOf<&Source::acquisitionSourceType>(u"AcquisitionSourceType"),
    KFieldOf<&Source::analogToDigital>(u"AnalogToDigital"),
    KFieldOf<&Source::radioTransmissionFormat>(u"RadioTransmissionFormat"),
    KFieldOf<&Source::specialCharacteristics>(u"SpecialCharacteristics"),
};
constexpr KMember properties[] = {
    K_AN_PROPERTY_OF(ANType20Record, SrnCardinality),
    K_AN_PROPERTY_OF(ANType20Record, SourceFormat),
    K_AN_PROPERTY_OF(ANType20Record, RepresentationNumber),
    K_AN_PROPERTY_OF(ANType20Record, CaptureDateRange),
};
constexpr KCollectionMember collections[] = {
    K_AN_ROOMY_COLLECTION_OF(ANType20Record, AcquisitionSource, AcquisitionSources),
    K_AN_ROOMY_COLLECTION_OF(ANType20Record, Segment, Segments),
    K_AN_ROOMY_COLLECTION_OF(ANType20Record, TimeIndex, TimeIndexes),
};
constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

}  // namespace

constexpr ANFieldTable anType20Fields{fields};
K_ENUM_TYPE(ANSrnCardinality)
K_ENUM_TYPE(ANAcquisitionSourceType)
K_STRUCT_TYPE(ANAcquisitionSource, .fields = sourceFields)
K_OBJECT_TYPE(ANType20Record, ANImageAsciiBinaryRecord, .constructors = constructors,
              .properties = properties, .collections = collections)

KResult ANType20RecordGetSrnCardinality(HANType20Record hRecord, ANSrnCardinality* pValue) {
  return ANGetValue(hRecord, cardinality, noCardinality, pValue);
}
KResult ANType20RecordSetSrnCardinality(HANType20Record hRecord, ANSrnCardinality value) {
  if (value != noCardinality) K_VALID_ENUM(value);
  return ANSetValue(hRecord, cardinality, noCardinality, true, value);
}
K_AN_OPTIONAL(ANType20Record, SourceFormat, ANFileFormat, sourceFormat)
K_AN_VALUE(ANType20Record, RepresentationNumber, KUInt32, number, 0, false)
K_AN_TEXT(ANType20Record, CaptureDateRange, dateRange, true)
K_AN_COLLECTION(ANType20Record, AcquisitionSource, AcquisitionSources, ANAcquisitionSource, sources)
K_AN_CAPACITY(ANType20Record, AcquisitionSource, sources)
K_AN_SEGMENTS(ANType20Record, segments, timeIndexes)

// ---- What must hold between its fields ----

static bool IsStillPicture(const ANSubField& source) {
  KInt32 type = 0;
  (void)ANReadNumber(KStringViewA(source.items[0]), &type);
  return (type >= 1 && type <= 6) || type == 11;
}

bool ANType20Record::HasImage() const {
  const ANField* const hField = Find(14);
  return HasData() && (Find(anWidthField) || (hField && IsStillPicture(*hField->subFields[0])));
}

KResult ANType20Record::CheckConsistency(const ANCheck& check) {
  K_TRY(ANImageAsciiBinaryRecord::CheckConsistency(check));
  bool isDescribed = true;
  for (KInt32 number = 6; number <= 13; number++) isDescribed &= !!Find(number);
  const ANField* const hField = HasData() ? Find(14) : nullptr;  // other files describe themselves
  for (KInt32 i = 0; !isDescribed && hField && i < hField->subFields.count; i++)
    if (IsStillPicture(*hField->subFields[i]))
      K_TRY(check.Report(14, i,
                         u"At least one image related fields is not set for 2D image in a Type-20 record",
                         bctConsistency, keArgumentFormat));
  return 0;
}
