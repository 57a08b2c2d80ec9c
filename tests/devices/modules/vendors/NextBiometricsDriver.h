// The driver of a NEXT Biometrics sensor, which the scripted scanner is behind.

#pragma once

#include <memory>

#include "devices/modules/vendors/NextBiometricsDriver.h"
#include "platform/DeviceRegistry.h"

platform::Error OpenNextBiometricsDriver(std::unique_ptr<platform::DeviceDriver>* pDriver);
