#include "biometrics/fingers/enrolment/KFPatternClassification.h"

#include "tests/biometrics/fingers/enrolment/KFTestModels.h"

namespace {

constexpr KInt32 length = 256;

void AddModel(KFTestModels& models, const std::vector<KFTestOutput>& outputs) {
  NetWriter net({1, 1, length, length});
  KFTestAddLayer(net, length, outputs);
  models.Add("fingers/detect-segments/classifier", 0x200, net);
}

}  // namespace

TEST(KFPatternClassificationTest, TakesTheLikeliestClass) {
  const KRef<KImage> image = KFTestNewImage(400, 800, 500, 102);  // lies in white, 28 pixels from the left
  KFPatternClass patternClass = KFPatternClass::Scar;
  KUInt8 confidence = 77;
  const auto classify = [&] { return KFingerDeterminePatternClass(image, &patternClass, &confidence); };
  {
    KFTestModels models;
    K_FAILS("-21 Fingers classifier model file is missing", classify());
    AddModel(models, std::vector<KFTestOutput>(4));
    K_FAILS("-1 Operation failed", classify());
    EXPECT_EQ(patternClass, KFPatternClass::Scar);
    EXPECT_EQ(confidence, 77);
  }
  {
    KFTestModels models;
    const KInt32 lastRow = (length - 1) * length;
    AddModel(models, {{27, -1, 1}, {0, 0, 0.3f}, {0, 0, 0.39f}, {28, 1, 0}, {lastRow + 227, 0.9f, 0}});
    K_OK(classify());
    EXPECT_EQ(patternClass, KFPatternClass::TentedArch);
    EXPECT_EQ(confidence, 40);
  }
  KFTestModels models;
  AddModel(models, std::vector<KFTestOutput>(5, {0, 0, 1.7f}));
  K_OK(classify());
  EXPECT_EQ(patternClass, KFPatternClass::PlainArch);
  EXPECT_EQ(confidence, 100);
}
