// Records that are nothing but tagged texts: Types 1, 2 and 9.

#pragma once

#include "standards/ansinist/records/ANRecord.h"

struct ANAsciiRecord : ANRecord {};
using HANAsciiRecord = ANAsciiRecord*;
K_DECLARE_TYPE(ANAsciiRecord);

KResult ANAsciiRecordCreate(HANRecordType hRecordType, KVersion version, KInt32 idc, KBoolean isValidated,
                            KUInt32 flags, HANAsciiRecord* phRecord);  // at level Standard

struct ANType2Record final : ANAsciiRecord {};  // all its fields are the users' own
using HANType2Record = ANType2Record*;
K_DECLARE_TYPE(ANType2Record);
