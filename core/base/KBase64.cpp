#include "core/base/KBase64.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

constexpr KWChar alphabet[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

bool IsWhiteSpace(KWChar c) { return c == u' ' || c == u'\t' || c == u'\r' || c == u'\n'; }

template <class C>  // of narrow or wide text
using View = std::basic_string_view<C>;

template <class C>
View<C> WithoutWhiteSpace(View<C> text) {  // at its end
  while (!text.empty() && IsWhiteSpace(text.back())) text.remove_suffix(1);
  return text;
}

constexpr auto base64Values = [] {  // -1: not of the alphabet
  std::array<KInt8, 128> values;
  values.fill(-1);
  KInt8 value = 0;
  for (const KWChar c : std::u16string_view(alphabet)) values[c] = value++;
  return values;
}();

template <class C>
KResult Base64DecodedSize(View<C> text, KSizeType* pSize) {
  const auto padding = std::count(text.begin(), text.end(), C('='));
  if (padding > 2) return KErrorReportW(keArgumentFormat, u"Invalid padding calculation");
  const auto data = std::count_if(text.begin(), text.end(),
                                  [](C c) { return std::make_unsigned_t<C>(c) > ' ' && c != C('='); });
  *pSize = KSizeType(data) / 4 * 3 + (padding ? 3 - padding : 0);
  return 0;
}

// The padding that begins `rest` closes a group of which `valueCount` values are there.
template <class C>
KResult CheckPadding(View<C> rest, int valueCount) {
  const bool isDouble = rest.size() > 1;
  if (isDouble) {
    rest.remove_prefix(1);
    while (IsWhiteSpace(rest.front())) rest.remove_prefix(1);
    if (rest.size() != 1 || rest[0] != C('=')) return KErrorReportW(keArgumentFormat, u"Bad Base64 char");
  }
  return valueCount == (isDouble ? 2 : 3) ? KResult(0)
                                          : KErrorReportW(keArgumentFormat, u"Bad Base64 char array length");
}

// `pBytes` has room for what Base64DecodedSize says.
template <class C>
KResult Base64Decode(View<C> text, KUInt8* pBytes, KSizeType* pSize) {
  KUInt32 group = 0;
  int valueCount = 0;
  const KUInt8* pFirst = pBytes;
  for (KSizeType i = 0; i < text.size(); i++) {
    if (IsWhiteSpace(text[i])) continue;
    if (text[i] == C('=')) {
      K_TRY(CheckPadding(text.substr(i), valueCount));
      group <<= 6 * (4 - valueCount);
      for (int k = 1; k < valueCount; k++) *pBytes++ = KUInt8(group >> (24 - 8 * k));
      valueCount = 0;
      break;
    }
    const auto c = std::make_unsigned_t<C>(text[i]);
    const int value = c < base64Values.size() ? base64Values[c] : -1;
    if (value < 0) return KErrorReportW(keArgumentFormat, u"Invalid char found");
    group = group << 6 | KUInt32(value);
    if (++valueCount < 4) continue;
    for (const int shift : {16, 8, 0}) *pBytes++ = KUInt8(group >> shift);
    group = valueCount = 0;
  }
  if (valueCount > 0) return KErrorReportW(keArgumentFormat, u"Bad Base64 char array length");
  *pSize = KSizeType(pBytes - pFirst);
  return 0;
}

}  // namespace

KResult KBase64EncodeToWide(const void* arInData, KSizeType inDataLength, KBoolean insertLineBreaks,
                            KWChar* szOutChars, KSizeType* pValue) {
  K_NOT_NULL(arInData);
  K_NOT_NULL(szOutChars);
  K_NOT_NULL(pValue);
  constexpr KSizeType bytesOfLine = 76 / 4 * 3;
  const KUInt8* data = static_cast<const KUInt8*>(arInData);
  KWChar* out = szOutChars;
  for (KSizeType i = 0; i < inDataLength; i += 3) {
    if (insertLineBreaks && i > 0 && i % bytesOfLine == 0) {
      *out++ = u'\r';
      *out++ = u'\n';
    }
    const KSizeType count = std::min<KSizeType>(3, inDataLength - i);
    KUInt32 group = KUInt32(data[i]) << 16;
    if (count > 1) group |= KUInt32(data[i + 1]) << 8;
    if (count > 2) group |= data[i + 2];
    for (KSizeType k = 0; k < 4; k++) *out++ = k > count ? u'=' : alphabet[group >> (18 - 6 * k) & 63];
  }
  *pValue = KSizeType(out - szOutChars);
  return 0;
}

template <class C>
static KResult DecodeChars(const C* arChars, KInt32 charCount, void* pBuffer, KSizeType bufferSize,
                           KInt32* pActualLength) {
  K_NOT_NEGATIVE(charCount);
  if (charCount > 0) K_NOT_NULL(arChars);
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pActualLength);
  const auto text = WithoutWhiteSpace(View<C>(arChars, KSizeType(charCount)));
  KSizeType size = 0;
  K_TRY(Base64DecodedSize(text, &size));
  *pActualLength = -1;
  if (size > bufferSize) return 0;
  K_TRY(Base64Decode(text, static_cast<KUInt8*>(pBuffer), &size));
  *pActualLength = KInt32(size);
  return 0;
}
KResult KBase64DecodeCharsW(const KWChar* arChars, KInt32 charCount, void* pBuffer, KSizeType bufferSize,
                            KInt32* pActualLength) {
  return DecodeChars(arChars, charCount, pBuffer, bufferSize, pActualLength);
}
KResult KBase64DecodeCharsA(const KAChar* arChars, KInt32 charCount, void* pBuffer, KSizeType bufferSize,
                            KInt32* pActualLength) {
  return DecodeChars(arChars, charCount, pBuffer, bufferSize, pActualLength);
}
