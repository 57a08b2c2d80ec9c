#include "biometrics/faces/detection/KLAttributeEstimation.h"

#include "biometrics/faces/enrolment/KLExtraction.h"
#include "tests/biometrics/faces/detection/KLTestDetection.h"
#include "tests/biometrics/faces/points/FacePointModels.h"

namespace {

KRef<KLAttributes> FaceWithCrops() {
  KRef<KLAttributes> face;
  EXPECT_GE(KLAttributesCreate(face.Out()), 0);
  face->workingData.attributeCrop = KLTestNewPicture(128, 160);
  face->workingData.attributeSquare = KLTestNewPicture(128, 128);
  face->workingData.livenessCrop = KLTestNewPicture(336, 336);
  return face;
}

KLExtractionParams AllTraits() {
  KLExtractionParams params;
  params.determineGender = params.recognizeExpression = params.detectGlasses = params.detectDarkGlasses =
      params.detectBlink = params.detectMouthOpen = params.detectBeard = params.detectMustache =
          params.detectHat = true;
  return params;
}

NetWriter NetForTraits(const std::vector<KSingle>& scores) {
  return NetThatSays({1, 3, 160, 128}, {1, KInt32(scores.size())}, scores);
}

}  // namespace

TEST(KLAttributeEstimationTest, TraitsLieOnTheirSideOfTheMiddle) {
  constexpr const char* id = "faces/detect-segments/attributes";
  const KRef<KLAttributes> face = FaceWithCrops();
  const KLExtractionParams params = AllTraits();
  const KLProperties all = KLProperties::Blink | KLProperties::DarkGlasses | KLProperties::Glasses |
                           KLProperties::MouthOpen | KLProperties::Beard | KLProperties::Mustache |
                           KLProperties::Hat;
  {
    KFTestModels models;
    K_FAILS("-21 Required face attributes model file is missing", KLAttributesNetEstimate(&params, face));
    models.Add(id, 0x300, NetForTraits({5, 1, -4, 1, 5, 5, 5, -1, 5}));
    K_OK(KLAttributesNetEstimate(&params, face));
    EXPECT_EQ(face->properties, all);
    EXPECT_EQ(face->expression, KLExpression::Smile);
    EXPECT_EQ(face->gender, KGender::Male);
    EXPECT_EQ(face->beardConfidence, 47);
    EXPECT_EQ(face->blinkConfidence, 64);
  }
  {
    KFTestModels models;
    models.Add(id, 0x300, NetForTraits({-5, -9, 5, -9, -2, -30, -5, 9, -5}));
    K_OK(KLAttributesNetEstimate(&params, face));
    EXPECT_EQ(face->properties & all, KLProperties::NotSpecified);
    EXPECT_EQ(face->expression, KLExpression::Unknown);
    EXPECT_EQ(face->expressionConfidence, 54);
    EXPECT_EQ(face->gender, KGender::Female);
    EXPECT_EQ(face->glassesConfidence, kbqFailed);  // 3 % are too few
    EXPECT_EQ(face->darkGlassesConfidence, 100);
  }
  {
    KFTestModels models;
    models.Add(id, 0x300, NetForTraits({0, 0, 0, 0, -20, 5, 0, 0, -0.2f}));
    K_OK(KLAttributesNetEstimate(&params, face));  // who wears dark glasses wears glasses
    EXPECT_TRUE(KHas(face->properties, KLProperties::Glasses | KLProperties::DarkGlasses));
    EXPECT_EQ(face->glassesConfidence, face->darkGlassesConfidence);
    EXPECT_EQ(face->gender, KGender::Unknown);
    EXPECT_EQ(face->genderConfidence, kbqFailed);
  }
  KFTestModels models;
  models.Add(id, 0x300, NetForTraits({0, 0, 0, 0, NAN, 0, 0, 0, 0}));
  K_FAILS("-1 Operation failed", KLAttributesNetEstimate(&params, face));
}

