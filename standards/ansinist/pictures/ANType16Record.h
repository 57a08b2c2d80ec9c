// A picture that its users test with, whatever it shows.

#pragma once

#include "standards/ansinist/pictures/ANImageAsciiBinaryRecord.h"
#include "standards/ansinist/records/ANQualityMetric.h"

struct ANType16Record final : ANImageAsciiBinaryRecord {
  KResult ChangeVersion(KVersion oldVersion) override;
  KResult CanChangeVersion(KVersion newVersion) override;
};
using HANType16Record = ANType16Record*;
K_DECLARE_TYPE(ANType16Record);
extern const ANFieldTable anType16Fields;

K_DECLARE_AN_TEXT(ANType16Record, UserDefinedImage);
K_DECLARE_AN_SCORES(ANType16Record, UserDefinedQualityScore, UserDefinedQualityScores);
