/*
 * Checks the fitting of shape models to grey pictures, using small models whose results can be
 * worked out by hand. The fitting tests build a model with ShapeModelWriter, load it, draw a
 * picture and compare the fitted points with numbers derived from the box or the pose. Models of
 * plain points hold all x values before the y values, while the float points that come out
 * alternate x and y. On a blank picture the pixels say nothing, so the model, the box or pose and
 * the starts decide the result. The last tests pass bad arguments and damaged bytes.
 */
#include "biometrics/model/FpModel.h"

#include <cmath>
#include <numbers>

#include "biometrics/model/FpHead.h"
#include "biometrics/model/FpModelFit.h"
#include "media/image/KImageCopy.h"
#include "tests/biometrics/model/ShapeModels.h"

namespace {

KRef<KImage> GreyImage(KUInt32 width, KUInt32 height, auto&& greyAt) {
  KRef<KImage> image;
  EXPECT_GE(KImageCreate(kpfGrayscale8U, width, height, 0, 0, image.Out()), 0);
  for (KUInt32 y = 0; y < height; y++)
    for (KUInt32 x = 0; x < width; x++) image->Row(y)[x] = KUInt8(greyAt(KInt32(x), KInt32(y)));
  return image;
}
KRef<KImage> BlankImage() {
  return GreyImage(64, 64, [](KInt32, KInt32) { return 128; });
}

// Two points, which a tree for each of the columns moves: right where its pixel is darker than the first.
ShapeModelWriter Follower() {
  constexpr KInt32 columnCount = 8;
  // The points start at (0, 0.25) and (0, 0.75) of the box. Feature 0 lies a whole box width to
  // its left, which is off the picture in the tests below.
  ShapeModelWriter writer{.meanShape = {0, 0, 0.25f, 0.75f}, .features = {{-1, 0.5f}}, .stages = {{}}};
  for (KInt32 i = 1; i <= columnCount; i++) {
    writer.features.push_back({(KSingle(i) - 0.5f) / columnCount, 0.5f});
    // The second leaf adds 0.125, one column, to both x values. With a pixel off the picture
    // counting as 0, the greys 90 and 250 of the tests lie on either side of the threshold 100.
    writer.stages[0].push_back({{{KUInt16(i), 0, 100}}, {{0, 0, 0, 0}, {0.125f, 0.125f, 0, 0}}});
  }
  return writer;
}

}  // namespace

TEST(FpModelTest, FollowsWhatThePixelsShow) {
  const KRef<FpModel> model = Follower().Load();
  for (const KInt32 dark : {0, 16, 40, 64}) {
    // The columns are sampled at x = 12, 20 and so on up to 68. With 16 dark columns of pixels the
    // samples at 12 and 20 are dark, so two trees move the points by 2 * 0.125 * 64 = 16 to x =
    // 24.
    const KRef<KImage> image =
        GreyImage(80, 60, [&](KInt32 x, KInt32) { return x >= 8 && x < 8 + dark ? 90 : 250; });
    // There is room for three points but the model has two, so the third place must keep its -1.
    KSingle points[6] = {-1, -1, -1, -1, -1, -1}, confidences[3] = {-1, -1, -1};
    K_OK(FpModelFitPoints(model, image, 8, 10, 64, 40, 1, 3, points, confidences));
    const KSingle x = KSingle(8 + dark);
    EXPECT_EQ(std::vector(points, points + 6), (std::vector<KSingle>{x, 20, x, 40, -1, -1}));
    EXPECT_EQ(std::vector(confidences, confidences + 3), (std::vector<KSingle>{100, 100, -1}));
  }
}

TEST(FpModelTest, TurnsWithTheBox) {
  const KRef<FpModel> model = Follower().Load();
  const KRef<KImage> image = GreyImage(64, 64, [](KInt32, KInt32 y) { return y < 24 ? 90 : 250; });
  KLFeaturePoint points[2] = {{.code = 7}, {.code = 8}};
  // The quarter turn about the centre (32, 32) lays the box's x axis along the picture's y axis.
  // The columns are now sampled at y = 4, 12, 20, 28 and so on. Three of them are dark, which
  // gives y = 3 * 8 = 24, and the model's y values 0.25 and 0.75 become x = 48 and x = 16.
  K_OK(FpModelFit(model, image, 0, 0, 64, 64, std::numbers::pi_v<KSingle> / 2, 1, 2, points));
  EXPECT_EQ(points[0], (KLFeaturePoint{7, 48, 24, 100}));
  EXPECT_EQ(points[1], (KLFeaturePoint{8, 16, 24, 100}));
  // What is outside counts as the border.
  K_OK(FpModelFit(model, image, -200, 70000, 64, 64, 0, 1, 2, points));
  // The fitted x is negative and the fitted y is above 70000, so they are clamped to the ends of
  // the range 0 to 65535.
  EXPECT_EQ(points[0], (KLFeaturePoint{7, 0, 65535, 100}));
}

