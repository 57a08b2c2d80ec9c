#include "devices/modules/frame/KdmMaker.h"

#include "core/base/KStringOperations.h"
#include "core/object/KError.h"
#include "core/services/plugins/KDynamicBindings.h"

KResult KdmCheckMaker(const KText& library, const KText& folder, const KText& maker, bool mustBeTold,
                      const KWChar* refusal) {
  KRef<KString> company;
  K_TRY(KDynamicLibraryGetCompany(library, folder, company.Out()));
  if (!company && !mustBeTold) return 0;
  KInt32 index;
  K_TRY(KStringIndexOfW(company, maker, true, &index));
  return index >= 0 ? KResult(0) : KErrorReportW(keModuleNotFound, refusal);
}
