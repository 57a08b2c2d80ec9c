#include "core/object/KTimeSpan.h"

#include <algorithm>
#include <cmath>

#include "core/base/KFormat.h"
#include "core/base/KFormatLetter.h"
#include "core/object/KType.h"

namespace {

constexpr KDouble maxMilliseconds = 922337203685477;

KResult FromUnits(KDouble value, KDouble millisecondsInUnit, KTimeSpan* pTimeSpan) {
  K_NOT_NULL(pTimeSpan);
  K_ARGUMENT(!std::isnan(value), value, keArgument, "is NaN");
  const KDouble milliseconds = value * millisecondsInUnit + (value >= 0 ? 0.5 : -0.5);
  if (std::abs(milliseconds) > maxMilliseconds) return KErrorReportW(keOverflow);
  pTimeSpan->ticks = KInt64(milliseconds) * KTicksPerMillisecond;
  return 0;
}

KResult AppendText(KTimeSpan timeSpan, KWChar letter, KStringBuilder& text) {
  const bool isLong = letter == u'G', isShort = letter == u'g';
  KInt64 milliseconds = timeSpan.ticks / KTicksPerMillisecond;
  if (milliseconds < 0) K_TRY(text.Append(u'-'));
  milliseconds = std::abs(milliseconds);
  const KInt64 seconds = milliseconds / 1000, minutes = seconds / 60, hours = minutes / 60, days = hours / 24;
  if (days || isLong) K_TRY(KStringBuilderAppendFormatW(&text, u"{L}.", days));
  K_TRY(KStringBuilderAppendFormatW(&text, isShort ? u"{L}" : u"{L:D2}", hours % 24));
  K_TRY(KStringBuilderAppendFormatW(&text, u":{L:D2}:{L:D2}", minutes % 60, seconds % 60));
  const KInt64 fraction = milliseconds % 1000 * KTicksPerMillisecond;
  if (!fraction && !isLong) return 0;
  K_TRY(KStringBuilderAppendFormatW(&text, u".{L:D7}", fraction));
  if (isShort) text.Truncate(KInt32(text.View().find_last_not_of(u'0')) + 1);
  return 0;
}

}  // namespace

K_TYPE_GETTER(
    KTimeSpan, .kind = ktkBasic, .baseTypeOf = KInt64TypeOf, .value = &KValueOperationsOf<KTimeSpan>,
    .abilities = ktaEquatable | ktaComparable, .typeCode = KTypeCode::TimeSpan,
    .toString = [](const void* pValue, HKString hFormat, HKString* phValue) {
      return KTimeSpanToString(*static_cast<const KTimeSpan*>(pValue), hFormat, phValue);
    })

KResult KTimeSpanFromMilliseconds(KDouble value, KTimeSpan* pTimeSpan) {
  return FromUnits(value, 1, pTimeSpan);
}

KResult KTimeSpanFromSeconds(KDouble value, KTimeSpan* pTimeSpan) {
  return FromUnits(value, 1000, pTimeSpan);
}

KResult KTimeSpanFromTicks(KInt64 ticks, KTimeSpan* pTimeSpan) {
  K_NOT_NULL(pTimeSpan);
  *pTimeSpan = ticks;
  return 0;
}

KResult KTimeSpanGetTotalMilliseconds(KTimeSpan timeSpan, KDouble* pValue) {
  K_NOT_NULL(pValue);
  *pValue = std::clamp(KDouble(timeSpan.ticks) * 0.0001, -maxMilliseconds, maxMilliseconds);
  return 0;
}

KResult KTimeSpanSubtract(KTimeSpan value1, KTimeSpan value2, KTimeSpan* pResult) {
  K_NOT_NULL(pResult);
  KInt64 ticks;
  if (__builtin_sub_overflow(value1.ticks, value2.ticks, &ticks)) return KErrorReportW(keOverflow);
  *pResult = ticks;
  return 0;
}

KResult KTimeSpanToString(KTimeSpan timeSpan, const KText& format, HKString* phValue) {
  K_NOT_NULL(phValue);
  KWChar letter;
  K_TRY(KFormatLetterParse(KStringViewW(format), u"ctTgG", u"KTimeSpan", &letter));
  KStringBuilder text;
  K_TRY(AppendText(timeSpan, letter, text));
  return text.ToString(phValue);
}