TEST(FpModelTest, StartsThatDisagreeGiveLessConfidence) {
  // Without trees each start stays where its jitter puts it, so the confidence measures the spread
  // of the starts alone.
  const KRef<FpModel> model = ShapeModelWriter{.meanShape = {0.5f, 0.5f}, .jitterScale = 0.1f}.Load();
  const KRef<KImage> image = BlankImage();
  KSingle point[2], confidence;
  K_OK(FpModelFitPoints(model, image, 0, 0, 100, 100, 1, 1, point, &confidence));
  EXPECT_EQ(confidence, 100);
  K_OK(FpModelFitPoints(model, image, 0, 0, 100, 100, 2, 1, point, &confidence));
  EXPECT_FLOAT_EQ(point[0], 50);  // the lower of the two
  // The second start is 0.6475 and 0.4883 jitter scales away from the first. Half of that
  // distance, 0.0811 / 2, over the scale 0.1 is about 0.4055, which leaves a confidence near
  // 59.45.
  const double apart = std::hypot(0.6475, 0.4883) * 0.1;
  EXPECT_NEAR(confidence, 100 * (1 - apart / 2 / 0.1), 1e-3);
  K_OK(FpModelFitPoints(model, image, 0, 0, 100, 100, 3, 1, point, &confidence));
  // This is the middle of 50, 55.473 and 56.475, where the last is the second start at 50 + 0.6475
  // * 0.1 * 100.
  EXPECT_FLOAT_EQ(point[0], 55.473f);
  EXPECT_FLOAT_EQ(point[1], 50);
  K_OK(FpModelFitPoints(model, image, 0, 0, 0, 0, FpMaxStartCount, 1, point, &confidence));
  EXPECT_EQ(confidence, 0);
}

TEST(FpModelTest, LeavesMayBeHalvesOrCoefficients) {
  // Each tree is a single leaf, so the picture has no say. The sums are x = 0.5 + 0.25 + 0.125 =
  // 0.875 and y = 0.5 - 0.125 = 0.375, which is (56, 24) in a box of 64. The variants below must
  // reach the same point.
  ShapeModelWriter plain{.meanShape = {0.5f, 0.5f},
                         .stages = {{{{}, {{0.25f, -0.125f}}}}, {{{}, {{0.125f, 0}}}}}};
  ShapeModelWriter old = plain, halves = plain, basis = plain;
  old.version = 2;
  // The leaves 0.25, -0.125, 0.125 and 0 as IEEE half-precision bits, stage after stage.
  halves.halves = {0x3400, 0xB000, 0x3000, 0};
  basis.stages = {{{{}, {{2}}}}, {{{}, {{0.5f}}}}};
  basis.basis = {{0.125f, 0.25f}};
  // The mean is added once for each leaf, so twice here: x gets 2.5 * 0.125 + 2 * 0.03125 = 0.375
  // and y gets 2.5 * 0.25 - 2 * 0.375 = -0.125, as from the plain leaves.
  basis.basisMean = {0.03125f, -0.375f};
  for (const ShapeModelWriter& writer : {plain, old, halves, basis}) {
    KLFeaturePoint point;
    K_OK(FpModelFit(writer.Load(), BlankImage(), 0, 0, 64, 64, 0, 1, 1, &point));
    EXPECT_EQ(point, (KLFeaturePoint{0, 56, 24, 100}));
  }
}

TEST(FpModelTest, FitsTwoCurves) {
  const KRef<FpModel> model = ShapeModelWriter{.meanShape = {0.25f, 0, 0, 0, 0.5f, 1, -1, 0},
                                               .shapeType = FpShapeType::Curves,
                                               .primitiveCount = 2,
                                               .pointsPerPrimitive = 5,
                                               .jitterScale = 0.1f}
                                  .Load();
  KInt32 count;
  K_OK(FpModelGetPointCount(model, &count));
  EXPECT_EQ(count, 10);
  KSingle points[20], confidences[10], best[8];
  // Each curve has four numbers, which act as coefficients of rising powers of t, running from 0
  // to 1 across the box. At t = 0.25 the second curve is 0.5 + 0.25 - 0.0625 = 0.6875, so y = 20 +
  // 0.6875 * 40 = 47.5.
  K_OK(FpModelFitShape(model, BlankImage(), 10, 20, 40, 40, 1, 10, points, confidences, best));
  EXPECT_EQ(std::vector(points, points + 20),
            (std::vector<KSingle>{10, 30, 20, 30,    30, 30, 40, 30,    50, 30,
                                  10, 40, 20, 47.5f, 30, 50, 40, 47.5f, 50, 40}));
  EXPECT_EQ(std::vector(best, best + 8), std::vector(model->meanShape.begin(), model->meanShape.end()));
  K_OK(FpModelFitShape(model, BlankImage(), 10, 20, 40, 40, 3, 10, points, confidences, best));
  // Of three starts the last lies between the others nearly everywhere.
  EXPECT_FLOAT_EQ(best[0], 0.25f + 0.05473f);
}

