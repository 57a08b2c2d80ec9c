// All that an object has: what its type and the bases of it declare, with the nearest declaration of each
// name, and what it got at run time.

#pragma once

#include "core/object/KPropertyDescriptor.h"

struct KDescriptors {
  std::vector<KRef<KMethodDescriptor>> methods;
  std::vector<KRef<KPropertyDescriptor>> properties;
  std::vector<KRef<KEventDescriptor>> events;
};

KResult KTypeDescriptorGetMembers(HKObject hObject, KDescriptors* pDescriptors);  // adds them
KResult KTypeDescriptorGetProperties(HKObject hObject, HKPropertyDescriptor** parhProperties,
                                     KInt32* pPropertyCount);
KResult KTypeDescriptorGetMethods(HKObject hObject, HKMethodDescriptor** parhMethods, KInt32* pMethodCount);
KResult KTypeDescriptorGetEvents(HKObject hObject, HKEventDescriptor** parhEvents, KInt32* pEventCount);
KResult KTypeDescriptorGetPropertiesOfType(KTypeArgument hType, HKPropertyDescriptor** parhProperties,
                                           KInt32* pPropertyCount);
KResult KTypeDescriptorGetMethodsOfType(KTypeArgument hType, HKMethodDescriptor** parhMethods,
                                        KInt32* pMethodCount);
KResult KTypeDescriptorGetEventsOfType(KTypeArgument hType, HKEventDescriptor** parhEvents,
                                       KInt32* pEventCount);

KResult KReflectParameterDescriptorCreate(HKParameterInfo hParameter,
                                          HKParameterDescriptor* phParameterDescriptor);
KResult KReflectMethodDescriptorCreate(HKMethodInfo hMethod, HKMethodDescriptor* phMethodDescriptor);
KResult KReflectPropertyDescriptorCreate(HKPropertyInfo hProperty,
                                         HKPropertyDescriptor* phPropertyDescriptor);
KResult KReflectEventDescriptorCreate(HKEventInfo hEvent, HKEventDescriptor* phEventDescriptor);

// A property that its object reads and writes by name, as bags and arrays do.
KResult KNamedPropertyDescriptorCreate(const KText& name, KTypeArgument hPropertyType, KAttributes attributes,
                                       HKPropertyDescriptor* phPropertyDescriptor);

// Items as such properties: "[0]", "[1]" and so on.
KResult KItemsDescribe(KTypeArgument hItemType, KInt32 count, KDescriptors* pDescriptors);
KResult KItemNameParse(HKString hName, KInt32* pIndex);  // -1: the name is none of these
