#include "core/object/KValue.h"

#include "core/object/KArray.h"
#include "core/object/KError.h"
#include "core/object/KProperty.h"
#include "core/object/KTypeDescriptor.h"
#include "core/object/KTypeMembers.h"

K_OBJECT_TYPE(KValue, KObject, .typeCode = KTypeCode::Value)

namespace {

constexpr KAttributes shapes = KAttributes::Array | KAttributes::Nullable;
constexpr KAttributes standards = KAttributes::StdValues | KAttributes::StdValuesExclusive;

bool IsObjectType(HKType hType) { return hType->declaration.kind & ktkObject; }

KResult CheckObjectType(KTypeArgument hType) {
  K_TYPE(hType);
  return IsObjectType(hType) ? KResult(0) : KErrorReportW(keArgument, u"The specified type is non-object");
}

KResult CheckInstances(const KValueRun& run) {
  if (!IsObjectType(run.type)) return 0;
  const auto* arhObjects = static_cast<const HKObject*>(run.values);
  for (KInt32 i = 0; i < run.length; i++)
    if (arhObjects[i] && !KTypeIsBaseOf(run.type, arhObjects[i]->type))
      return KErrorReportW(keInvalidCast, u"Source object is not of destination type");
  return 0;
}

KPointer PointerAt(const KValueRun& run, KInt32 index) {
  return *static_cast<const KPointer*>(run.At(index));
}

bool IsNull(const KValueRun& run) {
  if (run.IsArray()) return false;
  const bool isNullHandle = run.type->declaration.kind & ktkHandle && !PointerAt(run, 0);
  return isNullHandle || (run.IsNullable() && !run.hasValue);
}

// The object that the run holds when it is a boxed value itself.
HKValue BoxedIn(const KValueRun& run) {
  if (run.IsArray() || !IsObjectType(run.type)) return nullptr;
  return dynamic_cast<HKValue>(*static_cast<const HKObject*>(run.values));
}

KResult New(const KValueRun& run, HKValue* phValue) {
  if (run.IsArray()) {
    KRef<KArray> array;
    K_TRY(KCreate(array.Out()));
    *phValue = array.Detach();
  } else {
    K_TRY(KCreate(phValue));
  }
  (*phValue)->valueType = run.type;
  (*phValue)->attributes = run.attributes & ~(KAttributes::Nullable | standards);
  return 0;
}

void Fill(HKValue hValue, const KValueRun& run) {
  hValue->values = run.values;
  hValue->valuesSize = run.size;
  hValue->valuesLength = run.length;
}

// Makes the value of what `source` converts to; NULL when that is a null.
KResult Convert(const KValueRun& source, KValueRun made, const KText& format, HKValue* phValue) {
  KRef<KValue> value;
  K_TRY(New(made, value.Out()));
  K_TRY(KMemoryAlloc(made.size, &made.values));
  if (const KResult result = KTypeConvertValue(source, &made, format); result < 0) {
    KMemoryFree(made.values);
    return result;
  }
  Fill(value, made);
  *phValue = IsNull(made) ? nullptr : value.Detach();
  return 0;
}

// What a name means to a value that holds something with members; all NULL: nothing.
struct Named {
  HKObject hObject = nullptr;
  const KMember* pField = nullptr;
  KValueRun element;
};

KResult FindNamed(const KValueRun& contents, HKString hName, Named* pNamed) {
  if (!contents.type) return 0;
  if (contents.IsArray()) {
    KInt32 index;
    K_TRY(KItemNameParse(hName, &index));
    if (index >= 0 && index < contents.length)
      pNamed->element = {contents.type, contents.attributes & ~KAttributes::Array, contents.At(index),
                         contents.ElementSize()};
    return 0;
  }
  if (IsObjectType(contents.type)) {
    pNamed->hObject = *static_cast<const HKObject*>(contents.values);
    return 0;
  }
  return KTypeFindField(contents.type, hName, false, &pNamed->pField);
}

}  // namespace

