// What the system tells of the machine and of what its user allows.

#pragma once

#include "core/services/threads/KMessageThread.h"

enum class WMOrientation { None = 0, Landscape = 1, Portrait = 2, LandscapeFlipped = 4, PortraitFlipped = 8 };
enum class WMPanel { Unknown = 0, Front = 1, Back = 2 };

struct WMMachine {
  KRef<KMessageThread> uiThread;  // of an immersive process, as apps of a store are; NULL: it isn't one
  bool isCaptureAllowed = true;   // to an immersive process, by the user
  bool isSlateTablet = false;     // held without a keyboard
  WMOrientation orientation = WMOrientation::Landscape;
  WMPanel panel = WMPanel::Unknown;  // where its cameras are
};

WMMachine WMMachineGet();
void WMMachineSet(WMMachine machine);  // for tests
KResult WMMachineCheckConsent();
