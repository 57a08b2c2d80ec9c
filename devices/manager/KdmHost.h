// The device manager's side of the table that modules get.

#pragma once

#include "devices/manager/KdmInterface.h"

extern const KdmHost kdmHost;

KResult KdmCheckInterface(const KdmInterface& module);  // a failure names the rule that it breaks