KValueRun KValueRunOf(const HKValue& hValue) {
  return {KTypeArgument(KValueTypeOf), KAttributes::None, const_cast<HKValue*>(&hValue), sizeof hValue};
}

KResult KValueCreate(KTypeArgument hType, KAttributes attributes, const void* pValues, KSizeType valuesSize,
                     KInt32 valuesLength, KBoolean hasValue, HKValue* phValue) {
  K_TYPE(hType);
  const bool isPromoted = KHas(attributes, KAttributes::PromoteValue);
  KValueRun run{hType,   attributes & ~standards, const_cast<void*>(pValues), valuesSize, valuesLength,
                hasValue};
  K_TRY(KValueRunCheck(&run));
  K_NOT_NULL(phValue);
  K_TRY(CheckInstances(run));
  if (IsNull(run)) {
    if (isPromoted) KMemoryFree(run.values);
    *phValue = nullptr;
    return 0;
  }
  if (const HKValue hBoxed = BoxedIn(run)) {
    *phValue = isPromoted ? hBoxed : KRef<KValue>(hBoxed).Detach();
    if (isPromoted) KMemoryFree(run.values);
    return 0;
  }
  if (!isPromoted) return Convert(run, run, nullptr, phValue);
  K_TRY(New(run, phValue));
  Fill(*phValue, run);
  return 0;
}

KResult KValueCreateSingle(KTypeArgument hType, const void* pValue, KSizeType valueSize, KBoolean hasValue,
                           KAttributes attributes, HKValue* phValue) {
  return KValueCreate(hType, attributes & ~KAttributes::Array, pValue, valueSize, 1, hasValue, phValue);
}

KResult KValueFromObject(KTypeArgument hType, HKObject hObject, KAttributes attributes, HKValue* phValue) {
  K_TRY(CheckObjectType(hType));
  return KValueCreateSingle(hType, &hObject, sizeof hObject, true, attributes & ~KAttributes::PromoteValue,
                            phValue);
}

KResult KValueFromString(const KText& value, KAttributes attributes, HKValue* phValue) {
  const HKString hValue = value;
  return KValueFrom(hValue, attributes, phValue);
}

KResult KValueCreatePointerEx(void* pPointer, HKCallback hFree, HKCallback hGetHashCode, HKCallback hEquals,
                              KAttributes attributes, HKValue* phValue) {
  K_NOT_NULL(hFree);
  K_NOT_NULL(phValue);
  KRef<KValue> value;
  K_TRY(KValueFromPointer(pPointer, attributes, value.Out()));
  value->free = hFree;
  value->getHashCode = hGetHashCode;
  value->equals = hEquals;
  *phValue = value.Detach();
  return 0;
}

KResult KValueCreatePointerWithCallbacks(void* pPointer, KFreePointerProc pFree, void* pFreeParam,
                                         KHashPointerProc pGetHashCode, void* pGetHashCodeParam,
                                         KEqualPointersProc pEquals, void* pEqualsParam,
                                         KAttributes attributes, HKValue* phValue) {
  KRef<KCallback> free, getHashCode, equals;
  K_TRY(KCallbackCreate(pFree, pFreeParam, free.Out()));
  K_TRY(KCallbackCreate(pGetHashCode, pGetHashCodeParam, getHashCode.Out()));
  K_TRY(KCallbackCreate(pEquals, pEqualsParam, equals.Out()));
  return KValueCreatePointerEx(pPointer, free, getHashCode, equals, attributes, phValue);
}

KResult KValue::Close() {
  const KValueRun contents = Contents();
  KResult result = 0;
  for (KInt32 i = 0; i < valuesLength; i++)
    KKeepFirst(result,
               free ? reinterpret_cast<KFreePointerProc>(free->proc)(PointerAt(contents, i), free->param)
                    : KDisposeValue(*valueType->declaration.value, contents.At(i)));
  KMemoryFree(std::exchange(values, nullptr));
  valuesSize = 0;
  valuesLength = 0;
  KKeepFirst(result, KObject::Close());
  return result;
}

