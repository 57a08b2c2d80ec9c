#include "biometrics/faces/liveness/KLSimpleLiveness.h"

#include <cmath>

#include "biometrics/faces/points/KLFaceWarp.h"
#include "biometrics/model/FpShape.h"
#include "examples/heads/KDrawnHead.h"
#include "tests/KTest.h"

namespace {

constexpr KInt32 pointCount = FpHead::pointCount;

enum class Subject { Person, Picture, StaringPerson };  // the last one's eyes turn with the head

// Eyes that look at the camera stand before the middle of the eyeball, which lies behind the corners.
struct TurnedFace {
  KLPlace points[pointCount];
  KSingle pupilOffsets[2];  // from between the corners, in widths of the eye

  TurnedFace(Subject subject, KSingle yaw) {
    const FpHead& head = FpGetHead(0);
    std::vector<FpPoint3> world(head.points, head.points + pointCount);
    for (const KInt32 corner : {36, 42}) {
      const FpPoint3 &a = head.points[corner], &b = head.points[corner + 3];
      world.push_back({(a.x + b.x) / 2, (a.y + b.y) / 2, (a.z + b.z) / 2 + 0.185f * std::abs(b.x - a.x)});
    }
    const KInt32 count = KInt32(world.size());
    std::vector<KSingle> projected(2 * world.size());
    const KSingle radians = yaw * 3.14159265f / 180, turn = subject == Subject::Picture ? 0 : radians;
    EXPECT_EQ(FpModelProjectPoints(&world[0].x, projected.data(), count, 0, 0, 0, 0, 50, 0, turn, 0, 10000),
              0);
    const KSingle squeeze = subject == Subject::Picture ? std::cos(radians) : 1;
    const auto place = [&](KInt32 i) {
      return KLPlace{projected[KSizeType(i)] * squeeze, projected[KSizeType(i + count)]};
    };
    for (KInt32 i = 0; i < pointCount; i++) points[i] = place(i);
    for (KInt32 eye = 0; eye < 2; eye++) {
      const KLPlace a = points[36 + 6 * eye], b = points[39 + 6 * eye];
      pupilOffsets[eye] =
          subject == Subject::Person ? (place(pointCount + eye).x - (a.x + b.x) / 2) / (b.x - a.x) : 0;
    }
  }
};

// The highest score while the head turns from side to side.
KSingle Judge(Subject subject, KSingle seconds) {
  KLSimpleLivenessState state;
  KSingle highest = 0, yaw = 0, speed = 2.4f;
  for (KSingle time = 0; time < seconds; time += 0.04f) {
    yaw += speed;
    if (std::abs(yaw) > 19) speed = yaw > 0 ? -2.4f : 2.4f;
    const TurnedFace face(subject, yaw);
    KLPlace groups[klgCount], normalised[pointCount], eyes[2][5];
    KLAffine transform;
    EXPECT_EQ(KLLandmarkGroupCentres(face.points, groups), 0);
    EXPECT_EQ(KLAffineFromPoints({groups[klgRightBrow], groups[klgLeftBrow], groups[klgNoseBottom]},
                                 {{75, 82.5f}, {125, 82.5f}, {100, 117.5f}}, &transform),
              0);
    for (KInt32 i = 0; i < pointCount; i++) normalised[i] = transform.Apply(face.points[i]);
    for (KInt32 i = 0; i < 2; i++) {
      eyes[i][0] = {33, 25};
      eyes[i][1] = {50 + 34 * face.pupilOffsets[i], 25};
      eyes[i][2] = {67, 25};
    }
    EXPECT_EQ(KLSimpleLivenessStep(&state, {normalised, yaw, 95, 90, 90, eyes[0], eyes[1]}), 0);
    highest = std::max(highest, state.score);
  }
  return highest;
}

}  // namespace

TEST(KLSimpleLivenessTest, OnlyAHeadThatLooksAtTheCameraConvinces) {
  EXPECT_GE(Judge(Subject::Person, 3), 0.5f);
  EXPECT_LE(Judge(Subject::StaringPerson, 10), 0.3f);
  EXPECT_LE(Judge(Subject::Picture, 10), 0.05f);
}

TEST(KLSimpleLivenessTest, FitsALine) {
  const KLLine line = KLLinearFit(std::array<KLPlace, 3>{{{1, 3}, {2, 5}, {3, 7}}}, true);
  EXPECT_FLOAT_EQ(line.a, 2);
  EXPECT_FLOAT_EQ(line.b, 1);
  EXPECT_FLOAT_EQ(line.squaredError, 0);
  EXPECT_FLOAT_EQ(line.range, 7);
  EXPECT_EQ(KLLinearFit(std::array<KLPlace, 2>{{{1, 3}, {1, 5}}}, false).a, 0);  // upright
  EXPECT_EQ(KLLinearFit(std::array<KLPlace, 1>{{{1, 3}}}, true).range, 0);
}

TEST(KLFaceWarpTest, FacesComeOutUpright) {
  const auto normalize = [](const KHeadPicture& picture, KLPlace(&points)[pointCount]) {
    KDrawnHead head;
    EXPECT_EQ(KDrawHead(picture, &head), 0);
    KLPlace places[pointCount], groups[klgCount];
    for (KInt32 i = 0; i < pointCount; i++)
      places[i] = {KSingle(head.points[i].x), KSingle(head.points[i].y)};
    EXPECT_EQ(KLLandmarkGroupCentres(places, groups), 0);
    KRef<KImage> face;
    EXPECT_EQ(KLFaceNormalize(head.image, groups, places, points, face.Out()), 0);
    return face;
  };
  KLPlace upright[pointCount], turned[pointCount];
  const KRef<KImage> a = normalize({.noise = 0}, upright),
                     b = normalize({.eyeDistance = 90, .roll = 20, .noise = 0}, turned);
  EXPECT_EQ(a->width, 200u);
  const auto difference = [&](KUInt32 shift) {
    KInt64 sum = 0;
    for (KUInt32 y = 50; y < 150; y++)
      for (KUInt32 x = 150; x < 450; x++) sum += std::abs(a->Row(y)[x] - b->Row(y + shift)[x]);
    return sum;
  };
  EXPECT_LT(difference(0), difference(4) / 2);
  for (KInt32 i = 0; i < pointCount; i++) EXPECT_NEAR(upright[i].x, turned[i].x, 0.5) << i;
}

TEST(KLFaceWarpTest, EyesLieBetweenTheirCorners) {
  KDrawnHead head;
  K_OK(KDrawHead({.roll = -15, .pupil = {0, 0, 0}}, &head));
  KLPlace eye[6];
  for (KInt32 i = 0; i < 6; i++) eye[i] = {KSingle(head.points[36 + i].x), KSingle(head.points[36 + i].y)};
  KRef<KImage> crop;
  K_OK(KLEyeCrop(head.image, eye, crop.Out()));
  EXPECT_EQ(crop->width, 100u);
  EXPECT_EQ(crop->pixelFormat, kpfRgb8U);
  EXPECT_LT(crop->Row(25)[3 * 50], 60);   // the pupil
  EXPECT_GT(crop->Row(25)[3 * 20], 100);  // the skin beside it
  const KLPlace none[6] = {};
  K_FAILS("-10 arScr is invalid (arScr)", KLEyeCrop(head.image, none, crop.Out()));
}
