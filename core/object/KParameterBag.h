// Arguments by their names, held against the parameters that they are for.

#pragma once

#include "core/object/KDescriptor.h"
#include "core/object/KPropertyBag.h"

// A bag in the order of the parameters, with the values in their types. A default value stands in for a
// missing one; what is optional may be missing.
KResult KParameterBagCreate(const HKParameterDescriptor* arhParameters, KInt32 parameterCount,
                            HKPropertyBag hParameters, HKPropertyBag* phBag);

KResult KMethodDescriptorInvokeWithParameters(HKMethodDescriptor hMethodDescriptor, HKObject hObject,
                                              HKPropertyBag hParameters, HKValue* phResult);
