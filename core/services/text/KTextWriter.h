// Text to anywhere. Whatever is written has a twin that ends the line: KTextWriterWriteInt32 and
// KTextWriterWriteLineInt32. Both are one step for other threads when the writer is synchronised.

#pragma once

#include "core/base/KCharacters.h"
#include "core/base/KFloatText.h"
#include "core/base/KFormat.h"
#include "core/base/KIntegerText.h"
#include "core/base/KNames.h"
#include "core/services/threads/KSynchronized.h"

struct KTextWriter : KObject {
  static constexpr const KWChar* isNullMessage = u"hWriter is NULL";

  KRef<KString> newLine;  // NULL: CR LF

  virtual KResult GetEncoding(KEncoding* pValue);
  virtual KResult GetNewLine(HKString* phValue);
  virtual KResult SetNewLine(HKString hValue);  // NULL or empty: CR LF
  virtual KResult Flush();
  virtual KResult Write(std::string_view text, bool endsLine);
  virtual KResult Write(std::u16string_view text, bool endsLine);
  virtual KResult WriteString(HKString hText, bool endsLine);  // in characters of either kind
};
using HKTextWriter = KTextWriter*;
K_DECLARE_TYPE(KTextWriter);

// A writer that takes all and does nothing, of any type.
template <class Base>
struct KNullWriterOf : Base {
  KResult GetEncoding(KEncoding* pValue) override {
    K_NOT_NULL(pValue);
    *pValue = KEncoding::Default;
    return 0;
  }
  KResult Flush() override { return 0; }
  KResult Write(std::string_view, bool) override { return 0; }
  KResult Write(std::u16string_view, bool) override { return 0; }
  KResult WriteString(HKString, bool) override { return 0; }
};
using KNullTextWriter = KNullWriterOf<KTextWriter>;
K_DECLARE_TYPE(KNullTextWriter);

struct KSyncTextWriter final : KSynchronizedOf<KTextWriter> {
  KResult GetEncoding(KEncoding* pValue) override;
  KResult GetNewLine(HKString* phValue) override;
  KResult SetNewLine(HKString hValue) override;
  KResult Flush() override;
  KResult Write(std::string_view text, bool endsLine) override;
  KResult Write(std::u16string_view text, bool endsLine) override;
  KResult WriteString(HKString hText, bool endsLine) override;
};
K_DECLARE_TYPE(KSyncTextWriter);

KResult KTextWriterGetNull(HKTextWriter* phValue);  // the one of the process
KResult KTextWriterSynchronized(HKTextWriter hWriter, HKTextWriter* phSyncWriter);
KResult KTextWriterGetEncoding(HKTextWriter hWriter, KEncoding* pValue);
KResult KTextWriterGetNewLine(HKTextWriter hWriter, HKString* phValue);
KResult KTextWriterSetNewLine(HKTextWriter hWriter, const KText& value);
inline constexpr auto& KTextWriterSetNewLineW = KTextWriterSetNewLine;
KResult KTextWriterFlush(HKTextWriter hWriter);
KResult KTextWriterWriteLine(HKTextWriter hWriter);

template <bool endsLine>
struct KTextWriting {  // the operations below, with a new line behind the text or without
  static KResult String(HKTextWriter hWriter, const KText& value);
  static KResult Object(HKTextWriter hWriter, HKObject hObject);
  static KResult Value(HKTextWriter hWriter, KTypeArgument type, const void* pValue, KSizeType valueSize);
  static KResult FormatV(HKTextWriter hWriter, const KText& format, KFormatArguments arguments);
  static KResult PlainValue(HKTextWriter hWriter, const KValueText& type, const void* pValue);

  template <class C>
  static KResult Chars(HKTextWriter hWriter, const C* arValue, KInt32 valueLength) {
    K_NOT_NULL(hWriter);
    K_NOT_NULL(arValue);
    K_NOT_NEGATIVE(valueLength);
    return hWriter->Write(std::basic_string_view<C>(arValue, KSizeType(valueLength)), endsLine);
  }
  template <class C>
  static KResult Char(HKTextWriter hWriter, C value) {
    return Chars(hWriter, &value, 1);
  }
  template <class T, const KValueText& type>
  static KResult Plain(HKTextWriter hWriter, T value) {
    return PlainValue(hWriter, type, &value);
  }
  template <class... A>
  static KResult Format(HKTextWriter hWriter, const KText& format, const A&... arguments) {
    return FormatV(hWriter, format, std::array<KFormatArgument, sizeof...(A)>{KFormatArgument(arguments)...});
  }
};
extern template struct KTextWriting<false>;
extern template struct KTextWriting<true>;

#define K_TEXT_WRITING(Name, ...)                                                   \
  inline constexpr auto& KTextWriterWrite##Name = KTextWriting<false>::__VA_ARGS__; \
  inline constexpr auto& KTextWriterWriteLine##Name = KTextWriting<true>::__VA_ARGS__
K_TEXT_WRITING(CharA, Char<KAChar>);
K_TEXT_WRITING(CharW, Char<KWChar>);
K_TEXT_WRITING(CharsA, Chars<KAChar>);
K_TEXT_WRITING(CharsW, Chars<KWChar>);
K_TEXT_WRITING(String, String);
K_TEXT_WRITING(N, String);
K_TEXT_WRITING(W, String);
K_TEXT_WRITING(Object, Object);
K_TEXT_WRITING(Value, Value);
K_TEXT_WRITING(FormatV, FormatV);
K_TEXT_WRITING(UInt32, Plain<KUInt32, KUInt32Text>);
K_TEXT_WRITING(Int32, Plain<KInt32, KInt32Text>);
K_TEXT_WRITING(UInt64, Plain<KUInt64, KUInt64Text>);
K_TEXT_WRITING(Int64, Plain<KInt64, KInt64Text>);
K_TEXT_WRITING(Single, Plain<KSingle, KSingleText>);
K_TEXT_WRITING(Double, Plain<KDouble, KDoubleText>);
K_TEXT_WRITING(Boolean, Plain<KBoolean, KBooleanText>);
K_TEXT_WRITING(SizeType, Plain<KSizeType, KSizeTypeText>);
K_TEXT_WRITING(SSizeType, Plain<KSSizeType, KSSizeTypeText>);
K_TEXT_WRITING(Pointer, Plain<KPointer, KPointerText>);
K_TEXT_WRITING(Result, Plain<KResult, KResultText>);

template <class... A>
KResult KTextWriterWriteFormat(HKTextWriter hWriter, const KText& format, const A&... arguments) {
  return KTextWriting<false>::Format(hWriter, format, arguments...);
}
template <class... A>
KResult KTextWriterWriteLineFormat(HKTextWriter hWriter, const KText& format, const A&... arguments) {
  return KTextWriting<true>::Format(hWriter, format, arguments...);
}
