#include "biometrics/fingers/enrolment/KFExtractionParams.h"

#include "tests/KTest.h"

TEST(KFExtractionParamsTest, AreMadeToAgree) {
  using Format = BiometricTemplateFormat;
  KFExtractionParams plain;
  K_OK(KFExtractionParamsNormalize(&plain));
  EXPECT_EQ(plain.templateSize, KTemplateSize::Large);
  EXPECT_EQ(plain.qualityThreshold, 40);
  EXPECT_EQ(KFMinutiaFormatOf(plain), KFMinutiaFormat(7));

  KFExtractionParams lenient{.extractionScenario = 1, .livenessConfidenceThreshold = 50};
  K_OK(KFExtractionParamsNormalize(&lenient));
  EXPECT_EQ(lenient.qualityThreshold, 20);
  EXPECT_EQ(lenient.minimalMinutiaCount, 0);
  EXPECT_EQ(lenient.livenessConfidenceThreshold, 0);

  for (const bool isMinex : {false, true}) {
    KFExtractionParams card{.biometricTemplateFormat = Format::MocNormal, .mocMinexCompliant = isMinex};
    K_OK(KFExtractionParamsNormalize(&card));
    EXPECT_EQ(card.templateSize, KTemplateSize::Small);
    EXPECT_EQ(card.extractedRidgeCounts, KFRidgeCountsType::None);
    EXPECT_EQ(KFMinutiaFormatOf(card), KFMinutiaFormat::HasQuality);
    EXPECT_EQ(card.fastExtraction, !isMinex);
  }
  KFExtractionParams minex{.fastExtraction = true, .minexCompliant = true};
  K_OK(KFExtractionParamsNormalize(&minex));
  EXPECT_FALSE(minex.fastExtraction);

  minex.mocMinexCompliant = true;
  K_FAILS("-10 Invalid Minex compliant parameters!", KFExtractionParamsNormalize(&minex));
  KFExtractionParams four{.extractedRidgeCounts = KFRidgeCountsType::FourNeighbors};
  K_FAILS("-16 extractedRidgeCounts is an invalid enum value (extractedRidgeCounts)",
          KFExtractionParamsNormalize(&four));
}
