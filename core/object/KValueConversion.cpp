#include "core/object/KValueConversion.h"

#include "core/base/KStringBuilder.h"
#include "core/object/KArrayConversion.h"
#include "core/object/KDateTime.h"
#include "core/object/KError.h"
#include "core/object/KValue.h"

namespace {

KTypeCode CodeOf(HKType hType) { return hType->declaration.typeCode; }
bool IsHandle(HKType hType) { return hType->declaration.kind & ktkHandle; }
bool IsObject(HKType hType) { return hType->declaration.kind & ktkObject; }
bool IsBoxed(HKType hType) { return CodeOf(hType) == KTypeCode::Value || CodeOf(hType) == KTypeCodeArray; }

KResult RefuseCast(const KWChar* message) { return KErrorReportW(keInvalidCast, message); }

// Converts one after the other; after a failure nothing is left of those before it.
template <class Convert>
KResult ForEach(const KValueRun& source, const KValueRun& destination, Convert convert) {
  for (KInt32 i = 0; i < source.length; i++)
    if (const KResult result = convert(source.At(i), destination.At(i)); result < 0) {
      while (i-- > 0) (void)KDisposeValue(*destination.type->declaration.value, destination.At(i));
      return result;
    }
  return 0;
}

KResult MakeNull(KValueRun& destination) {
  if (!destination.IsNullable() && CodeOf(destination.type) != KTypeCode::String)
    return RefuseCast(u"Destination value is non-nullable");
  std::memset(destination.values, 0, destination.size);
  destination.hasValue = false;
  return 0;
}

// From a null that nobody knows the type of.
KResult ConvertUntyped(KValueRun& destination) {
  const bool takesNull = destination.IsArray() ? destination.length == 0
                                               : destination.IsNullable() || IsHandle(destination.type);
  if (!takesNull) return RefuseCast(u"Can not cast NULL value to the specified type");
  if (destination.size) std::memset(destination.values, 0, destination.size);
  destination.hasValue = false;
  return 0;
}

KResult Box(const KValueRun& source, const KValueRun& destination) {
  HKValue hValue;
  K_TRY(KValueCreate(source.type, source.attributes, source.values, source.size, source.length,
                     source.hasValue, &hValue));
  *static_cast<HKValue*>(destination.values) = hValue;
  return 0;
}

KResult ConvertArrayToText(const KValueRun& source, const KText& format, HKString* phText) {
  KStringBuilder text;
  K_TRY(text.Append(u'['));
  for (KInt32 i = 0; i < source.length; i++) {
    KRef<KString> element;
    K_TRY(KTypeValueToString(source.type, source.At(i), source.ElementSize(), format, element.Out()));
    if (i) K_TRY(text.Append(u", "));
    K_TRY(text.Append(KStringViewW(element)));
  }
  K_TRY(text.Append(u']'));
  return text.ToString(phText);
}

KResult ConvertObjects(const KValueRun& source, const KValueRun& destination) {
  if (!KTypeIsBaseOf(source.type, destination.type) && !KTypeIsBaseOf(destination.type, source.type))
    return RefuseCast(u"Source and destination types do not share object hierarchy");
  return ForEach(source, destination, [&](const void* pSource, void* pRaw) {
    const HKObject hObject = *static_cast<const HKObject*>(pSource);
    if (hObject && !KTypeIsBaseOf(destination.type, hObject->type))
      return RefuseCast(u"Source object is not of destination type");
    return KObjectGet(hObject, static_cast<HKObject*>(pRaw));
  });
}

bool IsSize(HKType hType) {
  const KTypeCode code = CodeOf(hType);
  return code == KTypeCode::SizeType || code == KTypeCode::SSizeType || code == KTypeCode::Pointer;
}

// An enumeration is a number to everybody but other enumerations and sizes.
bool AreRelated(HKType hSrcType, HKType hDstType) {
  const auto isPlainRoot = [](HKType hType) { return !hType->baseType && !IsSize(hType); };
  return isPlainRoot(hSrcType) || isPlainRoot(hDstType) || (IsSize(hSrcType) && IsSize(hDstType)) ||
         KTypeIsBaseOf(hSrcType, hDstType) || KTypeIsBaseOf(hDstType, hSrcType);
}

using ChangeTimeProc = KResult (*)(KDateTime dateTime, KDateTime* pResult);

// NULL: both sides mean the same time.
ChangeTimeProc TimeChange(const KValueRun& source, const KValueRun& destination) {
  constexpr KAttributes local = KAttributes::Local, global = KAttributes::Global;
  if (KHas(source.attributes, local) && KHas(destination.attributes, global)) return KDateTimeToUniversalTime;
  if (KHas(source.attributes, global) && KHas(destination.attributes, local)) return KDateTimeToLocalTime;
  return nullptr;
}

KTypeCode RootCodeOf(HKType hType) {
  while (hType->baseType) hType = hType->baseType;
  return CodeOf(hType);
}

bool IsSignNeutral(const KValueRun& run) {
  return KHas(run.attributes | run.type->attributes, KAttributes::SignNeutral);
}

KResult ConvertPrimitives(const KValueRun& source, KValueRun& destination) {
  if (!AreRelated(source.type, destination.type))
    return RefuseCast(u"Can not cast source value to destination value");
  if (!source.hasValue) return MakeNull(destination);
  KTypeCode srcCode = RootCodeOf(source.type);
  const KTypeCode dstCode = RootCodeOf(destination.type);
  if (srcCode != dstCode && (IsSignNeutral(source) || IsSignNeutral(destination))) {  // the bits count
    if (KTypeCodeIsUnsigned(dstCode))
      srcCode = KTypeCodeGetUnsigned(srcCode);
    else if (KTypeCodeIsSigned(dstCode) && KInt32(dstCode) <= KInt32(srcCode) + 1)
      srcCode = KTypeCodeGetSigned(srcCode);
  }
  return KConvertArray(dstCode, destination.values, srcCode, source.values, source.length);
}

KResult ConvertTyped(const KValueRun& source, KValueRun& destination, const KText& format) {
  const bool isToText = CodeOf(destination.type) == KTypeCode::String;
  if (source.IsArray() != destination.IsArray()) {
    if (!source.IsArray()) return RefuseCast(u"Can not cast non-array value to array value");
    return isToText ? ConvertArrayToText(source, format, static_cast<HKString*>(destination.values))
                    : RefuseCast(u"Can not cast array value to non-array value");
  }
  if (source.length != destination.length)
    return KErrorReportW(keArgument, u"dstValuesLength is not equal to srcValuesLength", u"dstValuesLength");

  KBoolean isNeeded;
  K_TRY(KTypeIsConversionNeeded(source.type, source.attributes, destination.type, destination.attributes,
                                &isNeeded));
  if (!isNeeded) {
    if (!source.hasValue) return MakeNull(destination);
    return ForEach(source, destination, [&](const void* pSource, void* pRaw) {
      return KCopyValue(*destination.type->declaration.value, pSource, pRaw);
    });
  }
  if (const ChangeTimeProc changeTime = TimeChange(source, destination); changeTime && source.hasValue)
    return ForEach(source, destination, [&](const void* pSource, void* pRaw) {
      return changeTime(*static_cast<const KDateTime*>(pSource), static_cast<KDateTime*>(pRaw));
    });
  if (IsObject(source.type) && IsObject(destination.type)) return ConvertObjects(source, destination);
  if (CodeOf(source.type) == KTypeCode::String) {
    if (destination.IsNullable() && !*static_cast<const HKString*>(source.values))
      return MakeNull(destination);
    return ForEach(source, destination, [&](const void* pSource, void* pRaw) {
      return KTypeParseValue(destination.type, *static_cast<const HKString*>(pSource), format, pRaw,
                             destination.ElementSize());
    });
  }
  if (isToText) {
    if (!source.hasValue) return MakeNull(destination);
    return ForEach(source, destination, [&](const void* pSource, void* pRaw) {
      return KTypeValueToString(source.type, pSource, source.ElementSize(), format,
                                static_cast<HKString*>(pRaw));
    });
  }
  return ConvertPrimitives(source, destination);
}

}  // namespace

