// Values as the XML encoding has them: texts of elements, and dates such as "2024-01-05T10:20:30Z".

#pragma once

#include "core/object/KDateTime.h"
#include "standards/xml/KXml.h"

// Behind the other elements; with a child's name, the text stands in that.
KResult ANXmlAddTextElement(KXmlElement parent, const KAChar* szElementName, const KAChar* szChildName,
                            const KText& value);

// The text of an element that must have the name; with a type's name, that of its only child. The other one
// tells what is wrong in place of failing.
KResult ANXmlGetElementValue(KXmlElement xmlItem, const KAChar* szName, const KAChar* szTypeName,
                             HKString* phResult);
KResult ANXmlTryGetElementValue(KXmlElement xmlItem, const KAChar* szName, const KAChar* szTypeName,
                                HKString* phResult, KBoolean* pResult, const KWChar** pszResultText);

KResult ANXmlDateTimeParse(const KText& value, KBoolean isGmt, KBoolean hasMonth, KBoolean hasDay,
                           KDateTime* pValue);
KResult ANXmlDateTimeTryParse(const KText& value, KBoolean isGmt, KBoolean hasMonth, KBoolean hasDay,
                              KDateTime* pValue, KBoolean* pResult);
KResult ANXmlDateTimeToString(KDateTime value, KBoolean withTime, HKString* phValue);

// What is wrong with a date of that form, or NULL.
const KWChar* ANXmlDateTimeFaultOf(std::string_view text, bool isGmt, bool hasMonth, bool hasDay,
                                   KDateTime* pValue);

// "Y2M6" is "P2Y6M".
KResult ANDateEstimateRangeToXml(const KText& value, HKString* phValue);
const KWChar* ANDateEstimateRangeFromXml(std::string& text);  // what is wrong with it, or NULL
