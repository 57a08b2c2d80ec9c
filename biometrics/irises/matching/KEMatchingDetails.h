// What a comparison of two irises found out.

#pragma once

#include "core/object/KObject.h"

struct KEMatchingDetails final : KObject {
  KInt32 score = 0;
  KInt32 galleryIndex = -1;  // of the record in its template that gave the score; -1: none

  KResult Reset() override;
};
using HKEMatchingDetails = KEMatchingDetails*;
K_DECLARE_TYPE(KEMatchingDetails);
