// Holds a record at level Standard against the standard. What is wrong ends the check with an error, is kept
// with the record, or is mended, as the flags say: the rules needn't ask.

#pragma once

#include "standards/ansinist/records/ANLayout.h"
#include "standards/ansinist/records/ANRecord.h"

struct ANCheck {
  HANRecord hRecord;
  KUInt32 flags;
  bool isReading = false;  // else somebody asks whether the record is valid, or saves it

  bool IsMending() const { return flags & AN_NON_STRICT_READ; }
  KResult Report(KInt32 fieldNumber, KInt32 index, const KText& message, KInt32 level = bctValue,
                 KInt32 errorCode = keFormat) const;
  KResult Run() const;
  KResult CheckField(HANField hField) const;
  KResult CheckDuplicates() const;  // fields of one number, which no reader takes

  // Against layouts that depend on other fields, and stand in no table.
  KResult CheckValues(HANField hField, const ANLayout& layout) const;
  KResult CheckValue(HANField hField, KInt32 index, const ANLayout& layout) const;

 private:
  ANContext Context() const { return {*hRecord, hRecord->version, true, IsMending(), isReading}; }
  KResult CheckPresence(const ANFieldInfo& info) const;
};
