#include "examples/heads/KDrawnHead.h"

#include <cmath>

#include "tests/KTest.h"

namespace {

KInt32 GreenAt(const KDrawnHead& head, double x, double y) {
  return head.image->Row(KUInt32(std::lround(y)))[3 * std::lround(x) + 1];
}

KDrawnPoint Between(const KDrawnPoint& a, const KDrawnPoint& b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }

}  // namespace

TEST(KDrawnHeadTest, PointsLieOnWhatTheyName) {
  for (const KHeadPicture& picture :
       {KHeadPicture{}, KHeadPicture{.yaw = 20, .gazeYaw = 20}, KHeadPicture{.pitch = -15, .gazePitch = -15},
        KHeadPicture{.proportions = 8, .roll = 40},
        KHeadPicture{.width = 300, .height = 300, .eyesX = 150, .eyesY = 120, .eyeDistance = 60}}) {
    KDrawnHead head;
    K_OK(KDrawHead(picture, &head));
    const KDrawnPoint right = Between(head.points[36], head.points[39]);
    const KDrawnPoint left = Between(head.points[42], head.points[45]);
    const KDrawnPoint middle = Between(right, left), mouth = Between(head.points[62], head.points[66]);
    EXPECT_NEAR(middle.x, picture.eyesX, 1);
    EXPECT_NEAR(middle.y, picture.eyesY, 1);
    const KInt32 skin = GreenAt(head, middle.x, middle.y);
    for (const KDrawnPoint& dark : {right, left, mouth, head.points[19], head.points[24]})
      EXPECT_LT(GreenAt(head, dark.x, dark.y), skin / 2) << picture.yaw << " " << picture.pitch;
  }
}

TEST(KDrawnHeadTest, TurnsAndActsAsAsked) {
  const auto draw = [](const KHeadPicture& picture) {
    KDrawnHead head;
    EXPECT_GE(KDrawHead(picture, &head), 0);
    return head;
  };
  constexpr KInt32 noseTip = 30, chin = 8;
  const KDrawnHead straight = draw({});
  EXPECT_LT(draw({.yaw = 20}).points[noseTip].x, straight.points[noseTip].x - 10);
  EXPECT_LT(draw({.pitch = 20}).points[noseTip].y, straight.points[noseTip].y - 5);
  EXPECT_LT(draw({.roll = 20}).points[chin].x, straight.points[chin].x - 40);  // clockwise
  EXPECT_GT(draw({.mouthOpening = 1}).points[66].y, straight.points[66].y + 20);
  for (const double angle : {-75, 75, 120, 180}) {
    const KDrawnHead turned = draw({.width = 200,
                                    .height = 260,
                                    .eyesX = 100,
                                    .eyesY = 110,
                                    .eyeDistance = 50,
                                    .yaw = angle,
                                    .pitch = angle / 2});
    EXPECT_NEAR(GreenAt(turned, 2, 2), 229, 4);
  }
  const KDrawnHead asleep = draw({.eyeOpening = 0});
  EXPECT_NEAR(asleep.points[37].y, asleep.points[41].y, 0.1);
  const KDrawnPoint eye = Between(straight.points[36], straight.points[39]);
  EXPECT_GT(GreenAt(asleep, eye.x, eye.y + 4), GreenAt(straight, eye.x, eye.y + 4) + 50);
  EXPECT_NEAR(GreenAt(draw({.light = 0.5, .noise = 0}), 20, 20), 229 / 2, 1);
}
