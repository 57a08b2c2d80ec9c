#include "biometrics/fingers/segmentation/KFingerDetection.h"

#include <cmath>

#include "core/services/system/KStopwatch.h"
#include "tests/biometrics/fingers/segmentation/KFTestExpected.h"

namespace {

using Status = KBiometricStatus;
constexpr KInt32 none = 0, ok = 1, missing = 21, notFound = 22;
constexpr KInt32 width = 1600, height = 1000;

// Ridges in ovals beside each other, on grey paper. The hand may be turned.
KRef<KImage> FrameOf(const std::vector<KInt32>& places, double turn = 0, double contrast = 90) {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreate(kpfGrayscale8U, width, height, 0, 0, image.Out()), 0);
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      const double across = (x - width / 2) * std::cos(turn) + (y - height / 2) * std::sin(turn),
                   along = (y - height / 2) * std::cos(turn) - (x - width / 2) * std::sin(turn);
      KUInt8 value = KUInt8(200 + (x * 7 + y * 3) % 5);
      for (const KInt32 place : places)
        if (std::hypot((across - (place * 350 - 525)) / 140, along / 260) < 1)
          value = KUInt8(120 + contrast * std::sin(2 * M_PI * (along + across / 3) / 9));
      image->Row(KUInt32(y))[x] = value;
    }
  return image;
}

struct Capture {
  KFingerDetectionParams params{.analyzesFrames = true, .highCutPercent = 1};
  KFingerDetectionState state;
  KFTestExpected expected;

  KResult Start(KFPosition position = KFPosition::PlainRightFourFingers,
                const std::vector<KFPosition>& missingPositions = {}, KInt64 deadline = 0) {
    return KFingerDetectionStart(&params, deadline, &state, KFImpressionType::LiveScanPlain, position,
                                 missingPositions.data(), KInt32(missingPositions.size()),
                                 &expected.arhObjects, &expected.count);
  }
  Status Next(HKImage hImage, Status status = Status::None) {
    EXPECT_EQ(KFingerDetectionNext(&params, &state, expected.arhObjects, expected.count, hImage, &status), 0);
    return status;
  }
  std::vector<KInt32> Statuses() const { return expected.Statuses(); }
};
using List = std::vector<KInt32>;

}  // namespace

TEST(KFingerDetectionTest, FollowsAHandOnThePlaten) {
  const KRef<KImage> empty = FrameOf({}), four = FrameOf({0, 1, 2, 3});
  Capture capture;
  K_OK(capture.Start());
  EXPECT_EQ(capture.Next(empty), Status::TooFewObjects);
  EXPECT_EQ(capture.Statuses(), List(4, notFound));
  EXPECT_EQ(capture.Next(four), Status::Ok);
  EXPECT_EQ(capture.Statuses(), List(4, ok));
  EXPECT_EQ(capture.Next(FrameOf({0, 1, 2, 3}, 0.3)), Status::Ok);
  EXPECT_EQ(capture.Next(FrameOf({0, 1, 2, 3}, -0.2)), Status::Ok);
  EXPECT_EQ(capture.Next(FrameOf({0, 1, 3})), Status::TooFewObjects);
  EXPECT_EQ(capture.Statuses(), (List{ok, ok, notFound, ok}));
  EXPECT_EQ(capture.Next(FrameOf({3})), Status::TooFewObjects);
  EXPECT_EQ(capture.Statuses(), (List{notFound, notFound, notFound, ok}));
  EXPECT_EQ(capture.Next(empty), Status::TooFewObjects);
  EXPECT_EQ(capture.Statuses(), List(4, notFound));
}

TEST(KFingerDetectionTest, TellsFaintFingersFromANoisyPlaten) {
  for (const KInt32 cut : {0, 3}) {
    Capture capture;
    capture.params.highCutPercent = cut;
    K_OK(capture.Start(KFPosition::RightIndex));
    EXPECT_EQ(capture.Next(FrameOf({})), Status::ObjectNotFound) << cut;
    EXPECT_EQ(capture.Next(FrameOf({1}, 0, 50)), Status::Ok) << cut;
  }
}

TEST(KFingerDetectionTest, KnowsWhichFingersAreMissing) {
  Capture three, two, nobody;
  K_OK(three.Start(KFPosition::PlainRightFourFingers, {KFPosition::RightIndex}));
  EXPECT_EQ(three.Next(FrameOf({1, 2, 3})), Status::Ok);
  EXPECT_EQ(three.Statuses(), (List{missing, ok, ok, ok}));
  EXPECT_EQ(three.Next(FrameOf({0, 1, 2, 3})), Status::TooManyObjects);
  K_OK(two.Start(KFPosition::RightIndex));
  EXPECT_EQ(two.Next(FrameOf({})), Status::ObjectNotFound);
  EXPECT_EQ(two.Next(FrameOf({1, 2})), Status::TooManyObjects);
  EXPECT_EQ(two.Next(FrameOf({1})), Status::Ok);
  K_OK(nobody.Start(KFPosition::LeftIndex, {KFPosition::LeftIndex}));
  EXPECT_EQ(nobody.state.status, Status::Ok);
  EXPECT_EQ(nobody.Next(nullptr), Status::Ok);
}

