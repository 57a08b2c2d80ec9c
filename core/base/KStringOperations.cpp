#include "core/base/KStringOperations.h"

#include <algorithm>

#include "core/base/KCharacters.h"
#include "core/base/KStringBuilder.h"

namespace {

using View = std::u16string_view;

auto EqualityOf(bool ignoreCase) {
  return [=](KWChar a, KWChar b) { return a == b || (ignoreCase && KWCharToUpper(a) == KWCharToUpper(b)); };
}

bool Equal(View a, View b, bool ignoreCase) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), EqualityOf(ignoreCase));
}

KResult CheckStart(KInt32 startIndex, View text) {
  K_NOT_NEGATIVE(startIndex);
  K_ARGUMENT(KSizeType(startIndex) <= text.size(), startIndex, keArgumentOutOfRange,
             "is greater than instance length");
  return 0;
}

KInt32 IndexOrNone(KSizeType position) { return position == View::npos ? -1 : KInt32(position); }

template <class C>
KResult ToArray(std::basic_string_view<C> text, bool addTerminator, C** parValue, KInt32* pValueLength) {
  K_NOT_NULL(parValue);
  void* pBlock;
  K_TRY(KMemoryAllocArray(sizeof(C), KInt32(text.size()) + addTerminator, &pBlock));
  *parValue = static_cast<C*>(pBlock);
  text.copy(*parValue, text.size());
  if (addTerminator) (*parValue)[text.size()] = C();
  if (pValueLength) *pValueLength = KInt32(text.size());
  return 0;
}

// Calls `take(part)` for each part until it fails.
template <class Take>
KResult ForEachPart(View text, View separators, KInt32 maxCount, bool dropsEmpty, Take take) {
  for (KInt32 count = 0; count < maxCount;) {
    while (dropsEmpty && !text.empty() && separators.find(text[0]) != View::npos) text.remove_prefix(1);
    if (dropsEmpty && text.empty()) return 0;
    const KSizeType end = ++count == maxCount ? View::npos : text.find_first_of(separators);
    K_TRY(take(text.substr(0, end)));
    if (end == View::npos) return 0;
    text.remove_prefix(end + 1);
  }
  return 0;
}

KResult Pad(const KText& string, KInt32 length, KWChar character, bool isLeft, HKString* phResult) {
  K_NOT_NEGATIVE(length);
  K_NOT_NULL(phResult);
  const View text = KStringViewW(string);
  KStringBuilder builder;
  K_TRY(builder.Append(text));
  if (const KInt32 missing = length - builder.Length(); missing > 0)
    K_TRY(builder.Insert(isLeft ? 0 : builder.Length(), character, missing));
  return builder.ToString(phResult);
}

}  // namespace

KResult KStringEquals(const KText& string1, const KText& string2, KBoolean ignoreCase, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  *pResult = Equal(KStringViewW(string1), KStringViewW(string2), ignoreCase);
  return 0;
}

KResult KStringStartsWith(const KText& string, const KText& value, KBoolean ignoreCase, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  const View start = KStringViewW(value);
  *pResult = Equal(KStringViewW(string).substr(0, start.size()), start, ignoreCase);
  return 0;
}

KResult KStringEndsWith(const KText& string, const KText& value, KBoolean ignoreCase, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  const View text = KStringViewW(string), end = KStringViewW(value);
  *pResult = text.size() >= end.size() && Equal(text.substr(text.size() - end.size()), end, ignoreCase);
  return 0;
}

KResult KStringIndexOf(const KText& string, const KText& value, KInt32 startIndex, KInt32* pIndex) {
  const View text = KStringViewW(string);
  K_TRY(CheckStart(startIndex, text));
  K_NOT_NULL(pIndex);
  *pIndex = IndexOrNone(text.find(KStringViewW(value), KSizeType(startIndex)));
  return 0;
}

KResult KStringIndexOfW(const KText& string, const KText& value, KBoolean ignoreCase, KInt32* pIndex) {
  if (!ignoreCase) return KStringIndexOf(string, value, 0, pIndex);
  K_NOT_NULL(pIndex);
  const View text = KStringViewW(string), part = KStringViewW(value);
  const auto found = std::search(text.begin(), text.end(), part.begin(), part.end(), EqualityOf(true));
  *pIndex = found == text.end() && !part.empty() ? -1 : KInt32(found - text.begin());
  return 0;
}

KResult KStringIndexOfChar(const KText& string, KWChar value, KInt32* pIndex) {
  return KStringIndexOfCharFrom(string, value, 0, pIndex);
}

