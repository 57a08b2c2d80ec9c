#include "core/object/KCustomDescriptor.h"

#include "core/object/KError.h"

template <class Descriptor>
static constexpr KMember properties[] = {KFieldOf<&Descriptor::data>(u"Data").With(KAttributes::NoWrite)};

#define K_CUSTOM_TYPE(Type, Base, ...) \
  K_OBJECT_TYPE(Type, Base, .attributes = KAttributes::Public __VA_ARGS__, .properties = properties<Type>)
K_CUSTOM_TYPE(KCustomParameterDescriptor, KParameterDescriptor)
K_CUSTOM_TYPE(KCustomPropertyDescriptor, KPropertyDescriptor)
K_CUSTOM_TYPE(KCustomMethodDescriptor, KMethodDescriptor, | KAttributes::Abstract)
K_CUSTOM_TYPE(KCustomEventDescriptor, KEventDescriptor, | KAttributes::Abstract)

static KResult MakeVariable(const KWChar* kind, HKType hType, KAttributes attributes, HKString hFormat,
                            HKValue hDefaultValue, HKValue hMinValue, HKValue hMaxValue,
                            const KNameValuePair* arStdValues, KInt32 stdValueCount, KVariable* pVariable) {
  if (stdValueCount > 0) K_NOT_NULL(arStdValues);
  K_NOT_NEGATIVE(stdValueCount);
  *pVariable = {hType,
                attributes,
                KRef<KString>(hFormat),
                KRef<KValue>(hDefaultValue),
                KRef<KValue>(hMinValue),
                KRef<KValue>(hMaxValue),
                {arStdValues, arStdValues + stdValueCount}};
  return pVariable->Check(kind);
}

KResult KCustomParameterDescriptorCreate(const KText& name, KTypeArgument hParameterType,
                                         KAttributes attributes, const KText& format, HKValue hDefaultValue,
                                         HKValue hMinValue, HKValue hMaxValue,
                                         const KNameValuePair* arStdValues, KInt32 stdValueCount,
                                         HKValue hData, HKCustomParameterDescriptor* phParameterDescriptor) {
  K_TYPE(hParameterType);
  K_NOT_NULL(phParameterDescriptor);
  KRef<KCustomParameterDescriptor> descriptor;
  K_TRY(KCreate(descriptor.Out()));
  K_TRY(MakeVariable(u"parameter", hParameterType, attributes, format, hDefaultValue, hMinValue, hMaxValue,
                     arStdValues, stdValueCount, &descriptor->variable));
  K_TRY(KDescriptorInit(descriptor, name, attributes));
  descriptor->data = hData;
  *phParameterDescriptor = descriptor.Detach();
  return 0;
}

KResult KCustomPropertyDescriptorInit(HKCustomPropertyDescriptor hPropertyDescriptor, const KText& name,
                                      KTypeArgument hPropertyType, KAttributes attributes,
                                      const KText& format, HKValue hDefaultValue, HKValue hMinValue,
                                      HKValue hMaxValue, const KNameValuePair* arStdValues,
                                      KInt32 stdValueCount, HKValue hData) {
  K_NOT_NULL(hPropertyDescriptor);
  K_TYPE(hPropertyType);
  K_TRY(MakeVariable(u"property", hPropertyType, attributes, format, hDefaultValue, hMinValue, hMaxValue,
                     arStdValues, stdValueCount, &hPropertyDescriptor->variable));
  hPropertyDescriptor->data = hData;
  return KDescriptorInit(hPropertyDescriptor, name, attributes);
}

KResult KCustomPropertyDescriptor::GetValue(HKObject hObject, HKValue* phValue) {
  if (KHas(attributes, KAttributes::NoRead))
    return KErrorReportW(keNotSupported, u"Property is not readable");
  return GetValueCore(hObject, phValue);
}

KResult KCustomPropertyDescriptor::SetValue(HKObject hObject, HKValue hValue) {
  return KHas(attributes, KAttributes::NoWrite) ? KResult(0) : SetValueCore(hObject, hValue);
}
