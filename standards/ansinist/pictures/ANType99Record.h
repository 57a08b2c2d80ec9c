// Biometric data of a kind that no other record type is for, with the header that says what they are (CBEFF).

#pragma once

#include "standards/ansinist/pictures/ANAsciiBinaryRecord.h"
#include "standards/ansinist/records/ANQualityMetric.h"

K_ENUM(ANBiometricType, "ANBT", NoInformationGiven = 0, MultipleBiometricsUsed = 0x1, FacialFeatures = 0x2,
       Voice = 0x4, Fingerprint = 0x8, Iris = 0x10, Retina = 0x20, HandGeometry = 0x40,
       SignatureDynamics = 0x80, KeystrokeDynamics = 0x100, LipMovement = 0x200, ThermalFaceImage = 0x400,
       ThermalHandImage = 0x800, Gait = 0x1000, BodyOdor = 0x2000, Dna = 0x4000, EarShape = 0x8000,
       FingerGeometry = 0x10000, PalmPrint = 0x20000, VeinPattern = 0x40000, FootPrint = 0x80000);

struct ANType99Record final : ANAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
  KResult CanChangeVersion(KVersion newVersion) override;
};
using HANType99Record = ANType99Record*;
K_DECLARE_TYPE(ANType99Record);
extern const ANFieldTable anType99Fields;

KResult ANType99RecordGetHeaderVersion(HANType99Record hRecord, KVersion* pValue);
KResult ANType99RecordGetBiometricType(HANType99Record hRecord, ANBiometricType* pValue);  // may be several
KResult ANType99RecordGetBdbFormatOwner(HANType99Record hRecord, KUInt16* pValue);
KResult ANType99RecordGetBdbFormatType(HANType99Record hRecord, KUInt16* pValue);
K_DECLARE_AN_SCORES(ANType99Record, BiometricDataQuality, BiometricDataQualities);
