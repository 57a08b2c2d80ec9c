#include "core/object/KDateTime.h"

#include <cmath>
#include <cstdlib>
#include <ctime>

#include "tests/KTest.h"

namespace {

std::string Written(KTimeSpan value, const KText& format) {
  KRef<KString> text;
  return KTimeSpanToString(value, format, text.Out()) < 0 ? KTestLastError() : KTestText(text);
}

std::string Written(KDateTime value, const KText& format) {
  KRef<KString> text;
  return KDateTimeToString(value, format, text.Out()) < 0 ? KTestLastError() : KTestText(text);
}

class TimeZone {  // of this process, for one test
 public:
  explicit TimeZone(const char* name) { Set(name); }
  ~TimeZone() { Set(nullptr); }

 private:
  static void Set(const char* name) {
    name ? setenv("TZ", name, 1) : unsetenv("TZ");
    tzset();
  }
};

}  // namespace

TEST(KTimeSpanTest, PrintsItsForms) {
  K_OK(KCoreInit());
  constexpr KInt64 minute = 60 * KTicksPerSecond;
  const struct {
    KInt64 ticks;
    const char *constant, *shortForm, *longForm;
  } cases[] = {
      {0, "00:00:00", "0:00:00", "0.00:00:00.0000000"},
      {90 * minute, "01:30:00", "1:30:00", "0.01:30:00.0000000"},
      {-15 * KTicksPerSecond / 10, "-00:00:01.5000000", "-0:00:01.5", "-0.00:00:01.5000000"},
      {3 * KTicksPerDay + 50 * KTicksPerMillisecond, "3.00:00:00.0500000", "3.0:00:00.05",
       "3.00:00:00.0500000"},
      {-9999, "00:00:00", "0:00:00", "0.00:00:00.0000000"},  // less than a millisecond
      {std::numeric_limits<KInt64>::min(), "-10675199.02:48:05.4770000", "-10675199.2:48:05.477",
       "-10675199.02:48:05.4770000"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Written(KTimeSpan(c.ticks), nullptr), c.constant);
    EXPECT_EQ(Written(KTimeSpan(c.ticks), u"T"), c.constant);
    EXPECT_EQ(Written(KTimeSpan(c.ticks), u"g"), c.shortForm);
    EXPECT_EQ(Written(KTimeSpan(c.ticks), u"G"), c.longForm);
  }
  EXPECT_EQ(Written(KTimeSpan(), u"cc"), "-13 KTimeSpan format string length is greater than one");
  EXPECT_EQ(Written(KTimeSpan(), u"x"), "-13 Invalid KTimeSpan format character in format string");
}

TEST(KTimeSpanTest, IsMadeFromNumbers) {
  KTimeSpan span;
  K_OK(KTimeSpanFromMilliseconds(-2.5, &span));
  EXPECT_EQ(span, -3 * KTicksPerMillisecond);
  K_OK(KTimeSpanFromSeconds(1.0004, &span));
  EXPECT_EQ(span, 1000 * KTicksPerMillisecond);
  K_FAILS("-10 value is NaN (value)", KTimeSpanFromSeconds(std::nan(""), &span));
  K_FAILS("-8 Overflow occurred", KTimeSpanFromSeconds(1e12, &span));
  K_FAILS("-8 Overflow occurred", KTimeSpanSubtract(std::numeric_limits<KInt64>::min(), 1, &span));
  KDouble milliseconds;
  K_OK(KTimeSpanGetTotalMilliseconds(15, &milliseconds));
  EXPECT_DOUBLE_EQ(milliseconds, 0.0015);
}

