#include "core/object/KDescriptor.h"

#include "core/object/KError.h"

static constexpr KMember descriptorProperties[] = {
    KPropertyOf<KDescriptorGetName>(u"RawName").Hidden(),
    KPropertyOf<KDescriptorGetName>(u"Name"),
    KPropertyOf<KDescriptorGetAttributes>(u"Attributes"),
};
static constexpr KMember parameterProperties[] = {
    KPropertyOf<KParameterDescriptorGetParameterType>(u"ParameterType")};
static constexpr KMember memberProperties[] = {
    KPropertyOf<KMemberDescriptorGetComponentType>(u"ComponentType")};

#define K_ABSTRACT .attributes = KAttributes::Public | KAttributes::Abstract
K_OBJECT_TYPE(KDescriptor, KObject, K_ABSTRACT, .properties = descriptorProperties)
K_OBJECT_TYPE(KParameterDescriptor, KDescriptor, K_ABSTRACT, .properties = parameterProperties)
K_OBJECT_TYPE(KMemberDescriptor, KDescriptor, K_ABSTRACT, .properties = memberProperties)
K_OBJECT_TYPE(KMethodDescriptor, KMemberDescriptor, K_ABSTRACT)
K_OBJECT_TYPE(KEventDescriptor, KMemberDescriptor, K_ABSTRACT)

KResult KDescriptorInit(HKDescriptor hDescriptor, const KText& name, KAttributes attributes) {
  K_NOT_NULL(hDescriptor);
  if (KStringIsNullOrEmpty(name))
    return KErrorReportW(keArgument, u"hRawName is NULL or an empty string", u"hRawName");
  hDescriptor->attributes = attributes;
  return KStringGet(name, hDescriptor->name.Out());
}

KResult KDescriptorGetName(HKDescriptor hDescriptor, HKString* phValue) { K_GET(hDescriptor, name, phValue); }
KResult KDescriptorGetNameHashCode(HKDescriptor hDescriptor, KInt32* pValue) {
  K_NOT_NULL(hDescriptor);
  return KStringGetHashCode(hDescriptor->name, pValue);
}
KResult KDescriptorGetAttributes(HKDescriptor hDescriptor, KAttributes* pValue) {
  K_GET(hDescriptor, attributes, pValue);
}

K_VARIABLE(KParameterDescriptor, hParameterDescriptor, Parameter)

KResult KMemberDescriptor::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

KResult KMemberDescriptorGetComponentType(HKMemberDescriptor hMemberDescriptor, HKType* phType) {
  K_GET(hMemberDescriptor, componentType, phType);
}

KResult KMethodDescriptor::Invoke(HKObject, const HKValue*, KInt32, HKValue*) {
  return KErrorReportW(keNotImplemented, u"Operation is not implemented");
}

KResult KMethodDescriptorGetParameterCount(HKMethodDescriptor hMethodDescriptor, KInt32* pValue) {
  K_NOT_NULL(hMethodDescriptor);
  K_NOT_NULL(pValue);
  return KCopyOut(KInt32(hMethodDescriptor->parameters.size()), pValue);
}

KResult KMethodDescriptorGetParameter(HKMethodDescriptor hMethodDescriptor, KInt32 index,
                                      HKParameterDescriptor* phParameter) {
  K_NOT_NULL(hMethodDescriptor);
  K_INDEX(index, KInt32(hMethodDescriptor->parameters.size()));
  K_GET(hMethodDescriptor, parameters[KSizeType(index)], phParameter);
}

KResult KMethodDescriptorGetParameters(HKMethodDescriptor hMethodDescriptor,
                                       HKParameterDescriptor** parhValues, KInt32* pValueCount) {
  K_NOT_NULL(hMethodDescriptor);
  return KObjectsToArray(hMethodDescriptor->parameters, parhValues, pValueCount);
}

KResult KMethodDescriptorGetReturnParameter(HKMethodDescriptor hMethodDescriptor,
                                            HKParameterDescriptor* phParameter) {
  K_GET(hMethodDescriptor, returnParameter, phParameter);
}

KResult KMethodDescriptorInvoke(HKMethodDescriptor hMethodDescriptor, HKObject hObject,
                                const HKValue* arhParameters, KInt32 parameterCount, HKValue* phResult) {
  K_NOT_NULL(hMethodDescriptor);
  if (parameterCount > 0) K_NOT_NULL(arhParameters);
  K_NOT_NEGATIVE(parameterCount);
  if (KSizeType(parameterCount) != hMethodDescriptor->parameters.size())
    return KErrorReportW(keArgument,
                         u"Specified parameter count is not equal to method descriptor parameter count");
  return hMethodDescriptor->Invoke(hObject, arhParameters, parameterCount, phResult);
}

KResult KEventDescriptor::AddHandler(HKObject, HKCallback) {
  return KErrorReportW(keNotImplemented, u"Operation is not implemented");
}
KResult KEventDescriptor::RemoveHandler(HKObject, HKCallback) {
  return KErrorReportW(keNotImplemented, u"Operation is not implemented");
}

KResult KEventDescriptorAddHandler(HKEventDescriptor hEventDescriptor, HKObject hObject,
                                   HKCallback hCallback) {
  K_NOT_NULL(hEventDescriptor);
  return hEventDescriptor->AddHandler(hObject, hCallback);
}
KResult KEventDescriptorRemoveHandler(HKEventDescriptor hEventDescriptor, HKObject hObject,
                                      HKCallback hCallback) {
  K_NOT_NULL(hEventDescriptor);
  return hEventDescriptor->RemoveHandler(hObject, hCallback);
}
