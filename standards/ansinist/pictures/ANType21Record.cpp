#include "standards/ansinist/pictures/ANType21Record.h"

namespace {

using Text = KRef<KString>;
using Device = ANMedicalDevice;

bool IsText(const Text& value) { return KStringViewW(value).size() <= 500; }
#define DEVICE(field, name) \
  ANItemOf<ANPlainText, &Device::field, IsText>(u"an invalid Device " name u" value")
constexpr ANItem deviceItems[] = {
    DEVICE(deviceType, u"Type"),
    DEVICE(deviceManufacturer, u"Manufacturer"),
    DEVICE(deviceMake, u"Make"),
    DEVICE(deviceModel, u"Model"),
    DEVICE(deviceSerialNumber, u"Serial Number"),
    ANItemOf<ANPlainText, &Device::comment>(),
};
constexpr ANLayout devices{
    .items = deviceItems,
    .value = &KValueOperationsOf<Device>,
    .frame = u"Subfield of MDI field has {S} in Type-21 record",
    .errorCode = keArgumentFormat,
    .limit = anUnlimited,
    .notAvailable = u"MDI field is not available in the Type-21 record",
};

constexpr KWChar badComment[] =
    u"COM field has an invalid format in image ASCII-binary record in the ANSI/NIST template";
constexpr auto& IsComment = ANHasLength<1, 126>;
constexpr ANItem commentItems[] = {ANOnlyItemOf<ANPlainText, Text, IsComment>(badComment)};
constexpr ANLayout comment{
    .items = commentItems,
    .value = &KValueOperationsOf<Text>,
    .frame = u"{S}",
    .errorCode = keArgumentFormat,
    .refusal = {keArgumentOutOfRange, u"szValue is out of range", u"szValue"},
    .notAvailable = u"COM field is not available in the Type-21 record",
};

constexpr ANLayout format AN_FILE_FORMAT_LAYOUT(u"Type-21", u"Associated context format (AFT)");
constexpr ANLayout segments AN_SEGMENTS_LAYOUT(u"Type-21");
constexpr ANLayout timeIndexes AN_TIME_INDEXES_LAYOUT(u"Type-21");
constexpr ANLayout number AN_REPRESENTATION_NUMBER_LAYOUT(u"Type-21", u"Associated context number (ACN)");
constexpr ANLayout dateRange AN_DATE_RANGE_LAYOUT(u"Type-21");

constexpr ANFieldInfo fields[] = {
    {4, an50, u"SRC", u"Source agency", true, &anSourceAgency},
    {5, an50, u"SRD", u"Associated context date", false, &anCaptureDate},
    {6, an51, u"MDI", u"Medical device information", false, &devices},
    {15, an50, u"SFT", u"Associated context format", true, &format},
    {16, an50, u"SEG", u"Segments", false, &segments},
    {19, an50, u"TIX", u"Time index", false, &timeIndexes},
    {20, an50, u"COM", u"Comment", false, &comment},
    {21, an50, u"ACN", u"Associated context number", true, &number},
    {22, an51, u"ICDR", u"Image capture range estimate", false, &dateRange},
    {46, an51, u"SUB", u"Image subject condition", false, &anSubjectCondition},
    {47, an51, u"CON", u"Capture organization name", false, &anCaptureOrganizationName},
    {902, an50, u"ANN", u"Annotation information", false, &anAnnotations},
    {993, an50, u"SAN", u"Source agency name", false, &anSourceAgencyName},
    {994, an50, u"EFR", u"External file reference", false, &anExternalFileReference},
    {996, an50, u"HAS", u"HASH", false, &anDataHash},
    {998, an50, u"GEO", u"Geographic sample acquisition location", false, &anGeographicLocation},
};

constexpr KMember deviceFields[] = {
    KFieldOf<&Device::deviceType>(u"DeviceType"),
    KFieldOf<&Device::deviceManufacturer>(u"DeviceManufacturer"),
    KFieldOf<&Device::deviceMake>(u"DeviceMake"),
    KFieldOf<&Device::deviceModel>(u"DeviceModel"),
    KFieldOf<&Device::deviceSerialNumber>(u"DeviceSerialNumber"),
    KFieldOf<&Device::comment>(u"Comment"),
};
constexpr KMember properties[] = {
    K_AN_PROPERTY_OF(ANType21Record, AssociatedContextFormat),
    K_AN_PROPERTY_OF(ANType21Record, AssociatedContextNumber),
    K_AN_PROPERTY_OF(ANType21Record, CaptureDateRange),
    K_AN_PROPERTY_OF(ANType21Record, Comment),
};
constexpr KCollectionMember collections[] = {
    K_AN_ROOMY_COLLECTION_OF(ANType21Record, MedicalDevice, MedicalDevices),
    K_AN_ROOMY_COLLECTION_OF(ANType21Record, Segment, Segments),
    K_AN_ROOMY_COLLECTION_OF(ANType21Record, TimeIndex, TimeIndexes),
};
constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

}  // namespace

constexpr ANFieldTable anType21Fields{fields};
K_STRUCT_TYPE(ANMedicalDevice, .fields = deviceFields)
K_OBJECT_TYPE(ANType21Record, ANAsciiBinaryRecord, .constructors = constructors, .properties = properties,
              .collections = collections)

K_AN_OPTIONAL(ANType21Record, AssociatedContextFormat, ANFileFormat, format)
K_AN_VALUE(ANType21Record, AssociatedContextNumber, KUInt32, number, 0, false)
K_AN_TEXT(ANType21Record, CaptureDateRange, dateRange, true)
K_AN_TEXT(ANType21Record, Comment, comment, true)
K_AN_COLLECTION(ANType21Record, MedicalDevice, MedicalDevices, ANMedicalDevice, devices)
K_AN_CAPACITY(ANType21Record, MedicalDevice, devices)
K_AN_SEGMENTS(ANType21Record, segments, timeIndexes)

KResult ANType21Record::CheckConsistency(const ANCheck& check) {
  const ANField* const hField = Find(20);
  K_TRY(ANAsciiBinaryRecord::CheckConsistency(check));
  return !hField || IsComment(hField->Items()[0]) ? KResult(0)  // a bad one ends even collecting
                                                  : KErrorReportW(keArgumentFormat, badComment);
}
