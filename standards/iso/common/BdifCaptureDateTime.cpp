#include "standards/iso/common/BdifCaptureDateTime.h"

#include "core/base/KFormat.h"
#include "core/object/KType.h"

static constexpr KMember fields[] = {
    KFieldOf<&BdifCaptureDateTime::year>(u"year"),
    KFieldOf<&BdifCaptureDateTime::month>(u"month"),
    KFieldOf<&BdifCaptureDateTime::day>(u"day"),
    KFieldOf<&BdifCaptureDateTime::hour>(u"hour"),
    KFieldOf<&BdifCaptureDateTime::minute>(u"minute"),
    KFieldOf<&BdifCaptureDateTime::second>(u"second"),
    KFieldOf<&BdifCaptureDateTime::millisecond>(u"millisecond"),
};

static KResult Text(const BdifCaptureDateTime& value, HKString* phString) {
  return KStringFormatW(phString,
                        u"{{year={US}, month={BT}, day={BT}, hour={BT}, minute={BT}, second={BT}, "
                        u"millisecond={US}}}",
                        value.year, value.month, value.day, value.hour, value.minute, value.second,
                        value.millisecond);
}

K_STRUCT_TYPE(BdifCaptureDateTime, .toString = KTextOf<Text>, .fields = fields)

bool BdifIsCaptureDateTimeValid(const BdifCaptureDateTime& value) {
  const struct {
    KInt32 value, first, last, none;
  } parts[] = {
      {value.year, 1, 0xFFFE, 0xFFFF},
      {value.month, 1, 12, 255},
      {value.day, 1, 31, 255},
      {value.hour, 0, 23, 255},
      {value.minute, 0, 59, 255},
      {value.second, 0, 59, 255},
      {value.millisecond, 0, 999, 0xFFFF},
  };
  bool isOpen = false;  // a coarser part isn't known
  for (const auto& part : parts) {
    if (isOpen ? part.value != part.none
               : part.value != part.none && (part.value < part.first || part.value > part.last))
      return false;
    isOpen = part.value == part.none;
  }
  return true;
}

KResult BdifCheckCaptureDateTime(HKObject, const BdifCaptureDateTime& value) {
  if (BdifIsCaptureDateTimeValid(value)) return 0;
  return KErrorReportW(keArgumentOutOfRange, u"CaptureDateTime value is not valid");
}

KResult BdifCaptureDateTimeParse(const KText& hText, BdifCaptureDateTime* pValue) {
  K_NOT_NULL(pValue);
  const std::u16string_view text = KStringViewW(hText);
  if (text.size() != 20) return KErrorReportW(keArgumentFormat, u"Capture DateTime has incorrect length");
  if (text[19] != u'Z') return KErrorReportW(keArgumentFormat, u"Capture DateTime has invalid format");
  if (text.substr(0, 19).find_first_not_of(u"0123456789-:T") != text.npos)
    return KErrorReportW(keArgumentFormat, u"Capture DateTime contains invalid chars");

  constexpr KWChar invalid[] = u"Capture DateTime value is not valid";
  const struct {
    std::size_t place, length;
    KInt32 last;
  } parts[] = {{0, 4, 9999}, {5, 2, 12}, {8, 2, 31}, {11, 2, 23}, {14, 2, 59}, {17, 2, 59}};
  KInt32 numbers[std::size(parts)] = {};
  for (std::size_t i = 0; i < std::size(parts); i++) {
    for (const KWChar c : text.substr(parts[i].place, parts[i].length)) {
      if (c < u'0' || c > u'9') return KErrorReportW(keFormat, invalid);
      numbers[i] = numbers[i] * 10 + (c - u'0');
    }
    if (numbers[i] > parts[i].last) return KErrorReportW(keFormat, invalid);
  }
  const auto [year, month, day, hour, minute, second] = numbers;
  *pValue = {};
  if (year == 0 && month == 0 && day == 0) return 0;
  if (year) pValue->year = KUInt16(year);
  if (month) pValue->month = KUInt8(month);
  if (day) pValue->day = KUInt8(day);
  pValue->hour = KUInt8(hour);
  pValue->minute = KUInt8(minute);
  pValue->second = KUInt8(second);
  pValue->millisecond = 0;
  return 0;
}