TEST(KFingerDetectionTest, WaitsForSteadyFingers) {
  const KRef<KImage> one = FrameOf({1}), empty = FrameOf({});
  Capture capture;
  capture.params.requiredGoodFrames = 2;
  K_OK(capture.Start(KFPosition::RightIndex));
  EXPECT_EQ(capture.Next(one), Status::None);
  EXPECT_EQ(capture.Statuses(), List{none});
  EXPECT_EQ(capture.Next(empty), Status::ObjectNotFound);
  EXPECT_EQ(capture.Next(one), Status::None);
  EXPECT_EQ(capture.Next(one), Status::Ok);

  Capture settling;
  settling.params.settleTime = 3600000;
  K_OK(settling.Start(KFPosition::RightIndex));
  EXPECT_EQ(settling.Next(one), Status::None);
  EXPECT_EQ(settling.Next(one), Status::None);
  settling.state.settleDeadline = 1;  // an hour later
  EXPECT_EQ(settling.Next(one), Status::Ok);
}

TEST(KFingerDetectionTest, WantsTheFingersBeforeLifted) {
  const KRef<KImage> one = FrameOf({1});
  Capture capture;
  capture.params.checksRemoval = true;
  K_OK(capture.Start(KFPosition::RightIndex));
  EXPECT_EQ(capture.Next(one), Status::ObjectsNotRemoved);
  EXPECT_EQ(capture.Next(one), Status::ObjectsNotRemoved);
  EXPECT_EQ(capture.Next(FrameOf({})), Status::ObjectNotFound);
  EXPECT_EQ(capture.Next(one), Status::Ok);
}

TEST(KFingerDetectionTest, EndsOnceUntilItIsReset) {
  KInt64 now;
  K_OK(KStopwatchGetTimestamp(&now));
  Capture late, early, canceled;
  K_OK(late.Start(KFPosition::RightIndex, {}, now));
  EXPECT_EQ(late.Next(FrameOf({})), Status::Timeout);
  EXPECT_EQ(late.Next(FrameOf({1})), Status::Timeout);
  EXPECT_EQ(late.Statuses(), List{notFound});
  K_OK(early.Start(KFPosition::RightIndex, {}, now + 3600'000'000'000));
  EXPECT_EQ(early.Next(FrameOf({})), Status::ObjectNotFound);
  K_OK(canceled.Start());
  EXPECT_EQ(canceled.Next(FrameOf({}), Status::Canceled), Status::Canceled);
  EXPECT_EQ(canceled.Next(nullptr, Status::Ok), Status::Canceled);
  K_OK(KFingerDetectionReset(&canceled.params, &canceled.state));
  KFTestExpected again;
  K_OK(KFingerDetectionStart(&canceled.params, 0, &canceled.state, KFImpressionType::LiveScanPlain,
                             KFPosition::RightIndex, nullptr, 0, &again.arhObjects, &again.count));
  EXPECT_EQ(canceled.state.status, Status::None);
}

TEST(KFingerDetectionTest, TakesTheWordOfADeviceThatLooksItself) {
  Capture capture;
  capture.params = {.objectsFollowStatus = true};
  K_OK(capture.Start(KFPosition::PlainThumbs, {KFPosition::LeftThumb}));
  EXPECT_EQ(capture.Next(nullptr, Status::TooFewObjects), Status::ObjectNotFound);
  EXPECT_EQ(capture.Statuses(), (List{missing, notFound}));
  EXPECT_EQ(capture.Next(nullptr, Status::Ok), Status::Ok);
  EXPECT_EQ(capture.Statuses(), (List{missing, ok}));
  Status status = Status::ObjectMissing;
  K_FAILS("-10 value is invalid (value)",
          KFingerDetectionNext(&capture.params, &capture.state, capture.expected.arhObjects, 2, nullptr,
                               &status));
  EXPECT_EQ(capture.state.status, Status::Ok);
}

TEST(KFingerDetectionTest, RefusesWrongCalls) {
  Capture capture;
  Status status = Status::None;
  const auto next = [&](KInt32 count, HKImage hImage) {
    return KFingerDetectionNext(&capture.params, &capture.state, capture.expected.arhObjects, count, hImage,
                                &status);
  };
  K_FAILS("-7 Detection not started yet", next(1, nullptr));
  K_OK(capture.Start());
  K_FAILS("-7 Detection already started", capture.Start());
  K_FAILS("-10 objectCount is invalid (objectCount)", next(0, nullptr));
  K_FAILS("-7 object count is not equal to expected object count", next(3, nullptr));
  KRef<KImage> small;
  K_OK(KImageCreate(kpfGrayscale8U, 63, 200, 0, 0, small.Out()));
  K_FAILS("-10 Image is too small", next(4, small));
}
