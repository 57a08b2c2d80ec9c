#include "standards/ansinist/minutiae/ANType9Record.h"

#include "tests/standards/KTestDamage.h"
#include "tests/standards/ansinist/ANTestBytes.h"

namespace {

const std::vector<ANTestField> plain = {
    {2, "0"},        {3, "4"},
    {4, "S"},        {5, "AFIS/M"},
    {6, "0"},        {7, "T/UN"},
    {8, "20472583"}, {10, "3"},
    {11, "0"},       {12, "1/24992578095//A;2/26112228098/63/D;3/25762538102"}};
// The same with neighbours in the eight places that each minutia has.
const char* const neighbors =
    "1/24992578095///2,3/3,1/255,15/255,15/255,15/255,15/255,15/255,15;"
    "2/26112228098///1,3/3,15/255,15/255,15/255,15/255,15/255,15/255,15;"
    "3/25762538102///2,4/255,15/255,15/255,15/255,15/255,15/255,15/255,15";

std::string Bytes(const char* version, const std::vector<ANTestField>& changes) {
  return ANTestTransaction(9, ANTestChanged(plain, changes), version);
}
struct Print {
  KRef<ANTemplate> transaction;
  HANType9Record hRecord = nullptr;

  explicit Print(const std::vector<ANTestField>& changes, const char* version = "0400", KUInt32 flags = 0) {
    EXPECT_PRED_FORMAT1(KTestSucceeded, ANTestRead(Bytes(version, changes), flags, transaction.Out(),
                                                   ANValidationLevel::Standard));
    if (transaction) hRecord = static_cast<HANType9Record>(static_cast<HANRecord>(transaction->records[1]));
  }
  std::string Text(KInt32 field) const { return ANTestText(hRecord, field); }
};
std::string Neighbor(HANType9Record hRecord, KInt32 minutia, KInt32 index) {
  BdifFPMinutiaNeighbor value;
  EXPECT_PRED_FORMAT1(KTestSucceeded, ANType9RecordGetMinutiaNeighbor(hRecord, minutia, index, &value));
  return std::to_string(value.index) + ":" + std::to_string(value.ridgeCount);
}

}  // namespace

TEST(ANType9RecordTest, MinutiaeAreFoundByTheirNumbers) {
  const Print print({{12, "3/25762538102;1/24992578095//A;2/26112228098/63/D"}});
  const HANType9Record hRecord = print.hRecord;
  ANFPMinutia minutia;
  K_OK(ANType9RecordGetMinutia(hRecord, 1, &minutia));
  EXPECT_EQ(minutia, (ANFPMinutia{2611, 2228, 98, 63, BdifFPMinutiaType::Unknown}));
  ANFPMinutia* arMinutiae = nullptr;
  KInt32 count = 0;
  K_OK(ANType9RecordGetMinutiae(hRecord, &arMinutiae, &count));
  ASSERT_EQ(count, 3);
  EXPECT_EQ(arMinutiae[0], (ANFPMinutia{2499, 2578, 95, 255, BdifFPMinutiaType::End}));
  EXPECT_EQ(arMinutiae[2], (ANFPMinutia{2576, 2538, 102}));
  KMemoryFree(arMinutiae);

  minutia = {100, 2000, 45};
  K_OK(ANType9RecordSetMinutia(hRecord, 0, &minutia));
  EXPECT_EQ(print.Text(12), "3/25762538102;1/01002000045;2/26112228098/63/D");
  minutia.type = BdifFPMinutiaType::Other;  // it has no angle
  K_FAILS("-10 Value pValue points to is invalid (pValue)", ANType9RecordSetMinutia(hRecord, 0, &minutia));
  K_FAILS("-12 index is less than zero (index)", ANType9RecordInsertMinutia(hRecord, -1, &minutia));
}

