// The editions of the finger minutiae standards, and what each of them allows.

#pragma once

#include "biometrics/model/KBiometricTypes.h"
#include "biometrics/model/KFPosition.h"
#include "standards/iso/common/BdifRecord.h"

inline constexpr KVersion fmr20{2, 0}, fmr30{3, 0}, fmr35{3, 5};

constexpr bool FmrIsEdition(const BdifEdition& edition) {
  return edition.version == fmr20 ||
         edition.version == (edition.standard == BdifStandard::Iso ? fmr30 : fmr35);
}

constexpr KInt32 FmrMaxAngle(BdifStandard standard) { return standard == BdifStandard::Iso ? 255 : 179; }
constexpr KInt32 FmrMaxSize(BdifStandard standard) { return standard == BdifStandard::Iso ? 0x3FFF : 0xFFFF; }
constexpr KInt32 FmrMinResolution(BdifStandard standard) { return standard == BdifStandard::Iso ? 98 : 1; }

bool FmrIsPositionValid(KVersion version, BdifFPPosition value);
bool FmrIsImpressionTypeValid(const BdifEdition& edition, BdifFPImpressionType value);
constexpr bool FmrIsMinutiaQualityValid(KVersion version, KUInt8 value) {
  return value <= 100 || (version != fmr20 && value >= kbqUnknown);
}

// What an edition lacks becomes the nearest that it has.
BdifFPImpressionType FmrImpressionTypeConvert(const BdifEdition& source, BdifFPImpressionType value,
                                              const BdifEdition& target);
BdifFPImpressionType FmrImpressionTypeFromKFImpressionType(const BdifEdition& target, KFImpressionType value);