KResult KStringIndexOfCharFrom(const KText& string, KWChar value, KInt32 startIndex, KInt32* pIndex) {
  const View text = KStringViewW(string);
  K_TRY(CheckStart(startIndex, text));
  K_NOT_NULL(pIndex);
  *pIndex = IndexOrNone(text.find(value, KSizeType(startIndex)));
  return 0;
}

KResult KStringSubstring(const KText& string, KInt32 startIndex, KInt32 length, HKString* phResult) {
  const View text = KStringViewW(string);
  K_TRY(CheckStart(startIndex, text));
  K_NOT_NEGATIVE(length);
  K_ARGUMENT(KSizeType(length) <= text.size() - KSizeType(startIndex), length, keArgumentOutOfRange,
             "is out of range");
  return KStringCreate(text.substr(KSizeType(startIndex), KSizeType(length)), phResult);
}

KResult KStringSubstringFrom(const KText& string, KInt32 startIndex, HKString* phResult) {
  const View text = KStringViewW(string);
  K_TRY(CheckStart(startIndex, text));
  return KStringCreate(text.substr(KSizeType(startIndex)), phResult);
}

KResult KStringReplace(const KText& string, const KText& oldValue, const KText& newValue,
                       HKString* phResult) {
  View text = KStringViewW(string);
  const View from = KStringViewW(oldValue), to = KStringViewW(newValue);
  K_VALID(!from.empty(), oldValue);
  KStringBuilder builder;
  for (KSizeType found; (found = text.find(from)) != View::npos; text.remove_prefix(found + from.size())) {
    K_TRY(builder.Append(text.substr(0, found)));
    K_TRY(builder.Append(to));
  }
  K_TRY(builder.Append(text));
  return KStringBuilderToString(&builder, phResult);
}

KResult KStringReplaceChar(const KText& string, KWChar oldChar, KWChar newChar, HKString* phResult) {
  std::u16string text(KStringViewW(string));
  std::replace(text.begin(), text.end(), oldChar, newChar);
  return KStringCreate(text, phResult);
}

KResult KStringSplit(const KText& string, const KText& separators, KInt32 maxCount, KUInt32 flags,
                     HKString** parhValues, KInt32* pValueCount) {
  K_NOT_NEGATIVE(maxCount);
  K_NOT_NULL(parhValues);
  K_NOT_NULL(pValueCount);
  const View text = KStringViewW(string), marks = KStringViewW(separators);
  const bool dropsEmpty = flags & kssDropEmpty;
  KInt32 partCount = 0, madeCount = 0;
  K_TRY(ForEachPart(text, marks, maxCount, dropsEmpty, [&](View) {
    partCount++;
    return KResult(0);
  }));
  void* pBlock;
  K_TRY(KMemoryAllocArrayZeroed(sizeof(HKString), partCount, &pBlock));
  const auto arhValues = static_cast<HKString*>(pBlock);
  const KResult result = ForEachPart(text, marks, maxCount, dropsEmpty,
                                     [&](View part) { return KStringCreate(part, &arhValues[madeCount++]); });
  if (result < 0) {
    KStringFreeArray(arhValues, partCount);
    return result;
  }
  *parhValues = arhValues;
  *pValueCount = partCount;
  return 0;
}

KResult KStringJoin(const KText& separator, const HKString* arhValues, KInt32 count, HKString* phResult) {
  K_NOT_NEGATIVE(count);
  if (count > 0) K_NOT_NULL(arhValues);
  KStringBuilder builder;
  for (KInt32 i = 0; i < count; i++) {
    if (i) K_TRY(builder.Append(KStringViewW(separator)));
    K_TRY(builder.Append(KStringViewW(arhValues[i])));
  }
  return KStringBuilderToString(&builder, phResult);
}

KResult KStringCreateRepeatedW(KWChar character, KInt32 count, HKString* phString) {
  K_NOT_NEGATIVE(count);
  return KStringPadLeft(nullptr, count, character, phString);
}

KResult KStringPadLeft(const KText& string, KInt32 length, KWChar character, HKString* phResult) {
  return Pad(string, length, character, true, phResult);
}

KResult KStringPadRight(const KText& string, KInt32 length, KWChar character, HKString* phResult) {
  return Pad(string, length, character, false, phResult);
}

KResult KStringToArrayA(const KText& string, KBoolean addTerminator, KAChar** parValue,
                        KInt32* pValueLength) {
  return ToArray(KStringViewA(string), addTerminator, parValue, pValueLength);
}

KResult KStringToArrayW(const KText& string, KBoolean addTerminator, KWChar** parValue,
                        KInt32* pValueLength) {
  return ToArray(KStringViewW(string), addTerminator, parValue, pValueLength);
}
