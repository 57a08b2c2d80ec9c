// The shortest complete object type: copy it to begin one of your own.

#pragma once

#include "core/object/KObject.h"

K_ENUM(KTemperatureScale, "KTS", Celsius = 0, Fahrenheit = 1);

struct KThermometer final : KObject {
  KRef<KString> place;
  KInt32 degrees = 0;
  KTemperatureScale scale = KTemperatureScale::Celsius;
};
using HKThermometer = KThermometer*;
K_DECLARE_TYPE(KThermometer);

KResult KThermometerCreate(const KText& place, HKThermometer* phThermometer);
KResult KThermometerGetPlace(HKThermometer hThermometer, HKString* phValue);
KResult KThermometerGetDegrees(HKThermometer hThermometer, KInt32* pValue);
KResult KThermometerSetDegrees(HKThermometer hThermometer, KInt32 value);
KResult KThermometerGetScale(HKThermometer hThermometer, KTemperatureScale* pValue);
KResult KThermometerSetScale(HKThermometer hThermometer, KTemperatureScale value);