bool KTypeIsBaseOf(HKType hBaseType, HKType hType) {
  while (hType && hType != hBaseType) hType = hType->baseType;
  return hType != nullptr;
}

KResult KTypeGetValueAttributes(HKType hType, KAttributes attributes, KAttributes* pResult) {
  K_NOT_NULL(hType);
  K_NOT_NULL(pResult);
  if (KHas(attributes, KAttributes::Nullable) && (KHas(attributes, KAttributes::Array) || IsHandle(hType)))
    return KErrorReportW(keArgument, u"Type expected to be non-nullable");
  const KTypeCode code = CodeOf(hType);
  KAttributes kept =
      KAttributes::Array | KAttributes::Nullable | KAttributes::StdValues | KAttributes::StdValuesExclusive;
  if (code >= KTypeCode::Byte && code <= KTypeCode::Int64)
    kept = kept | KAttributes::SignNeutral | KAttributes::Set;
  if (KHas(hType->attributes, KAttributes::Set)) kept = kept | KAttributes::SingleValue;
  if (code == KTypeCode::DateTime)
    kept = kept | (KHas(attributes, KAttributes::Local) ? KAttributes::Local : KAttributes::Global);
  if (IsObject(hType)) kept = kept | KAttributes::Cache;
  *pResult = attributes & kept;
  return 0;
}

