/*
 * Checks the rules for biometric statuses, types and quality blocks, and the conversion between
 * NFIQ scores and quality classes. The tests probe values on both sides of each limit and compare
 * the error texts of refused calls. The last one follows a registered type to the module that owns
 * it.
 */
#include "biometrics/model/KBiometricTypes.h"

#include "biometrics/model/Nfiq.h"
#include "core/object/KType.h"
#include "tests/KTest.h"

TEST(KBiometricTypesTest, TellsFinalStatusesFromFeedback) {
  for (const KInt32 value : {1, 9, 30, 100, 101, 999})
    EXPECT_TRUE(KBiometricStatusIsFinal(KBiometricStatus(value)));
  for (const KInt32 value : {0, 10, 29, 31, 99})
    EXPECT_FALSE(KBiometricStatusIsFinal(KBiometricStatus(value)));
  // Validity is a separate question from being final: 50 lies among the statuses that are not
  // final, yet it is no status at all.
  EXPECT_FALSE(KBiometricStatusIsValid(KBiometricStatus(50)));
  EXPECT_TRUE(KBiometricStatusIsValid(KBiometricStatus::TooHard));
  // The low 21 bits are the known types, so the next bit alone makes a value invalid.
  EXPECT_TRUE(KBiometricTypeIsValid(KBiometricType(0x1FFFFF)));
  EXPECT_FALSE(KBiometricTypeIsValid(KBiometricType(0x200000)));
}

TEST(KBiometricTypesTest, ChecksQualityBlocks) {
  const auto isValid = [](KBiometricQualityBlock block) {
    KBoolean result;
    EXPECT_EQ(KBiometricQualityBlockIsValid(&block, &result), 0);
    return bool(result);
  };
  // The allowed algorithm Ids depend on the vendor Id: vendor 49 takes 0x7FFF but not 0x8000,
  // while vendor 0x0101 takes 0x8000 but not 0.
  EXPECT_TRUE(isValid({100, 49, 0x7FFF}));
  EXPECT_TRUE(isValid({kbqFailed, 49, 0}));
  EXPECT_FALSE(isValid({kbqUnknown, 49, 0}));
  EXPECT_FALSE(isValid({100, 49, 0x8000}));
  EXPECT_TRUE(isValid({100, 0x0101, 0x8000}));
  EXPECT_FALSE(isValid({100, 0x0101, 0}));
  const KBiometricQualityBlock blocks[] = {{10, 1, 2}, {20, 1, 3}};
  // The last argument is the index of the block to leave out, as when a block is being replaced.
  // Ids 1 and 3 already stand at index 1, so leaving out 1 passes and leaving out 0 fails. The
  // quality 99 plays no part.
  K_OK(KBiometricQualityBlockCheckUnique(blocks, 2, {99, 1, 3}, 1));
  K_FAILS(
      "-10 Biometric quality block of specified quality algorithm vendor Id and quality algorithm Id is "
      "already "
      "present",
      KBiometricQualityBlockCheckUnique(blocks, 2, {99, 1, 3}, 0));
}

TEST(NfiqTest, ClassesAndScoresAreInverse) {
  for (KInt32 score = 0; score < 256; score++) {
    KBoolean isValid;
    K_OK(NfiqScoreIsValid(nfiqVersion1, KUInt8(score), &isValid));
    NfiqQuality quality;
    if (!isValid) {
      K_FAILS("-10 Invalid NFIQ1 score", NfiqScoreToQuality(KUInt8(score), &quality));
      continue;
    }
    K_OK(NfiqScoreToQuality(KUInt8(score), &quality));
    KUInt8 back;
    K_OK(NfiqQualityToScore(quality, &back));
    // The failed and the unknown score share a class, which can only give back one of them, the
    // unknown.
    EXPECT_EQ(back, score == kbqFailed ? kbqUnknown : score);
  }
  KUInt8 score;
  K_OK(NfiqQualityToScore(NfiqQuality::Poor, &score));
  EXPECT_EQ(score, 20);
  K_FAILS("-10 Invalid nfiqQuality", NfiqQualityToScore(NfiqQuality(6), &score));
  K_FAILS("-11 One of pNfiqQuality elements is NULL (pNfiqQuality)", NfiqScoreToQuality(20, nullptr));
}

TEST(NfiqTest, KnowsItsVersions) {
  KBoolean isValid;
  K_OK(NfiqScoreIsValid(nfiqVersion2, 101, &isValid));
  EXPECT_FALSE(isValid);
  K_OK(NfiqScoreIsValid(nfiqVersion2, 50, &isValid));
  EXPECT_TRUE(isValid);
  // The high byte is the major version and the low byte the minor one, so 0x0101 and 0x0201 fail
  // on the minor version and 0x0300 on the major.
  K_FAILS("-10 Invalid NFIQ1 minor version", NfiqScoreIsValid(0x0101, 20, &isValid));
  K_FAILS("-10 Invalid NFIQ2 minor version", NfiqScoreIsValid(0x0201, 20, &isValid));
  K_FAILS("-10 Invalid NFIQ major version", NfiqScoreIsValid(0x0300, 20, &isValid));
}

TEST(KBiometricTypesTest, TypesBelongToTheirModule) {
  HKType hType;
  K_OK(NfiqQualityTypeOf(&hType));
  EXPECT_EQ(KTestText(hType->name), "NFIQ_Quality");
  KRef<KModule> module;
  K_OK(KTypeGetModule(hType, module.Out()));
  EXPECT_EQ(KTestText(module->name), "KBiometrics");
}
