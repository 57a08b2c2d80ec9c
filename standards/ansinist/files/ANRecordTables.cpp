// All record types, each with its class and its fields.

#include "standards/ansinist/faces/ANType10Record.h"
#include "standards/ansinist/faces/ANType17Record.h"
#include "standards/ansinist/minutiae/ANType9Record.h"
#include "standards/ansinist/pictures/ANFImageBinaryRecord.h"
#include "standards/ansinist/pictures/ANType13Record.h"
#include "standards/ansinist/pictures/ANType14Record.h"
#include "standards/ansinist/pictures/ANType15Record.h"
#include "standards/ansinist/pictures/ANType16Record.h"
#include "standards/ansinist/pictures/ANType20Record.h"
#include "standards/ansinist/pictures/ANType21Record.h"
#include "standards/ansinist/pictures/ANType8Record.h"
#include "standards/ansinist/pictures/ANType99Record.h"
#include "standards/ansinist/records/ANType1Record.h"

static constexpr ANFieldRange textFields[] = {{an20, an30, 3, 999}, {an40, an52, 3, anMaxNumber}};
static constexpr ANFieldRange ownImageFields[] = {{an40, an52, 3, 999}};
static constexpr ANFieldRange minutiaeFields[] = {{an20, an40, 13, anMaxNumber}, {an50, an52, 180, 900}};
static constexpr ANFieldRange imageFields[] = {{an20, an40, 200, 998}, {an50, an52, 200, 900}};
static constexpr ANFieldRange testingFields[] = {
    {an30, an30, 3, 5}, {an30, an30, 13, 998}, {an40, an40, 200, 998}, {an50, an52, 200, 900}};

static constexpr ANFieldTable noFields;

using enum ANRecordDataType;
constexpr ANRecordTable anRecordTables[] = {
    {1,
     an20,
     u"Transaction information",
     "itl:PackageInformationRecord",
     Ascii,
     ANType1RecordTypeOf,
     {},
     &anType1Fields},
    {2, an20, u"User-defined descriptive text", "itl:PackageDescriptiveTextRecord", Ascii,
     ANType2RecordTypeOf, textFields, &noFields},
    {3,
     an20,
     u"Low-resolution grayscale fingerprint image",
     nullptr,
     Binary,
     ANType3RecordTypeOf,
     {},
     &anGrayscaleImageFields},
    {4,
     an20,
     u"High-resolution grayscale fingerprint image",
     "itl:PackageHighResolutionGrayscaleImageRecord",
     Binary,
     ANType4RecordTypeOf,
     {},
     &anGrayscaleImageFields},
    {5,
     an20,
     u"Low-resolution binary fingerprint image",
     nullptr,
     Binary,
     ANType5RecordTypeOf,
     {},
     &anBinaryImageFields},
    {6,
     an20,
     u"High-resolution binary fingerprint image",
     nullptr,
     Binary,
     ANType6RecordTypeOf,
     {},
     &anBinaryImageFields},
    {7, an20, u"User-defined image", "itl:PackageUserDefinedImageRecord", Binary, ANType7RecordTypeOf,
     ownImageFields, &noFields},
    {8,
     an20,
     u"Signature image",
     "itl:PackageSignatureImageRecord",
     Binary,
     ANType8RecordTypeOf,
     {},
     &anSignatureFields},
    {9, an20, u"Minutiae data", "itl:PackageMinutiaeRecord", Ascii, ANType9RecordTypeOf, minutiaeFields,
     &anType9Fields},
    {10, an21, u"Facial, other body part & SMT image record", "itl:PackageFacialAndSMTImageRecord",
     AsciiBinary, ANType10RecordTypeOf, imageFields, &anType10Fields},
    {13, an30, u"Variable-resolution latent image", "itl:PackageLatentImageRecord", AsciiBinary,
     ANType13RecordTypeOf, imageFields, &anType13Fields},
    {14, an30, u"Variable-resolution fingerprint image", "itl:PackageFingerprintImageRecord", AsciiBinary,
     ANType14RecordTypeOf, imageFields, &anType14Fields},
    {15, an30, u"Variable-resolution palmprint image", "itl:PackagePalmprintImageRecord", AsciiBinary,
     ANType15RecordTypeOf, imageFields, &anType15Fields},
    {16, an30, u"User-defined variable-resolution testing image", "itl:PackageUserDefinedTestingImageRecord",
     AsciiBinary, ANType16RecordTypeOf, testingFields, &anType16Fields},
    {17, an40, u"Iris image", "itl:PackageIrisImageRecord", AsciiBinary, ANType17RecordTypeOf, imageFields,
     &anType17Fields},
    {20, an50, u"Source representaton record", "itl:PackageSourceRepresentationRecord", AsciiBinary,
     ANType20RecordTypeOf, imageFields, &anType20Fields},
    {21, an50, u"Associated context record", "itl:PackageAssociatedContextRecord", AsciiBinary,
     ANType21RecordTypeOf, imageFields, &anType21Fields},
    {99, an40, u"CBEFF Biometric data record", "itl:PackageCBEFFBiometricDataRecord", AsciiBinary,
     ANType99RecordTypeOf, imageFields, &anType99Fields},
};