TEST(ANType9RecordTest, NumbersFollowMinutiaeThatComeAndGo) {
  const Print print({{11, "1"}, {12, neighbors}});
  const HANType9Record hRecord = print.hRecord;
  const std::string before = ANTestSaved(print.transaction);
  const ANFPMinutia first{100, 2000, 45};
  K_OK(ANType9RecordInsertMinutia(hRecord, 0, &first));
  EXPECT_EQ(print.Text(10), "4");
  EXPECT_EQ(print.Text(12).substr(0, 75),
            "1/01002000045///255,15/255,15/255,15/255,15/255,15/255,15/255,15/255,15;2/2");
  EXPECT_EQ(Neighbor(hRecord, 1, 0), "2:3");
  EXPECT_EQ(Neighbor(hRecord, 2, 1), "3:255");
  K_OK(ANType9RecordRemoveMinutiaAt(hRecord, 0));
  EXPECT_EQ(ANTestSaved(print.transaction), before);

  K_OK(ANType9RecordRemoveMinutiaAt(hRecord, 1));
  EXPECT_EQ(print.Text(12),
            "1/24992578095///255,15/2,1/255,15/255,15/255,15/255,15/255,15/255,15;"
            "2/25762538102///255,15/255,15/255,15/255,15/255,15/255,15/255,15/255,15");
  K_OK(ANType9RecordClearMinutiae(hRecord));
  EXPECT_EQ(print.Text(10) + " " + print.Text(12), "0 none");
  KBoolean isValid;
  K_OK(ANRecordIsValid(hRecord, &isValid));
  EXPECT_TRUE(isValid);
}

TEST(ANType9RecordTest, NeighborsMustExist) {
  const Print print({{11, "1"}, {12, neighbors}});
  const BdifFPMinutiaNeighbor none, third{2, 255}, fourth{3, 1};
  K_OK(ANType9RecordSetMinutiaNeighbor(print.hRecord, 0, 0, &none));
  K_OK(ANType9RecordSetMinutiaNeighbor(print.hRecord, 0, 2, &third));
  EXPECT_EQ(print.Text(12).substr(0, 38), "1/24992578095///255,15/3,1/3,15/255,15");
  K_FAILS("-10 Value pValue points to is invalid (pValue)",
          ANType9RecordSetMinutiaNeighbor(print.hRecord, 0, 0, &fourth));
  K_FAILS("-7 Can not add minutia neighbor to a Type-9 record without ridge count data",
          ANType9RecordAddMinutiaNeighborEx(Print({}).hRecord, 0, &third));
}

TEST(ANType9RecordTest, RidgeCountsBringPlacesForNeighbors) {
  const Print print({});
  const std::string before = ANTestSaved(print.transaction);
  K_FAILS("-10 hasMinutiaeRidgeCountsIndicator is KFalse when HasMinutiaeRidgeCounts is KTrue",
          ANType9RecordSetMinutiaeRidgeCounts(print.hRecord, false, true));
  K_OK(ANType9RecordSetMinutiaeRidgeCounts(print.hRecord, true, true));
  KInt32 count;
  K_OK(ANType9RecordGetMinutiaNeighborCount(print.hRecord, 2, &count));
  EXPECT_EQ(count, 8);
  EXPECT_EQ(Neighbor(print.hRecord, 2, 7), "-1:255");
  KBoolean isValid;
  K_OK(ANRecordIsValid(print.hRecord, &isValid));
  EXPECT_TRUE(isValid);
  K_OK(ANType9RecordSetMinutiaeRidgeCounts(print.hRecord, true, false));
  EXPECT_EQ(ANTestSaved(print.transaction), before);
}

TEST(ANType9RecordTest, PalmsHaveMoreRoomThanFingers) {
  const Print print({{11, "1"}, {12, neighbors}});
  const HANType9Record hRecord = print.hRecord;
  K_OK(ANType9RecordSetImpressionType(hRecord, BdifFPImpressionType::LatentPalmLift));
  EXPECT_EQ(print.Text(3) + " " + print.Text(12),
            "15 1/0249902578095///2,3/3,1;2/0261102228098///1,3/3,255;3/0257602538102///2,4");
  const ANFPMinutia far{13000, 20000, 1};
  K_OK(ANType9RecordAddMinutiaEx(hRecord, &far));
  const std::string before = print.Text(3) + print.Text(12);
  K_FAILS("-10 Value pValue points to is invalid (pValue)",
          ANType9RecordSetImpressionType(hRecord, BdifFPImpressionType::LatentLift));
  EXPECT_EQ(print.Text(3) + print.Text(12), before);
  K_OK(ANType9RecordRemoveMinutiaAt(hRecord, 3));
  K_OK(ANType9RecordSetImpressionType(hRecord, BdifFPImpressionType::LatentImpression));
  EXPECT_EQ(print.Text(12), neighbors);
}

