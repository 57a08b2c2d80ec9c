// The vocabulary of biometric smart cards: what their codes mean, the parts of a command, and the system's
// service for them.

#pragma once

#include "standards/iso/cards/SCardCode.h"

K_ENUM_SET(SCardBiometricType, "SCBT", None = 0, MultipleBiometrics = 1, FacialFeatures = 2, Voice = 4,
           Fingerprint = 8, Iris = 0x10, Retina = 0x20, HandGeometry = 0x40, SignatureDynamics = 0x80,
           KeystrokeDynamics = 0x100, LipMovement = 0x200, ThermalFaceImage = 0x400, ThermalHandImage = 0x800,
           Gait = 0x1000, BodyOdor = 0x2000, Dna = 0x4000, EarShape = 0x8000, FingerGeometry = 0x10000,
           PalmPrint = 0x20000, VeinPattern = 0x40000, FootPrint = 0x80000);

// A side, a part, or the sum of both, which the other enumeration names.
K_ENUM_SET(SCardBiometricSubtype, "SCBS", None = 0, Right = 1, Left = 2, Thumb = 4, PointerFinger = 8,
           MiddleFinger = 12, RingFinger = 16, LittleFinger = 20, Palm = 100, BackOfHand = 104, Wrist = 108);
K_ENUM(SCardBiometricSubtype_Alternative, "SCBS", None = 0, Right = 1, Left = 2, RightThumb = 5,
       RightPointerFinger = 9, RightMiddleFinger = 13, RightRingFinger = 17, RightLittleFinger = 21,
       LeftThumb = 6, LeftPointerFinger = 10, LeftMiddleFinger = 14, LeftRingFinger = 18,
       LeftLittleFinger = 22);

K_ENUM(SCardAuthenticationType, "SCAT", ComparisonOnCard = 0, WorkCharingComparisonOnCard = 1,
       SystemOnCard = 2);
K_ENUM(SCardChallengeQualifier, "SCCQ", Unspecified = 0, Utf8Coding = 1);
K_ENUM(SCardFmrGrade, "SCFMRG", NoIndicationGiven = 0, FmrGrade1 = 1, FmrGrade2 = 2, FmrGrade3 = 3,
       FmrGrade4 = 4, FmrGrade5 = 5, FmrGrade6 = 6);
K_ENUM(ApduClassSecureMessaging, "ACSM", None = 0, Proprietary = 1, HeaderNotProcessed = 2,
       HeaderAuthenticated = 3);

K_SCARD_CODE(ApduClass, KUInt8);
K_SCARD_CODE(ApduInstruction, KUInt8);
K_SCARD_CODE(ApduStatus, KUInt16);  // SW1 in the high byte

// Names that group constants of cards.
KResult KSmartCardsCommandsTypeOf(HKType* phType);  // binds the service when it is initialised
KResult KSmartCardsDataElementsTypeOf(HKType* phType);
KResult KSmartCardsBiometryTypeOf(HKType* phType);

struct KSmartCardsService {            // the system's entry points; NULL without the service
  const void *t0Pci, *t1Pci, *rawPci;  // protocol control structures
  void *transmit, *control, *getAttribute, *setAttribute, *status;
};
extern KSmartCardsService kSmartCardsService;
