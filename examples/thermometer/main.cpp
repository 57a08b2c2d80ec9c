// An object, its properties as any program may list them, an event, and an error that tells what was wrong.

#include <cstdio>

#include "core/object/KError.h"
#include "core/object/KType.h"
#include "examples/thermometer/KThermometer.h"

static void Print(const char* label, HKString hText) {
  std::printf("%s%s\n", label, std::string(KStringViewA(hText)).c_str());
}

static KResult OnChanged(HKObject, HKString hPropertyName, void*) {
  Print("changed: ", hPropertyName);
  return 0;
}

static KResult Run() {
  KRef<KThermometer> thermometer;
  K_TRY(KThermometerCreate(u"Küche", thermometer.Out()));
  K_TRY(KObjectAddPropertyChangedCallback(thermometer, OnChanged, nullptr));
  K_TRY(KThermometerSetDegrees(thermometer, 21));
  for (const KMember& property : thermometer->type->declaration.properties) {
    HKType hType;
    K_TRY(property.typeOf(&hType));
    std::printf("%-8s %s\n", KToNarrow(property.name).c_str(), KToNarrow(hType->declaration.name).c_str());
  }
  return KThermometerSetDegrees(thermometer, -300);  // too cold
}

int main() {
  const KResult result = Run();
  KRef<KError> error;
  if (KErrorGetForCode(result, error.Out()) >= 0 && error) Print("refused: ", error->message);
  return 0;
}
