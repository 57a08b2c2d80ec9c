#include "standards/ansinist/pictures/ANType99Record.h"

#include "standards/ansinist/records/ANCheck.h"

namespace {

#define STAYS_NOT(name) u"Can not change version of the Type-99 record because " name
constexpr KVersion header10{1, 0}, header11{1, 1};
constexpr KWChar badFormat[] = u"has an invalid format in";

struct VersionText {
  static bool Read(HKString hText, KVersion& value) {
    KBoolean isRead = false;
    return ANVersionTryParse(hText, &value, &isRead) >= 0 && isRead;
  }
  static KResult Write(KVersion value, HKString* phText) { return ANVersionToString(value, phText); }
};
constexpr ANItem headerItems[] = {ANOnlyItemOf<VersionText, KVersion, [](KVersion value, KVersion version) {
  return value == header11 || (value == header10 && version <= an40);
}>(badFormat, u"has not supported value in")};
constexpr ANLayout headerVersion{
    .items = headerItems,
    .value = &KValueOperationsOf<KVersion>,
    .frame = u"HDV field {S} Type-99 record",
    .errorCode = keArgumentFormat,
    .notValidInVersion =
        STAYS_NOT(u"CBEFF header version (HDV) field invalid value in the specified record version"),
};

// What has a record type of its own since 5.0 can't stand here any more.
bool IsKind(KUInt32 value, KVersion version) {
  if (version <= an40) return true;
  for (const ANBiometricType type :
       {ANBiometricType::Fingerprint, ANBiometricType::Iris, ANBiometricType::Dna, ANBiometricType::PalmPrint,
        ANBiometricType::FootPrint})
    if (value == KUInt32(type)) return false;
  return true;
}
constexpr ANItem kindItems[] = {
    ANOnlyItemOf<ANHexNumber<8>, KUInt32, IsKind>(badFormat, u"has an invalid value in")};
constexpr ANLayout kind{
    .items = kindItems,
    .value = &KValueOperationsOf<KUInt32>,
    .frame = u"BTY field {S} Type-99 record",
    .errorCode = keArgumentFormat,
    .notValidInVersion =
        STAYS_NOT(u"Biometric type (BTY) field invalid value in the specified record version"),
};
bool SuitsHeader(KUInt32 value, KVersion header) {
  return value < (header == header10 ? 0x80000u : 0x100000u);
}

constexpr ANItem qualityItems[] = {AN_QUALITY_ITEMS(ANQualityMetric)};
constexpr ANLayout qualities{
    .items = qualityItems,
    .value = &KValueOperationsOf<ANQualityMetric>,
    .frame = u"Subfield of Quality field {S} ASCII-binary record",
    .badCount = u"has invalid item count in",
    .limit = [](const ANContext& context) { return context.version > an40 ? 9 : 1; },
    .tooMany = u"BDQ field has more than maximal defined number of subfields in Type-99 record",
    .full = u"Type-99 record already contains maximal allowed number of biometric data qualities",
    .tooManyCode = keArgumentFormat,
};

bool IsOwner(KUInt16 value, KVersion version) { return version > an40 || (value != 0 && value != 0xFFFF); }
constexpr ANItem ownerItems[] = {
    ANOnlyItemOf<ANHexNumber<4>, KUInt16, IsOwner>(badFormat, u"has invalid value in")};
constexpr ANItem typeItems[] = {ANOnlyItemOf<ANHexNumber<4>, KUInt16>(badFormat)};
constexpr ANLayout formatOwner{.items = ownerItems,
                               .value = &KValueOperationsOf<KUInt16>,
                               .frame = u"BFO field {S} Type-99 record",
                               .errorCode = keArgumentFormat};
constexpr ANLayout formatType{.items = typeItems,
                              .value = &KValueOperationsOf<KUInt16>,
                              .frame = u"BFT field {S} Type-99 record",
                              .errorCode = keArgumentFormat};

constexpr ANFieldInfo fields[] = {
    {4, an40, u"SRC", u"Source agency / ORI", true, &anSourceAgency},
    {5, an40, u"BCD", u"Biometric creation date", true, &anCaptureMoment, an40},
    {5, an50, u"BCD", u"Biometric creation date", true, &anCaptureDate},
    {100, an40, u"HDV", u"CBEFF header version", true, &headerVersion},
    {101, an40, u"BTY", u"Biometric type", true, &kind},
    {102, an40, u"BDQ", u"Biometric data quality", false, &qualities},
    {103, an40, u"BFO", u"BDB format owner", true, &formatOwner},
    {104, an40, u"BFT", u"BDB format type", true, &formatType},
    {902, an50, u"ANN", u"Annotation information", false, &anAnnotations},
    {903, an50, u"DUI", u"Device unique identifier", false, &anDeviceUniqueIdentifier},
    {904, an50, u"MMS", u"Make/model/serial number", false, &anMakeModelSerialNumber},
    {993, an50, u"SAN", u"Source agency name", false, &anSourceAgencyName},
    {995, an50, u"ASC", u"Associated context", false, &anAssociatedContexts},
    {996, an50, u"HAS", u"Data hash", false, &anDataHash},
    {997, an50, u"SOR", u"Source representation", false, &anSourceRepresentations},
    {998, an50, u"GEO", u"Geographic sample acquisition location", false, &anGeographicLocation},
};

constexpr KMember properties[] = {
    KPropertyOf<ANType99RecordGetHeaderVersion>(u"HeaderVersion"),
    KPropertyOf<ANType99RecordGetBiometricType>(u"BiometricType"),
    KPropertyOf<ANType99RecordGetBdbFormatOwner>(u"BdbFormatOwner"),
    KPropertyOf<ANType99RecordGetBdbFormatType>(u"BdbFormatType"),
};
constexpr KCollectionMember collections[] = {
    K_AN_COLLECTION_OF(ANType99Record, BiometricDataQuality, BiometricDataQualities)};
constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

}  // namespace

