#include "biometrics/fingers/enrolment/KFPresentationAttack.h"

#include "tests/biometrics/fingers/enrolment/KFTestModels.h"

TEST(KFPresentationAttackTest, ShowsTheNetworkTheMiddle) {
  KFTestModels models;
  KRef<KImage> image = KFTestNewImage(600, 400, 500);
  KUInt8 confidence = 77;
  K_FAILS("-21 Fingers presentation attack detection model file is missing",
          KFingerDetectPresentationAttack(image, &confidence));
  K_FAILS("-10 The specified hImage is too small",
          KFingerDetectPresentationAttack(KFTestNewImage(20, 20, 500), &confidence));
  EXPECT_EQ(confidence, 77);

  NetWriter net({1, 1, 512, 512});  // gives one pixel: the first one of the image
  std::vector<KSingle> weights(512 * 512);
  weights[56 * 512] = 1;
  net.Add(KLayerType::InnerProduct, {0}, {1, 1, 1, 0}, {1, 1},
          {BlobOf({1, 512 * 512}, weights), BlobOf({1}, {0})});
  models.Add("fingers/detect-segments/pad", 0x100, net);
  image->Row(0)[44] = 153;
  K_OK(KFingerDetectPresentationAttack(image, &confidence));
  EXPECT_EQ(confidence, 60);
  K_OK(KFingerDetectPresentationAttack(KFTestNewImage(400, 300, 500), &confidence));
  EXPECT_EQ(confidence, 100);  // white around it
}
