// What lies beside a print, a mark or a tattoo to show its size.

#pragma once

#include "standards/ansinist/records/ANLayout.h"

K_ENUM(ANMeasurementUnits, "ANMU", Unspecified = 0, Inches = 1, Millimeters = 2, InchesAndMillimeters = 3);

struct ANRuler {
  ANMeasurementUnits units = ANMeasurementUnits::Unspecified;
  KRef<KString> make, model;
  KRef<KString> fpFormNumber;  // a standard form for fingerprints stands for them
  bool operator==(const ANRuler&) const = default;
};
K_DECLARE_TYPE(ANRuler);

KResult ANRulerIsValid(const ANRuler* pValue, KInt32 recordTypeNumber, KBoolean* pResult);  // -1: any type
KResult ANRulerIsValidText(const KText& value, KBoolean* pResult);                          // make and model

#define AN_RSP(fault) u"Ruler or scale presence (RSP) field has " fault
extern const ANItem anRulerItems[4];  // the last, the form's number, only beside prints

struct ANMeasurementUnitsText {  // an empty text is none
  static bool Read(HKString hText, ANMeasurementUnits& value);
  static KResult Write(ANMeasurementUnits value, HKString* phText);
};
