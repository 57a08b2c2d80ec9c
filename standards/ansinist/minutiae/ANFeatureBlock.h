// The INCITS 378 features of one finger in a Type-9 record, fields 126 to 141, and what this system adds to
// them in fields 180 to 188. Outside of transactions, they are a record of finger minutiae.

#pragma once

#include "standards/ansinist/records/ANRecord.h"
#include "standards/iso/minutiae/FMRecord.h"

struct ANType9Record;
using HANType9Record = ANType9Record*;

inline constexpr KUInt32 AN_TYPE_9_RECORD_M1_SKIP_DROVANE_FIELDS = FMRFV_SKIP_DROVANE_FIELDS;

KResult ANType9RecordGetIncits378(HANType9Record hRecord, HFMRecord* phValue);  // NULL: there are none

// One view of an ANSI record, for records of 5.0 and later in vendor format; NULL clears the features.
KResult ANType9RecordSetM1FromFMRecord(HANType9Record hRecord, HFMRecord hFMRecord,
                                       KUInt8 fmrFingerViewNumber, KUInt32 flags);
KResult ANType9RecordClearM1Block(HANType9Record hRecord);

// Without what flags such as FMRFV_SKIP_RIDGE_COUNTS leave out.
KResult ANType9RecordGetFeatures(HANType9Record hRecord, KUInt32 flags, HFMRecord* phValue);

inline constexpr KWChar anNoPlaceForFeatures[] =
    u"FMRecord can be set only for ANTemplate with version 5.0 or higher and vendor-specific minutiae format";
KResult ANFeatureBlockCheck(const ANCheck& check);
