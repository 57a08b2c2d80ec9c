// The XML encoding of transactions: a document with an element for each record.

#pragma once

#include "standards/ansinist/records/ANTemplate.h"

KResult ANTemplateReadXml(HKStream hStream, ANValidationLevel validationLevel, KUInt32 flags,
                          HANTemplate* phTemplate);
