/*
 * Tells which values each edition of the finger image standards allows, by plain range tests that
 * keep no state.
 */
#include "standards/iso/fingers/FirEdition.h"

#include "biometrics/model/KBiometricTypes.h"

KResult FirCheckEdition(BdifStandard standard, KVersion version) {
  K_VALID_ENUM(standard);
  K_VALID(version == fir10 || version == fir20 || version == fir25, version);
  // ISO is left with 1.0 and 2.0 and ANSI with 1.0 and 2.5, so elsewhere 2.0 implies ISO and 2.5
  // implies ANSI.
  if (version == (standard == BdifStandard::Iso ? fir25 : fir20))
    return KErrorReportW(keArgument, u"Specified version for given standard is invalid");
  return 0;
}

bool FirIsPositionValid(KVersion version, BdifFPPosition value) {
  return BdifIsIn(value, {{0, 10}, {13, 15}, {20, 36}}) || (version != fir10 && BdifIsIn(value, {{40, 50}}));
}

bool FirIsImpressionTypeValid(KVersion version, BdifFPImpressionType value) {
  return version == fir20 ? BdifIsIn(value, {{0, 8}, {10, 15}, {24, 24}, {28, 30}})
                          : BdifIsIn(value, {{0, 3}, {7, 9}});
}

bool FirIsImageQualityValid(BdifStandard standard, KUInt32 flags, KUInt8 value) {
  if (standard == BdifStandard::Iso) return value <= 100 || value >= kbqUnknown;
  // Without the flag an ANSI view can hold no score, only kbqUnknown.
  return value == kbqUnknown || (value <= 100 && flags & FIR_ALLOW_ANSI_IMAGE_QUALITY);
}

bool FirIsAnnotationPositionValid(BdifStandard standard, BdifFPPosition value) {
  // ISO annotations use the 2.0 list whatever the version, so 45 passes here though it is no valid
  // 1.0 view position.
  return standard == BdifStandard::Iso ? FirIsPositionValid(fir20, value) : BdifIsIn(value, {{0, 10}});
}

bool FirIsSegmentPositionValid(KVersion version, BdifFPPosition value) {
  return BdifIsIn(value, {{0, 10}}) || (version == fir25 && BdifIsIn(value, {{13, 15}}));
}
