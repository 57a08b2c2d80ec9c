#include "core/object/KTypeCode.h"

#include "core/object/KType.h"

K_ENUM_TYPE(KTypeCode, .attributes = KAttributes::Public | KAttributes::SignNeutral)

namespace {

struct Pair {
  KTypeCode unsignedCode, signedCode;
};

// A code that stands twice on one side has its first row as counterpart.
constexpr Pair pairs[] = {{KTypeCode::Byte, KTypeCode::SByte},         {KTypeCode::UInt16, KTypeCode::Int16},
                          {KTypeCode::UInt32, KTypeCode::Int32},       {KTypeCode::UInt64, KTypeCode::Int64},
                          {KTypeCode::SizeType, KTypeCode::SSizeType}, {KTypeCode::WChar, KTypeCode::Int16},
                          {KTypeCode::UInt32, KTypeCode::Result}};

KTypeCode Counterpart(KTypeCode code, KTypeCode Pair::*from, KTypeCode Pair::*to) {
  for (const Pair& pair : pairs)
    if (pair.*from == code) return pair.*to;
  return code;
}

}  // namespace

bool KTypeCodeIsSigned(KTypeCode code) { return KTypeCodeGetUnsigned(code) != code; }

bool KTypeCodeIsUnsigned(KTypeCode code) { return KTypeCodeGetSigned(code) != code; }

KTypeCode KTypeCodeGetSigned(KTypeCode code) {
  return Counterpart(code, &Pair::unsignedCode, &Pair::signedCode);
}

KTypeCode KTypeCodeGetUnsigned(KTypeCode code) {
  return Counterpart(code, &Pair::signedCode, &Pair::unsignedCode);
}
