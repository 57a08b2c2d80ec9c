// What somebody in a picture looks like. Two fields mix codes and free texts: what the photo shows (PXS) and,
// since 4.0, what the face does and wears (SXS).

#pragma once

#include "standards/ansinist/records/ANLayout.h"
#include "standards/iso/common/BdifTypes.h"

struct ANHairColor {
  BdifHairColor value = BdifHairColor::Unspecified;
  BdifHairColor baldValue = BdifHairColor::Unspecified;  // beside the bald parts; since 5.0 a second colour
  bool operator==(const ANHairColor&) const = default;
};
K_DECLARE_TYPE(ANHairColor);
KResult ANHairColorIsValid(const ANHairColor* pValue, KVersion version, KBoolean* pResult);

inline constexpr BdifFaceExpressionBitMask anUnknownExpression{0x800};

inline constexpr KNamedValue anEyeColors[] = {{u"BLK", 1}, {u"BLU", 2},  {u"BRO", 3}, {u"GRY", 4},
                                              {u"GRN", 5}, {u"HAZ", 6},  {u"MAR", 7}, {u"MUL", 8},
                                              {u"PNK", 9}, {u"XXX", 255}};

extern const ANLayout anPhotoDescription, anPhysicalCharacteristics, anOtherCharacteristics,
    anPhotoAttributes;
extern const ANLayout anFacialDescription, anFacialCharacteristics, anFacialExpressions, anFacialAttributes;
bool ANIsFacialCode(std::u16string_view text);  // of SXS; others are free texts
extern const ANLayout anSubjectEyeColor, anSubjectHairColor;

KResult ANCheckHairColors(const ANCheck& check, const ANField& field);
