#include "core/object/KMemberInfo.h"

#include "core/object/KError.h"
#include "core/object/KObjectPart.h"
#include "core/object/KProperty.h"
#include "core/object/KTypeMembers.h"

K_OBJECT_TYPE(KParameterInfo, KObject)
K_OBJECT_TYPE(KEnumConstantInfo, KMemberInfo)
K_OBJECT_TYPE(KConstantInfo, KMemberInfo)
K_OBJECT_TYPE(KMethodInfo, KMemberInfo)
K_OBJECT_TYPE(KPropertyInfo, KMemberInfo)
K_OBJECT_TYPE(KEventInfo, KMemberInfo)
K_OBJECT_TYPE(KObjectPartInfo, KMemberInfo)

static constexpr KMember memberProperties[] = {
    KPropertyOf<KMemberInfoGetDeclaringType>(u"DeclaringType"),
    KPropertyOf<KMemberInfoGetName>(u"Name"),
    KPropertyOf<KMemberInfoGetAttributes>(u"Attributes"),
};
K_OBJECT_TYPE(KMemberInfo, KObject, .attributes = KAttributes::Public | KAttributes::Abstract,
              .properties = memberProperties)

namespace {

std::atomic<bool> returnsNonPublicMembers{false};

KAttributes AttributesOf(const KNamedValue&) { return KAttributes::Public; }
template <class Record>
KAttributes AttributesOf(const Record& record) {
  return record.attributes;
}

bool IsListed(const void*) { return true; }
bool IsListed(const KCollectionMember* pRecord) {
  return !pRecord->getArray;
}  // those are found by name only

KResult Describe(KMemberInfo*, const void*) { return 0; }
KResult Describe(HKPropertyInfo hInfo, const KMember* pRecord) { return hInfo->variable.InitFrom(*pRecord); }

template <class Info, class Record>
KResult NewInfo(HKType hType, const Record* pRecord, Info** phInfo) {
  KRef<Info> info;
  K_TRY(KCreate(info.Out()));
  info->declaringType = hType;
  info->attributes = AttributesOf(*pRecord);
  info->record = pRecord;
  K_TRY(KStringCreate(std::u16string_view(pRecord->name), info->name.Out()));
  K_TRY(Describe(info, pRecord));
  *phInfo = info.Detach();
  return 0;
}

// The records of one table of the type that a program may see.
template <class Record>
KResult Visible(HKType hType, std::span<const Record> (*getTable)(const KTypeDeclaration& d),
                std::vector<const Record*>& records) {
  K_NOT_NULL(hType);
  K_TRY(KTypeCheckAvailable(hType));
  for (const Record& record : getTable(hType->declaration))
    if (IsListed(&record) && (returnsNonPublicMembers || KHas(AttributesOf(record), KAttributes::Public)))
      records.push_back(&record);
  return 0;
}

template <class Info, class Record>
KResult ToArray(HKType hType, const std::vector<const Record*>& records, Info*** parhValues,
                KInt32* pValueCount) {
  std::vector<KRef<Info>> infos(records.size());
  for (KSizeType i = 0; i < records.size(); i++) K_TRY(NewInfo(hType, records[i], infos[i].Out()));
  return KObjectsToArray(infos, parhValues, pValueCount);
}

KResult NewParameter(const KMember& record, HKParameterInfo* phValue) {
  KRef<KParameterInfo> info;
  K_TRY(KCreate(info.Out()));
  K_TRY(KStringCreate(std::u16string_view(record.name), info->name.Out()));
  if (record.typeOf) K_TRY(info->variable.InitFrom(record));
  *phValue = info.Detach();
  return 0;
}

// The instance behind what somebody gave as the object of a member.
KResult FindInstance(HKMemberInfo hInfo, HKObject hObject, const KWChar* refusal, void** ppData) {
  *ppData = hObject;
  if (!hObject || KTypeIsBaseOf(hInfo->declaringType, hObject->type)) return 0;
  if (const auto* part = dynamic_cast<const KObjectPart*>(hObject))
    return FindInstance(hInfo, part->owner, refusal, ppData);
  if (const auto* value = dynamic_cast<const KValue*>(hObject); value && value->valueType) {
    const bool isObject = value->valueType->declaration.kind & ktkObject;
    if (isObject) return FindInstance(hInfo, *static_cast<const HKObject*>(value->values), refusal, ppData);
  }
  return KErrorReportW(keArgument, refusal, u"hObject");
}

KResult FindInstance(HKPropertyInfo hPropertyInfo, HKObject hObject, void** ppData) {
  K_NOT_NULL(hPropertyInfo);
  return FindInstance(hPropertyInfo, hObject,
                      u"The specified hObject is not compatible with the property info", ppData);
}

}  // namespace