KResult KValue::Equals(HKObject hOther, KBoolean* pResult) {
  *pResult = hOther == this;
  if (*pResult || hOther->type != type) return 0;
  const auto* other = static_cast<const KValue*>(hOther);
  if (other->valueType != valueType || other->valuesLength != valuesLength) return 0;
  const KValueRun mine = Contents(), theirs = other->Contents();
  KBoolean canAsk = false;
  if (equals) K_TRY(KCallbackEquals(equals, other->equals, &canAsk));
  for (KInt32 i = 0; i < valuesLength; i++) {
    KBoolean isEqual;
    K_TRY(KTypeValueEquals(valueType, mine.At(i), mine.ElementSize(), theirs.At(i), mine.ElementSize(),
                           &isEqual));
    if (!isEqual && canAsk)
      K_TRY(reinterpret_cast<KEqualPointersProc>(equals->proc)(PointerAt(mine, i), PointerAt(theirs, i),
                                                               &isEqual, equals->param));
    if (!isEqual) return 0;
  }
  *pResult = true;
  return 0;
}

KResult KValue::GetHashCode(KInt32* pValue) {
  const KValueRun contents = Contents();
  *pValue = 0;
  for (KInt32 i = 0; i < valuesLength; i++) {
    KInt32 hash = 0;
    K_TRY(getHashCode ? reinterpret_cast<KHashPointerProc>(getHashCode->proc)(PointerAt(contents, i), &hash,
                                                                              getHashCode->param)
                      : KTypeGetValueHashCode(valueType, contents.At(i), contents.ElementSize(), &hash));
    *pValue ^= hash;
  }
  return 0;
}

KResult KValue::ToString(HKString, HKString* phValue) {
  return KValueToString(this, KAttributes::None, nullptr, phValue);
}

KResult KValue::GetPropertyValue(HKString hName, HKValue* phValue) {
  Named named;
  K_TRY(FindNamed(Contents(), hName, &named));
  if (named.hObject) return named.hObject->GetPropertyValue(hName, phValue);
  if (named.pField) return KTypeGetPropertyValue(named.pField, values, phValue);
  if (const KValueRun& element = named.element; element.type)
    return KValueCreate(element.type, element.attributes, element.values, element.size, 1, true, phValue);
  return KObject::GetPropertyValue(hName, phValue);
}

KResult KValue::SetPropertyValue(HKString hName, HKValue hValue) {
  Named named;
  K_TRY(FindNamed(Contents(), hName, &named));
  if (named.hObject) return named.hObject->SetPropertyValue(hName, hValue);
  if (named.pField) return KTypeSetPropertyValue(named.pField, values, hValue);
  if (const KValueRun& element = named.element; element.type) {
    KConvertedValue converted;
    K_TRY(converted.Make(KValueRunOf(hValue), element.type, element.attributes));
    return KTypeSetValue(element.type, converted.run.values, element.size, element.values, element.size);
  }
  return KObject::SetPropertyValue(hName, hValue);
}

KResult KValue::ResetPropertyValue(HKString hName) {
  Named named;
  K_TRY(FindNamed(Contents(), hName, &named));
  return named.hObject ? named.hObject->ResetPropertyValue(hName) : KObject::ResetPropertyValue(hName);
}

KResult KValue::AddRuntimeMembers(KDescriptors* pDescriptors) {
  if (!valueType) return 0;
  if (KHas(attributes, KAttributes::Array)) return KItemsDescribe(valueType, valuesLength, pDescriptors);
  if (IsObjectType(valueType))
    return KTypeDescriptorGetMembers(*static_cast<const HKObject*>(values), pDescriptors);
  for (const KMember& field : valueType->declaration.fields)
    K_TRY(KNamedPropertyDescriptorCreate(field.name, field.typeOf, field.attributes,
                                         pDescriptors->properties.emplace_back().Out()));
  return 0;
}