TEST(KDateTimeTest, PartsAndTicksAgreeOnEachDayOfTheCalendar) {
  constexpr KInt32 monthLengths[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  KUInt64 ticks = 0;
  KInt32 weekDay = 1;  // the first day was a Monday
  for (KInt32 year = 1; year <= 9999; year++) {
    const bool isLeap = year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
    ASSERT_EQ(KDateTimeIsLeapYear(year), isLeap);
    KInt32 dayOfYear = 0;
    for (KInt32 month = 1; month <= 12; month++)
      for (KInt32 day = 1; day <= monthLengths[month - 1] + (month == 2 && isLeap); day++) {
        KDateTime made;
        ASSERT_EQ(KDateTimeFromDate(year, month, day, &made), 0);
        ASSERT_EQ(made, ticks);
        KInt32 y, yd, m, d;
        KDayOfWeek w;
        ASSERT_EQ(KDateTimeGetParts(ticks, &y, &yd, &m, &d, &w, nullptr, nullptr, nullptr, nullptr), 0);
        ASSERT_TRUE(y == year && m == month && d == day && yd == ++dayOfYear && KInt32(w) == weekDay)
            << year << "-" << month << "-" << day;
        ticks += KUInt64(KTicksPerDay);
        weekDay = (weekDay + 1) % 7;
      }
  }
  EXPECT_EQ(ticks, KDateTimeMax.ticks + 1);
}

TEST(KDateTimeTest, RefusesWhatNoCalendarHas) {
  for (const KInt32 month : {0, 13, 257}) EXPECT_EQ(KDateTimeGetDaysInMonth(2000, month), 0);
  EXPECT_FALSE(KDateTimeIsLeapYear(65900));
  EXPECT_EQ(KDateTimeGetDaysInMonth(65600, 2), 29);
  KDateTime made;
  K_OK(KDateTimeFromParts(2000, 2, 29, 23, 59, 59, 999, &made));
  const struct {
    KInt32 parts[7];
    const char* error;
  } cases[] = {
      {{0, 13, 1, 0, 0, 0, 0}, "-12 year is out of range (year)"},
      {{10000, 1, 1, 0, 0, 0, 0}, "-12 year is out of range (year)"},
      {{2000, 0, 1, 0, 0, 0, 0}, "-12 month is out of range (month)"},
      {{1900, 2, 29, 0, 0, 0, 0}, "-12 day is out of range (day)"},
      {{2000, 1, 1, 24, 60, 0, 0}, "-12 hour is out of range (hour)"},
      {{2000, 1, 1, 0, 60, 0, 0}, "-12 minute is out of range (minute)"},
      {{2000, 1, 1, 0, 0, 60, 0}, "-12 second is out of range (second)"},
      {{2000, 1, 1, 0, 0, 0, -1}, "-12 millisecond is out of range (millisecond)"},
  };
  for (const auto& [p, error] : cases) {
    K_FAILS(error, KDateTimeFromParts(p[0], p[1], p[2], p[3], p[4], p[5], p[6], &made));
    EXPECT_FALSE(KDateTimeIsValidParts(p[0], p[1], p[2], p[3], p[4], p[5], p[6]));
  }
  const KDateTime late = KDateTimeMax.ticks + 1;
  K_FAILS("-10 dateTime is invalid (dateTime)", KDateTimeGetDate(late, &made));
  KTimeSpan span;
  K_FAILS("-10 value2 is invalid (value2)", KDateTimeSubtract(0, late, &span));
  K_FAILS("-12 timeSpan is out of range (timeSpan)", KDateTimeAdd(5, -6, &made));
  K_FAILS("-12 timeSpan is out of range (timeSpan)", KDateTimeAddMilliseconds(KDateTimeMax, 1, &made));
}

TEST(KDateTimeTest, PrintsItsForms) {
  const TimeZone zone("XYZ-2");
  KDateTime moment;
  K_OK(KDateTimeFromParts(2024, 1, 2, 3, 4, 5, 6, &moment));
  const struct {
    const KWChar* formats;
    const char* text;
  } cases[] = {
      {u"GF", "2024-01-02 03:04:05"},
      {u"gf", "2024-01-02 03:04"},
      {u"dD", "2024-01-02"},
      {u"T", "03:04:05"},
      {u"t", "03:04"},
      {u"s", "2024-01-02T03:04:05"},
      {u"oO", "2024-01-02T03:04:05.006"},
      {u"u", "2024-01-02 01:04:05Z"},
  };
  for (const auto& c : cases)
    for (const KWChar* letter = c.formats; *letter; letter++)
      EXPECT_EQ(Written(moment, std::u16string(1, *letter)), c.text);
  EXPECT_EQ(Written(moment, nullptr), "2024-01-02 03:04:05");
  EXPECT_EQ(Written(KDateTime(), u"d"), "0001-01-01");
  EXPECT_EQ(Written(moment, u"Gg"), "-13 KDateTime format string length is greater than one");
  EXPECT_EQ(Written(moment, u"z"), "-13 Invalid KDateTime format character in format string");
}

TEST(KDateTimeTest, KnowsTheTimeOnTheWall) {
  const TimeZone zone("CET-1CEST,M3.5.0,M10.5.0/3");
  KDateTime winter, summer, converted;
  K_OK(KDateTimeFromParts(2024, 1, 31, 23, 30, 0, 1, &winter));
  K_OK(KDateTimeFromParts(2024, 7, 31, 23, 30, 0, 1, &summer));
  K_OK(KDateTimeToLocalTime(winter, &converted));
  EXPECT_EQ(Written(converted, u"o"), "2024-02-01T00:30:00.001");
  K_OK(KDateTimeToUniversalTime(converted, &converted));
  EXPECT_EQ(converted, winter);
  K_OK(KDateTimeToLocalTime(summer, &converted));
  EXPECT_EQ(Written(converted, u"o"), "2024-08-01T01:30:00.001");
  K_OK(KDateTimeToUniversalTime(converted, &converted));
  EXPECT_EQ(converted, summer);
  K_FAILS("-8 Overflow occurred", KDateTimeToLocalTime(KDateTimeMax, &converted));
  K_FAILS("-8 Overflow occurred", KDateTimeToUniversalTime(0, &converted));

  KDateTime universal, local;
  K_OK(KDateTimeGetUtcNow(&universal));
  K_OK(KDateTimeGetNow(&local));
  KTimeSpan difference;
  K_OK(KDateTimeSubtract(local, universal, &difference));
  EXPECT_GE(difference, 3600 * KTicksPerSecond);
  EXPECT_LE(difference, 7260 * KTicksPerSecond);
  const std::time_t seconds = std::time(nullptr);
  K_OK(KDateTimeFromDate(1970, 1, 1, &converted));
  K_OK(KDateTimeSubtract(universal, converted, &difference));
  EXPECT_NEAR(KDouble(difference.ticks / KTicksPerSecond), KDouble(seconds), 60);
}