TEST(FpModelTest, ShapesHaveTheirPoints) {
  const auto at = [](FpShapeType type, std::vector<KSingle> parameters) {
    std::vector<KSingle> points(8, -1);
    EXPECT_GE(KInt32(FpModelGetShapePoints(type, parameters.data(), 1, 4, points.data())), 0);
    // Sines and cosines are inexact in floating point, so the values are rounded before the test
    // for equality.
    for (KSingle& value : points) value = std::round(value * 1000) / 1000 + 0.f;
    return points;
  };
  using Points = std::vector<KSingle>;
  // The x values come first, then the y values. The walk begins to the right of the centre at (7,
  // 6) and goes on to the smaller y, at (5, 4).
  EXPECT_EQ(at(FpShapeType::Circles, {5, 6, 2}), (Points{7, 5, 3, 5, 6, 4, 6, 8}));
  EXPECT_EQ(at(FpShapeType::Ellipses, {5, 6, 2, 1, 0}), (Points{7, 5, 3, 5, 6, 5, 6, 7}));
  // Turned by 90 degrees, the radius 2 lies along y, yet the walk still begins on the right, at
  // (6, 6).
  EXPECT_EQ(at(FpShapeType::Ellipses, {5, 6, 2, 1, 90}), (Points{6, 5, 4, 5, 6, 4, 6, 8}));
  // For plain points the call succeeds and leaves the output as it was.
  EXPECT_EQ(at(FpShapeType::Points, {1, 2, 3, 4}), Points(8, -1));
  K_FAILS("-11 arShape is NULL (arShape)",
          FpModelGetShapePoints(FpShapeType::Points, nullptr, 1, 1, nullptr));
}

TEST(FpModelTest, StartsFromThePoseOfAHead) {
  const FpHead& head = FpGetHead(0);
  KSingle expected[2 * FpHead::pointCount];
  constexpr KSingle radians = 0.017453292f;
  // The fit below takes its angles in degrees as 5, 20 and 10. The projection takes radians, and
  // the first angle has the opposite sign.
  K_OK(FpModelProjectPoints(head.Coordinates(), expected, FpHead::pointCount, 200, 220, 0.5f, -0.25f, 60,
                            -5 * radians, 20 * radians, 10 * radians, FpPoseFocalLength));
  // A mean shape of zeros and no trees add nothing to the projected head, so the projection itself
  // must come out.
  const KRef<FpModel> model =
      ShapeModelWriter{.meanShape = std::vector<KSingle>(2 * FpHead::pointCount)}.Load();
  KLFeaturePoint points[FpHead::pointCount];
  K_OK(FpModelFitFromPose(model, BlankImage(), 1, 5, 20, 10, 0.5f, -0.25f, 60, 200, 220, FpHead::pointCount,
                          points));
  for (KSizeType i = 0; i < std::size(points); i++) {
    // The fitted coordinates are whole numbers, so rounding alone may put them off by 0.5.
    EXPECT_NEAR(points[i].x, expected[i], 0.51);
    EXPECT_NEAR(points[i].y, expected[FpHead::pointCount + i], 0.51);
    EXPECT_EQ(points[i].confidence, 100);
  }
}

TEST(FpModelTest, PutsAHeadIntoTheBox) {
  const KRef<FpModel> model = ShapeModelWriter{.meanShape = {0, 0, 40, 0, 0, 0},
                                               .shapeType = FpShapeType::Head,
                                               .primitiveCount = 1,
                                               .pointsPerPrimitive = FpHead::pointCount}
                                  .Load();
  KSingle points[2 * FpHead::pointCount], confidences[FpHead::pointCount];
  K_OK(FpModelFitPoints(model, BlankImage(), 100, 0, 200, 200, 1, FpHead::pointCount, points, confidences));
  EXPECT_NEAR(points[0], 200 - 0.897 / 40.96 * 4000, 0.1);  // the jaw begins near the left side
  EXPECT_NEAR(points[2 * 33], 200, 0.01);                   // and the nose stands in the middle
}