KResult KValueGetType(HKValue hValue, HKType* phType) {
  K_NOT_NULL(hValue);
  K_NOT_NULL(phType);
  *phType = hValue->valueType;
  return 0;
}

KResult KValueGetTypeCode(HKValue hValue, KTypeCode* pResult) {
  K_NOT_NULL(hValue);
  K_NOT_NULL(pResult);
  *pResult = hValue->valueType ? hValue->valueType->declaration.typeCode : KTypeCode::None;
  return 0;
}

KResult KValueGetAttributes(HKValue hValue, KAttributes* pResult) { K_GET(hValue, attributes, pResult); }
KResult KValueGetValues(HKValue hValue, void** pResult) { K_GET(hValue, values, pResult); }
KResult KValueGetValuesSize(HKValue hValue, KSizeType* pResult) { K_GET(hValue, valuesSize, pResult); }

KResult KValueToType(HKValue hValue, KTypeArgument hType, KAttributes attributes, const KText& format,
                     void* pValue, KSizeType valueSize) {
  K_NOT_NULL(hValue);
  K_TYPE(hType);
  KValueRun made{hType, attributes & ~(shapes | standards), pValue, valueSize};
  return KTypeConvertValue(hValue->Contents(), &made, format);
}

KResult KValueToArray(HKValue hValue, KTypeArgument hType, KAttributes attributes, const KText& format,
                      void* arValues, KSizeType valuesSize, KInt32 valuesLength) {
  K_NOT_NULL(hValue);
  K_TYPE(hType);
  KValueRun made{hType, attributes & ~(KAttributes::Nullable | standards), arValues, valuesSize,
                 valuesLength};
  return KTypeConvertValue(hValue->Contents(), &made, format);
}

KResult KValueToObject(HKValue hValue, KTypeArgument hType, KAttributes attributes, const KText& format,
                       HKObject* phObject) {
  K_TRY(CheckObjectType(hType));
  return KValueToType(hValue, hType, attributes, format, phObject, sizeof *phObject);
}

KResult KValueToString(HKValue hValue, KAttributes attributes, const KText& format, HKString* phValue) {
  K_NOT_NULL(hValue);
  if (!hValue->valueType) return KStringGetEmpty(phValue);
  return KValueToType(hValue, KStringTypeOf, attributes, format, phValue, sizeof *phValue);
}

KResult KValueCast(HKValue hValue, KTypeArgument hType, KAttributes attributes, const KText& format,
                   HKValue* phValue) {
  K_TYPE(hType);
  K_TRY(KTypeGetValueAttributes(hType, attributes & ~standards, &attributes));
  K_NOT_NULL(phValue);
  if (!hValue) {
    if (!KHas(attributes, shapes) && !(hType.type->declaration.kind & ktkHandle))
      return KErrorReportW(keInvalidCast, u"Can not cast NULL KObject to the specified type");
    *phValue = nullptr;
    return 0;
  }
  const KValueRun source = hValue->Contents();
  const KTypeCode code = hType.type->declaration.typeCode;
  KBoolean isNeeded;
  K_TRY(KTypeIsConversionNeeded(source.type, source.attributes, hType, attributes, &isNeeded));
  const bool isBoxed = !KHas(attributes, KAttributes::Array) &&
                       (code == KTypeCode::Value || (code == KTypeCodeArray && source.IsArray()));
  if (isBoxed || !isNeeded) {
    *phValue = KRef<KValue>(hValue).Detach();
    return 0;
  }
  KValueRun made{hType, attributes, nullptr, 0, KHas(attributes, KAttributes::Array) ? source.length : 1};
  K_TRY(KArraySize(hType.type->declaration.value->size, made.length, &made.size));
  return Convert(source, made, format, phValue);
}
