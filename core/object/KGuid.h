// Globally unique identifiers and their text.
//
//   "D" (or none)  00112233-4455-6677-8899-AABBCCDDEEFF       "N"  without dashes
//   "B"            the same in braces                         "P"  in parentheses
//
// A letter in lower case gives digits in lower case. Each of the forms can be read.

#pragma once

#include "core/base/KString.h"

struct KGuid {
  KUInt32 data1 = 0;
  KUInt16 data2 = 0, data3 = 0;
  KUInt8 data40 = 0, data41 = 0, data42 = 0, data43 = 0, data44 = 0, data45 = 0, data46 = 0, data47 = 0;

  bool operator==(const KGuid&) const = default;
};
K_DECLARE_TYPE(KGuid);

KResult KGuidToString(const KGuid* pValue, const KText& format, HKString* phValue);
KResult KGuidParse(const KText& string, KGuid* pValue);
KResult KGuidTryParse(const KText& string, KGuid* pValue, KBoolean* pResult);