TEST(ANType9RecordTest, FingersHaveLimitsUnlessTheyAreExtended) {
  for (const bool isExtended : {false, true}) {
    HANType9Record hRecord = nullptr;
    K_OK(ANType9RecordCreate(an40, 1, BdifFPImpressionType::LiveScanPlain, true,
                             isExtended * AN_TYPE_9_RECORD_EXTENDED_MINUTIAE, &hRecord));
    KRef<ANType9Record> record;
    *record.Out() = hRecord;
    const ANFPMinutia minutia{1, 2, 3};
    K_FAILS("-6 Can not add minutia to a vendor-format Type-9 record",
            ANType9RecordAddMinutiaEx(hRecord, &minutia));
    K_OK(ANType9RecordSetHasMinutiae(hRecord, true));
    for (int i = 0; i < 254; i++) K_OK(ANType9RecordAddMinutiaEx(hRecord, &minutia));
    const KResult result = ANType9RecordAddMinutiaEx(hRecord, &minutia);
    if (isExtended)
      K_OK(result);
    else
      K_FAILS("-7 Type-9 record already contains 254 minutiae", result);
  }
}

TEST(ANType9RecordTest, PlainValues) {
  const Print print({}, "0500");
  const HANType9Record hRecord = print.hRecord;
  const ANFCore core{12, 3456};
  K_OK(ANType9RecordInsertCore(hRecord, 0, &core));
  EXPECT_EQ(print.Text(8), "00123456;20472583");
  const ANFCore outside{5000, 0};
  K_FAILS("-10 Value pValue points to is invalid (pValue)", ANType9RecordAddCoreEx(hRecord, &outside));

  ANFPatternClass pattern{anVendorPatternClass, nullptr};
  K_FAILS("-10 Value pValue points to is invalid (pValue)",
          ANType9RecordSetPatternClass(hRecord, 0, &pattern));
  K_OK(KStringCreate(u"X7", pattern.vendorValue.Out()));
  K_OK(ANType9RecordSetPatternClass(hRecord, 0, &pattern));
  const ANFPatternClass scar{BdifFPatternClass::Scar, nullptr};
  K_OK(ANType9RecordAddPatternClassEx(hRecord, &scar));
  EXPECT_EQ(print.Text(7), "U/X7;T/SR");

  ANOfrs ofrs;
  KBoolean hasValue;
  K_OK(ANType9RecordGetOfrs(hRecord, &ofrs, &hasValue));
  EXPECT_EQ(ofrs.method, ANFPMinutiaeMethod::Manual);
  K_OK(KStringCreate(u"E1", ofrs.equipment.Out()));
  K_OK(ANType9RecordSetOfrs(hRecord, &ofrs));
  EXPECT_EQ(print.Text(5), "AFIS/M/E1");
  K_OK(KStringCreate(u"E", ofrs.equipment.Out()));
  K_FAILS("-10 Value pValue points to is invalid (pValue)", ANType9RecordSetOfrs(hRecord, &ofrs));

  K_FAILS("-16 value is an invalid enum value (value)",
          ANType9RecordSetPosition(hRecord, 0, BdifFPPosition(37)));
  K_FAILS("-10 value is invalid (value)", ANType9RecordSetPosition(hRecord, 0, BdifFPPosition(21)));
  K_FAILS("-10 value is invalid (value)", ANType9RecordAddPositionEx(hRecord, BdifFPPosition(37)));
  K_OK(ANType9RecordSetPosition(hRecord, 0, BdifFPPosition::LeftThumb));
  EXPECT_EQ(print.Text(6), "6");
  K_OK(ANType9RecordAddPositionEx(hRecord, BdifFPPosition::LeftIndexFinger));
  KBoolean isValid;
  K_OK(ANRecordIsValid(hRecord, &isValid));
  EXPECT_TRUE(isValid);  // with two positions, pattern classes and cores

  K_FAILS("-12 hValue is out of range (hValue)",
          ANType9RecordSetDeviceUniqueIdentifier(hRecord, "M12345678901"));
  K_OK(ANType9RecordSetDeviceUniqueIdentifier(hRecord, "M1234567890123"));
  K_FAILS("-7 Device Unique Identifier (DUI) field is not available in the Type-9 record",
          ANType9RecordSetDeviceUniqueIdentifier(Print({}).hRecord, "M1234567890123"));
}

