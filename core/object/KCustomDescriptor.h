// Descriptors that a module makes for members of its own.

#pragma once

#include "core/object/KPropertyDescriptor.h"

struct KCustomParameterDescriptor final : KParameterDescriptor {
  KRef<KValue> data;  // the creator's
};
using HKCustomParameterDescriptor = KCustomParameterDescriptor*;
K_DECLARE_TYPE(KCustomParameterDescriptor);
KResult KCustomParameterDescriptorCreate(const KText& name, KTypeArgument hParameterType,
                                         KAttributes attributes, const KText& format, HKValue hDefaultValue,
                                         HKValue hMinValue, HKValue hMaxValue,
                                         const KNameValuePair* arStdValues, KInt32 stdValueCount,
                                         HKValue hData, HKCustomParameterDescriptor* phParameterDescriptor);

struct KCustomPropertyDescriptor : KPropertyDescriptor {
  KRef<KValue> data;

  KResult GetValue(HKObject hObject, HKValue* phValue) final;
  KResult SetValue(HKObject hObject, HKValue hValue) final;
  virtual KResult GetValueCore(HKObject hObject, HKValue* phValue) = 0;
  virtual KResult SetValueCore(HKObject hObject, HKValue hValue) = 0;
};
using HKCustomPropertyDescriptor = KCustomPropertyDescriptor*;
K_DECLARE_TYPE(KCustomPropertyDescriptor);
KResult KCustomPropertyDescriptorInit(HKCustomPropertyDescriptor hPropertyDescriptor, const KText& name,
                                      KTypeArgument hPropertyType, KAttributes attributes,
                                      const KText& format, HKValue hDefaultValue, HKValue hMinValue,
                                      HKValue hMaxValue, const KNameValuePair* arStdValues,
                                      KInt32 stdValueCount, HKValue hData);

// Methods and events need no more than the operations that they override.
struct KCustomMethodDescriptor : KMethodDescriptor {
  KRef<KValue> data;
};
K_DECLARE_TYPE(KCustomMethodDescriptor);
struct KCustomEventDescriptor : KEventDescriptor {
  KRef<KValue> data;
};
K_DECLARE_TYPE(KCustomEventDescriptor);
