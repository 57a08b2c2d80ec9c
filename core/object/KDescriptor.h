// Parameters, methods and events as a program meets them at run time, wherever they come from: from a type's
// tables or from a module that makes its own. For properties see KPropertyDescriptor.

#pragma once

#include "core/object/KMemberInfo.h"

struct KDescriptor : KObject {
  KRef<KString> name;
  KAttributes attributes = KAttributes::None;
};
using HKDescriptor = KDescriptor*;
K_DECLARE_TYPE(KDescriptor);
KResult KDescriptorInit(HKDescriptor hDescriptor, const KText& name, KAttributes attributes);
KResult KDescriptorGetName(HKDescriptor hDescriptor, HKString* phValue);
KResult KDescriptorGetNameHashCode(HKDescriptor hDescriptor, KInt32* pValue);
KResult KDescriptorGetAttributes(HKDescriptor hDescriptor, KAttributes* pValue);

struct KParameterDescriptor : KDescriptor {
  KVariable variable;
};
using HKParameterDescriptor = KParameterDescriptor*;
K_DECLARE_TYPE(KParameterDescriptor);
K_DECLARE_VARIABLE(KParameterDescriptor, hParameterDescriptor, Parameter);

struct KMemberDescriptor : KDescriptor {
  HKType componentType = nullptr;  // NULL: of no type
  KWeakReference owner;            // the one object that it was made for, if any

  KResult GetOwner(HKObject* phOwner) override;
};
using HKMemberDescriptor = KMemberDescriptor*;
K_DECLARE_TYPE(KMemberDescriptor);
KResult KMemberDescriptorGetComponentType(HKMemberDescriptor hMemberDescriptor, HKType* phType);

struct KMethodDescriptor : KMemberDescriptor {
  KRef<KParameterDescriptor> returnParameter;  // NULL: it returns nothing
  std::vector<KRef<KParameterDescriptor>> parameters;

  virtual KResult Invoke(HKObject hObject, const HKValue* arhParameters, KInt32 parameterCount,
                         HKValue* phResult);
};
using HKMethodDescriptor = KMethodDescriptor*;
K_DECLARE_TYPE(KMethodDescriptor);
KResult KMethodDescriptorGetParameterCount(HKMethodDescriptor hMethodDescriptor, KInt32* pValue);
KResult KMethodDescriptorGetParameter(HKMethodDescriptor hMethodDescriptor, KInt32 index,
                                      HKParameterDescriptor* phParameter);
KResult KMethodDescriptorGetParameters(HKMethodDescriptor hMethodDescriptor,
                                       HKParameterDescriptor** parhValues, KInt32* pValueCount);
KResult KMethodDescriptorGetReturnParameter(HKMethodDescriptor hMethodDescriptor,
                                            HKParameterDescriptor* phParameter);
KResult KMethodDescriptorInvoke(HKMethodDescriptor hMethodDescriptor, HKObject hObject,
                                const HKValue* arhParameters, KInt32 parameterCount, HKValue* phResult);

struct KEventDescriptor : KMemberDescriptor {
  virtual KResult AddHandler(HKObject hObject, HKCallback hCallback);
  virtual KResult RemoveHandler(HKObject hObject, HKCallback hCallback);
};
using HKEventDescriptor = KEventDescriptor*;
K_DECLARE_TYPE(KEventDescriptor);
KResult KEventDescriptorAddHandler(HKEventDescriptor hEventDescriptor, HKObject hObject,
                                   HKCallback hCallback);
KResult KEventDescriptorRemoveHandler(HKEventDescriptor hEventDescriptor, HKObject hObject,
                                      HKCallback hCallback);
