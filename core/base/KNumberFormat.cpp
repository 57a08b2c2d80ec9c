#include "core/base/KNumberFormat.h"

namespace {

struct Letter {
  KWChar letter;
  KNumberKind kind;
  KUInt32 flags = 0;
};
constexpr Letter letters[] = {
    {u'G', KNumberKind::General},
    {u'D', KNumberKind::Decimal},
    {u'X', KNumberKind::Hexadecimal},
    {u'H', KNumberKind::Hexadecimal},
    {u'O', KNumberKind::Octal},
    {u'B', KNumberKind::Binary},
    {u'C', KNumberKind::CharacterCode},
    {u'E', KNumberKind::Exponent, knfExact},
    {u'F', KNumberKind::Decimal, knfExact},
    {u'P', KNumberKind::Decimal, knfExact | knfPercent},
};

struct Modifier {
  KWChar character;
  KUInt32 flag;
};
constexpr Modifier modifiers[] = {
    {u'+', knfSign},         {u'=', knfExact},         {u'%', knfPercent},  {u'!', knfSpecial},
    {u'<', knfLeadingSpace}, {u'>', knfTrailingSpace}, {u'^', knfReversed},
};

KResult AddModifier(KWChar character, KNumberFormat* pFormat) {
  if (character == u'~') {
    pFormat->flags &= ~knfExact;
    return 0;
  }
  for (const Modifier& modifier : modifiers)
    if (modifier.character == character) {
      pFormat->flags |= modifier.flag;
      return 0;
    }
  return KErrorReportW(keArgumentFormat, u"Invalid number format modifier character in format string");
}

}  // namespace

KResult KNumberFormatParse(std::u16string_view text, KNumberFormat* pFormat) {
  *pFormat = {};
  if (text.empty()) return 0;
  const bool isLower = text[0] >= u'a' && text[0] <= u'z';
  const KWChar upper = KWChar(text[0] - (isLower ? u'a' - u'A' : 0));
  const Letter* letter = std::begin(letters);
  while (letter != std::end(letters) && letter->letter != upper) letter++;
  if (letter == std::end(letters))
    return KErrorReportW(keArgumentFormat, u"Invalid number format character in format string");
  pFormat->kind = letter->kind;
  pFormat->flags = letter->flags | (isLower * knfLower);
  text.remove_prefix(1);
  for (int i = 0; i < 2 && !text.empty() && text[0] >= u'0' && text[0] <= u'9'; i++) {
    pFormat->precision = (i ? pFormat->precision * 10 : 0) + text[0] - u'0';
    text.remove_prefix(1);
  }
  for (const KWChar character : text) K_TRY(AddModifier(character, pFormat));
  return 0;
}