#define K_TYPE_MEMBERS(Item, Items, Info, Record, table)                                     \
  static std::span<const Record> TableOf##Items(const KTypeDeclaration& d) { return table; } \
  KResult KTypeGetDeclared##Item##Count(HKType hType, KInt32* pValue) {                      \
    std::vector<const Record*> records;                                                      \
    K_TRY(Visible(hType, TableOf##Items, records));                                          \
    K_NOT_NULL(pValue);                                                                      \
    return KCopyOut(KInt32(records.size()), pValue);                                         \
  }                                                                                          \
  KResult KTypeGetDeclared##Item(HKType hType, KInt32 index, H##Info* phValue) {             \
    std::vector<const Record*> records;                                                      \
    K_TRY(Visible(hType, TableOf##Items, records));                                          \
    K_NOT_NULL(phValue);                                                                     \
    K_INDEX(index, KInt32(records.size()));                                                  \
    return NewInfo(hType, records[KSizeType(index)], phValue);                               \
  }                                                                                          \
  KResult KTypeGetDeclared##Items(HKType hType, H##Info** parhValues, KInt32* pValueCount) { \
    std::vector<const Record*> records;                                                      \
    K_TRY(Visible(hType, TableOf##Items, records));                                          \
    K_NOT_NULL(parhValues);                                                                  \
    K_NOT_NULL(pValueCount);                                                                 \
    return ToArray(hType, records, parhValues, pValueCount);                                 \
  }
K_TYPE_MEMBERS(EnumConstant, EnumConstants, KEnumConstantInfo, KNamedValue,
               d.enumeration ? d.enumeration->constants : std::span<const KNamedValue>())
K_TYPE_MEMBERS(Field, Fields, KPropertyInfo, KMember, d.fields)
K_TYPE_MEMBERS(Constant, Constants, KConstantInfo, KNamedValue, d.constants)
K_TYPE_MEMBERS(Constructor, Constructors, KMethodInfo, KMethod, d.constructors)
K_TYPE_MEMBERS(Method, Methods, KMethodInfo, KMethod, d.methods)
K_TYPE_MEMBERS(Property, Properties, KPropertyInfo, KMember, d.properties)
K_TYPE_MEMBERS(Event, Events, KEventInfo, KEventMember, d.events)
K_TYPE_MEMBERS(Part, Parts, KObjectPartInfo, KCollectionMember, d.collections)

KResult KTypeGetReturnNonPublicMembers(KBoolean* pValue) {
  K_NOT_NULL(pValue);
  return KCopyOut(KBoolean(returnsNonPublicMembers), pValue);
}

KResult KTypeSetReturnNonPublicMembers(KBoolean value) {
  returnsNonPublicMembers = value;
  return 0;
}

K_VARIABLE(KParameterInfo, hParameterInfo, Parameter)
K_VARIABLE(KPropertyInfo, hPropertyInfo, Property)

KResult KParameterInfoGetName(HKParameterInfo hParameterInfo, HKString* phValue) {
  K_GET(hParameterInfo, name, phValue);
}

KResult KMemberInfoGetDeclaringType(HKMemberInfo hMemberInfo, HKType* phValue) {
  K_GET(hMemberInfo, declaringType, phValue);
}
KResult KMemberInfoGetName(HKMemberInfo hMemberInfo, HKString* phValue) { K_GET(hMemberInfo, name, phValue); }
KResult KMemberInfoGetAttributes(HKMemberInfo hMemberInfo, KAttributes* pValue) {
  K_GET(hMemberInfo, attributes, pValue);
}

KResult KMethodInfoGetParameterCount(HKMethodInfo hMethodInfo, KInt32* pValue) {
  K_NOT_NULL(hMethodInfo);
  K_NOT_NULL(pValue);
  return KCopyOut(KInt32(hMethodInfo->record->parameters.size()) - 1, pValue);
}

KResult KMethodInfoGetParameter(HKMethodInfo hMethodInfo, KInt32 index, HKParameterInfo* phValue) {
  KInt32 parameterCount = 0;
  K_TRY(KMethodInfoGetParameterCount(hMethodInfo, &parameterCount));
  K_INDEX(index, parameterCount);
  K_NOT_NULL(phValue);
  return NewParameter(hMethodInfo->record->parameters[KSizeType(index) + 1], phValue);
}

KResult KMethodInfoGetParameters(HKMethodInfo hMethodInfo, HKParameterInfo** parhValues,
                                 KInt32* pValueCount) {
  K_NOT_NULL(hMethodInfo);
  K_NOT_NULL(parhValues);
  K_NOT_NULL(pValueCount);
  std::vector<KRef<KParameterInfo>> infos;
  for (const KMember& record : hMethodInfo->record->parameters.subspan(1))
    K_TRY(NewParameter(record, infos.emplace_back().Out()));
  return KObjectsToArray(infos, parhValues, pValueCount);
}

KResult KMethodInfoGetReturnParameter(HKMethodInfo hMethodInfo, HKParameterInfo* phValue) {
  K_NOT_NULL(hMethodInfo);
  K_NOT_NULL(phValue);
  return NewParameter(hMethodInfo->record->parameters[0], phValue);
}

KResult KMethodInfoInvoke(HKMethodInfo hMethodInfo, HKObject hObject, const HKValue* arhParameters,
                          KInt32 parameterCount, HKValue*) {
  K_NOT_NULL(hMethodInfo);
  void* pData;
  K_TRY(FindInstance(hMethodInfo, hObject, u"The specified hObject is not compatible with the method info",
                     &pData));
  K_NOT_NEGATIVE(parameterCount);
  if (parameterCount > 0) K_NOT_NULL(arhParameters);
  if (!pData && !KHas(hMethodInfo->attributes, KAttributes::Static))
    return KErrorReportW(keArgument, u"NULL object specified");
  if (KSizeType(parameterCount) + 1 != hMethodInfo->record->parameters.size())
    return KErrorReportW(keArgument, u"Specified parameter count is not equal to method parameter count");
  return KErrorReportW(keNotImplemented, u"Dynamic method invocation is not implemented");
}

KResult KPropertyInfoGetValue(HKPropertyInfo hPropertyInfo, HKObject hObject, HKValue* phValue) {
  void* pData;
  K_TRY(FindInstance(hPropertyInfo, hObject, &pData));
  return KTypeGetPropertyValue(hPropertyInfo->record, pData, phValue);
}

KResult KPropertyInfoSetValue(HKPropertyInfo hPropertyInfo, HKObject hObject, HKValue hValue) {
  void* pData;
  K_TRY(FindInstance(hPropertyInfo, hObject, &pData));
  if (KHas(hPropertyInfo->attributes, KAttributes::NoWrite)) return 0;
  KRef<KValue> value;
  K_TRY(hPropertyInfo->variable.Take(hValue, value.Out()));
  return KTypeSetPropertyValue(hPropertyInfo->record, pData, value);
}

KResult KPropertyInfoCanResetValue(HKPropertyInfo hPropertyInfo, KBoolean* pValue) {
  K_NOT_NULL(hPropertyInfo);
  K_NOT_NULL(pValue);
  return KCopyOut(KBoolean(KHas(hPropertyInfo->attributes, KAttributes::DefaultValue)), pValue);
}

KResult KPropertyInfoResetValue(HKPropertyInfo hPropertyInfo, HKObject hObject) {
  KBoolean canReset;
  K_TRY(KPropertyInfoCanResetValue(hPropertyInfo, &canReset));
  return canReset ? KPropertyInfoSetValue(hPropertyInfo, hObject, hPropertyInfo->variable.defaultValue)
                  : KResult(0);
}

static KResult HandleEvent(HKEventInfo hEventInfo, HKObject hObject,
                           KResult (*KEventMember::*action)(HKObject, HKCallback), HKCallback hCallback) {
  K_NOT_NULL(hEventInfo);
  void* pData;
  K_TRY(FindInstance(hEventInfo, hObject, u"The specified hObject is not compatible with the event info",
                     &pData));
  return (hEventInfo->record->*action)(static_cast<HKObject>(pData), hCallback);
}

KResult KEventInfoAddHandler(HKEventInfo hEventInfo, HKObject hObject, HKCallback hCallback) {
  return HandleEvent(hEventInfo, hObject, &KEventMember::add, hCallback);
}

KResult KEventInfoRemoveHandler(HKEventInfo hEventInfo, HKObject hObject, HKCallback hCallback) {
  return HandleEvent(hEventInfo, hObject, &KEventMember::remove, hCallback);
}

KResult KObjectPartInfoGetPart(HKObjectPartInfo hObjectPartInfo, HKObject hObject, HKObjectPart* phPart) {
  K_NOT_NULL(hObjectPartInfo);
  return KObjectGetPart(hObject, hObjectPartInfo->name, phPart);
}
