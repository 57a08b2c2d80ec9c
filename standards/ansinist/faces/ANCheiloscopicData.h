// Lips, their prints, and teeth.

#pragma once

#include "standards/ansinist/records/ANLayout.h"

K_ENUM_SET(ANCheiloscopicCharacterizationCode, "ANCCC", Unspecified = 0, LeftVerticalGroove = 0x1,
           LeftPartialLengthVerticalGroove = 0x2, LeftBranchedGroove = 0x4, LeftIntersectedGroove = 0x8,
           LeftReticularGroove = 0x10, CenterLipindicator = 0x100, RightVerticalGroove = 0x1000,
           RightPartialLengthVerticalGroove = 0x2000, RightBranchedGroove = 0x4000,
           RightIntersectedGroove = 0x8000, RightReticularGroove = 0x10000);
K_ENUM(ANLPContactLine, "ANLCL", Unspecified = 0, LinearContactLine = 1, CurvedContactLine = 2,
       MixedShapeContactLine = 3);
K_ENUM_SET(ANLipPathology, "ANLP", Unspecified = 0, HerpeticLesions = 0x1, Scars = 0x2, SevereCracking = 0x4,
           BloodVaricosities = 0x8, IntenseWhirls = 0x10, Mole = 0x20, CutsAndScabs = 0x40,
           CleftLipUnilateralIncompleteLeft = 0x80, CleftLipUnilateralIncompleteRight = 0x100,
           CleftLipUnilateralCompleteLeft = 0x200, CleftLipUnilateralCompleteRight = 0x400,
           CleftLipBilateralIncomplete = 0x800, CleftLipBilateralComplete = 0x1000, PiercingUpperLip = 0x2000,
           PiercingLowerLip = 0x4000, TattooUpperLip = 0x8000, TattooLowerLip = 0x10000, Other = 0x800000);
K_ENUM_SET(ANLPSurface, "ANLPS", Unspecified = 0, GlassPhotographicMount = 0x1, HumanSkin = 0x2,
           Clothing = 0x4, Other = 0x800);
K_ENUM(ANLPMedium, "ANLPM", Unspecified = 0, Lipstick = 1, Moisture = 2, FoodResidue = 3, Other = 9);

K_ENUM(ANDentalImageCode, "ANDIC", ExtraOralFrontalNaturalState = 1, ExtraOralFrontalWithIncisionsPresent = 2,
       ExtraOralFrontalLipsRetracted = 3, ExtraOralObliqueLeft = 4, ExtraOralObliqueRight = 5,
       ExtraOralProfileLeft = 6, ExtraOralProfileRight = 7, IntraOralFrontalJawsOpenUpperTeeth = 8,
       IntraOralFrontalJawsOpenLowerTeeth = 9, IntraOralFrontalJawsOpenBothTeeth = 10,
       IntraOralFacialUpperRightTeeth = 11, IntraOralFacialUpperLeftTeeth = 12,
       IntraOralFacialLowerRightTeeth = 13, IntraOralFacialLowerLeftTeeth = 14,
       IntraOralFacialBothRightTeeth = 15, IntraOralFacialBothLeftTeeth = 16,
       IntraOralLingualUpperRightTeeth = 17, IntraOralLingualUpperLeftTeeth = 18,
       IntraOralLingualLowerRightTeeth = 19, IntraOralLingualLowerLeftTeeth = 20,
       IntraOralLingualBothRightTeeth = 21, IntraOralLingualBothLeftTeeth = 22,
       IntraOralLingualUpperFrontTeeth = 23, IntraOralLingualLowerFrontTeeth = 24,
       IntraOralOcclusalFullUpperTeeth = 25, IntraOralOcclusalFullLowerTeeth = 26,
       IntraOralOcclusalUpperRightTeeth = 27, IntraOralOcclusalUpperLeftTeeth = 28,
       IntraOralOcclusalLowerRightTeeth = 29, IntraOralOcclusalLowerLeftTeeth = 30,
       IntraOralOcclusalUpperFrontTeeth = 31, IntraOralOcclusalLowerFrontTeeth = 32,
       IntraOralTongueUpperSurface = 34, IntraOralTongueLowerArea = 35, IntraOralCheekRightInterior = 36,
       IntraOralCheekLeftInterior = 37, IntraOralPharynx = 38, IntraOralLipsInsideUpper = 39,
       IntraOralLipsInsideLower = 40);

inline constexpr KUInt32 anNoLength = ~0u;

struct ANCheiloscopicData {
  KUInt32 lpWidth = anNoLength, lpHeight = anNoLength;  // of the print
  KUInt32 philtrumWidth = anNoLength, philtrumHeight = anNoLength;
  ANCheiloscopicCharacterizationCode upperLpCharacterization{}, lowerLpCharacterization{};
  ANLPContactLine lpContactLine{};
  KRef<KString> lpCharacterizationDescription;
  ANLipPathology lipPathologies{};
  KRef<KString> lipPathologiesDescription;
  ANLPSurface lpSurface{};
  KRef<KString> lpSurfaceDescription;
  ANLPMedium lvMedium{};
  KRef<KString> lpMediumDescription, facialHairDescription, lipPositionDescription, lpAdditionalDescription,
      lpComparisonDescription;
  bool operator==(const ANCheiloscopicData&) const = default;
};
struct ANDentalVisualData {
  ANDentalImageCode imageViewCode{};  // 33 is one, too
  KRef<KString> additionalDescription, comparisonDescription;
  bool operator==(const ANDentalVisualData&) const = default;
};
K_DECLARE_TYPE(ANCheiloscopicData);
K_DECLARE_TYPE(ANDentalVisualData);

KResult ANCheiloscopicDataIsValid(const ANCheiloscopicData* pValue, KBoolean checkVersion, KVersion version,
                                  KBoolean* pResult);

extern const ANLayout anCheiloscopicData, anDentalVisualData;
