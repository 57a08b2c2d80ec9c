#include "standards/ansinist/faces/ANFacialDescription.h"

#include <algorithm>

#include "standards/ansinist/records/ANCheck.h"

namespace {

using Text = KRef<KString>;
constexpr ANRefusal badText{keArgumentFormat, u"hValue format is invalid", u"hValue"};
constexpr ANRefusal notACode{keArgumentEnum, u"value is an invalid enum value", u"value"};
constexpr KWChar noFacialDescription[] = u"SXS field is not available in the Type-10 record";

bool IsOneOf(std::span<const KNamedValue> codes, std::u16string_view text) {
  return std::ranges::find(codes, text, &KNamedValue::name) != codes.end();
}
template <KUInt32 bits>
bool AreBits(KUInt32 value) {
  return !(value & ~bits);
}

// ---- PXS ----

enum : KInt32 { physical = -1, other = -2 };  // they have a text; the others are attributes
constexpr KNamedValue photoCodes[] = {
    {u"GLASSES", 2}, {u"HAT", 0x1000000}, {u"SCARF", 0x2000000}, {u"PHYSICAL", physical}, {u"OTHER", other}};
constexpr std::span<const KNamedValue> photoAttributes(photoCodes, 3);
struct PhotoDescription {
  KInt32 kind = 0;
  Text text;
  bool operator==(const PhotoDescription&) const = default;
};
const KWChar* FaultOfPhotoTexts(const ANTexts& texts, const ANContext&) {
  const std::u16string_view code = KStringViewW(texts[0]);
  return texts.count == (code == u"PHYSICAL" || code == u"OTHER" ? 2 : 1) ? nullptr : u"an invalid format";
}
const KWChar* FaultOfPhoto(const PhotoDescription& value) {
  return value.kind == physical && !ANHasLength<1, 11>(value.text)
             ? u"an invalid physical characteristic format"
         : value.kind == other && !ANHasLength<1, 14>(value.text) ? u"an invalid other characteristic format"
                                                                  : nullptr;
}
constexpr ANItem photoItems[] = {
    ANItemOf<ANCode<photoCodes>, &PhotoDescription::kind>(u"invalid value"),
    ANItemOf<ANPlainText, &PhotoDescription::text>(),
};

template <bool isPhysical>
constexpr std::u16string_view characteristic = isPhysical ? u"PHYSICAL" : u"OTHER";
template <bool isPhysical>
struct Kind {  // the first text, no part of the value
  static bool Read(HKString, Text&) { return true; }
  static KResult Write(const Text&, HKString* phText) {
    return KStringCreate(characteristic<isPhysical>, phText);
  }
};
template <bool isPhysical>
constexpr ANItem characteristicItems[] = {
    ANOnlyItemOf<Kind<isPhysical>, Text>(),
    ANOnlyItemOf<ANPlainText, Text, ANHasLength<1, isPhysical ? 11 : 14>>()};
template <bool isPhysical>
constexpr ANLayout characteristics{
    .items = characteristicItems<isPhysical>,
    .value = &KValueOperationsOf<Text>,
    .refusal = badText,
    .mixed = &anPhotoDescription,
    .isOfKind = [](const ANTexts& texts) { return KStringViewW(texts[0]) == characteristic<isPhysical>; },
};
constexpr ANItem photoAttributeItems[] = {
    ANOnlyItemOf<ANCode<photoAttributes>, KUInt32, AreBits<0x3000002>>()};

// ---- SXS ----

constexpr KNamedValue expressions[] = {{u"UNKNOWN", KInt64(anUnknownExpression)},
                                       {u"NEUTRAL", 2},
                                       {u"SMILE", 4},
                                       {u"RAISED BROWS", 8},
                                       {u"EYES AWAY", 0x10},
                                       {u"SQUINTING", 0x20},
                                       {u"FROWNING", 0x40}};
constexpr KNamedValue attributes[] = {{u"CLEAR GLASSES", 2},
                                      {u"MOUSTACHE", 4},
                                      {u"BEARD", 8},
                                      {u"TEETH VISIBLE", 0x10},
                                      {u"BLINK", 0x20},
                                      {u"MOUTH OPEN", 0x40},
                                      {u"LEFT EYE PATCH", 0x80},
                                      {u"RIGHT EYE PATCH", 0x100},
                                      {u"DARK GLASSES", 0x400},
                                      {u"DISTORTING CONDITION", 0x800},
                                      {u"HAT", 0x1000000},
                                      {u"SCARF", 0x2000000},
                                      {u"NO EAR", 0x4000000}};
bool IsFreeText(const ANTexts& texts) {
  const std::u16string_view text = KStringViewW(texts[0]);
  return texts.count > 1 || !ANIsFacialCode(text);
}
bool IsFacial(const Text& value) {
  const std::u16string_view text = KStringViewW(value);
  return ANHasLength<5, 20>(value) || ANIsFacialCode(text);
}
constexpr ANItem facialItems[] = {
    ANOnlyItemOf<ANFilledText, Text, IsFacial>(u"an invalid format", u"an invalid characteristic format")};
constexpr ANItem freeItems[] = {ANOnlyItemOf<ANPlainText, Text, ANHasLength<5, 20>>()};
constexpr ANItem expressionItems[] = {ANOnlyItemOf<ANCode<expressions>, KUInt32, AreBits<0x887E>>()};
constexpr ANItem attributeItems[] = {ANOnlyItemOf<ANCode<attributes>, KUInt32, AreBits<0x7000DFE>>()};

// ---- SEC, SHC ----

constexpr ANItem eyeItems[] = {ANOnlyItemOf<ANCode<anEyeColors>, BdifEyeColor, [](BdifEyeColor value) {
  return value != BdifEyeColor::Unspecified && KEnumIsValid(value);
}>(u"invalid value")};

constexpr KNamedValue hairColors[] = {{u"BAL", 1},  {u"BLK", 2},  {u"BLN", 3},  {u"BRO", 4},  {u"GRY", 5},
                                      {u"RED", 6},  {u"BLU", 7},  {u"GRN", 8},  {u"ONG", 9},  {u"PNK", 10},
                                      {u"PLE", 11}, {u"SDY", 12}, {u"WHI", 14}, {u"STR", 16}, {u"XXX", 255}};
struct HairText : ANCode<hairColors> {  // what is wrong with a colour depends on the other
  static bool Read(HKString hText, BdifHairColor& value) {
    if (!ANCode::Read(hText, value)) value = BdifHairColor::Unspecified;
    return true;
  }
};
constexpr ANItem hairItems[] = {ANOnlyItemOf<HairText, BdifHairColor>()};

constexpr KMember hairFields[] = {KFieldOf<&ANHairColor::value>(u"Value"),
                                  KFieldOf<&ANHairColor::baldValue>(u"BaldValue")};

}  // namespace

