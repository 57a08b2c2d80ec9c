#include "biometrics/model/KFTypes.h"

#include "biometrics/model/KBiometricTypes.h"
#include "core/base/KFormat.h"
#include "core/object/KType.h"

static constexpr KMember minutiaFields[] = {
    KFieldOf<&KFMinutia::x>(u"X"),
    KFieldOf<&KFMinutia::y>(u"Y"),
    KFieldOf<&KFMinutia::type>(u"Type"),
    KFieldOf<&KFMinutia::angle>(u"Angle"),
    KFieldOf<&KFMinutia::quality>(u"Quality"),
    KFieldOf<&KFMinutia::curvature>(u"Curvature"),
    KFieldOf<&KFMinutia::g>(u"G"),
};
static constexpr KMember neighborFields[] = {
    KFieldOf<&KFMinutiaNeighbor::index>(u"Index"),
    KFieldOf<&KFMinutiaNeighbor::ridgeCount>(u"RidgeCount"),
};
static constexpr KMember coreFields[] = {
    KFieldOf<&KFCore::x>(u"X"),
    KFieldOf<&KFCore::y>(u"Y"),
    KFieldOf<&KFCore::angle>(u"Angle"),
};
static constexpr KMember deltaFields[] = {
    KFieldOf<&KFDelta::x>(u"X"),           KFieldOf<&KFDelta::y>(u"Y"),
    KFieldOf<&KFDelta::angle1>(u"Angle1"), KFieldOf<&KFDelta::angle2>(u"Angle2"),
    KFieldOf<&KFDelta::angle3>(u"Angle3"),
};
static constexpr KMember doubleCoreFields[] = {
    KFieldOf<&KFDoubleCore::x>(u"X"),
    KFieldOf<&KFDoubleCore::y>(u"Y"),
};

static KResult MinutiaText(const KFMinutia& value, HKString* phString) {
  KRef<KString> angle, quality;
  K_TRY(KFAngleToString(value.angle, angle.Out()));
  K_TRY(KBiometricQualityToString(value.quality, quality.Out()));
  return KStringFormatW(
      phString, u"{{X={US}, Y={US}, Type={V}, Angle={NS}, Quality={NS}, Curvature={BT}, G={BT}}}", value.x,
      value.y, KFMinutiaTypeTypeOf, &value.type, sizeof value.type, angle, quality, value.curvature, value.g);
}

static KResult NeighborText(const KFMinutiaNeighbor& value, HKString* phString) {
  return KStringFormatW(phString, u"{{Index={I}, RidgeCount={BT}}}", value.index, value.ridgeCount);
}

static KResult CoreText(const KFCore& value, HKString* phString) {
  KRef<KString> angle;
  K_TRY(KFAngleToString(value.angle, angle.Out()));
  return KStringFormatW(phString, u"{{X={US}, Y={US}, Angle={NS}}}", value.x, value.y, angle);
}

static KResult DeltaText(const KFDelta& value, HKString* phString) {
  KRef<KString> angle1, angle2, angle3;
  K_TRY(KFAngleToString(value.angle1, angle1.Out()));
  K_TRY(KFAngleToString(value.angle2, angle2.Out()));
  K_TRY(KFAngleToString(value.angle3, angle3.Out()));
  return KStringFormatW(phString, u"{{X={US}, Y={US}, Angle1={NS}, Angle2={NS}, Angle3={NS}}}", value.x,
                        value.y, angle1, angle2, angle3);
}

static KResult DoubleCoreText(const KFDoubleCore& value, HKString* phString) {
  return KStringFormatW(phString, u"{{X={US}, Y={US}}}", value.x, value.y);
}

K_ENUM_TYPE(KFMinutiaType)
K_ENUM_TYPE(KFMinutiaFormat)
K_ENUM_TYPE(KFRidgeCountsType)
K_STRUCT_TYPE(KFMinutia, .toString = KTextOf<MinutiaText>, .fields = minutiaFields)
K_STRUCT_TYPE(KFMinutiaNeighbor, .toString = KTextOf<NeighborText>, .fields = neighborFields)
K_STRUCT_TYPE(KFCore, .toString = KTextOf<CoreText>, .fields = coreFields)
K_STRUCT_TYPE(KFDelta, .toString = KTextOf<DeltaText>, .fields = deltaFields)
K_STRUCT_TYPE(KFDoubleCore, .toString = KTextOf<DoubleCoreText>, .fields = doubleCoreFields)

KResult KFAngleToString(KInt32 value, HKString* phString) {
  K_NOT_NULL(phString);
  if (value == kfNoAngle) return KStringCreate(u"None", phString);
  if (value < 0 || value > 255) return KStringFormatW(phString, u"{I}", value);
  return KStringFormatW(phString, u"{D:F1~}\u00B0", value * 180 * 0.0078125);
}
