#include "core/base/KFormat.h"

#include <algorithm>

#include "core/base/KCharacters.h"
#include "core/base/KFloatText.h"
#include "core/base/KIntegerText.h"
#include "core/base/KNames.h"
#include "core/object/KType.h"

namespace {

enum class Takes { Integer, Real, Text, Value, Object };

// A name as one number, without regard to case; 0: too long to be one.
constexpr KUInt64 KeyOf(std::u16string_view name) {
  if (name.size() > 4) return 0;
  KUInt64 key = 0;
  for (const KWChar c : name) key = key << 16 | (KWCharIsAscii(c) ? KWChar(KACharToUpper(KAChar(c))) : c);
  return key;
}

struct Placeholder {
  KUInt64 key;
  Takes takes;
  const KValueText* text = nullptr;
};
constexpr Placeholder placeholders[] = {
    {KeyOf(u"AC"), Takes::Integer, &KACharText},
    {KeyOf(u"C"), Takes::Integer, &KWCharText},
    {KeyOf(u"WC"), Takes::Integer, &KWCharText},
    {KeyOf(u"UI8"), Takes::Integer, &KUInt8Text},
    {KeyOf(u"BT"), Takes::Integer, &KUInt8Text},
    {KeyOf(u"I8"), Takes::Integer, &KInt8Text},
    {KeyOf(u"SB"), Takes::Integer, &KInt8Text},
    {KeyOf(u"UI16"), Takes::Integer, &KUInt16Text},
    {KeyOf(u"US"), Takes::Integer, &KUInt16Text},
    {KeyOf(u"I16"), Takes::Integer, &KInt16Text},
    {KeyOf(u"SH"), Takes::Integer, &KInt16Text},
    {KeyOf(u"UI32"), Takes::Integer, &KUInt32Text},
    {KeyOf(u"UI"), Takes::Integer, &KUInt32Text},
    {KeyOf(u"I32"), Takes::Integer, &KInt32Text},
    {KeyOf(u"I"), Takes::Integer, &KInt32Text},
    {KeyOf(u"UI64"), Takes::Integer, &KUInt64Text},
    {KeyOf(u"UL"), Takes::Integer, &KUInt64Text},
    {KeyOf(u"I64"), Takes::Integer, &KInt64Text},
    {KeyOf(u"L"), Takes::Integer, &KInt64Text},
    {KeyOf(u"ST"), Takes::Integer, &KSizeTypeText},
    {KeyOf(u"SST"), Takes::Integer, &KSSizeTypeText},
    {KeyOf(u"P"), Takes::Integer, &KPointerText},
    {KeyOf(u"SN"), Takes::Real, &KSingleText},
    {KeyOf(u"F"), Takes::Real, &KSingleText},
    {KeyOf(u"D"), Takes::Real, &KDoubleText},
    {KeyOf(u"BL"), Takes::Integer, &KBooleanText},
    {KeyOf(u"B"), Takes::Integer, &KBooleanText},
    {KeyOf(u"AS"), Takes::Text},
    {KeyOf(u"S"), Takes::Text},
    {KeyOf(u"WS"), Takes::Text},
    {KeyOf(u"NS"), Takes::Text},
    {KeyOf(u"R"), Takes::Integer, &KResultText},
    {KeyOf(u"V"), Takes::Value},
    {KeyOf(u"O"), Takes::Object},
};

KResult Refuse(const KWChar* message) { return KErrorReportW(keArgumentFormat, message); }

class Formatter {
 public:
  Formatter(KStringBuilder& b, KFormatArguments a) : builder(b), arguments(a) {}

  KResult Append(std::u16string_view format) {
    const auto isBrace = [](KWChar c) { return c == u'{' || c == u'}'; };
    const auto nextBrace = [&] {
      return KSizeType(std::find_if(format.begin(), format.end(), isBrace) - format.begin());
    };
    for (;;) {
      const KSizeType literal = nextBrace();
      K_TRY(builder.Append(format.substr(0, literal)));
      if (literal == format.size()) return 0;
      const KWChar brace = format[literal];
      format.remove_prefix(literal + 1);
      if (format.starts_with(brace)) {
        K_TRY(builder.Append(brace));
        format.remove_prefix(1);
        continue;
      }
      if (brace == u'}') return Refuse(u"Unexpected right brace found in format string");
      const KSizeType end = nextBrace();
      if (end == format.size()) return Refuse(u"Enclosing right brace not found in format string");
      if (format[end] == u'{') return Refuse(u"Unexpected left brace found in format string");
      K_TRY(AppendPlaceholder(format.substr(0, end)));
      format.remove_prefix(end + 1);
    }
  }

 private:
  KResult AppendPlaceholder(std::u16string_view text) {
    const KSizeType colon = std::min(text.find(u':'), text.size());
    const auto format = text.substr(std::min(colon + 1, text.size()));
    text = text.substr(0, colon);
    KInt32 width = 0;
    if (const KSizeType comma = text.find(u','); comma != text.npos) {
      KTextDefect defect;
      K_TRY(KInt32Text.parse(text.substr(comma + 1), u"D+", &width, &defect));
      if (defect) return Refuse(u"Alignment is not a valid integer in format string");
      text = text.substr(0, comma);
    }
    const Placeholder* placeholder = Find(text);
    if (!placeholder) return Refuse(u"Invalid format type in format string");

    const KInt32 start = builder.Length();
    K_TRY(AppendArgument(*placeholder, format));
    const KInt64 spaces = std::abs(KInt64(width)) - (builder.Length() - start);
    if (spaces <= 0) return 0;
    return builder.Insert(width > 0 ? start : builder.Length(), u' ', KInt32(spaces));
  }

