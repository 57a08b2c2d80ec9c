#include "biometrics/fingers/enrolment/KFModelFeatures.h"

#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/model/KFRecordQuality.h"
#include "biometrics/model/KFRecordStorage.h"
#include "tests/biometrics/fingers/enrolment/KFTestModels.h"
#include "tests/biometrics/model/Records.h"

namespace {

NetWriter NetOf(KInt32 count, KSingle step) {  // gives step * i
  NetWriter net({1, 1, 64, 64});
  std::vector<KFTestOutput> outputs;
  for (KInt32 i = 0; i < count; i++) outputs.push_back({0, 0, step * KSingle(i)});
  net.GlobalAverage(KFTestAddLayer(net, 8, outputs));
  return net;
}

std::vector<KUInt8> FeaturesOf(const KFRecord& record) {
  const std::span<KUInt8> data = KFRecordFeatureData(record, record.featureBlocks[0]);
  return {data.begin(), data.end()};
}

}  // namespace

TEST(KFModelFeaturesTest, AreKeptInRecords) {
  const KRef<KImage> image = KFTestNewImage(300, 200, 400);
  KFTestModels models;
  KRef<KFRecord> record = NewRecord();
  const auto compute = [&] { return KComputeFingerModelFeatures(image, record, u"features", 257); };
  K_FAILS("-10 Fingers or palms model file is missing", compute());
  {
    KFTestModels wrong;
    wrong.Add("features", 257, NetOf(255, 1));
    K_FAILS("-1 The model gives other outputs than expected", compute());
  }
  EXPECT_EQ(record->featureBlocks.count, 0);
  models.Add("features", 257, NetOf(256, 1));
  K_OK(compute());
  const std::vector<KUInt8> features = FeaturesOf(*record);
  ASSERT_EQ(features.size(), 128u);
  EXPECT_EQ(features[0] & 15, 8);  // nothing
  EXPECT_GT(features[127] >> 4, 12);
  EXPECT_TRUE(record->hasFingerFeatures);

  const KRef<KFRecord> loaded = LoadWith(KFRecordCreateFromMemory, Save(record));
  EXPECT_EQ(FeaturesOf(*loaded), features);
  EXPECT_EQ(loaded->featuresVersion, 257);
  EXPECT_TRUE(loaded->hasFingerFeatures);
}

TEST(KFModelFeaturesTest, OfNothingAreNeutral) {
  const KRef<KFRecord> record = NewRecord();
  KFTestModels models;
  models.Add("features", 257, NetOf(256, 0));
  K_OK(KComputeFingerModelFeatures(KFTestNewImage(100, 100, 500), record, u"features", 257));
  EXPECT_EQ(FeaturesOf(*record), std::vector<KUInt8>(128, 0x88));
}

TEST(KFModelFeaturesTest, ImagesGetTheResolutionOfTheModel) {
  KRef<KImage> image = KFTestNewImage(300, 200, 250, 7), result;
  image->vertResolution = 1000;
  K_OK(KFImageAtResolution(image, 500, result.Out()));
  EXPECT_EQ(result->width, 600u);
  EXPECT_EQ(result->height, 100u);
  EXPECT_EQ(result->horzResolution, 500);
  image = KFTestNewImage(30, 20, 500);
  K_OK(KFImageAtResolution(image, 500, result.Out()));
  EXPECT_EQ(HKImage(result), HKImage(image));
  for (const KSingle resolution : {0.f, 1.f, 49.f}) {
    image->horzResolution = resolution;
    K_FAILS("-10 The specified hImage horz or vert resolution is less than minimal acceptable value",
            KFImageAtResolution(image, 500, result.Out()));
  }
}
