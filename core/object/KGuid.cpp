#include "core/object/KGuid.h"

#include "core/base/KBytes.h"
#include "core/base/KCharacters.h"
#include "core/base/KFormatLetter.h"
#include "core/object/KType.h"

namespace {

using Bytes = std::array<KUInt8, sizeof(KGuid)>;  // in the order of the text

KGuid InOtherOrder(KGuid value) {
  value.data1 = KSwapByteOrder(value.data1);
  value.data2 = KSwapByteOrder(value.data2);
  value.data3 = KSwapByteOrder(value.data3);
  return value;
}

constexpr bool HasDashBefore(KSizeType byte) { return byte == 4 || byte == 6 || byte == 8 || byte == 10; }

// Takes the dashes, and what stands around them, away.
KTextDefect TakeDigits(std::u16string_view text, std::u16string* pDigits) {
  constexpr KSizeType lengthWithDashes = 36, lengthOfDigits = 2 * sizeof(KGuid);
  const bool hasDashes = text.find(u'-') != text.npos;
  if (hasDashes && text.size() == lengthWithDashes + 2 &&
      ((text.front() == u'{' && text.back() == u'}') || (text.front() == u'(' && text.back() == u')')))
    text = text.substr(1, lengthWithDashes);
  if (text.size() != (hasDashes ? lengthWithDashes : lengthOfDigits)) return u"Invalid GUID length";
  for (KSizeType byte = 0; byte < sizeof(KGuid); byte++) {
    if (hasDashes && HasDashBefore(byte)) {
      if (text.front() != u'-') return u"Dashes are not found or placed in invalid positions in GUID";
      text.remove_prefix(1);
    }
    *pDigits += text.substr(0, 2);
    text.remove_prefix(2);
  }
  return {};
}

KTextDefect ParseGuid(std::u16string_view text, KGuid* pValue) {
  if (text.find(u'\0') != text.npos) return u"NULL character inside string";
  std::u16string digits;
  if (const KTextDefect defect = TakeDigits(text, &digits)) return defect;
  Bytes bytes;
  for (KSizeType i = 0; i < bytes.size(); i++) {
    const KInt32 high = KWCharToHexDigit(digits[2 * i]), low = KWCharToHexDigit(digits[2 * i + 1]);
    if (high < 0 || low < 0) return u"Non hex character inside GUID";
    bytes[i] = KUInt8(high << 4 | low);
  }
  *pValue = InOtherOrder(std::bit_cast<KGuid>(bytes));
  return {};
}

KResult AppendGuid(const KGuid& value, std::u16string_view format, KStringBuilder& text) {
  KWChar letter;
  K_TRY(KFormatLetterParse(format, u"DdNnBbPp", u"KGuid", &letter));
  const KWChar upper = KWCharToUpper(letter);
  if (upper == u'B' || upper == u'P') K_TRY(text.Append(upper == u'B' ? u'{' : u'('));
  const Bytes bytes = std::bit_cast<Bytes>(InOtherOrder(value));
  for (KSizeType i = 0; i < bytes.size(); i++) {
    if (HasDashBefore(i) && upper != u'N') K_TRY(text.Append(u'-'));
    for (const KInt32 digit : {bytes[i] >> 4, bytes[i] & 15})
      K_TRY(text.Append(KWChar(KCharFromHexDigit(digit, letter != upper))));
  }
  if (upper == u'B' || upper == u'P') K_TRY(text.Append(upper == u'B' ? u'}' : u')'));
  return 0;
}

constexpr KValueText guidText{
    sizeof(KGuid),
    [](const void* pValue, std::u16string_view format, KStringBuilder& builder) {
      return AppendGuid(*static_cast<const KGuid*>(pValue), format, builder);
    },
    [](std::u16string_view text, std::u16string_view, void* pValue, KTextDefect* pDefect) {
      *pDefect = ParseGuid(text, static_cast<KGuid*>(pValue));
      return KResult(0);
    }};

constexpr KMember fields[] = {
    KFieldOf<&KGuid::data1>(u"Data1"),   KFieldOf<&KGuid::data2>(u"Data2"),
    KFieldOf<&KGuid::data3>(u"Data3"),   KFieldOf<&KGuid::data40>(u"Data40"),
    KFieldOf<&KGuid::data41>(u"Data41"), KFieldOf<&KGuid::data42>(u"Data42"),
    KFieldOf<&KGuid::data43>(u"Data43"), KFieldOf<&KGuid::data44>(u"Data44"),
    KFieldOf<&KGuid::data45>(u"Data45"), KFieldOf<&KGuid::data46>(u"Data46"),
    KFieldOf<&KGuid::data47>(u"Data47"),
};

}  // namespace

K_STRUCT_TYPE(KGuid, .abilities = ktaEquatable | ktaParsable, .typeCode = KTypeCode::Guid,
              .toString = KTextToString<guidText>, .parse = KTextParse<guidText>, .fields = fields)

KResult KGuidToString(const KGuid* pValue, const KText& format, HKString* phValue) {
  K_NOT_NULL(pValue);
  return guidText.ToString(pValue, format, phValue);
}

KResult KGuidParse(const KText& string, KGuid* pValue) {
  return guidText.Parse(string, nullptr, false, pValue, nullptr);
}

KResult KGuidTryParse(const KText& string, KGuid* pValue, KBoolean* pResult) {
  return guidText.Parse(string, nullptr, true, pValue, pResult);
}
