#include "standards/iso/common/BdifConformanceTest.h"

#include "tests/KTest.h"

TEST(BdifConformanceTestTest, CollectsFindingsOrFails) {
  KListOf<BdifConformanceTest> results;
  const BdifFinding remark{14, 1, bctValue, bctFailed, keFormat},
      fatal{1000, 3, bctStructure, bctFatal, keFormat};
  K_FAILS("-29 wrong", BdifConformanceTestReport(&results, false, remark, u"wrong"));
  EXPECT_EQ(results.count, 0);
  K_OK(BdifConformanceTestReport(&results, true, remark, u"wrong"));
  K_OK(BdifConformanceTestReport(&results, true, remark, u"wrong", u"IDC"));
  EXPECT_EQ(BdifConformanceTestReport(&results, true, fatal, u"broken"), keFailed);
  K_OK(BdifConformanceTestReport(&results, true, {7, -1, bctValue, bctRemark, keFormat}, u"old"));
  ASSERT_EQ(results.count, 4);
  const char* names[] = {"014[01]", "IDC", "1000[03]", ""};
  for (KInt32 i = 0; i < 4; i++) EXPECT_EQ(KTestText(results[i].fieldName), names[i]);
  EXPECT_EQ(results[2].fieldIndex, 1000);
  EXPECT_EQ(KTestText(results[2].resultMessage), "broken");
}
