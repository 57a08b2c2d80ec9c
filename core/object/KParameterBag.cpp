#include "core/object/KParameterBag.h"

#include <algorithm>

#include "core/object/KError.h"

using Parameters = std::span<const HKParameterDescriptor>;

static KResult CheckNames(const KPropertyBag& bag, Parameters parameters) {
  for (const KNameValuePair& entry : bag.entries)
    if (std::ranges::none_of(parameters, [&](auto hParameter) { return hParameter->name == entry.name; }))
      return KErrorReportW(keArgument, u"The specified parameters contains an entry with unknown name",
                           u"hParameters");
  return 0;
}

static KResult Add(HKPropertyBag hBag, HKPropertyBag hParameters, const KParameterDescriptor& parameter) {
  KRef<KValue> given, value;
  KBoolean isGiven;
  K_TRY(KPropertyBagTryGetW(hParameters, parameter.name, given.Out(), &isGiven));
  if (isGiven)
    K_TRY(parameter.variable.Take(given, value.Out()));
  else if (KHas(parameter.attributes, KAttributes::DefaultValue))
    value = parameter.variable.defaultValue;
  else if (KHas(parameter.attributes, KAttributes::Optional))
    return 0;
  else
    return KErrorReportW(keArgument, u"The specified parameters are missing non-optional entry",
                         u"hParameters");
  return KPropertyBagAddW(hBag, parameter.name, value);
}

KResult KParameterBagCreate(const HKParameterDescriptor* arhParameters, KInt32 parameterCount,
                            HKPropertyBag hParameters, HKPropertyBag* phBag) {
  K_NOT_NEGATIVE(parameterCount);
  if (parameterCount > 0) K_NOT_NULL(arhParameters);
  K_NOT_NULL(hParameters);
  K_NOT_NULL(phBag);
  const Parameters parameters(arhParameters, KSizeType(parameterCount));
  K_TRY(CheckNames(*hParameters, parameters));
  KRef<KPropertyBag> bag;
  K_TRY(KPropertyBagCreate(bag.Out()));
  for (const HKParameterDescriptor hParameter : parameters) K_TRY(Add(bag, hParameters, *hParameter));
  *phBag = bag.Detach();
  return 0;
}

KResult KMethodDescriptorInvokeWithParameters(HKMethodDescriptor hMethodDescriptor, HKObject hObject,
                                              HKPropertyBag hParameters, HKValue* phResult) {
  K_NOT_NULL(hMethodDescriptor);
  const std::vector<HKParameterDescriptor> parameters(hMethodDescriptor->parameters.begin(),
                                                      hMethodDescriptor->parameters.end());
  KRef<KPropertyBag> bag;
  K_TRY(KParameterBagCreate(parameters.data(), KInt32(parameters.size()), hParameters, bag.Out()));
  std::vector<KRef<KValue>> arguments(parameters.size());
  KBoolean isGiven;
  for (KSizeType i = 0; i < parameters.size(); i++)
    K_TRY(KPropertyBagTryGetW(bag, parameters[i]->name, arguments[i].Out(), &isGiven));
  const std::vector<HKValue> handles(arguments.begin(), arguments.end());
  return KMethodDescriptorInvoke(hMethodDescriptor, hObject, handles.data(), KInt32(handles.size()),
                                 phResult);
}
