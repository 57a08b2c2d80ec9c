#include "biometrics/fingers/enrolment/KFNfiq.h"

#include <filesystem>

#include "biometrics/fingers/enrolment/KNfiq2.h"
#include "tests/biometrics/fingers/enrolment/KFTestModels.h"

namespace {

struct Call {  // of the computation, and what it says
  KInt32 result, nfiqClass;
  KInt32 width = 0, height = 0;
  KUInt8 secondRow = 0;
} call;

KInt32 Compute(const KUInt8* pPixels, KInt32 width, KInt32 height, KInt32 depth, KInt32 resolution, KInt32,
               KInt32* pNfiqClass, KSingle*) {
  EXPECT_EQ(depth, 8);
  EXPECT_EQ(resolution, 500);
  call.width = width;
  call.height = height;
  call.secondRow = pPixels[width];
  *pNfiqClass = call.nfiqClass;
  return call.result;
}

}  // namespace

TEST(KFNfiqTest, ScoresTheClassesOfTheComputationThatIsSet) {
  const KRef<KImage> image = KFTestNewImage(501, 300, 1000, 9);
  KUInt8 score = 7;
  K_FAILS("-6 There is no NFIQ 1.0 computation", KFingerComputeNfiq1(image, 0, &score));
  KFingerSetNfiq1Proc(Compute);
  const std::pair<Call, KInt32> cases[] = {{{0, 1}, 100}, {{0, 5}, 20}, {{0, 0}, 254},
                                           {{1, 0}, 20},  {{2, 1}, 20}, {{-80, 0}, 20}};
  for (const auto& [given, expected] : cases) {
    call = given;
    K_OK(KFingerComputeNfiq1(image, 0, &score));
    EXPECT_EQ(score, expected);
  }
  EXPECT_EQ(call.width, 251);
  EXPECT_EQ(call.height, 150);
  EXPECT_EQ(call.secondRow, 9);
  call = {3, 1};
  K_FAILS("-1 Operation failed", KFingerComputeNfiq1(image, 0, &score));
  call = {0, 6};
  K_FAILS("-10 Invalid nfiqQuality", KFingerComputeNfiq1(image, 0, &score));
  K_FAILS("-10 The specified hImage horz or vert resolution is less than minimal acceptable value",
          KFingerComputeNfiq1(KFTestNewImage(9, 9, 249), 0, &score));
  EXPECT_EQ(score, 20);
  KFingerSetNfiq1Proc(nullptr);
}

TEST(KFNfiqTest, AsksTheLibraryBesideIt) {
  const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path(),
                              library = folder / "Nfiq2.so";
  const KRef<KImage> image = KFTestNewImage(101, 80, 500);
  KUInt8 score = 7;
  Nfiq2Metrics features{};
  std::filesystem::remove(library);
  K_FAILS("-27 NFIQ2 library could not be loaded", KFingerComputeNfiq2(image, 0, &score, &features));
  EXPECT_EQ(score, 7);
  std::filesystem::copy_file(folder / "KTestNfiq2.so", library);
  K_OK(KFingerComputeNfiq2(image, 0, &score, &features));
  std::filesystem::remove(library);
  EXPECT_EQ(score, 63);
  EXPECT_EQ(features[0], 101);
  EXPECT_GT(features[1], 101 * 80);
  EXPECT_EQ(features[18], 1);
  K_OK(KFingerComputeNfiq2(image, 0, &score, nullptr));
  K_FAILS("-1 Operation failed", KFingerComputeNfiq2(KFTestNewImage(13, 80, 500), 0, &score, nullptr));
}
