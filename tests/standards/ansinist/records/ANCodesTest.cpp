#include "standards/ansinist/pictures/ANImageCompression.h"
#include "standards/ansinist/records/ANAnnotation.h"
#include "standards/ansinist/records/ANDateTime.h"
#include "standards/ansinist/records/ANFrictionRidge.h"
#include "tests/KTest.h"

TEST(ANVersionTest, IsFourDigits) {
  KVersion version;
  KRef<KString> text;
  K_OK(ANVersionParse("0510", &version));
  EXPECT_EQ(version, KVersion(5, 10));
  K_OK(ANVersionToString(version, text.Out()));
  EXPECT_EQ(KTestText(text), "0510");
  K_FAILS("-13 The specified string is not a valid ANSI/NIST version value", ANVersionParse("050", &version));
}

TEST(ANDateTimeTest, ReadsWhatItWrites) {
  struct Case {
    const char* text;
    bool withTime, zoneOptional, twoDigitYear;
    const char* result;
  };
  const Case cases[] = {
      {"20240229", false, false, false, "20240229000000Z"},
      {"20230229", false, false, false, "-13 Date has invalid value"},
      {"991231", false, false, true, "19991231000000Z"},
      {"791231", false, false, true, "20791231000000Z"},
      {"791231", false, false, false, "-13 Date has incorrect length"},
      {"20240105102030Z", true, false, false, "20240105102030Z"},
      {"20240105102030", true, false, false, "-13 Date has incorrect length"},
      {"20240105102030", true, true, false, "20240105102030Z"},
      {"240105102030Z", true, false, true, "20240105102030Z"},
      {"20240105102030z", true, false, false, "-13 Date has invalid format"},
      {"2024010510203 Z", true, false, false, "-13 Date contains non-digit chars"},
  };
  for (const auto& [text, withTime, zoneOptional, twoDigitYear, expected] : cases) {
    KDateTime value;
    KRef<KString> written;
    const KResult result = ANDateTimeParse(text, withTime, zoneOptional, twoDigitYear, &value);
    if (result >= 0) K_OK(ANDateTimeToString(value, true, written.Out()));
    EXPECT_EQ(result < 0 ? KTestLastError() : KTestText(written), expected) << text;
  }
}

TEST(ANFrictionRidgeTest, CodesDependOnTheVersion) {
  EXPECT_TRUE(ANFBinaryImpressionTypeIsValidInVersion(4, an40));
  EXPECT_FALSE(ANFBinaryImpressionTypeIsValidInVersion(4, an50));
  EXPECT_EQ(ANFImpressionTypeGetMinimalVersion(9), KVersion());
  EXPECT_EQ(ANFImpressionTypeGetMinimalVersionEx(12, an50), an30);
  EXPECT_FALSE(ANFPositionIsAvailableInVersion(0, an20));
  EXPECT_TRUE(ANFMinutiaePositionIsValidInVersion(0, an20));
  EXPECT_EQ(ANFPositionGetMinimalVersion(15), an40);
  EXPECT_EQ(ANFPositionGetMinimalVersion(79), an50);
  EXPECT_FALSE(ANFPositionIsValidInVersion(39, an52));
  EXPECT_TRUE(ANFIsPositionValidForImpressionType(41, 1));  // a finger without contact
  EXPECT_FALSE(ANFIsPositionValidForImpressionType(41, 21));
  EXPECT_FALSE(ANFIsPositionValidForImpressionType(0, 21));
  EXPECT_TRUE(ANFIsPositionValidForImpressionType(10, 86));
}

