// Which part of a hand a print shows, how it was taken, its pattern, and what goes with what. The codes of
// positions and impression types are those of ANSI/NIST-ITL; the negative positions are this system's own.

#pragma once

#include "core/base/KEnum.h"

K_ENUM(KFPosition, "KFP", Unknown = 0, RightThumb = 1, RightIndexFinger = 2, RightIndex = 2,
       RightMiddleFinger = 3, RightMiddle = 3, RightRingFinger = 4, RightRing = 4, RightLittleFinger = 5,
       RightLittle = 5, LeftThumb = 6, LeftIndexFinger = 7, LeftIndex = 7, LeftMiddleFinger = 8,
       LeftMiddle = 8, LeftRingFinger = 9, LeftRing = 9, LeftLittleFinger = 10, LeftLittle = 10,
       PlainRightThumb = 11, PlainLeftThumb = 12, PlainRightFourFingers = 13, PlainLeftFourFingers = 14,
       PlainThumbs = 15, UnknownPalm = 20, RightFullPalm = 21, RightWritersPalm = 22, LeftFullPalm = 23,
       LeftWritersPalm = 24, RightLowerPalm = 25, RightUpperPalm = 26, LeftLowerPalm = 27, LeftUpperPalm = 28,
       RightOther = 29, LeftOther = 30, RightInterdigital = 31, RightThenar = 32, RightHypothenar = 33,
       LeftInterdigital = 34, LeftThenar = 35, LeftHypothenar = 36, RightIndexMiddleFingers = 40,
       RightMiddleRingFingers = 41, RightRingLittleFingers = 42, LeftIndexMiddleFingers = 43,
       LeftMiddleRingFingers = 44, LeftRingLittleFingers = 45, RightIndexLeftIndexFingers = 46,
       RightIndexMiddleRingFingers = 47, RightMiddleRingLittleFingers = 48, LeftIndexMiddleRingFingers = 49,
       LeftMiddleRingLittleFingers = 50, UnknownTwoFingers = -2, UnknownThreeFingers = -3,
       UnknownFourFingers = -4);

bool KFPositionIsValid(KFPosition value);
bool KFPositionIsValidFinger(KFPosition value);
bool KFPositionIsFinger(KFPosition value);  // not a palm; for values that are known to be valid
bool KFPositionIsPalm(KFPosition value);
bool KFPositionIsKnown(KFPosition value);
bool KFPositionIsSingleFinger(KFPosition value);  // one of the ten, or unknown
bool KFPositionIsOneFinger(KFPosition value);     // the same, and the plain thumbs
bool KFPositionIsTwoFingers(KFPosition value);
bool KFPositionIsThreeFingers(KFPosition value);
bool KFPositionIsFourFingers(KFPosition value);
bool KFPositionIsLeft(KFPosition value);
bool KFPositionIsRight(KFPosition value);
KResult KFPositionIsSupported(KFPosition value, const KFPosition* arSupportedPositions, KInt32 count,
                              KBoolean* pResult);

// The single positions that make up a slap or a palm, in the order in which they lie in a capture, less the
// missing fingers. The result is their number; arValue may be NULL.
KResult KFPositionGetParts(KFPosition value, const KFPosition* arMissingPositions,
                           KInt32 missingPositionCount, KFPosition* arValue, KInt32 valueLength);

K_ENUM(KFImpressionType, "KFIT", LiveScanPlain = 0, LiveScanRolled = 1, NonliveScanPlain = 2,
       NonliveScanRolled = 3, LatentImpression = 4, LatentTracing = 5, LatentPhoto = 6, LatentLift = 7,
       LiveScanVerticalSwipe = 8, Swipe = 8, LiveScanContactless = 9, LiveScanPalm = 10, NonliveScanPalm = 11,
       LatentPalmImpression = 12, LatentPalmTracing = 13, LatentPalmPhoto = 14, LatentPalmLift = 15,
       LiveScanOpticalContactPlain = 20, LiveScanOpticalContactRolled = 21,
       LiveScanNonOpticalContactPlain = 22, LiveScanNonOpticalContactRolled = 23,
       LiveScanOpticalContactlessPlain = 24, LiveScanOpticalContactlessRolled = 25,
       LiveScanNonOpticalContactlessPlain = 26, LiveScanNonOpticalContactlessRolled = 27, Other = 28,
       Unknown = 29, RolledContactlessMoving = 41, PlainContactlessMoving = 42);

bool KFImpressionTypeIsValid(KFImpressionType value);
bool KFImpressionTypeIsValidFinger(KFImpressionType value);
bool KFImpressionTypeIsFinger(KFImpressionType value);
bool KFImpressionTypeIsPalm(KFImpressionType value);
bool KFImpressionTypeIsPlain(KFImpressionType value);
bool KFImpressionTypeIsRolled(KFImpressionType value);
bool KFImpressionTypeIsLatent(KFImpressionType value);
bool KFImpressionTypeIsLiveScan(KFImpressionType value);
bool KFImpressionTypeIsNonLiveScan(KFImpressionType value);
bool KFImpressionTypeIsLiveScanContact(KFImpressionType value);
bool KFImpressionTypeIsContactless(KFImpressionType value);
bool KFImpressionTypeIsOptical(KFImpressionType value);
bool KFImpressionTypeIsNonOptical(KFImpressionType value);
bool KFImpressionTypeIsUnrestricted(KFImpressionType value);  // goes with any position
KFImpressionType KFImpressionTypePalmToFinger(KFImpressionType value);
inline constexpr auto& KFImpressionTypeToFingerImpression = KFImpressionTypePalmToFinger;
bool KFImpressionTypesAreCompatible(KFImpressionType current, KFImpressionType candidate);
KResult KFImpressionTypeIsSupported(KFImpressionType value,
                                    const KFImpressionType* arSupportedImpressionTypes, KInt32 count,
                                    KBoolean* pResult);

bool KFPositionIsCompatibleWithImpressionType(KFPosition position, KFImpressionType impressionType);
bool KFPositionIsPrint(KFPosition position, KFImpressionType impressionType);  // one finger or palm, so taken

K_ENUM(KFPatternClass, "KFPC", Unknown = 0, PlainArch = 1, TentedArch = 2, RadialLoop = 3, UlnarLoop = 4,
       PlainWhorl = 5, CentralPocketLoop = 6, DoubleLoop = 7, AccidentalWhorl = 8, Whorl = 9,
       RightSlantLoop = 10, LeftSlantLoop = 11, Scar = 12, Amputation = 15);

constexpr bool KFPatternClassIsValid(KFPatternClass value) { return KEnumIsValid(value); }
bool KFPatternClassIsValidForPosition(KFPatternClass value, KFPosition position);
