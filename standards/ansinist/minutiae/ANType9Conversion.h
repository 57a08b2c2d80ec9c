// Minutiae of transactions to and from the records that this system extracts and matches. There, places count
// from the upper left corner in 1/500 inch.
//
// The transaction must have been read at level Standard. Minutiae in the fields of INCITS 378 are converted
// from 5.0 on: before, these fields are their users' own.
//
// What only this system knows has a place in the traditional encoding alone: for XML, leave it out with
// AN_TYPE_9_RECORD_M1_SKIP_DROVANE_FIELDS.

#pragma once

#include "standards/ansinist/minutiae/ANType9Record.h"
#include "standards/iso/minutiae/FmrConversion.h"

KResult ANType9RecordFromKFRecord(KVersion version, KInt32 idc, KBoolean standardFormat, HKFRecord hNFRecord,
                                  KUInt32 flags, HANType9Record* phRecord);

// The picture of the same print in the record's transaction tells the size and the resolution.
KResult ANType9RecordToKFRecord(HANType9Record hRecord, KUInt32 flags, HKFRecord* phNFRecord);
