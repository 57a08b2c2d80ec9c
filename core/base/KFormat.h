// Messages and texts from a format with placeholders, one argument for each:
//
//   KStringFormatW(&hText, u"{I} of {NS}, {UI:H8}", index, hName, flags)
//
// A placeholder is "{" type [ "," width ] [ ":" format ] "}"; a negative width puts the spaces behind. Braces
// are doubled to stand for themselves.
//
//   I UI L UL SH US SB BT  integers of 32, 64, 16 and 8 bits (also I32 ... UI8)       ST SST  sizes
//   D F or SN              floating-point numbers                BL or B  booleans    P       pointers
//   S AS NS                texts of any kind                     C AC     characters  R       results
//   O                      an object                             V        three arguments: a type's getter,
//                                                                         a value's address and its size
//
// What stands after the colon goes to the type: see KNumberFormat.h.

#pragma once

#include <array>
#include <concepts>

#include "core/base/KStringBuilder.h"

struct KObject;

class KFormatArgument {
 public:
  enum Kind : KUInt32 {  // bits, since a placeholder may take several
    Integer = 0x01,
    Real = 0x02,
    NarrowText = 0x04,
    WideText = 0x08,
    String = 0x10,
    Object = 0x20,
    Pointer = 0x40,
    TypeOf = 0x80,
  };

  template <class T>
  requires(std::is_integral_v<T> || std::is_enum_v<T>) KFormatArgument(T value)
      : kind(Integer), integer(KUInt64(KInt64(value))) {}
  KFormatArgument(KBoolean value) : KFormatArgument(KInt32(value)) {}
  KFormatArgument(KResult value) : KFormatArgument(value.code) {}
  KFormatArgument(KDouble value) : kind(Real), real(value) {}
  KFormatArgument(const KAChar* szValue) : kind(NarrowText), pointer(szValue) {}
  KFormatArgument(const KWChar* szValue) : kind(WideText), pointer(szValue) {}
  KFormatArgument(const std::string& value) : KFormatArgument(value.c_str()) {}
  KFormatArgument(const std::u16string& value) : KFormatArgument(value.c_str()) {}
  KFormatArgument(HKString hValue) : kind(String), pointer(hValue) {}
  KFormatArgument(KObject* hValue) : kind(Object), pointer(hValue) {}
  KFormatArgument(const void* pValue) : kind(Pointer), pointer(pValue) {}
  KFormatArgument(std::nullptr_t) : KFormatArgument(HKString(nullptr)) {}
  KFormatArgument(KTypeOfProc pTypeOf) : kind(TypeOf), typeOf(pTypeOf) {}

  Kind kind;
  union {
    KUInt64 integer;  // extended with its sign
    KDouble real;
    const void* pointer;
    KTypeOfProc typeOf;
  };
};
using KFormatArguments = std::span<const KFormatArgument>;

KResult KStringBuilderAppendFormatV(KStringBuilder* pStringBuilder, const KText& format,
                                    KFormatArguments arguments);
KResult KStringFormatVN(HKString* phValue, const KText& format, KFormatArguments arguments);
inline constexpr auto& KStringBuilderAppendFormatVA = KStringBuilderAppendFormatV;
inline constexpr auto& KStringBuilderAppendFormatVW = KStringBuilderAppendFormatV;
inline constexpr auto& KStringFormatVA = KStringFormatVN;
inline constexpr auto& KStringFormatVW = KStringFormatVN;

template <class... A>
KResult KStringBuilderAppendFormatW(KStringBuilder* pStringBuilder, const KText& format,
                                    const A&... arguments) {
  return KStringBuilderAppendFormatV(
      pStringBuilder, format, std::array<KFormatArgument, sizeof...(A)>{KFormatArgument(arguments)...});
}
template <class... A>
KResult KStringBuilderAppendFormatA(KStringBuilder* pStringBuilder, const KText& format,
                                    const A&... arguments) {
  return KStringBuilderAppendFormatW(pStringBuilder, format, arguments...);
}
template <class... A>
KResult KStringFormatW(HKString* phValue, const KText& format, const A&... arguments) {
  return KStringFormatVN(phValue, format,
                         std::array<KFormatArgument, sizeof...(A)>{KFormatArgument(arguments)...});
}
template <class... A>
KResult KStringFormatA(HKString* phValue, const KText& format, const A&... arguments) {
  return KStringFormatW(phValue, format, arguments...);
}
