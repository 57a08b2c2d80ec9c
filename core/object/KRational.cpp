#include "core/object/KRational.h"

#include "core/base/KIntegerText.h"
#include "core/object/KType.h"

namespace {

template <class T, const KValueText& number>
constexpr KValueText textOf{
    sizeof(T),
    [](const void* pValue, std::u16string_view format, KStringBuilder& builder) {
      const T& value = *static_cast<const T*>(pValue);
      K_TRY(number.append(&value.numerator, {}, builder));
      if (format.empty() && value.denominator == 1) return KResult(0);
      K_TRY(builder.Append(format.empty() ? u"/" : format));
      return number.append(&value.denominator, {}, builder);
    },
    [](std::u16string_view text, std::u16string_view, void* pValue, KTextDefect* pDefect) {
      T value{0, 1};
      const KSizeType slash = text.find(u'/');
      K_TRY(number.parse(text.substr(0, slash), {}, &value.numerator, pDefect));
      if (!*pDefect && slash != text.npos)
        K_TRY(number.parse(text.substr(slash + 1), {}, &value.denominator, pDefect));
      if (*pDefect)
        *pDefect = u"KURational value in unexpected format";
      else
        *static_cast<T*>(pValue) = value;
      return KResult(0);
    }};

template <class T>
constexpr KMember fields[] = {KFieldOf<&T::numerator>(u"Numerator"),
                              KFieldOf<&T::denominator>(u"Denominator")};

}  // namespace

constexpr KValueText KRationalText = textOf<KRational, KInt32Text>;
constexpr KValueText KURationalText = textOf<KURational, KUInt32Text>;

K_STRUCT_TYPE(KRational, .abilities = ktaParsable, .typeCode = KTypeCode::Rational,
              .toString = KTextToString<KRationalText>, .parse = KTextParse<KRationalText>,
              .fields = fields<KRational>)
K_STRUCT_TYPE(KURational, .abilities = ktaParsable, .typeCode = KTypeCode::URational,
              .toString = KTextToString<KURationalText>, .parse = KTextParse<KURationalText>,
              .fields = fields<KURational>)