constexpr ANFieldTable anType99Fields{fields};
K_ENUM_TYPE(ANBiometricType)
K_OBJECT_TYPE(ANType99Record, ANAsciiBinaryRecord, .constructors = constructors, .properties = properties,
              .collections = collections)

KResult ANType99RecordGetHeaderVersion(HANType99Record hRecord, KVersion* pValue) {
  return ANGetValue(hRecord, headerVersion, {}, pValue);
}
KResult ANType99RecordGetBiometricType(HANType99Record hRecord, ANBiometricType* pValue) {
  KUInt32 value;
  K_TRY(ANGetValue(hRecord, kind, 0, &value));
  K_NOT_NULL(pValue);
  *pValue = ANBiometricType(value);
  return 0;
}
KResult ANType99RecordGetBdbFormatOwner(HANType99Record hRecord, KUInt16* pValue) {
  return ANGetValue(hRecord, formatOwner, 0, pValue);
}
KResult ANType99RecordGetBdbFormatType(HANType99Record hRecord, KUInt16* pValue) {
  return ANGetValue(hRecord, formatType, 0, pValue);
}
K_AN_COLLECTION(ANType99Record, BiometricDataQuality, BiometricDataQualities, ANQualityMetric, qualities)

KResult ANType99Record::CheckConsistency(const ANCheck& check) {
  KVersion header;
  KUInt32 value;
  K_TRY(ANAsciiBinaryRecord::CheckConsistency(check));
  K_TRY(ANGetValue(this, headerVersion, {}, &header));
  K_TRY(ANGetValue(this, kind, 0, &value));
  return SuitsHeader(value, header)
             ? KResult(0)
             : check.Report(
                   101, -1,
                   u"BTY field has invalid value for specified Cbeff header version in Type-99 record",
                   bctConsistency, keArgumentFormat);
}
KResult ANType99Record::CanChangeVersion(KVersion newVersion) {
  KVersion header;
  KUInt32 value;
  ANValues metrics(this, qualities);
  K_TRY(ANAsciiBinaryRecord::CanChangeVersion(newVersion));
  K_TRY(ANGetValue(this, headerVersion, {}, &header));
  K_TRY(ANGetValue(this, kind, 0, &value));
  K_TRY(metrics.Open());
  if (!SuitsHeader(value, header))
    return KErrorReportW(
        keInvalidOperation,
        STAYS_NOT(u"BTY field has invalid value for Cbeff header version in the specified record version"));
  if (metrics.count > qualities.limit({*this, newVersion}))
    return KErrorReportW(
        keInvalidOperation,
        STAYS_NOT(u"Biometric data quality (BDQ) field has more subfields than is maximal allowed in "
                  u"the specified version"));
  return 0;
}
