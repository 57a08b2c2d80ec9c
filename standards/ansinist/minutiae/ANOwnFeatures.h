// What this system knows of a print beyond the standard, in fields 180 to 188 of a Type-9 record: three
// digits for each byte of the blocks that its records of finger minutiae have, too.

#pragma once

#include "standards/ansinist/records/ANNewFields.h"
#include "standards/iso/minutiae/FmrFingerView.h"

bool ANHasOwnFeatures(const ANRecord& record, KUInt16* pProductType);

// With a check, it is told what can't be read; the rest is read all the same.
KResult ANOwnFeaturesRead(const ANRecord& record, const ANCheck* pCheck, FmrFingerView& view);

// Those that the record has go. Without a view, there are no new ones.
KResult ANOwnFeaturesWrite(const ANRecord& record, const FmrFingerView* pView, KUInt32 productId,
                           ANNewFields* pFields);
