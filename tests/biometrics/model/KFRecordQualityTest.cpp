/*
 * Checks the additional data of a record: NFIQ scores, block orientations, feature blocks and the
 * lookup of algorithm ids. Values are set, read back and set again, to show what is replaced, what
 * is appended and which arguments are refused.
 */
#include "biometrics/model/KFRecordQuality.h"

#include "tests/biometrics/model/Records.h"

TEST(KFRecordQualityTest, KeepsNfiqScoresAsBlocks) {
  const KRef<KFRecord> record = NewRecord();
  KUInt8 score;
  K_FAILS("-10 Invalid NFIQ1 value", KFRecordSetNfiq(record, nfiqVersion1, 50));
  // Both parts of the version count: here the major number 2 is known but the minor 1 is not.
  K_FAILS("-10 Invalid NFIQ2 minor version", KFRecordSetNfiq(record, 0x0201, 30));
  K_FAILS("-10 Invalid NFIQ major version", KFRecordGetNfiq(record, 0x0300, &score));
  K_OK(KFRecordSetNfiq(record, nfiqVersion2, 33));
  K_OK(KFRecordSetNfiq(record, nfiqVersion1, 60));
  EXPECT_EQ(record->qualityBlocks[1], (KBiometricQualityBlock{60, 0x000F, 0x377D}));
  // A second score for the same version replaces the first in its block, so there are still two
  // blocks.
  K_OK(KFRecordSetNfiq(record, nfiqVersion1, 80));
  EXPECT_EQ(record->qualityBlocks.count, 2);
  K_OK(KFRecordGetNfiq(record, nfiqVersion1, &score));
  EXPECT_EQ(score, 80);
  K_OK(KFRecordSetNfiq(record, nfiqVersion1, 254));
  K_OK(KFRecordGetNfiq(record, nfiqVersion1, &score));
  EXPECT_EQ(score, 254);
  EXPECT_EQ(record->qualityBlocks[0], (KBiometricQualityBlock{33, 0x0101, 1}));
}

TEST(KFRecordQualityTest, KeepsBlockOrientations) {
  const KRef<KFRecord> record = NewRecord();
  const KUInt8 values[] = {1, 2, 3, 4, 5, 255};
  KUInt8 copy[6];
  K_FAILS("-12 boWidth is out of range (boWidth)", KFRecordSetBlockOrientations(record, 129, 1, values, 6));
  K_FAILS("-12 boHeight is less than zero (boHeight)",
          KFRecordSetBlockOrientations(record, 1, -1, values, 6));
  K_OK(KFRecordSetBlockOrientations(record, 3, 2, values, 6));
  // The length must cover all 3 * 2 cells, and a shorter buffer is refused rather than partly
  // filled.
  K_FAILS("-10 valueLength is insufficient (valueLength)", KFRecordGetBlockOrientations(record, copy, 5));
  K_OK(KFRecordGetBlockOrientations(record, copy, 6));
  EXPECT_TRUE(std::ranges::equal(copy, values));
  K_FAILS("-10 valueLength is less than boWidth times boHeight (valueLength)",
          KFRecordSetBlockOrientations(record, 3, 3, values, 6));
  // A size of 0 by 0 removes the orientations, after which null with length 0 is enough for
  // reading.
  K_OK(KFRecordSetBlockOrientations(record, 0, 0, nullptr, 0));
  K_OK(KFRecordGetBlockOrientations(record, nullptr, 0));
}

TEST(KFRecordQualityTest, CopiesFeatureBlocks) {
  const KRef<KFRecord> source = NewRecord(), record = NewRecord();
  const KUInt8 data[] = {1, 2, 3}, more[] = {4};
  K_OK(KFRecordAddFeatureBlock(source, 257, 1, data));
  K_OK(KFRecordAddFeatureBlock(source, 256, 2, more));
  source->featuresVersion = 257;
  K_OK(KFRecordAddFeatureBlock(record, 7, 0, more));
  K_OK(KFRecordCopyExtraBlocks(record, source));
  // Copying a record onto itself must stop at the blocks it had at the start. Its three blocks
  // become six, so data is at 1 and again at 4.
  K_OK(KFRecordCopyExtraBlocks(record, record));
  ASSERT_EQ(record->featureBlocks.count, 6);
  EXPECT_EQ(record->featuresVersion, 257);
  for (const KInt32 i : {1, 4})
    EXPECT_TRUE(std::ranges::equal(KFRecordFeatureData(*record, record->featureBlocks[i]), data));
  EXPECT_EQ(record->featureBlocks[5].version, 256);
}

TEST(KFRecordQualityTest, LooksUpAlgorithms) {
  // A product type without an algorithm gives 0 and still succeeds. The ids follow no fixed
  // offset: 0x0103 leads to 0x0101, but 0x0105 to 0x0102.
  const KUInt16 expected[][2] = {{0, 0},           {0x0100, 0},      {0x0102, 0x0100},
                                 {0x0103, 0x0101}, {0x0105, 0x0102}, {0x0107, 0x0103},
                                 {0x0108, 0},      {0x0200, 0},      {0x0201, 0x0200}};
  for (const auto& [productType, id] : expected) {
    KUInt16 result;
    K_OK(KFQualityAlgorithmIdLookup(productType, &result));
    EXPECT_EQ(result, id) << productType;
  }
}
