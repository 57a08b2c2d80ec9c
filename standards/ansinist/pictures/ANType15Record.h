// A picture of a palm.

#pragma once

#include "standards/ansinist/pictures/ANFPImageAsciiBinaryRecord.h"

struct ANType15Record final : ANFPImageAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
};
using HANType15Record = ANType15Record*;
K_DECLARE_TYPE(ANType15Record);
extern const ANFieldTable anType15Fields;

K_DECLARE_AN_VALUE(ANType15Record, SubjectAcquisitionProfile, KInt32);  // -1: none