TEST(ANType9RecordTest, OwnersOfOtherFeaturesAreNamedFirst) {
  const Print print({{4, "U"}}, "0500");
  const HANType9Record hRecord = print.hRecord;
  K_OK(ANType9RecordSetProcessingAlgorithmVersion(hRecord, "2"));
  K_OK(ANType9RecordSetProcessingAlgorithmName(hRecord, "Finder"));
  EXPECT_EQ(print.Text(177), "Finder/2");
  K_FAILS("-12 hValue is out of range (hValue)", ANType9RecordSetProcessingAlgorithmName(hRecord, nullptr));
  K_FAILS("-12 hValue is out of range (hValue)",
          ANType9RecordSetContactInformation(hRecord, std::string(1001, 'x')));
  K_OK(ANType9RecordSetContactInformation(hRecord, std::string(1000, 'x')));
  KBoolean isValid;
  K_OK(ANRecordIsValid(hRecord, &isValid));
  EXPECT_FALSE(isValid);
  K_OK(ANType9RecordSetOwnerOrDeveloper(hRecord, "Somebody"));
  K_OK(ANRecordIsValid(hRecord, &isValid));
  EXPECT_TRUE(isValid);

  const Print old({});
  K_OK(ANType9RecordSetOwnerOrDeveloper(old.hRecord, nullptr));
  K_FAILS("-7 OOD field is not available in a Type-9 record",
          ANType9RecordSetOwnerOrDeveloper(old.hRecord, "Somebody"));
}

TEST(ANType9RecordTest, SettersLeaveOneValueOfSeveral) {
  const Print print({{3, "4;4"}, {4, "U"}, {10, "3;3"}, {176, "A;B"}, {177, "Finder/1"}, {179, "Somebody"}},
                    "0500", AN_COLLECT_CONFORMANCE_RESULTS);
  K_OK(ANType9RecordSetImpressionType(print.hRecord, BdifFPImpressionType::LatentImpression));
  K_OK(ANType9RecordSetHasMinutiae(print.hRecord, true));
  K_OK(ANType9RecordSetOwnerOrDeveloper(print.hRecord, "A"));
  EXPECT_EQ(print.Text(3) + " " + print.Text(10) + " " + print.Text(176), "4 3 A");
  ANTestSaved(print.transaction);
}

