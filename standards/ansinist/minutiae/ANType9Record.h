// What a print consists of: its minutiae, cores and deltas. In standard format they stand in fields of their
// own, in 0.01 mm from the lower left corner; else in those of the record's owner.

#pragma once

#include "standards/ansinist/minutiae/ANFeatureBlock.h"
#include "standards/ansinist/minutiae/ANMinutiae.h"
#include "standards/ansinist/minutiae/ANOtherFeatureSets.h"
#include "standards/ansinist/minutiae/ANUlwAnnotation.h"
#include "standards/ansinist/records/ANAnnotation.h"
#include "standards/ansinist/records/ANAsciiRecord.h"
#include "standards/ansinist/records/ANValues.h"

K_ENUM(ANFPMinutiaeMethod, "ANFPMM", Unspecified = 0, Automatic = 1, NotEdited = 2, Edited = 3, Manual = 4);

struct ANFCore {
  KUInt16 x = 0, y = 0;
  bool operator==(const ANFCore&) const = default;
};
struct ANFDelta {
  KUInt16 x = 0, y = 0;
  bool operator==(const ANFDelta&) const = default;
};
constexpr BdifFPatternClass anVendorPatternClass{128};
struct ANFPatternClass {
  BdifFPatternClass value = BdifFPatternClass::Unknown;
  KRef<KString> vendorValue;  // of a vendor's class
  bool operator==(const ANFPatternClass&) const = default;
};
struct ANOfrs {  // the system that the minutiae come from, and how it found them
  KRef<KString> name;
  ANFPMinutiaeMethod method = ANFPMinutiaeMethod::Unspecified;
  KRef<KString> equipment;
  bool operator==(const ANOfrs&) const = default;
};
K_DECLARE_TYPE(ANFCore);
K_DECLARE_TYPE(ANFDelta);
K_DECLARE_TYPE(ANFPatternClass);
K_DECLARE_TYPE(ANOfrs);

struct ANType9Record final : ANAsciiRecord {
  BdifFPImpressionType ImpressionType() const;  // -1: none
  bool HasStandardFormat() const;
  ANMinutiaeForm MinutiaeForm() const;

  KResult CheckConsistency(const ANCheck& check) override;
  KResult CanChangeVersion(KVersion newVersion) override;
  KResult PrepareVersion(KVersion newVersion) override;
  KVersion GetMinimalVersion() const override;
};
K_DECLARE_TYPE(ANType9Record);
extern const ANFieldTable anType9Fields;

KResult ANType9RecordCreate(KVersion version, KInt32 idc, BdifFPImpressionType impressionType,
                            KBoolean endUpdate, KUInt32 flags, HANType9Record* phRecord);

K_DECLARE_AN_VALUE(ANType9Record, ImpressionType, BdifFPImpressionType);
K_DECLARE_AN_VALUE(ANType9Record, MinutiaeFormat, KBoolean);  // the standard's
K_DECLARE_AN_VALUE(ANType9Record, HasMinutiae, KBoolean);
K_DECLARE_AN_OPTIONAL(ANType9Record, Ofrs, ANOfrs);
KResult ANType9RecordGetOfrsName(HANType9Record hRecord, HKString* phValue);
KResult ANType9RecordGetOfrsMethod(HANType9Record hRecord, ANFPMinutiaeMethod* pValue);
KResult ANType9RecordGetOfrsEquipment(HANType9Record hRecord, HKString* phValue);

// Whether it is told if minutiae have neighbours, and if they have.
KResult ANType9RecordGetHasMinutiaeRidgeCountsIndicator(HANType9Record hRecord, KBoolean* pValue);
KResult ANType9RecordGetHasMinutiaeRidgeCounts(HANType9Record hRecord, KBoolean* pValue);
KResult ANType9RecordSetMinutiaeRidgeCounts(HANType9Record hRecord, KBoolean hasMinutiaeRidgeCountsIndicator,
                                            KBoolean hasMinutiaeRidgeCounts);

K_DECLARE_AN_PLAIN_COLLECTION(ANType9Record, Position, Positions, BdifFPPosition, Ex);
K_DECLARE_AN_COLLECTION(ANType9Record, PatternClass, PatternClasses, ANFPatternClass, Ex);
K_DECLARE_AN_COLLECTION(ANType9Record, Core, Cores, ANFCore, Ex);
K_DECLARE_AN_COLLECTION(ANType9Record, Delta, Deltas, ANFDelta, Ex);

// Since 5.0.
K_DECLARE_AN_COLLECTION(ANType9Record, UlwAnnotation, UlwAnnotations, ANUlwAnnotation);
K_DECLARE_AN_CAPACITY(ANType9Record, UlwAnnotation);
K_DECLARE_AN_COLLECTION(ANType9Record, Annotation, Annotations, ANAnnotation);
K_DECLARE_AN_CAPACITY(ANType9Record, Annotation);
K_DECLARE_AN_TEXT(ANType9Record, DeviceUniqueIdentifier);
KResult ANType9RecordSetMakeModelSerialNumber(HANType9Record hRecord, const ANMakeModelSerialNumber* pValue);
