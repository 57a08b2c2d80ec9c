#include "standards/ansinist/pictures/ANRuler.h"

static constexpr KNamedValue units[] = {{u"", 0}, {u"IN", 1}, {u"MM", 2}, {u"BOTH", 3}};
static constexpr KMember fields[] = {
    KFieldOf<&ANRuler::units>(u"Units"),
    KFieldOf<&ANRuler::make>(u"Make"),
    KFieldOf<&ANRuler::model>(u"Model"),
    KFieldOf<&ANRuler::fpFormNumber>(u"FPFormNumber"),
};
static bool IsName(const KRef<KString>& value) {
  return ANHolds(ANRulerIsValidText, static_cast<HKString>(value));
}
static bool IsForm(const KRef<KString>& value) { return KStringViewW(value).size() < 100; }
constexpr ANItem anRulerItems[] = {
    ANItemOf<ANMeasurementUnitsText, &ANRuler::units, KEnumIsValid<ANMeasurementUnits>>(
        AN_RSP(u"invalid ruler or scale units format")),
    ANItemOf<ANPlainText, &ANRuler::make, IsName>(AN_RSP(u"invalid ruler or scale make value")),
    ANItemOf<ANPlainText, &ANRuler::model, IsName>(AN_RSP(u"invalid ruler or scale model value")),
    ANItemOf<ANPlainText, &ANRuler::fpFormNumber, IsForm>(
        AN_RSP(u"invalid ruler fingerprint form number value")),
};

K_ENUM_TYPE(ANMeasurementUnits)
K_STRUCT_TYPE(ANRuler, .fields = fields)

bool ANMeasurementUnitsText::Read(HKString hText, ANMeasurementUnits& value) {
  return ANCode<units>::Read(hText, value);
}
KResult ANMeasurementUnitsText::Write(ANMeasurementUnits value, HKString* phText) {
  return ANCode<units>::Write(value, phText);
}

KResult ANRulerIsValidText(const KText& value, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  *pResult = KStringViewW(value).size() <= 50;
  return 0;
}
KResult ANRulerIsValid(const ANRuler* pValue, KInt32 recordTypeNumber, KBoolean* pResult) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  const auto lengthOf = [](HKString hText) { return KStringViewW(hText).size(); };
  const KSizeType make = lengthOf(pValue->make), model = lengthOf(pValue->model),
                  form = lengthOf(pValue->fpFormNumber);
  const bool hasUnits = pValue->units != ANMeasurementUnits::Unspecified;
  const bool isFormValid = recordTypeNumber == -1   ? true
                           : recordTypeNumber != 13 ? form == 0
                                                    : form < 100 && !(hasUnits && make && model && form);
  *pResult = KEnumIsValid(pValue->units) && (hasUnits || recordTypeNumber != 10) && make <= 50 &&
             model <= 50 && isFormValid;
  return 0;
}
