// Texts compared, searched, taken apart and put together. Indexes and lengths count wide characters; ignoring
// case compares upper-cased characters.

#pragma once

#include "core/base/KString.h"

KResult KStringEquals(const KText& string1, const KText& string2, KBoolean ignoreCase, KBoolean* pResult);
inline constexpr auto& KStringEqualsA = KStringEquals;
inline constexpr auto& KStringEqualsW = KStringEquals;
KResult KStringStartsWith(const KText& string, const KText& value, KBoolean ignoreCase, KBoolean* pResult);
inline constexpr auto& KStringStartsWithW = KStringStartsWith;
KResult KStringEndsWith(const KText& string, const KText& value, KBoolean ignoreCase, KBoolean* pResult);
inline constexpr auto& KStringEndsWithW = KStringEndsWith;

// The first occurrence at or after `startIndex`; -1: none.
KResult KStringIndexOf(const KText& string, const KText& value, KInt32 startIndex, KInt32* pIndex);
KResult KStringIndexOfW(const KText& string, const KText& value, KBoolean ignoreCase, KInt32* pIndex);
inline constexpr auto& KStringIndexOfA = KStringIndexOfW;
KResult KStringIndexOfChar(const KText& string, KWChar value, KInt32* pIndex);
KResult KStringIndexOfCharFrom(const KText& string, KWChar value, KInt32 startIndex, KInt32* pIndex);

KResult KStringSubstring(const KText& string, KInt32 startIndex, KInt32 length, HKString* phResult);
KResult KStringSubstringFrom(const KText& string, KInt32 startIndex, HKString* phResult);
KResult KStringReplace(const KText& string, const KText& oldValue, const KText& newValue, HKString* phResult);
KResult KStringReplaceChar(const KText& string, KWChar oldChar, KWChar newChar, HKString* phResult);

enum : KUInt32 { kssDropEmpty = 0x1 };  // no empty parts
// Splits at each of the separator characters into `maxCount` parts at the most, the last one with the rest.
// The array goes back through KStringFreeArray.
KResult KStringSplit(const KText& string, const KText& separators, KInt32 maxCount, KUInt32 flags,
                     HKString** parhValues, KInt32* pValueCount);
inline constexpr auto& KStringSplitA = KStringSplit;
inline constexpr auto& KStringSplitW = KStringSplit;
KResult KStringJoin(const KText& separator, const HKString* arhValues, KInt32 count, HKString* phResult);
inline constexpr auto& KStringJoinW = KStringJoin;

KResult KStringCreateRepeatedW(KWChar character, KInt32 count, HKString* phString);
KResult KStringPadLeft(const KText& string, KInt32 length, KWChar character, HKString* phResult);
KResult KStringPadRight(const KText& string, KInt32 length, KWChar character, HKString* phResult);

// The text as an array that is the caller's from now on.
KResult KStringToArrayA(const KText& string, KBoolean addTerminator, KAChar** parValue, KInt32* pValueLength);
KResult KStringToArrayW(const KText& string, KBoolean addTerminator, KWChar** parValue, KInt32* pValueLength);
