#include "core/object/KArrayConversion.h"

#include <cmath>
#include <cstring>

namespace {

// Any value of a primitive type, exactly.
struct Number {
  long double numerator, denominator = 1;

  long double Value() const {
    return denominator == 1 ? numerator : KDouble(numerator) / KDouble(denominator);
  }
};
static_assert(std::numeric_limits<long double>::digits >= 64);

template <class T>
struct Pair {  // a rational or a complex number
  T first, second;
};

template <class T>
T Load(const void* pValue) {
  T value;
  std::memcpy(&value, pValue, sizeof value);
  return value;
}

template <class T>
bool Store(const T& value, void* pValue) {
  std::memcpy(pValue, &value, sizeof value);
  return true;
}

template <class T>
Number Read(const void* pValue) {
  return {static_cast<long double>(Load<T>(pValue))};
}
template <class T>
Number ReadFraction(const void* pValue) {
  const auto fraction = Load<Pair<T>>(pValue);
  return {static_cast<long double>(fraction.first), static_cast<long double>(fraction.second)};
}

template <class T>
bool Holds(long double value) {  // NaN is in no range
  return value >= std::numeric_limits<T>::lowest() && value <= std::numeric_limits<T>::max();
}

// False: the value is out of range, and nothing is written.
template <class T>
bool Write(const Number& number, void* pValue) {
  const long double value = number.Value();
  return Holds<T>(value) && Store(static_cast<T>(value), pValue);
}
template <>
bool Write<KDouble>(const Number& number, void* pValue) {
  return Store(static_cast<KDouble>(number.Value()), pValue);
}
template <>
bool Write<KSingle>(const Number& number, void* pValue) {
  const auto result = static_cast<KSingle>(number.Value());
  return !std::isinf(result) && Store(result, pValue);
}
template <>
bool Write<KBoolean>(const Number& number, void* pValue) {
  return Store(KBoolean(number.Value() != 0), pValue);
}
template <class T>
bool WriteFraction(const Number& number, void* pValue) {
  return Holds<T>(number.numerator) && Holds<T>(number.denominator) &&
         Store(Pair<T>{static_cast<T>(number.numerator), static_cast<T>(number.denominator)}, pValue);
}
bool WriteComplex(const Number& number, void* pValue) {
  return Store(Pair<KDouble>{static_cast<KDouble>(number.Value()), 0}, pValue);
}

using enum KTypeCode;

template <class... Codes>
constexpr KUInt32 Set(Codes... codes) {
  return (... | (1u << KInt32(codes)));
}
constexpr KUInt32 integers = Set(Byte, SByte, UInt16, Int16, UInt32, Int32, UInt64, Int64);
constexpr KUInt32 reals = Set(Single, Double), fractions = Set(URational, Rational);
constexpr KUInt32 numbers = integers | reals | fractions;
constexpr KUInt32 sizes = Set(SizeType, SSizeType), characters = Set(AChar, WChar);
constexpr KUInt32 toInteger = numbers | sizes | characters | Set(Boolean);

struct Primitive {
  KTypeCode code;
  KSizeType size;
  KUInt32 sources;  // the types that convert into this one
  Number (*read)(const void* pValue);
  bool (*write)(const Number& number, void* pValue);
};

template <class T>
constexpr Primitive Row(KTypeCode code, KUInt32 sources) {
  return {code, sizeof(T), sources, Read<T>, Write<T>};
}

constexpr Primitive primitives[] = {
    Row<KUInt8>(Byte, toInteger),
    Row<KInt8>(SByte, toInteger | Set(Result)),
    Row<KUInt16>(UInt16, toInteger),
    Row<KInt16>(Int16, toInteger | Set(Result)),
    Row<KUInt32>(UInt32, toInteger | Set(Pointer)),
    Row<KInt32>(Int32, toInteger | Set(Pointer, Result)),
    Row<KUInt64>(UInt64, toInteger | Set(Pointer)),
    Row<KInt64>(Int64, toInteger | Set(Pointer, Result)),
    Row<KSingle>(Single, numbers | Set(Boolean)),
    Row<KDouble>(Double, numbers | Set(Boolean)),
    Row<KBoolean>(Boolean, integers | reals | Set(Boolean)),
    Row<KSizeType>(SizeType, integers | sizes | Set(Pointer)),
    Row<KSSizeType>(SSizeType, integers | sizes | Set(Pointer)),
    Row<KSizeType>(Pointer, Set(UInt32, Int32, UInt64, Int64, Pointer) | sizes),
    Row<KInt32>(Result, Set(SByte, Int16, Int32, Int64, Result)),
    Row<KInt8>(AChar, integers | characters),
    Row<KWChar>(WChar, integers | characters),
    {URational, sizeof(Pair<KUInt32>), integers | fractions, ReadFraction<KUInt32>, WriteFraction<KUInt32>},
    {Rational, sizeof(Pair<KInt32>), integers | fractions, ReadFraction<KInt32>, WriteFraction<KInt32>},
    {Complex, sizeof(Pair<KDouble>), numbers | Set(Complex), nullptr, WriteComplex},
};

const Primitive* Find(KTypeCode code) {
  for (const Primitive& primitive : primitives)
    if (primitive.code == code) return &primitive;
  return nullptr;
}

// Pointers and narrow characters have no sign of their own: they take that of the other side.
void GiveSign(KTypeCode& dstCode, KTypeCode& srcCode) {
  if (srcCode == Pointer) srcCode = KTypeCodeIsSigned(dstCode) ? SSizeType : SizeType;
  if (dstCode == Pointer) dstCode = KTypeCodeIsSigned(srcCode) ? SSizeType : SizeType;
  if (dstCode == AChar) dstCode = KTypeCodeIsUnsigned(srcCode) && srcCode != WChar ? Byte : SByte;
  if (srcCode == AChar && dstCode != WChar) dstCode = KTypeCodeGetSigned(dstCode);
}

}  // namespace

KResult KConvertArray(KTypeCode dstCode, void* pDstArray, KTypeCode srcCode, const void* pSrcArray,
                      KInt32 length) {
  const Primitive *pDst = Find(dstCode), *pSrc = Find(srcCode);
  if (!pDst || !pSrc || !(pDst->sources & Set(srcCode)))
    return KErrorReportW(keInvalidCast, u"Can not cast source value to destination value");
  K_NOT_NEGATIVE(length);
  if (length == 0) return 0;
  K_NOT_NULL(pSrcArray);
  K_NOT_NULL(pDstArray);
  if (srcCode == dstCode) {
    std::memmove(pDstArray, pSrcArray, pDst->size * KSizeType(length));
    return 0;
  }
  GiveSign(dstCode, srcCode);
  pDst = Find(dstCode);
  pSrc = Find(srcCode);
  const bool isBackward = pDstArray == pSrcArray && pDst->size > pSrc->size;
  for (KInt32 i = 0; i < length; i++) {
    const auto index = KSizeType(isBackward ? length - 1 - i : i);
    if (!pDst->write(pSrc->read(static_cast<const char*>(pSrcArray) + index * pSrc->size),
                     static_cast<char*>(pDstArray) + index * pDst->size))
      return KErrorReportW(keOverflow);
  }
  return 0;
}
