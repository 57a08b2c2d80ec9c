// Two doors report what happens to them. Who hears of it is said in tracing.k.ini, not here.

#include <cstdio>

#include "core/services/tracing/KTraceSource.h"

static KResult UseDoor(const KText& name) {
  KRef<KTraceSource> source;
  K_TRY(KTraceSourceCreateA(name, source.Out()));
  K_TRY(KTraceSourceTraceInformationA(source, u"Jemand geht hindurch"));
  K_TRY(KTraceSourceTraceEvent(source, KTraceEventType::Warning, 1, u"Die Tür steht offen"));
  return KTraceSourceTraceEvent(source, KTraceEventType::Error, 2, u"Die Tür klemmt");
}

int main() {
  for (const KWChar* door : {u"Doors/Nord", u"Doors/Süd"})
    if (const KResult result = UseDoor(door); result < 0) {
      std::printf("a door could not report: %d\n", result.code);
      return 1;
    }
  return 0;
}
