// A palm, or a part of one.

#pragma once

#include "biometrics/samples/KFrictionRidge.h"

struct KPalm final : KFrictionRidge {
  KPalm() {
    biometricType = KBiometricType::Palm;
    position = KFPosition::UnknownPalm;
    impressionType = KFImpressionType::LiveScanPalm;
  }
  KResult DropContent() override { return 0; }  // palms keep their image
};
using HKPalm = KPalm*;
K_DECLARE_TYPE(KPalm);

KResult KPalmCreate(HKPalm* phPalm);
