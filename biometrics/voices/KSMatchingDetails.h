// What a comparison of two spoken phrases found out.

#pragma once

#include "core/object/KObject.h"

struct KSMatchingDetails final : KObject {
  KInt32 score = 0;
  KInt32 galleryIndex = -1;  // of the record in its template that gave the score; -1: none

  KResult Reset() override;
};
using HKSMatchingDetails = KSMatchingDetails*;
K_DECLARE_TYPE(KSMatchingDetails);

KResult KSMatchingDetailsCreate(HKSMatchingDetails* phMatchingDetails);
