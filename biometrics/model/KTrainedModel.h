// Trained models of the data files, for who can do nothing without.

#pragma once

#include "core/services/models/KDataFileManager.h"

KResult KBiometricsModuleOf(HKModule* phModule);

template <class T>
KResult KLoadModel(const KText& id, KUInt16 version, KDataReadProc<T> pLoadProc, const KWChar* missing,
                   std::type_identity_t<T>** phModel, KInt32 missingCode = keArgument) {
  KRef<T> model;
  K_TRY(KDataFileManagerLoadRecordW(id, version, pLoadProc, KBiometricsModuleOf, model.Out()));
  if (!model) return KErrorReportW(missingCode, missing);
  *phModel = model.Detach();
  return 0;
}
