#include "biometrics/model/Nfiq.h"

#include "biometrics/model/KBiometricTypes.h"
#include "core/object/KType.h"

K_ENUM_TYPE(NfiqQuality, .upperName = u"NFIQ_Quality")

#define K_ELEMENT_NOT_NULL(pointer) \
  if (!pointer) return KErrorReportW(keArgumentNull, u"One of " #pointer " elements is NULL", u"" #pointer)

KResult NfiqScoreToQuality(KUInt8 score, NfiqQuality* pNfiqQuality) {
  K_ELEMENT_NOT_NULL(pNfiqQuality);
  if (score >= kbqUnknown)
    *pNfiqQuality = NfiqQuality::Unknown;
  else if (score >= 20 && score <= 100 && score % 20 == 0)
    *pNfiqQuality = NfiqQuality(6 - score / 20);
  else
    return KErrorReportW(keArgument, u"Invalid NFIQ1 score");
  return 0;
}

KResult NfiqQualityToScore(NfiqQuality nfiqQuality, KUInt8* pNfiq1) {
  K_ELEMENT_NOT_NULL(pNfiq1);
  if (!KEnumIsValid(nfiqQuality)) return KErrorReportW(keArgument, u"Invalid nfiqQuality");
  *pNfiq1 = nfiqQuality == NfiqQuality::Unknown ? kbqUnknown : KUInt8(120 - 20 * KInt32(nfiqQuality));
  return 0;
}

KResult NfiqCheckVersion(KUInt16 nfiqVersion) {
  if (nfiqVersion == nfiqVersion1 || nfiqVersion == nfiqVersion2) return 0;
  const KInt32 major = nfiqVersion >> 8;
  return KErrorReportW(keArgument, major == 1   ? u"Invalid NFIQ1 minor version"
                                   : major == 2 ? u"Invalid NFIQ2 minor version"
                                                : u"Invalid NFIQ major version");
}

KResult NfiqScoreIsValid(KUInt16 nfiqVersion, KUInt8 score, KBoolean* pIsValid) {
  K_ELEMENT_NOT_NULL(pIsValid);
  K_TRY(NfiqCheckVersion(nfiqVersion));
  *pIsValid = KBiometricQualityIsValid(score) &&
              (nfiqVersion == nfiqVersion2 || score >= kbqUnknown || (score > 0 && score % 20 == 0));
  return 0;
}
