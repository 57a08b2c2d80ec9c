// Numbers of the smart-card standards that people write in hexadecimal digits, two for each byte: tags, and
// the parts of a command.

#pragma once

#include <compare>

#include "core/base/KIntegerText.h"
#include "core/object/KType.h"

#define K_SCARD_CODE(Type, Number)                 \
  struct Type {                                    \
    Number value = 0;                              \
                                                   \
    constexpr Type() = default;                    \
    constexpr Type(Number v) : value(v) {}         \
    auto operator<=>(const Type&) const = default; \
  };                                               \
  K_DECLARE_TYPE(Type)

constexpr KInt32 SCardCodeGetSize(const auto& code) { return sizeof code.value; }

template <class T>
KResult SCardCodeToString(const void* pValue, HKString, HKString* phValue) {
  constexpr const KWChar* formats[] = {u"H2", u"H4", u"H6", u"H8"};
  const T& code = *static_cast<const T*>(pValue);
  return KUInt32ToStringN(KUInt32(code.value), formats[SCardCodeGetSize(code) - 1], phValue);
}

#define K_SCARD_CODE_TYPE(Type, Number, ...)                                                   \
  K_TYPE_GETTER(Type, .kind = ktkBasic, .baseTypeOf = Number##TypeOf, .moduleOf = K_MODULE,    \
                .value = &KValueOperationsOf<Type>, .abilities = ktaEquatable | ktaComparable, \
                __VA_ARGS__ __VA_OPT__(, ).toString = SCardCodeToString<Type>)