  static const Placeholder* Find(std::u16string_view name) {
    const KUInt64 key = KeyOf(name);
    for (const Placeholder& placeholder : placeholders)
      if (placeholder.key == key) return &placeholder;
    return nullptr;
  }

  KResult AppendArgument(const Placeholder& placeholder, std::u16string_view format) {
    switch (placeholder.takes) {
      case Takes::Integer:
        return AppendInteger(*placeholder.text, format);
      case Takes::Real:
        return AppendReal(*placeholder.text, format);
      case Takes::Text:
        return AppendText();
      case Takes::Value:
        return AppendValue(format);
      case Takes::Object:
        return AppendObject(format);
    }
    return 0;
  }

  KResult AppendInteger(const KValueText& text, std::u16string_view format) {
    const KFormatArgument* argument = nullptr;
    const bool isPointer = &text == &KPointerText;
    K_TRY(Take(isPointer ? pointers : KFormatArgument::Integer, &argument));
    if (isPointer) return text.append(&argument->pointer, format, builder);
    const KInt64 value = KInt64(argument->integer);  // its low bytes come first
    const bool isNarrow = text.valueSize <= sizeof(KInt32);
    if (isNarrow && (value > K_UINT_MAX || value < std::numeric_limits<KInt32>::min()))
      return KErrorReportW(keOverflow);
    return text.append(&value, format, builder);
  }

  KResult AppendReal(const KValueText& text, std::u16string_view format) {
    const KFormatArgument* argument = nullptr;
    K_TRY(Take(KFormatArgument::Real, &argument));
    const KSingle single = KSingle(argument->real);
    return &text == &KSingleText ? text.append(&single, format, builder)
                                 : text.append(&argument->real, format, builder);
  }

  KResult AppendText() {
    const KFormatArgument* argument = nullptr;
    K_TRY(Take(texts, &argument));
    if (!argument->pointer) return 0;
    if (argument->kind == KFormatArgument::NarrowText)
      return builder.Append(std::string_view(static_cast<const KAChar*>(argument->pointer)));
    if (argument->kind == KFormatArgument::WideText)
      return builder.Append(std::u16string_view(static_cast<const KWChar*>(argument->pointer)));
    return builder.Append(KStringViewW(static_cast<HKString>(const_cast<void*>(argument->pointer))));
  }

  KResult AppendValue(std::u16string_view format) {
    const KFormatArgument *typeOf = nullptr, *value = nullptr, *size = nullptr;
    K_TRY(Take(KFormatArgument::TypeOf, &typeOf));
    K_TRY(Take(pointers, &value));
    K_TRY(Take(KFormatArgument::Integer, &size));
    if (!typeOf->typeOf) return KErrorReportW(keArgument, u"NULL KTypeOfProc in format arguments");
    HKType hType;
    K_TRY(typeOf->typeOf(&hType));
    KRef<KString> text;
    K_TRY(KTypeValueToString(hType, value->pointer, size->integer, std::u16string(format), text.Out()));
    return builder.Append(KStringViewW(text));
  }

  KResult AppendObject(std::u16string_view format) {
    const KFormatArgument* argument = nullptr;
    K_TRY(Take(KFormatArgument::Object, &argument));
    const auto hObject = static_cast<HKObject>(const_cast<void*>(argument->pointer));
    KRef<KString> text;
    K_TRY(KObjectToStringN(hObject, std::u16string(format), text.Out()));
    return builder.Append(KStringViewW(text));
  }

  KResult Take(KUInt32 kinds, const KFormatArgument** ppArgument) {
    if (arguments.empty()) return KErrorReportW(keArgument, u"Too few format arguments");
    *ppArgument = &arguments.front();
    arguments = arguments.subspan(1);
    return (*ppArgument)->kind & kinds
               ? KResult(0)
               : KErrorReportW(keArgument,
                               u"A format argument is not of the type that its placeholder takes");
  }

  static constexpr KUInt32 texts =
      KFormatArgument::NarrowText | KFormatArgument::WideText | KFormatArgument::String;
  static constexpr KUInt32 pointers = texts | KFormatArgument::Object | KFormatArgument::Pointer;

  KStringBuilder& builder;
  KFormatArguments arguments;
};

}  // namespace

KResult KStringBuilderAppendFormatV(KStringBuilder* pStringBuilder, const KText& format,
                                    KFormatArguments arguments) {
  K_NOT_NULL(pStringBuilder);
  return Formatter(*pStringBuilder, arguments).Append(KStringViewW(format));
}

KResult KStringFormatVN(HKString* phValue, const KText& format, KFormatArguments arguments) {
  K_NOT_NULL(phValue);
  KStringBuilder builder;
  K_TRY(Formatter(builder, arguments).Append(KStringViewW(format)));
  return builder.ToString(phValue);
}
