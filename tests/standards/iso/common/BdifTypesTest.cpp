#include "standards/iso/common/BdifTypes.h"

#include "core/object/KType.h"
#include "standards/iso/common/BdifCaptureDateTime.h"
#include "standards/iso/common/BdifValues.h"
#include "tests/KTest.h"

TEST(BdifTypesTest, ReadsDatesAsFarAsTheyAreKnown) {
  const std::pair<const char*, BdifCaptureDateTime> cases[] = {
      {"2026-12-31T23:59:58Z", {2026, 12, 31, 23, 59, 58, 0}},
      {"2026-02-30T00:00:00Z", {2026, 2, 30, 0, 0, 0, 0}},
      {"0000-00-00T12:00:00Z", {}},
      {"2026-00-00T00:00:00Z", {2026, 255, 255, 0, 0, 0, 0}},
  };
  BdifCaptureDateTime value;
  for (const auto& [text, expected] : cases) {
    K_OK(BdifCaptureDateTimeParse(text, &value));
    EXPECT_EQ(value, expected) << text;
  }
  K_FAILS("-13 Capture DateTime has incorrect length",
          BdifCaptureDateTimeParse("2026-12-31T23:59:5Z", &value));
  K_FAILS("-13 Capture DateTime has invalid format",
          BdifCaptureDateTimeParse("2026-12-31T23:59:581", &value));
  K_FAILS("-13 Capture DateTime contains invalid chars",
          BdifCaptureDateTimeParse("2026-12-31 23:59:58Z", &value));
  K_FAILS("-29 Capture DateTime value is not valid",
          BdifCaptureDateTimeParse("2026-13-31T23:59:58Z", &value));
  K_FAILS("-29 Capture DateTime value is not valid",
          BdifCaptureDateTimeParse("202T-12-31T23:59:58Z", &value));

  EXPECT_TRUE(BdifIsCaptureDateTimeValid({}));
  EXPECT_TRUE(BdifIsCaptureDateTimeValid({2026, 12, 31}));
  EXPECT_FALSE(BdifIsCaptureDateTimeValid({2026, 255, 31}));
  EXPECT_FALSE(BdifIsCaptureDateTimeValid({0, 12, 31}));
  EXPECT_FALSE(BdifIsCaptureDateTimeValid({2026, 12, 31, 23, 59, 59, 1000}));
}

TEST(BdifTypesTest, KnowsSerialNumbersOfDevices) {
  const std::tuple<const char*, bool, bool> cases[] = {
      {"", false, true},
      {"0000", false, true},
      {"D123", false, true},
      {"X123", false, false},
      {"M\xC3\xA4", false, false},
      {"D123", true, false},
      {"P123456789012345", true, true},
      {"P1234567890123456", false, false},
  };
  for (const auto& [text, requireSixteen, expected] : cases) {
    KBoolean isValid;
    K_OK(BdifIsDeviceUniqueIdentifierValid(text, requireSixteen, &isValid));
    EXPECT_EQ(isValid, expected) << text;
  }
}

TEST(BdifTypesTest, WritesVersionsAndAngles) {
  KAChar text[4];
  K_OK(BdifVersionToString({3, 5}, text));
  EXPECT_STREQ(text, "035");
  const std::tuple<KInt32, const char*, const char*> cases[] = {
      {90, "ansi", "180\u00B0"}, {200, "ANSI", "200"}, {65, "ISO", "91.4\u00B0"},
      {-1, "ISO", "None"},       {-2, "", "-2"},       {64, "", "{ANSI: 128\u00B0, ISO: 90\u00B0}"},
  };
  for (const auto& [angle, format, expected] : cases) {
    KRef<KString> result;
    K_OK(BdifMinutiaAngleToString(angle, format, result.Out()));
    EXPECT_EQ(KTestText(result), expected);
  }
}

TEST(BdifTypesTest, NamesLevelsThatBeginWithDigits) {
  KRef<KString> text;
  const auto level = BdifFaceSpatialSamplingRateLevel::From181To240;
  HKType hType;
  K_OK(BdifFaceSpatialSamplingRateLevelTypeOf(&hType));
  K_OK(KTypeValueToString(hType, &level, sizeof level, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "181To240");
}