bool ANIsFacialCode(std::u16string_view text) {
  return IsOneOf(expressions, text) || IsOneOf(attributes, text);
}

K_STRUCT_TYPE(ANHairColor, .fields = hairFields)

constexpr ANLayout anPhotoDescription{
    .items = photoItems,
    .value = &KValueOperationsOf<PhotoDescription>,
    .frame = u"Subfield of PXS field has {S}",
    .faultOfTexts = FaultOfPhotoTexts,
    .leastItems = 1,
    .faultOf = ANFaultOf<FaultOfPhoto>,
    .limit = ANAtMost<9>,
    .tooMany = u"PXS field has more than maximal defined number of subfields",
};
constexpr ANLayout anPhysicalCharacteristics = characteristics<true>;
constexpr ANLayout anOtherCharacteristics = characteristics<false>;
constexpr ANLayout anPhotoAttributes{
    .items = photoAttributeItems,
    .value = &KValueOperationsOf<KUInt32>,
    .refusal = notACode,
    .mixed = &anPhotoDescription,
};

constexpr ANLayout anFacialDescription{
    .items = facialItems,
    .value = &KValueOperationsOf<Text>,
    .frame = u"Subfield of SXS field has {S}",
    .limit = ANAtMost<50>,
    .tooMany = u"SXS field has more than maximal defined number of subfields",
};
constexpr ANLayout anFacialCharacteristics{
    .items = freeItems,
    .value = &KValueOperationsOf<Text>,
    .refusal = badText,
    .notAvailable = noFacialDescription,
    .mixed = &anFacialDescription,
    .isOfKind = IsFreeText,
};
constexpr ANLayout anFacialExpressions{
    .items = expressionItems,
    .value = &KValueOperationsOf<KUInt32>,
    .refusal = notACode,
    .notAvailable = noFacialDescription,
    .mixed = &anFacialDescription,
};
constexpr ANLayout anFacialAttributes{
    .items = attributeItems,
    .value = &KValueOperationsOf<KUInt32>,
    .refusal = notACode,
    .notAvailable = noFacialDescription,
    .mixed = &anFacialDescription,
};

