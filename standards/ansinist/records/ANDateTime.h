// Dates as the traditional encoding has them: "20240105", with a time "20240105102030Z".

#pragma once

#include "core/object/KDateTime.h"
#include "standards/ansinist/records/ANVersion.h"

inline constexpr KDateTime anNoMoment = ~KUInt64(0);

KResult ANDateTimeParse(const KText& value, KBoolean withTime, KBoolean zoneOptional, KBoolean twoDigitYear,
                        KDateTime* pValue);
KResult ANDateTimeTryParse(const KText& value, KBoolean withTime, KBoolean zoneOptional,
                           KBoolean twoDigitYear, KDateTime* pValue, KBoolean* pResult);
// An estimate's uncertainty: "Y2M6" is two and a half years.
KResult ANDateEstimateRangeIsValid(const KText& value, KVersion version, KBoolean* pResult);

KResult ANDateTimeToString(KDateTime value, KBoolean withTime, HKString* phValue);
