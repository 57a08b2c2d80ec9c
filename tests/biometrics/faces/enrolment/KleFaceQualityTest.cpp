/*
 * Checks how the outputs of a quality network become a quality, a status and a verdict. Each test
 * registers a small network with fixed outputs under the same id, so the picture's content doesn't
 * matter and the expected numbers follow from the table. The newer kind gives six defect
 * probabilities, weighed by the thresholds in the parameters; the older one takes a single gray
 * plane and has two output layers.
 */
#include "biometrics/faces/enrolment/KleFaceQuality.h"

#include "tests/biometrics/faces/detection/KLTestDetection.h"
#include "tests/biometrics/faces/points/FacePointModels.h"

namespace {

using Status = KBiometricStatus;
constexpr const char* id = "faces/create-template/quality";

// Zero weights make the pooled picture irrelevant, so both layers give just their biases. The
// verdict's layer has bad before good, the reverse of the parameters.
NetWriter GrayNet(KSingle good, KSingle bad, const std::vector<KSingle>& reasons) {
  NetWriter net({1, 1, 96, 96});
  const KInt32 pooled = net.GlobalAverage(0);
  for (const std::vector<KSingle>& values : {{bad, good}, reasons}) {
    const KInt32 count = KInt32(values.size());
    net.Add(KLayerType::InnerProduct, {pooled}, {count, 1, 1, 0}, {1, count},
            {BlobOf({count, 1}, std::vector<KSingle>(values.size())), BlobOf({count}, values)});
  }
  return net;
}

}  // namespace

// Quality is 100 less the deciding defect's percentage: 0.7 gives 30. A threshold of 0 takes a
// defect out. With separate checks a failing defect goes before a likelier one that passes: pose
// at 0.7 leaves 30, enough for its 20, so noise at 0.6 decides with 40.
TEST(KleFaceQualityTest, NamesTheWorstDefect) {
  struct Case {
    const char* name;
    std::vector<KSingle> defects;  // mask, occlusion, pose, noise, light, blur
    KLExtractionParams params;
    KUInt8 quality;
    Status status;
    bool isPassed;
  };
  const KLExtractionParams together, separate{.useSeparateQualityChecks = true};
  const std::vector<Case> cases = {
      {"the most likely one", {0.1f, 0.2f, 0.7f, 0.3f, 0, 0}, together, 30, Status::BadPose, true},
      {"those without a threshold don't count",
       {0.1f, 0.2f, 0.7f, 0.3f, 0, 0},
       {.qualityPoseThreshold = 0},
       70,
       Status::TooNoisy,
       true},
      {"a mask is an occlusion",
       {0.6f, 0.9f, 0, 0, 0, 0},
       {.qualityMaskThreshold = 0},
       10,
       Status::Occlusion,
       true},
      {"a certain one isn't",
       {0.7f, 0.9f, 0, 0, 0, 0},
       {.qualityMaskThreshold = 0},
       100,
       Status::Occlusion,
       true},
      {"nothing counts",
       {0.9f, 0.9f, 0.9f, 0.9f, 0.9f, 0.9f},
       {.qualityMaskThreshold = 0,
        .qualityPoseThreshold = 0,
        .qualityOcclusionThreshold = 0,
        .qualitySharpnessThreshold = 0,
        .qualityIlluminationThreshold = 0,
        .qualityNoiseThreshold = 0},
       100,
       Status::None,
       true},
      {"each is good enough", {0.4f, 0.2f, 0.1f, 0, 0, 0}, separate, 60, Status::MaskDetected, true},
      {"one fails, another is more likely",
       {0, 0, 0.7f, 0.6f, 0, 0},
       {.qualityPoseThreshold = 20, .useSeparateQualityChecks = true},
       40,
       Status::TooNoisy,
       false},
      {"blur comes first", {0, 0, 0.9f, 0, 0, 0.6f}, separate, 40, Status::BadSharpness, false},
  };
  const KRef<KImage> image = KLTestNewPicture(96, 96);
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    KFTestModels models;
    models.Add(id, 0x200, NetThatSays({1, 3, 96, 96}, {1, 6}, c.defects));
    KleFaceQuality quality;
    // The 0.65 separates the two mask cases: at 0.6 the occlusion still counts, at 0.7 it is put
    // down to the mask and quality stays 100.
    K_OK(KleEstimateFaceQualityEx(image, &c.params, 0.65f, &quality));
    EXPECT_EQ(quality.quality, c.quality);
    EXPECT_EQ(quality.status, c.status);
    EXPECT_EQ(quality.isPassed, c.isPassed);
    // The mask's probability is reported as it is, even where its threshold is 0.
    EXPECT_EQ(quality.maskProbability, c.defects[0]);
  }
}

TEST(KleFaceQualityTest, TheOldNetworkSeesGray) {
  const KRef<KImage> image = KFTestNewImage(96, 96, 500);
  KleFaceQuality quality;
  {
    // The scope ends these models before the loop registers others under the same id. The first
    // call has to come before Add(), while the model is still missing.
    KFTestModels models;
    K_FAILS("-21 Required face image quality model file is missing", KleEstimateFaceQuality(image, &quality));
    models.Add(id, 0, GrayNet(1, 3, {9, 1, 2, 5, 5, 0}));
    K_OK(KleEstimateFaceQuality(image, &quality));
    EXPECT_EQ(quality.quality, 50);
    EXPECT_EQ(quality.status, Status::BadLighting);
    EXPECT_TRUE(quality.isPassed);
  }
  // Five reasons instead of six, and one that isn't a number, must both be refused.
  for (const std::vector<KSingle>& wrong : {std::vector<KSingle>(5), {0, 0, 0, 0, 0, NAN}}) {
    KFTestModels models;
    models.Add(id, 0, GrayNet(1, 3, wrong));
    K_FAILS("-1 Operation failed", KleEstimateFaceQuality(image, &quality));
  }
}
