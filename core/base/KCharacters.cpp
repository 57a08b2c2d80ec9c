#include "core/base/KCharacters.h"

#include <locale>
#include <stdexcept>

namespace {

// The same letters whatever the program or the user has set.
const std::ctype<wchar_t>& Classes() {
  static const std::locale locale = [] {
    try {
      return std::locale("C.UTF-8");
    } catch (const std::runtime_error&) {  // a system without it knows the letters of ASCII only
      return std::locale::classic();
    }
  }();
  return std::use_facet<std::ctype<wchar_t>>(locale);
}

bool Is(std::ctype_base::mask mask, KWChar ch) { return Classes().is(mask, ch); }

template <class T>
KTextDefect ParseCharacter(std::u16string_view text, void* pValue) {
  if (text.size() != 1) return u"The string is not a single character";
  if (sizeof(T) == 1 && !KWCharIsAscii(text[0])) return u"Non-ASCII character inside string";
  *static_cast<T*>(pValue) = T(text[0]);
  return {};
}

template <class T>
constexpr KValueText textOf{
    sizeof(T),
    [](const void* pValue, std::u16string_view, KStringBuilder& builder) {
      return builder.Append(std::basic_string_view<T>(static_cast<const T*>(pValue), 1));
    },
    [](std::u16string_view text, std::u16string_view, void* pValue, KTextDefect* pDefect) {
      *pDefect = ParseCharacter<T>(text, pValue);
      return KResult(0);
    }};

}  // namespace

constexpr KValueText KACharText = textOf<KAChar>;
constexpr KValueText KWCharText = textOf<KWChar>;

bool KWCharIsLetter(KWChar ch) {
  return Is(std::ctype_base::alpha | std::ctype_base::upper | std::ctype_base::lower, ch);
}
bool KWCharIsLower(KWChar ch) { return Is(std::ctype_base::lower, ch); }
bool KWCharIsUpper(KWChar ch) { return Is(std::ctype_base::upper, ch); }
bool KWCharIsWhiteSpace(KWChar ch) { return Is(std::ctype_base::space, ch); }

KWChar KWCharToLower(KWChar ch) {
  return KWCharIsAscii(ch) ? ch | (ch >= u'A' && ch <= u'Z' ? 0x20 : 0) : KWChar(Classes().tolower(ch));
}

KWChar KWCharToUpper(KWChar ch) {
  return KWCharIsAscii(ch) ? KWChar(KACharToUpper(KAChar(ch))) : KWChar(Classes().toupper(ch));
}
