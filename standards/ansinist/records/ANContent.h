// What the first record of a transaction says of the others: its third field, CNT, begins with their count
// and goes on with the type and the IDC of each.

#pragma once

#include "standards/ansinist/records/ANRecord.h"

struct ANContentEntry {
  KInt32 type;
  KInt32 idc;  // -1: it can't be told
};

// Up to the first record whose type can't be told: nobody knows how to read it, nor where the next begins.
KResult ANContentRead(HANRecord hType1Record, KUInt32 flags, KListOf<ANContentEntry>* pEntries);

// These keep it in step with the records. Each changes all or nothing, but the last.
KResult ANContentAdd(HANRecord hType1Record, HANRecord hRecord);  // at the end
KResult ANContentRemove(HANRecord hType1Record, KInt32 index, KInt32 count);
KResult ANContentUpdateIdc(HANRecord hRecord);    // nothing when it is in no transaction
KResult ANContentCorrect(ANTemplate* hTemplate);  // what is right stays: others may write "01" for 1