TEST(ANAnnotationTest, LayoutsReadWhatTheyWrite) {
  KRef<ANRecord> record;
  K_OK(KCreate(record.Out()));
  const auto faultIn = [&record](KVersion version, const ANAnnotation& value) {
    return anAnnotations.FaultOf(&value, {*record, version});
  };
  ANAnnotation annotation, again;
  K_OK(ANDateTimeParse("20240105102030Z", true, false, false, &annotation.gmt));
  K_OK(KStringCreate(std::string(65, 'x'), annotation.processingAlgorithmName.Out()));
  K_OK(KStringCreate(u"owner", annotation.algorithmOwner.Out()));
  EXPECT_TRUE(faultIn(an51, annotation));  // nothing is described
  K_OK(KStringCreate(u"sharpened", annotation.processDescription.Out()));
  EXPECT_FALSE(faultIn(an51, annotation));
  EXPECT_TRUE(faultIn(an50, annotation));  // the name is too long
  ANTexts texts;
  K_OK(anAnnotations.Write(&annotation, &texts));
  ASSERT_EQ(texts.count, 4);
  EXPECT_EQ(KTestText(texts[0]), "20240105102030Z");
  anAnnotations.Read(texts, &again);
  EXPECT_EQ(again, annotation);

  struct Identifier {
    const char* text;
    bool isValid, isValidOfOldIrises;
  };
  const Identifier identifiers[] = {{"M123456789012", true, true},
                                    {"M12345678901", false, true},
                                    {"X123456789012", false, false},
                                    {"0000", false, true},
                                    {"M12345678901\x02", false, false}};
  for (const auto& [text, isValid, isValidOfOldIrises] : identifiers) {
    KBoolean result;
    K_OK(ANRecordIsValidDeviceUniqueIdentifier(text, 14, an50, &result));
    EXPECT_EQ(bool(result), isValid) << text;
    K_OK(ANRecordIsValidDeviceUniqueIdentifier(text, 17, an40, &result));
    EXPECT_EQ(bool(result), isValidOfOldIrises) << text;
  }
}

TEST(ANImageCompressionTest, FitsDepthsAndColorSpaces) {
  using enum ANImageCompressionAlgorithm;
  using Space = ANImageColorSpace;
  struct Case {
    ANImageCompressionAlgorithm compression;
    KInt32 bitsPerPixel;
    ANImageColorSpace space;
    bool isCompatible;
  };
  const Case cases[] = {
      {None, 24, Space::sRGB, true},
      {None, 24, Space::YCC, false},
      {WSQ_20, 8, Space::Unknown, true},
      {WSQ_20, 8, Space::RGB, false},
      {WSQ_20, 16, Space::Gray, false},
      {JP2, 48, Space::sYCC, true},
      {Vendor, 1, Space::Gray, true},
      {Unspecified, 8, Space::Gray, false},
      {ANImageCompressionAlgorithm(7), 8, Space::Gray, false},
  };
  for (const auto& [compression, bitsPerPixel, space, isCompatible] : cases)
    EXPECT_EQ(ANImageCompressionIsCompatible(compression, bitsPerPixel, space), isCompatible)
        << KInt32(compression) << " " << bitsPerPixel << " " << KInt32(space);
}

TEST(ANAnnotationTest, TextsAreShorterIn50) {
  ANAnnotation value{0};
  K_OK(KStringCreate(std::string(65, 'x'), value.processingAlgorithmName.Out()));
  K_OK(KStringCreate(u"owner", value.algorithmOwner.Out()));
  K_OK(KStringCreate(u"what", value.processDescription.Out()));
  KBoolean isValid;
  K_OK(ANAnnotationIsValid(&value, an50, true, &isValid));
  EXPECT_FALSE(isValid);
  K_OK(ANAnnotationIsValid(&value, an50, false, &isValid));
  EXPECT_TRUE(isValid);
  K_OK(ANAnnotationIsValid(&value, an51, true, &isValid));
  EXPECT_TRUE(isValid);

  ANMakeModelSerialNumber device{value.algorithmOwner, value.processDescription, nullptr};
  K_OK(ANMakeModelSerialNumberIsValid(&device, &isValid));
  EXPECT_FALSE(isValid);
  device.serialNumber = device.make;
  K_OK(ANMakeModelSerialNumberIsValid(&device, &isValid));
  EXPECT_TRUE(isValid);
}
