// What must hold between the records of a transaction, and which version of the standard they need.

#pragma once

#include "standards/ansinist/ANTemplate.h"

KResult ANTemplateCheckRecords(HANTemplate hTemplate, KUInt32 flags);  // by their fields

// In lenient reading the version gives way to what the file contains. Fields that no version has are removed.
KResult ANTemplateRaiseVersion(HANTemplate hTemplate);
