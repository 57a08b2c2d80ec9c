// The traditional encoding: one record behind the other. Tagged ones are texts with separators, and may end
// in binary data; binary ones begin with their length and IDC as numbers.

#pragma once

#include "standards/ansinist/records/ANTemplate.h"

KResult ANTemplateReadTraditional(HKStream hStream, ANValidationLevel validationLevel, KUInt32 flags,
                                  HANTemplate* phTemplate);
KResult ANTemplateWriteTraditional(HANTemplate hTemplate, HKStream hStream);