KResult KValueRunCheck(KValueRun* pRun) {
  K_NOT_NULL(pRun);
  KSizeType elementSize, size;
  K_TRY(KTypeGetValueSize(pRun->type, &elementSize));
  K_TRY(KTypeGetValueAttributes(pRun->type, pRun->attributes, &pRun->attributes));
  if (!pRun->IsArray() && pRun->length != 1)
    return KErrorReportW(keArgument, u"attributes does not specify kaArray and valuesLength is not one",
                         u"valuesLength");
  if (!pRun->values && pRun->size) return KErrorReportW(keArgumentNull, u"pValue is NULL", u"pValue");
  if (pRun->length < 0)
    return KErrorReportW(keArgumentOutOfRange, u"valuesLength is less than zero", u"valuesLength");
  K_TRY(KArraySize(elementSize, pRun->length, &size));
  if (pRun->size != size)
    return KErrorReportW(keArgument, u"Value size is not equal to specified type instance size",
                         u"valuesSize");
  return 0;
}

KResult KTypeIsConversionNeeded(HKType hSrcType, KAttributes srcAttributes, HKType hDstType,
                                KAttributes dstAttributes, KBoolean* pResult) {
  K_NOT_NULL(hDstType);
  K_NOT_NULL(pResult);
  *pResult = hSrcType != hDstType;
  if (*pResult) return 0;
  K_TRY(KTypeGetValueAttributes(hSrcType, srcAttributes & ~KAttributes::Nullable, &srcAttributes));
  K_TRY(KTypeGetValueAttributes(hDstType, dstAttributes & ~KAttributes::Nullable, &dstAttributes));
  constexpr KAttributes times = KAttributes::Local | KAttributes::Global;
  KAttributes ignored =
      KAttributes::SignNeutral | KAttributes::SingleValue | KAttributes::Set | KAttributes::Cache;
  if (!KHas(srcAttributes, times) || !KHas(dstAttributes, times)) ignored = ignored | times;
  *pResult = (srcAttributes & ~ignored) != (dstAttributes & ~ignored);
  return 0;
}

KResult KValueUnbox(KValueRun* pSource, HKType hDstType, KAttributes dstAttributes) {
  K_NOT_NULL(pSource);
  K_NOT_NULL(hDstType);
  if (!pSource->type || !IsBoxed(pSource->type) || pSource->IsArray()) return 0;
  K_TRY(KValueRunCheck(pSource));
  const HKValue hValue = *static_cast<const HKValue*>(pSource->values);
  if (!KHas(dstAttributes, KAttributes::Array)) {
    const KTypeCode code = CodeOf(hDstType);
    const bool holdsObject = hValue && hValue->valueType && IsObject(hValue->valueType);
    if (IsBoxed(hDstType) || (code == KTypeCode::Object && hValue && !holdsObject)) return 0;
  }
  const KAttributes named = pSource->attributes & (KAttributes::StdValues | KAttributes::StdValuesExclusive);
  *pSource = hValue ? hValue->Contents() : KValueRun{};
  pSource->attributes = pSource->attributes | named;
  return 0;
}

KResult KTypeConvertValue(const KValueRun& source, KValueRun* pDestination, const KText& format) {
  K_NOT_NULL(pDestination);
  KValueRun from = source, &to = *pDestination;
  const HKType hDstType = to.type;
  K_NOT_NULL(hDstType);
  K_TRY(KValueRunCheck(&to));
  K_TRY(KValueUnbox(&from, to.type, to.attributes));
  if (!from.type) return ConvertUntyped(to);
  if (!from.IsArray() && from.length != 1)
    return KErrorReportW(keArgument, u"srcAttributes does not specify kaArray and srcValuesLength is not one",
                         u"srcValuesLength");
  K_TRY(KValueRunCheck(&from));
  if (!from.IsNullable()) from.hasValue = true;
  to.hasValue = true;
  const KTypeCode code = CodeOf(to.type);
  if (!to.IsArray() && (code == KTypeCode::Value || (code == KTypeCodeArray && from.IsArray())))
    return Box(from, to);
  return ConvertTyped(from, to, format);
}

KResult KConvertedValue::Make(const KValueRun& source, HKType hType, KAttributes attributes) {
  run = {hType, attributes, small};
  K_TRY(KTypeGetValueSize(hType, &run.size));
  if (run.size > sizeof small) K_TRY(KMemoryAlloc(run.size, &run.values));
  K_TRY(KTypeConvertValue(source, &run, nullptr));
  isMade = true;
  return 0;
}

KConvertedValue::~KConvertedValue() {
  if (isMade)
    if (const KResult result = KTypeDisposeValue(run.type, run.values, run.size); result < 0)
      KErrorSuppressed(result);
  if (run.values != small) KMemoryFree(run.values);
}