TEST(KLAttributeEstimationTest, LinearModelsSetWhatIsUnknown) {
  constexpr KInt32 count = 2048;
  KFTestModels models;
  const KRef<KLAttributes> face = FaceWithCrops();
  KLExtractionParams params{.determineGender = true, .detectHat = true, .determineAge = true};
  KListOf<KSingle>& features = face->workingData.smallActivations[0];
  K_FAILS("-12 featureCount is out of range (featureCount)", KLAttributesFeatureEstimate(&params, face));
  K_OK(features.SetCount(count));
  features[7] = 2;
  K_FAILS("-21 Faces attribute model file is missing", KLAttributesFeatureEstimate(&params, face));
  std::vector<KSingle> gender(count + 1);
  gender[7] = -2;
  gender[count] = 1;
  const auto bytesOf = [](const std::vector<KSingle>& values) {
    return std::string(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(KSingle));
  };
  models.Add("faces/detect-segments/gender", 0x200, bytesOf(gender));
  face->hatConfidence = 77;  // which needs no model
  K_FAILS("-10 Faces age model file is missing", KLAttributesFeatureEstimate(&params, face));
  EXPECT_EQ(face->gender, KGender::Female);
  EXPECT_EQ(face->genderConfidence, 33);
  EXPECT_EQ(face->hatConfidence, 77);

  NetWriter years({1, count});
  std::vector<KSingle> likelihoods(60);
  likelihoods[30] = likelihoods[41] = 0.5f;
  years.Add(KLayerType::InnerProduct, {0}, {60, 1, 1, 0}, {1, 60},
            {BlobOf({60, count}, std::vector<KSingle>(60 * count)), BlobOf({60}, likelihoods)});
  models.Add("faces/detect-segments/age", 0x300, years);
  K_OK(KLAttributesFeatureEstimate(&params, face));
  EXPECT_EQ(face->age, 36);
}

TEST(KLAttributeEstimationTest, EmotionsEthnicityAndLiveness) {
  KFTestModels models;
  const KRef<KLAttributes> face = FaceWithCrops();
  K_FAILS("-21 Required face emotions model file is missing", KLEmotionsEstimate(face));
  K_FAILS("-21 Required face ethnicity model file is missing", KLEthnicityEstimate(face));
  K_FAILS("-21 Required passive liveness model file is missing", KLPassiveLivenessConfidence(face));
  models.Add("faces/detect-segments/emotions", 0x200,
             NetThatSays({1, 3, 128, 128}, {1, 8}, {0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 1.7f, -0.8f}));
  models.Add("faces/detect-segments/ethnicity", 0x101,
             NetThatSays({1, 3, 160, 128}, {1, 5}, {0.1f, 0.2f, 0.3f, 0.4f, 0.5f}));
  models.Add("faces/detect-segments/liveness/passive", 0x100, NetThatSays({1, 3, 336, 336}, {1, 1}, {0.9f}));
  K_OK(KLEmotionsEstimate(face));
  EXPECT_EQ(face->emotionNeutralConfidence, 10);
  EXPECT_EQ(face->emotionHappinessConfidence, 60);
  EXPECT_EQ(face->emotionSadnessConfidence, 100);
  EXPECT_EQ(face->emotionSurpriseConfidence, 0);
  K_OK(KLEthnicityEstimate(face));
  EXPECT_EQ(face->ethnicityHispanicConfidence, 50);
  for (const auto& [size, confidence] : {std::pair(168, 45), {336, 90}, {1000, 90}}) {
    face->boundingRect = {0, 0, size, size};
    K_OK(KLPassiveLivenessConfidence(face));
    EXPECT_EQ(face->livenessConfidence, confidence);
  }
}

TEST(KLAttributeEstimationTest, EstimatesWhatIsAskedForOnce) {
  KFTestModels models;
  const KRef<KLAttributes> face = FaceWithCrops();
  K_OK(KLAttributesSetOriginalImage(face, KLTestNewPicture(300, 300), nullptr));
  face->rightEyeCenter = {450, 100, 100, 90};
  face->leftEyeCenter = {449, 160, 100, 90};
  face->mouthCenter = {615, 130, 160, 90};
  KLExtractionParams params;
  K_OK(KLDetectAttributes(&params, face));
  params.recognizeExpression = true;  // a smile alone needs the network, too
  K_FAILS("-21 Required face attributes model file is missing", KLDetectAttributes(&params, face));
  face->expressionConfidence = 50;
  K_OK(KLDetectAttributes(&params, face));
  params.detectAttributesOnEachFrame = true;
  K_FAILS("-21 Required face attributes model file is missing", KLDetectAttributes(&params, face));
}