TEST(FpModelTest, RefusesWhatItCannotFit) {
  const KRef<FpModel> model = ShapeModelWriter{.meanShape = {0.5f, 0.5f}}.Load();
  const KRef<KImage> image = BlankImage();
  KRef<KImage> coloured;
  K_OK(KImageCreateFromImage(kpfRgb8U, 0, image, 0, coloured.Out()));
  KLFeaturePoint points[2];
  KSingle values[20] = {};
  K_FAILS("-11 hFpModel is NULL (hFpModel)", FpModelFit(nullptr, image, 0, 0, 9, 9, 0, 1, 1, points));
  K_FAILS("-11 hImage is NULL (hImage)", FpModelFit(model, nullptr, 0, 0, 9, 9, 0, 1, 1, points));
  K_FAILS("-10 hImage type is not the one that is expected (hImage)",
          FpModelFitPoints(model, coloured, 0, 0, 9, 9, 1, 1, values, values + 2));
  K_FAILS("-11 arFeaturePoints is NULL (arFeaturePoints)",
          FpModelFit(model, image, 0, 0, 9, 9, 0, 1, 1, nullptr));
  // The model has one point. FpModelFitPoints accepts a surplus, as the first test shows, but
  // FpModelFit does not.
  K_FAILS("-10 featurePointCount is invalid (featurePointCount)",
          FpModelFit(model, image, 0, 0, 9, 9, 0, 1, 2, points));
  K_FAILS("-12 startCount is out of range (startCount)",
          FpModelFit(model, image, 0, 0, 9, 9, 0, 52, 1, points));
  K_FAILS("-10 hFpModel is invalid (hFpModel)",
          FpModelFitFromPose(model, image, 1, 0, 0, 0, 0, 0, 30, 0, 0, 1, points));
  K_FAILS("-10 hFpModel is invalid (hFpModel)",
          FpModelFitShape(model, image, 0, 0, 9, 9, 1, 1, values, values + 2, values + 3));
}

TEST(FpModelTest, RefusesDamagedModels) {
  constexpr const char* wrongFormat = "-29 File or stream format is invalid";
  const ShapeModelWriter writer = Follower();
  const std::string payload = writer.Write();
  KRef<FpModel> model;
  // The undamaged payload has to load, or the failures below would prove nothing.
  K_OK(ShapeModelWriter::Read(payload, model.Out()));
  K_FAILS(wrongFormat, ShapeModelWriter::Read(payload, model.Out(), 1));
  K_FAILS(wrongFormat, ShapeModelWriter::Read("KCX" + payload.substr(3), model.Out()));
  // The nodes end the payload, one for each of the eight trees. The value 0x00010009 written
  // there, low byte first, makes the first index 9, one past the features 0 to 8.
  const KSizeType firstFeatureOfNodes = payload.size() - writer.stages[0].size() * sizeof(FpNode);
  const struct {
    KSizeType place;
    KInt32 value;
  } damages[] = {
      {8, 0},
      {8, 1 << 30},
      {12, -1},
      {16, 0},
      {16, 1 << 24},
      {20, 3},
      {20, 1 << 30},
      {36, 4},
      {36, 3},
      {48, 0},
      {firstFeatureOfNodes, 0x00010009},
  };
  for (const auto& [place, value] : damages) {
    std::string damaged = payload;
    std::memcpy(&damaged[place], &value, sizeof value);
    K_FAILS(wrongFormat, ShapeModelWriter::Read(damaged, model.Out())) << place << " " << value;
  }
  // The third argument makes up for the bytes cut off, so that the sum stays the size of the whole
  // payload.
  for (KSizeType size = 0; size < payload.size(); size++)
    K_FAILS("-15 Unexpected end of stream",
            ShapeModelWriter::Read(payload.substr(0, size), model.Out(), KInt32(payload.size() - size)));
  // Flips the top bit of one byte at a time. Reading may refuse the result, but a model that loads
  // must get through a fit with five starts.
  for (KSizeType place = 8; place < payload.size(); place++) {  // what is still accepted can be used
    std::string damaged = payload;
    damaged[place] = char(damaged[place] ^ 0x80);
    KSingle points[4], confidences[2];
    if (ShapeModelWriter::Read(damaged, model.Out()) >= 0)
      K_OK(FpModelFitPoints(model, BlankImage(), 0, 0, 64, 64, 5, 2, points, confidences));
  }
  (void)KTestLastError();
}
