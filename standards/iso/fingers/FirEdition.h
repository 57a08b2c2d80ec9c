// The editions of the finger image standards, and what each of them allows.

#pragma once

#include "standards/iso/common/BdifRecord.h"

inline constexpr KVersion fir10{1, 0}, fir20{2, 0}, fir25{2, 5};

inline constexpr KUInt32 FIR_ALLOW_ANSI_IMAGE_QUALITY = 0x4;  // in 1.0; records and views keep it

inline constexpr KInt32 firMaxAnsiDeviceId = 0x0FFF;

KResult FirCheckEdition(BdifStandard standard, KVersion version);
bool FirIsPositionValid(KVersion version, BdifFPPosition value);
bool FirIsImpressionTypeValid(KVersion version, BdifFPImpressionType value);
bool FirIsImageQualityValid(BdifStandard standard, KUInt32 flags, KUInt8 value);

// Of annotations and segments, which are about single fingers or slaps.
bool FirIsAnnotationPositionValid(BdifStandard standard, BdifFPPosition value);
bool FirIsSegmentPositionValid(KVersion version, BdifFPPosition value);
