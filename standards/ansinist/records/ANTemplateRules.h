// What must hold between the records of a transaction, and which version of the standard they need.

#pragma once

#include "standards/ansinist/records/ANTemplate.h"

bool ANHasTooMany(const ANTemplate& transaction, const ANRecordTable& type, KInt32 more = 0);
KResult ANTemplateCheckRecords(HANTemplate hTemplate, KUInt32 flags);  // by their fields

KResult ANTemplateFinishReading(HANTemplate hTemplate, KUInt32 flags);  // in any encoding