TEST(ANType9RecordTest, AnnotationsTellTheHourInBothWays) {
  struct Case {
    const char *text, *moment, *written;
  };
  const Case cases[] = {
      {"1/2/2015 3:04:05 AM - found at scene", "2015-01-02 03:04:05", nullptr},
      {"1/2/2015 3:04:05 PM - found at scene", "2015-01-02 15:04:05",
       "1/2/2015 15:04:05 PM - found at scene"},
      {"1/2/2015 12:04:05 AM - x", "2015-01-02 00:04:05", "1/2/2015 0:04:05 AM - x"},
      {"12/31/2014 23:59:00 PM - ", "2014-12-31 23:59:00", nullptr},
  };
  for (const auto& [text, moment, written] : cases) {
    const Print print({{901, "x"}}, "0500", AN_COLLECT_CONFORMANCE_RESULTS);
    K_OK(ANSubFieldSetItemCore(print.hRecord->Find(901)->subFields[0], 0, text));
    KBoolean isValid;
    K_OK(ANRecordIsValid(print.hRecord, &isValid));
    EXPECT_TRUE(isValid) << text;
    ANUlwAnnotation value;
    KRef<KString> read;
    K_OK(ANType9RecordGetUlwAnnotation(print.hRecord, 0, &value));
    K_OK(KDateTimeToString(value.dateTime, nullptr, read.Out()));
    EXPECT_EQ(KTestText(read), moment);
    K_OK(ANType9RecordSetUlwAnnotation(print.hRecord, 0, &value));
    EXPECT_EQ(KTestText(print.hRecord->Find(901)->Items()[0]), written ? written : text);
  }

  // What is taken can be read again, however long its date is.
  const Print print({}, "0500");
  ANUlwAnnotation value;
  KBoolean isValid;
  K_OK(KDateTimeFromParts(2014, 12, 31, 23, 59, 0, 0, &value.dateTime));
  K_OK(KStringCreate(std::string(276, 'x'), value.text.Out()));
  K_FAILS("-10 Value pValue points to is invalid (pValue)",
          ANType9RecordAddUlwAnnotation(print.hRecord, &value));
  K_OK(KStringCreate(std::string(275, 'x'), value.text.Out()));
  K_OK(ANType9RecordAddUlwAnnotation(print.hRecord, &value));
  K_OK(ANType9RecordAddUlwAnnotation(print.hRecord, &value));
  K_OK(ANRecordIsValid(print.hRecord, &isValid));
  EXPECT_TRUE(isValid);
}

TEST(ANType9RecordTest, SurvivesDamageAtLevelStandard) {
  const std::string whole =
      Bytes("0501", {{11, "1"}, {12, neighbors}, {176, "a"}, {177, "b/1"}, {178, "c/2"}, {179, "d"}});
  KTestDamage damage({whole.begin(), whole.end()});
  constexpr KUInt32 modes[] = {0, AN_NON_STRICT_READ, AN_COLLECT_CONFORMANCE_RESULTS};
  const ANFPMinutia minutia{1, 2, 3};
  for (KInt32 i = 0; i < 3000; i++) {
    const std::vector<KUInt8> bytes = damage.Next();
    KRef<ANTemplate> transaction;
    const std::string text(bytes.begin(), bytes.end());
    if (ANTestRead(text, modes[i % 3], transaction.Out(), ANValidationLevel::Standard) < 0) continue;
    const auto hRecord = dynamic_cast<HANType9Record>(static_cast<HANRecord>(transaction->records.end()[-1]));
    KInt32 count = 0;
    if (!hRecord || ANType9RecordInsertMinutia(hRecord, 0, &minutia) < 0) continue;
    K_OK(ANType9RecordGetMinutiaCount(hRecord, &count));
    while (count-- > 0) K_OK(ANType9RecordRemoveMinutiaAt(hRecord, count / 2));
    EXPECT_EQ(ANTestText(hRecord, 12), "none");
  }
}

