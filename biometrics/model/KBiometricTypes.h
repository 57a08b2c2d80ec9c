// What samples, templates and operations of every modality share: outcomes, settings and the quality byte.

#pragma once

#include "core/object/KObject.h"

K_ENUM(KBiometricStatus, "KBS", None = 0, Ok = 1, Canceled = 2, Timeout = 3, SourceMissing = 9,
       CleaningNeeded = 10, ObjectsNotRemoved = 20, ObjectMissing = 21, ObjectNotFound = 22,
       TooFewObjects = 23, TooManyObjects = 24, BadObjectSequence = 25, SpoofDetected = 30, MaskDetected = 39,
       BadObject = 40, BadDynamicRange = 41, BadExposure = 42, BadSharpness = 43, TooNoisy = 44,
       BadContrast = 45, BadLighting = 46, Occlusion = 47, BadPose = 48, TooFewFeatures = 49, TooSoft = 51,
       TooHard = 52, BadPosition = 60, TooNorth = 61, TooEast = 62, TooSouth = 63, TooWest = 64,
       TooClose = 65, TooFar = 66, BadSpeed = 70, TooSlow = 71, TooFast = 72, BadSize = 80, TooShort = 81,
       TooLong = 82, TooNarrow = 83, TooWide = 84, TooSkewed = 91, WrongDirection = 92, TooFewSamples = 100,
       IncompatibleSamples = 101, WrongHand = 93, Tips = 94, SourceNotFound = 501, IncompatibleSource = 502,
       IdNotFound = 601, DuplicateId = 602, MatchNotFound = 610, DuplicateFound = 611, Conflict = 612,
       InvalidOperations = 900, InvalidId = 901, InvalidQuery = 902, InvalidPropertyValue = 903,
       InvalidFieldValue = 904, InvalidSampleResolution = 905, OperationNotSupported = 990, SourceError = 996,
       CaptureError = 997, CommunicationError = 998, InternalError = 999);
constexpr bool KBiometricStatusIsValid(KBiometricStatus value) { return KEnumIsValid(value); }
constexpr bool KBiometricStatusIsFinal(KBiometricStatus value) {  // the rest asks for another attempt
  const KInt32 v = KInt32(value);
  return (v >= 1 && v <= 9) || value == KBiometricStatus::SpoofDetected || v >= 100;
}

K_ENUM_SET(KBiometricType, "KBT", None = 0, MultipleBiometrics = 1, Face = 2, FacialFeatures = 2, Voice = 4,
           Finger = 8, Fingerprint = 8, Iris = 16, Retina = 32, HandGeometry = 64, SignatureOrSign = 128,
           SignatureDynamics = 128, Keystroke = 0x100, KeystrokeDynamics = 0x100, LipMovement = 0x200,
           ThermalFace = 0x400, ThermalHand = 0x800, ThermalFaceImage = 0x400, ThermalHandImage = 0x800,
           Gait = 0x1000, Scent = 0x2000, BodyOdor = 0x2000, Dna = 0x4000, Ear = 0x8000, EarShape = 0x8000,
           FingerGeometry = 0x10000, Palm = 0x20000, PalmPrint = 0x20000, Vein = 0x40000,
           VeinPattern = 0x40000, Foot = 0x80000, FootPrint = 0x80000, PalmGeometry = 0x100000,
           All = 0x1FFFFF);
constexpr bool KBiometricTypeIsValid(KBiometricType value) { return KEnumIsValid(value); }

K_ENUM_SET(KBiometricSubtype, "KBST", None = 0, Left = 1, Right = 2, LeftThumb = 4, LeftPointerFinger = 8,
           LeftMiddleFinger = 16, LeftRingFinger = 32, LeftLittleFinger = 64, RightThumb = 128,
           RightPointerFinger = 0x100, RightMiddleFinger = 0x200, RightRingFinger = 0x400,
           RightLittleFinger = 0x800, LeftPalm = 0x1000, LeftBackOfHand = 0x2000, LeftWrist = 0x4000,
           RightPalm = 0x8000, RightBackOfHand = 0x10000, RightWrist = 0x20000);
K_ENUM_SET(KBiometricCaptureOptions, "KBCO", None = 0, Manual = 1, Stream = 2);
K_ENUM_SET(KBiometricOperations, "KBO", None = 0, Detect = 2, DetectSegments = 4, Segment = 8,
           CreateTemplate = 0x20);

K_ENUM(KMatchingSpeed, "KMS", Low = 0, Medium = 128, High = 256);
K_ENUM(KTemplateSize, "KTS", Compact = 0, Small = 64, Medium = 128, Large = 256);
K_ENUM(KMFusionType, "KMFT", FuseAlways = 0, SelectByFaceThenFuse = 1, SelectByIrisThenFuse = 2);
K_ENUM(KAnomalousMatchingMode, "KAMM", None = 0, SingleRecord = 1, SourceImage = 2, Modality = 3);
K_ENUM(BiometricTemplateFormat, "BTF", Proprietary = 0, MocCompact = 1, MocNormal = 2);

struct KBiometricTypes;  // groups what follows; it has no instances
K_DECLARE_TYPE(KBiometricTypes);

// The byte of a quality, a confidence or a liveness: a percentage, or why there is none.
inline constexpr KUInt8 kbqUnknown = 254, kbqFailed = 255;
constexpr bool KBiometricQualityIsValid(KUInt8 value) { return value <= 100 || value >= kbqUnknown; }
#define K_VALID_QUALITY(name) \
  K_ARGUMENT(KBiometricQualityIsValid(name), name, keArgumentOutOfRange, "is out of range")
KResult KBiometricQualityToString(KUInt8 value, HKString* phString);

struct KBiometricQualityBlock {  // one score of one quality algorithm
  KUInt8 score = 0;              // never kbqUnknown
  KUInt16 vendorId = 0, algorithmId = 0;

  bool operator==(const KBiometricQualityBlock&) const = default;
};
static_assert(sizeof(KBiometricQualityBlock) == 6);
K_DECLARE_TYPE(KBiometricQualityBlock);

KResult KBiometricQualityBlockIsValid(const KBiometricQualityBlock* pValue, KBoolean* pIsValid);
KResult KBiometricQualityBlockCheckUnique(const KBiometricQualityBlock* arBlocks, KInt32 count,
                                          const KBiometricQualityBlock& block, KInt32 skipIndex);