constexpr ANLayout anSubjectEyeColor{
    .items = eyeItems,
    .value = &KValueOperationsOf<BdifEyeColor>,
    .frame = u"SEC field has {S}",
    .errorCode = keArgumentFormat,
    .refusal = notACode,
    .notAvailable = u"SEC field is not available in the Type-10 record",
};
constexpr ANLayout anSubjectHairColor{
    .items = hairItems,
    .value = &KValueOperationsOf<BdifHairColor>,
    .frame = u"SHC field has {S}",
    .badCount = u"invalid value",
    .errorCode = keArgumentFormat,
    .limit = ANAtMost<2>,
    .notAvailable = u"SHC field is not available in the Type-10 record",
};

KResult ANHairColorIsValid(const ANHairColor* pValue, KVersion version, KBoolean* pResult) {
  using enum BdifHairColor;
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  const auto isColor = [version](BdifHairColor color) {
    return (color >= Bald && color <= Sandy) || color == White || color == BdifHairColor::Unknown ||
           (color == Streaked && version >= an50);
  };
  const auto [value, baldValue] = *pValue;
  const bool hasSecond = isColor(baldValue) && baldValue != Bald;
  const bool canHaveSecond = value == Bald || (version >= an50 && value != BdifHairColor::Unknown);
  *pResult = isColor(value) &&
             ((canHaveSecond && hasSecond) || (value != Bald && baldValue == BdifHairColor::Unspecified));
  return 0;
}

KResult ANCheckHairColors(const ANCheck& check, const ANField& field) {
  using enum BdifHairColor;
  const auto report = [&](const KWChar* message) {
    return check.Report(field.number, -1, message, bctValue, keArgumentFormat);
  };
  const KVersion version = check.hRecord->version;
  const KInt32 count = field.subFields.count;
  ANHairColor colors;
  HairText::Read(field.Items()[0], colors.value);
  const bool isKnown = colors.value != BdifHairColor::Unspecified;
  const bool canHaveSecond =
      colors.value == Bald || (version >= an50 && colors.value != BdifHairColor::Unknown);
  if (!isKnown) K_TRY(report(u"SHC field has invalid value"));
  if (isKnown && count > (canHaveSecond ? 2 : 1)) K_TRY(report(u"SHC field has an invalid format"));
  if (colors.value == BdifHairColor::Unknown && count == 2) K_TRY(report(u"SHC field has an invalid format"));
  if (count > 1) {
    HairText::Read(field.subFields[1]->items[0], colors.baldValue);
    if (colors.baldValue == BdifHairColor::Unspecified)
      K_TRY(report(u"SHC field has invalid second color value"));
  }
  return ANHolds(ANHairColorIsValid, &colors, version) ? KResult(0) : report(u"SHC field has invalid value");
}