TEST(ANType9RecordTest, RulesOfFields) {
  struct Case {
    std::vector<ANTestField> changes;
    const char* error;  // NULL: there is none
    const char* version = "0400";
    KUInt32 flags = 0;
  };
  const std::string tenNeighbors = "1/24992578095///0,0/0,0/0,0/0,0/0,0/0,0/0,0/0,0/0,0/0,0";
  const Case cases[] = {
      {{}, nullptr},
      {{{3, "9"}}, "-29 IMP field has invalid value in Type-9 record"},
      {{{4, "X"}}, "-29 Minutiae format (FMT) field has invalid value in Type-9 record"},
      {{{200, "x"}}, "-29 Vendor-defined field in standard format Type-9 record"},
      {{{200, "x"}, {4, "U"}}, nullptr},
      {{{5, "AFIS/M/"}}, "-29 OFR field has invalid equipment value in Type-9 record"},
      {{{5, "AFIS/M/"}}, nullptr, "0400", AN_NON_STRICT_READ},
      {{{5, "/M"}}, "-29 OFR field has invalid name value in Type-9 record", "0400", AN_NON_STRICT_READ},
      {{{5, "AFIS/"}}, "-29 OFR field has invalid method value in Type-9 record", "0400", AN_NON_STRICT_READ},
      {{{6, "37"}}, "-29 Subfield of FGP field has invalid value in Type-9 record"},
      {{{6, "21"}}, "-29 Subfield of FGP field has value incompatible with IMP field value in Type-9 record"},
      {{{7, "T/ZZ"}}, "-29 Subfield of FPC field has invalid code value in Type-9 record"},
      {{{7, "U/"}}, "-29 Subfield of FPC field has invalid vendor code value in Type-9 record"},
      {{{7, "none"}}, "-29 Mandatory for fingerprint FPC field not found in Type-9 record"},
      {{{8, "2047258"}}, "-29 Subfield of CRP field has an invalid format in Type-9 record"},
      {{{9, "20475000"}}, "-29 Y item of a subfield of DLT field has invalid value in Type-9 record"},
      {{{10, "255"}}, "-29 MIN field value specifies more than 254 minutiae in Type-9 record"},
      {{{10, "0"}, {12, "none"}}, nullptr},
      {{{11, "2"}}, "-29 RDG field has invalid value in Type-9 record"},
      {{{10, "2"}},
       "-29 MRC field has not the same number of subfields as defined in MIN field in Type-9 record"},
      {{{12, "1/24992578095;2/26112228098;2/26112228098"}},
       "-29 Subfield of MRC field has duplicate index value in Type-9 record"},
      {{{10, "1"}, {12, "1/24992578360"}},
       "-29 Subfield of MRC field has invalid theta value in Type-9 record"},
      {{{10, "1"}, {12, "1/0249902578095"}},
       "-29 Subfield of MRC field has invalid XYT format in Type-9 record"},
      {{{10, "1"}, {12, "1/0249902578095"}}, nullptr, "0400", AN_NON_STRICT_READ},
      {{{10, "1"}, {12, "1/0500002578095"}},
       "-29 Subfield of MRC field has invalid x value in Type-9 record",
       "0400",
       AN_NON_STRICT_READ},
      {{{3, "10"}, {6, "21"}, {7, "none"}, {8, "none"}, {10, "1"}, {12, "1/24992578095"}},
       "-29 Subfield of MRC field has invalid XYT format in Type-9 record",
       "0400",
       AN_NON_STRICT_READ},
      {{{10, "1"}, {11, "1"}, {12, tenNeighbors}},
       "-29 Subfield of MRC field has an invalid format in Type-9 record"},
      {{{10, "1"}, {11, "1"}, {12, "1/24992578095///1,1/0,0/0,0/0,0/0,0/0,0/0,0/0,0"}},
       "-29 Subfield of MRC field has invalid ridge count data index value in Type-9 record"},
      {{{10, "1"}, {11, "1"}, {12, "1/24992578095///1,1/0,0/0,0/0,0/0,0/0,0/0,0/0,0"}},
       nullptr,
       "0400",
       AN_NON_STRICT_READ},
      {{{10, "1"}, {11, "1"}, {12, tenNeighbors + "/1,255"}},
       "-29 Subfield of MRC field has an invalid format in Type-9 record",
       "0400",
       AN_NON_STRICT_READ},
      {{{180, "001"}},
       "-13 Optional 'Other feature sets' data was found without mandatory data in Type-9 record",
       "0500"},
  };
  for (const auto& [changes, error, version, flags] : cases) {
    KRef<ANTemplate> transaction;
    const KResult result =
        ANTestRead(Bytes(version, changes), flags, transaction.Out(), ANValidationLevel::Standard);
    if (error)
      AN_FAILS(error, result);
    else
      EXPECT_PRED_FORMAT1(KTestSucceeded, result) << changes.front().number << " " << changes.front().text;
  }
}
