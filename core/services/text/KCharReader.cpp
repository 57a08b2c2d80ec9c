#include "core/services/text/KCharReader.h"

#include "core/services/lists/KList.h"

namespace {

constexpr const KWChar* refusals[] = {u"Reading has already started in ansi char format",
                                      u"Reading has already started in wide char format"};

// Whole blocks go first: the compiler makes vectors of them.
template <class C>
KSizeType FindLineBreak(std::basic_string_view<C> text) {
  constexpr KSizeType blockLength = 16;
  const auto isBreak = [](C c) { return C(c == C('\n')) | C(c == C('\r')); };
  KSizeType i = 0;
  for (; i + blockLength <= text.size(); i += blockLength) {
    C found = 0;
    for (KSizeType j = 0; j < blockLength; j++) found |= C(isBreak(text[i + j]));
    if (found) break;
  }
  while (i < text.size() && !isBreak(text[i])) i++;
  return i;
}

}  // namespace

template <>
std::string_view& KCharReader::Held() {
  return narrowChars;
}
template <>
std::u16string_view& KCharReader::Held() {
  return wideChars;
}

template <class C>
KResult KCharReader::Refill() {
  auto& held = Held<C>();
  auto& others = Held<std::conditional_t<KCharModeOf<C> == KCharMode::Ansi, KWChar, KAChar>>();
  if (!others.empty()) [[unlikely]] {  // lines were read in them
    KRef<KString> changed;
    K_TRY(KStringCreate(others, changed.Out()));
    others = {};
    held = KStringView<C>(changed);
    changedChars = std::move(changed);
  }
  while (held.empty()) {
    K_TRY(Fill(&held));
    if (held.empty()) break;
    if (std::exchange(skipsLineFeed, false) && held.front() == C('\n')) held.remove_prefix(1);
  }
  return 0;
}

// Sees to it that characters are held, up to the end.
template <class C>
inline KResult KCharReader::Hold() {
  return Held<C>().empty() ? Refill<C>() : KResult(0);
}

template <class C>
KResult KCharReader::TakeChar(KInt32* pValue, bool isPeek) {
  K_NOT_NULL(pValue);
  K_TRY(KCharModeSelect<C>(&mode, refusals));
  K_TRY(Hold<C>());
  auto& held = Held<C>();
  *pValue = held.empty() ? -1 : KInt32(std::make_unsigned_t<C>(held.front()));
  if (!isPeek && !held.empty()) held.remove_prefix(1);
  return 0;
}

template <class C>
KResult KCharReader::TakeChars(C* arBuffer, KInt32 count, KInt32* pCharsRead) {
  K_NOT_NEGATIVE(count);
  K_NOT_NULL(arBuffer);
  K_NOT_NULL(pCharsRead);
  K_TRY(KCharModeSelect<C>(&mode, refusals));
  *pCharsRead = 0;
  while (*pCharsRead < count) {
    K_TRY(Hold<C>());
    auto& held = Held<C>();
    if (held.empty()) break;
    const KSizeType taken = held.copy(arBuffer + *pCharsRead, KSizeType(count - *pCharsRead));
    held.remove_prefix(taken);
    *pCharsRead += KInt32(taken);
  }
  return 0;
}

// What is held of a line, or all that is held; whether the line ends there is told.
template <class C>
inline std::basic_string_view<C> KCharReader::TakePiece(bool isLine, bool* pIsWhole) {
  auto& held = Held<C>();
  const KSizeType length = isLine ? FindLineBreak(held) : held.size();
  const auto piece = held.substr(0, length);
  held.remove_prefix(length);
  *pIsWhole = !held.empty();
  if (*pIsWhole) {
    const C lineBreak = held.front();
    held.remove_prefix(1);
    if (lineBreak == C('\r')) {
      skipsLineFeed = held.empty();
      if (held.starts_with(C('\n'))) held.remove_prefix(1);
    }
  }
  return piece;
}

template <class C>
KResult KCharReader::TakeText(bool isLine, HKString* phValue) {
  K_TRY(Hold<C>());
  if (Held<C>().empty()) return 0;
  bool isWhole;
  const auto piece = TakePiece<C>(isLine, &isWhole);
  if (isWhole) return KStringCreate(piece, phValue);

  KListOf<C> text;
  K_TRY(text.AddRange(piece));
  while (!isWhole) {
    K_TRY(Hold<C>());
    if (Held<C>().empty()) break;
    K_TRY(text.AddRange(TakePiece<C>(isLine, &isWhole)));
  }
  return KStringCreate(std::basic_string_view<C>(text.begin(), KSizeType(text.count)), phValue);
}

KResult KCharReader::ReadText(bool isLine, HKString* phValue) {
  K_NOT_NULL(phValue);
  *phValue = nullptr;
  return IsNarrow() ? TakeText<KAChar>(isLine, phValue) : TakeText<KWChar>(isLine, phValue);
}

KResult KCharReader::IsAtEnd(KBoolean* pValue) {
  K_TRY(IsNarrow() ? Hold<KAChar>() : Hold<KWChar>());
  *pValue = narrowChars.empty() && wideChars.empty();
  return 0;
}

KResult KCharReader::PeekCharA(KInt32* pValue) { return TakeChar<KAChar>(pValue, true); }
KResult KCharReader::PeekCharW(KInt32* pValue) { return TakeChar<KWChar>(pValue, true); }
KResult KCharReader::ReadCharA(KInt32* pValue) { return TakeChar<KAChar>(pValue, false); }
KResult KCharReader::ReadCharW(KInt32* pValue) { return TakeChar<KWChar>(pValue, false); }
KResult KCharReader::ReadCharsA(KAChar* arBuffer, KInt32 count, KInt32* pCharsRead) {
  return TakeChars(arBuffer, count, pCharsRead);
}
KResult KCharReader::ReadCharsW(KWChar* arBuffer, KInt32 count, KInt32* pCharsRead) {
  return TakeChars(arBuffer, count, pCharsRead);
}
KResult KCharReader::ReadLine(HKString* phValue) { return ReadText(true, phValue); }
KResult KCharReader::ReadToEnd(HKString* phValue) { return ReadText(false, phValue); }
