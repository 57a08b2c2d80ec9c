#include "biometrics/fingers/enrolment/KSlapQuality.h"

#include "tests/biometrics/fingers/enrolment/KFTestModels.h"

namespace {

constexpr const char* modelId = "slap/detect_quality";

}  // namespace

TEST(KSlapQualityTest, IsTheProbabilityOfTheFirstClass) {
  KFTestModels models;
  KUInt32 quality = 777;
  K_FAILS("-10 Fingers or palms model file is missing",
          KSlapComputeQuality(KFTestNewImage(1600, 1500, 500), &quality));
  NetWriter net({1, 1, 64, 64});
  net.GlobalAverage(KFTestAddLayer(net, 8, {{0, -1000, 0}, {0, 0, 0}}));  // white is 0, black -1
  models.Add(modelId, 0x100, net);
  K_FAILS("-10 The specified hImage horz or vert resolution is less than minimal acceptable value",
          KSlapComputeQuality(KFTestNewImage(1600, 1500, 1), &quality));
  EXPECT_EQ(quality, 777u);
  K_OK(KSlapComputeQuality(KFTestNewImage(1600, 1500, 500, 255), &quality));
  EXPECT_EQ(quality, 50u);
  K_OK(KSlapComputeQuality(KFTestNewImage(1600, 1500, 500, 0), &quality));
  EXPECT_EQ(quality, 100u);
}

TEST(KSlapQualityTest, ClassifiesTheSlapInTheMiddleOfACanvas) {
  constexpr KInt32 length = 533;
  KFTestModels models;
  KUInt32 score = 777;
  const KRef<KImage> image = KFTestNewImage(1600, 1500, 500);
  K_FAILS("-10 Slap classification model file is missing", KSlapClassify(image, &score));
  NetWriter net({1, 1, length, length});  // white is 1 and ends at row 15, black is -1
  KFTestAddLayer(net, length, {{15 * length, 0.3f, 0}, {0, 0, 9}, {16 * length, -0.2f, 0}});
  models.Add(modelId, 0, net);
  K_OK(KSlapClassify(image, &score));
  EXPECT_EQ(score, 50u);
  K_OK(KSlapClassify(KFTestNewImage(3203, 3001, 1000), &score));
  EXPECT_EQ(score, 50u);
  K_OK(KSlapClassify(KFTestNewImage(1, 1, 5000), &score));  // all white
  EXPECT_EQ(score, 10u);
  for (const KSingle resolution : {0.f, 1.f})
    K_FAILS("-10 The specified hImage horz or vert resolution is less than minimal acceptable value",
            KSlapClassify(KFTestNewImage(1600, 1500, resolution), &score));
}
