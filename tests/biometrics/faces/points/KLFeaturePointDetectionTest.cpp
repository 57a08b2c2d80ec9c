/*
 * Checks the search for a face's feature points against drawn heads whose points are known. A
 * drawn head becomes a face's attributes, hand-made models are stored under two ids, and what
 * detection writes back into the face is measured against the drawing. The same face goes from
 * call to call, because the pose that one call leaves in it lets the next follow the points
 * instead of searching anew. The tests of tracking and of the point model need no stored models:
 * they read one from bytes in memory, or make up the points themselves.
 */
#include "biometrics/faces/points/KLFeaturePointDetection.h"

#include <cmath>

#include "biometrics/faces/points/FfpModel.h"
#include "biometrics/faces/points/KLHeatMaps.h"
#include "biometrics/faces/points/KLTrackingParams.h"
#include "examples/prints/KDrawing.h"
#include "media/image/KImageCopy.h"
#include "tests/biometrics/faces/points/FacePointModels.h"

namespace {

constexpr KInt32 pointCount = FpHead::pointCount, mapSize = heatMapSize;
constexpr const char* trackId = "faces/detect-segments/feature-points/ibug-track";
constexpr const char* detectId = "faces/detect-segments/feature-points/ibug-detect";

// EXPECT only reports a failure and goes on, so a face comes back even when a step went wrong. The
// box is derived from the drawn points, so it fits the head without any face detection.
KRef<KLAttributes> FaceIn(const KDrawnHead& head) {
  KRef<KLAttributes> face;
  EXPECT_GE(KLAttributesCreate(face.Out()), 0);
  EXPECT_GE(KLAttributesSetOriginalImage(face, head.image, nullptr), 0);
  EXPECT_GE(KLAttributesSetBoundingRect(face, SquareOf(head)), 0);
  return face;
}

// One bad point is enough to raise the result, which a mean would hide. The span must hold at
// least pointCount points, in the same order as the drawn ones.
double FarthestPoint(const KDrawnHead& head, std::span<const KLFeaturePoint> points) {
  double farthest = 0;
  for (KInt32 i = 0; i < pointCount; i++)
    farthest = std::max(farthest, std::hypot(points[KSizeType(i)].x - head.points[i].x,
                                             points[KSizeType(i)].y - head.points[i].y));
  return farthest;
}

// The stream is laid over the bytes of the payload parameter, which is taken by value and so lives
// until the model has been read.
KResult ReadModel(std::string payload, HKFfpModel* phModel) {
  KRef<KMemoryStream> stream;
  KRef<KBinaryReader> reader;
  K_TRY(
      KMemoryStreamCreateFromMemory(payload.data(), payload.size(), KFileAccess::Read, false, stream.Out()));
  K_TRY(KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out()));
  return FfpModelReadStream(reader, KUInt32(payload.size()), phModel);
}

KRef<FfpModel> PointModel() {
  KRef<FfpModel> model;
  EXPECT_PRED_FORMAT1(KTestSucceeded, ReadModel(FacePointModel(), model.Out()));
  return model;
}

}  // namespace

// The same face must be used for both rounds: the first finds the points by the network and leaves
// a pose, the second starts from that pose.
TEST(KLFeaturePointDetectionTest, FindsThePointsAndThenFollowsThem) {
  KFTestModels models;
  KDrawnHead head, next;
  K_OK(KDrawHead({.yaw = 10, .pitch = -5, .roll = 8}, &head));
  const KRef<KLAttributes> face = FaceIn(head);
  const KLFeaturePointParams params;
  KBiometricStatus status;
  // Both models are required. With neither there the error is -21, and with only the tracking
  // model it is -10 under the same text, so the code tells the two cases apart.
  K_FAILS("-21 Faces feature points detector model file is missing",
          KLDetectFeaturePoints(&params, face, &status));
  models.Add(trackId, 0x202, FacePointModel());
  K_FAILS("-10 Faces feature points detector model file is missing",
          KLDetectFeaturePoints(&params, face, &status));
  // The maps are laid out from this very box, so it has to be the one that detection crops by;
  // with another box the same cells would stand for other pixels.
  models.Add(detectId, 0x300, HeatMaps(head, face->boundingRect));
  K_OK(KLDetectFeaturePoints(&params, face, &status));
  EXPECT_EQ(status, KBiometricStatus::Ok);
  // A map gives a place only by its cells, each 1.1 * width / 64 pixels wide. For a box of 200
  // pixels that is about 3.4, so the limit leaves room for rounding to a cell.
  EXPECT_LT(FarthestPoint(head, face->featurePoints.Span()), 6);
  EXPECT_EQ(face->featurePoints[67].code, 1091);
  EXPECT_NEAR(face->yaw, 10, 4);
  EXPECT_NEAR(face->pitch, -5, 4);
  EXPECT_NEAR(face->roll, 8, 2);
  // Turning the head by 10 degrees brings the eyes closer together in the picture: 120 * cos(10)
  // is about 118.2 pixels.
  EXPECT_NEAR(std::hypot(face->leftEyeCenter.x - face->rightEyeCenter.x,
                         face->leftEyeCenter.y - face->rightEyeCenter.y),
              120 * std::cos(10 * M_PI / 180), 4);
  EXPECT_EQ(face->leftEyeCenter.code, 449);
  // The heat of 0.9 in the maps comes out as a confidence of 90.
  EXPECT_EQ(face->mouthCenter.confidence, 90);

  // The next image: the model leaves the points where the pose says that they are.
  K_OK(KLDetectFeaturePoints(&params, face, &status));
  EXPECT_EQ(status, KBiometricStatus::Ok);
  // Twice the limit of the first round, because the points now come from the pose of a mean head
  // and not from the maps.
  EXPECT_LT(FarthestPoint(head, face->featurePoints.Span()), 12);
  EXPECT_NEAR(face->yaw, 10, 5);
  EXPECT_NEAR(face->boundingRect.x + face->boundingRect.width / 2, 240, 30);
}

TEST(KLFeaturePointDetectionTest, LosesPointsThatAreUncertain) {
  KFTestModels models;
  KDrawnHead head;
  K_OK(KDrawHead({}, &head));
  const KRef<KLAttributes> face = FaceIn(head);
  models.Add(trackId, 0x202, FacePointModel());
  // A heat of 0.5 is too little for the points to count as found, though each still has its place
  // in the maps.
  models.Add(detectId, 0x300, HeatMaps(head, face->boundingRect, 0.5f));
  KLFeaturePointParams params{.updateRect = false};
  KBiometricStatus status;
  K_OK(KLDetectFeaturePoints(&params, face, &status));
  // Losing the face is told by the status and not by the result, so a caller that checks only the
  // result would miss it.
  EXPECT_EQ(status, KBiometricStatus::ObjectNotFound);
  // The depth goes back to 0, so the next call has no pose to follow. The points themselves stay
  // in the list.
  EXPECT_EQ(face->tz, 0);
  EXPECT_EQ(face->featurePoints.count, pointCount);
  K_OK(KLDetectFeaturePoints(&params, face, nullptr));  // who doesn't ask keeps them
  EXPECT_NE(face->tz, 0);

  // The shape model has a second look, in a square below the forehead.
  face->tx = face->ty = face->tz = 0;
  // The maps are as uncertain as before; what differs from the first call is that the box may now
  // be updated, and this time the face is found.
  params.updateRect = true;
  K_OK(KLDetectFeaturePoints(&params, face, &status));
  EXPECT_EQ(status, KBiometricStatus::Ok);
  EXPECT_NEAR(face->noseTip.x, 240, 2);
  // Every coordinate of the mean shape is 0.5 and its one stage adds nothing, so the nose tip
  // lands in the middle of the square searched, which is 0.6 of the way down the box and not half.
  EXPECT_NEAR(face->noseTip.y, face->boundingRect.y + 0.6 * face->boundingRect.height, 2);

  // Without clearing the pose, the call would go on from the points just found.
  face->tx = face->ty = face->tz = 0;
  params.ffpModelVersion = 0x400;
  K_FAILS("-1 Unsupported face feature points model version", KLDetectFeaturePoints(&params, face, &status));
  // The version is still the unsupported one, but it does no harm when no points are asked for.
  params.useFacialFeaturePoints = false;
  K_OK(KLDetectFeaturePoints(&params, face, &status));
  EXPECT_EQ(status, KBiometricStatus::Ok);
}

TEST(KLHeatMapsTest, TurnsFacesUpright) {
  // One warm cell, of a crop that is turned back by quarters: 270, 180 and 90 degrees.
  constexpr KInt32 column = 20, row = 9;
  KFTestModels models;
  std::vector<KSingle> maps(KSizeType(pointCount + 1) * mapSize * mapSize);
  // Only the map of point 0 has any heat. The weaker cell to the right pulls the place from the
  // cell's middle at 20.5 to 20.75.
  maps[row * mapSize + column] = 3;
  maps[row * mapSize + column + 1] = 1;
  models.Add(detectId, 0x300, NetThatSays({1, 3, 128, 128}, {1, pointCount + 1, mapSize, mapSize}, maps));
  KRef<KImage> image;
  K_OK(KImageCreate(kpfGrayscale8U, 300, 300, 0, 0, image.Out()));
  const KRect rect{40, 40, 200, 200};  // a crop of 220 pixels from (30, 30)
  const double x = 20.75, y = 9.75, cell = 220. / mapSize;
  // Where the point should be for each roll, in cells of the crop before it is turned. A roll of
  // 46 gives (64 - 9.75, 20.75), which is pixel 30 + 54.25 * 3.4375 = 216.5 across and 101.3 down.
  // The rows stand in pairs around the limits: 45 still counts as upright and 46 as a quarter
  // turn. Rolls beyond a full turn wrap, so -400 is as good as -40, and NAN counts as no roll.
  const struct {
    KSingle roll;
    double x, y;
  } table[] = {
      {0, x, y},
      {45, x, y},
      {46, 64 - y, x},
      {135, 64 - y, x},
      {136, 64 - x, 64 - y},
      {-180, 64 - x, 64 - y},
      {226, y, 64 - x},
      {-90, y, 64 - x},
      {316, x, y},
      {-400, x, y},
      {NAN, x, y},
  };
  for (const auto& c : table) {
    KLFeaturePoint points[pointCount];
    K_OK(KleDetectFeaturePoints(image, &rect, pointCount, c.roll, points));
    EXPECT_NEAR(points[0].x, 30 + c.x * cell, 1) << c.roll;
    EXPECT_NEAR(points[0].y, 30 + c.y * cell, 1) << c.roll;
    // A heat of 3 is above full certainty and is held at 100.
    EXPECT_EQ(points[0].confidence, 100);
    EXPECT_EQ(points[1].confidence, 0);
  }
  // An empty box has nothing to crop. The other two leave the range of 32 bits once a twentieth of
  // their size is added on each side.
  KLFeaturePoint points[pointCount];
  for (const KRect& bad : {KRect{}, KRect{0, 0, INT32_MAX, INT32_MAX}, KRect{INT32_MIN, 0, 50, 50}})
    K_FAILS("-10 pFaceRect is invalid (pFaceRect)",
            KleDetectFeaturePoints(image, &bad, pointCount, 0, points));
  K_FAILS("-10 featurePointCount is invalid (featurePointCount)",
          KleDetectFeaturePoints(image, &rect, 5, 0, points));
}

// Noisy points of a head that turns by about one degree a frame go through pose, eye centres and
// tracking. The random numbers start from a fixed seed, so each run sees the same noise.
TEST(KLTrackingParamsTest, FollowsATurningHead) {
  constexpr KInt32 frameCount = 60;
  const KRef<FfpModel> model = PointModel();
  KDrawingRandom random(3);
  KLTrackingParams tracking;
  for (KInt32 frame = 0; frame < frameCount; frame++) {
    // The picture can be tiny because only the drawn points are used, and these lie around (400,
    // 300), far outside its 8 by 8 pixels.
    const KHeadPicture picture{.width = 8,
                               .height = 8,
                               .eyesX = 400,
                               .eyesY = 300,
                               .eyeDistance = 100,
                               .yaw = -30 + 60. * frame / (frameCount - 1),
                               .roll = 10};
    KDrawnHead head;
    K_OK(KDrawHead(picture, &head));
    KRef<KLAttributes> face;
    K_OK(KLAttributesCreate(face.Out()));
    for (const KDrawnPoint& point : head.points)
      K_OK(face->featurePoints.Add({0, KUInt16(std::lround(point.x + random.Around(0, 3))),
                                    KUInt16(std::lround(point.y + random.Around(0, 3))), 90}));
    KLHeadPose pose;
    K_OK(FfpModelGetPose(model, face->featurePoints.Span(), &pose));
    EXPECT_NEAR(pose.yaw, picture.yaw, 5);
    EXPECT_NEAR(pose.pitch, 0, 5);
    EXPECT_NEAR(pose.roll, 10, 2);
    // Yaw and eye centres must be in the face before the update, which takes them from there.
    face->yaw = pose.yaw;
    K_OK(FfpModelGetRightEyeCenter(model, face->featurePoints.Span(), &face->rightEyeCenter));
    K_OK(FfpModelGetLeftEyeCenter(model, face->featurePoints.Span(), &face->leftEyeCenter));
    K_OK(KLTrackingUpdate(&tracking, face, true, 50));
    KLTrackedFace tracked;
    K_OK(KLTrackingGetFace(&tracking, &tracked));
    EXPECT_TRUE(tracked.isTracked);
    // The yaw is passed on exactly as it was given, without smoothing.
    EXPECT_EQ(tracked.yaw, pose.yaw);
    EXPECT_NEAR(tracked.square.x + tracked.square.width / 2, (head.points[27].x + head.points[62].x) / 2, 25);
    // The square is twice as wide as the distance of the eyes. At 30 degrees they seem only 86.6
    // apart, yet the width must stay within 30 of 200.
    EXPECT_NEAR(tracked.square.width, 200, 30);
    // Smoothing may not lag more than 5 pixels behind a head that turns steadily.
    EXPECT_NEAR(tracking.smoothedMean.x, tracking.rawMean.x, 5);
  }
}

// The eyes stay 100 pixels apart while the points jump between 150 and 156, so all movement is
// noise.
TEST(KLTrackingParamsTest, HoldsPointsStillThatTremble) {
  KRef<KLAttributes> face;
  K_OK(KLAttributesCreate(face.Out()));
  K_OK(face->featurePoints.SetCount(pointCount));
  face->rightEyeCenter.x = 100;
  face->leftEyeCenter.x = 200;
  KDrawingRandom random(4);
  KLTrackingParams tracking;
  KSingle tremble = 0, smoothedTremble = 0;
  for (KInt32 frame = 0; frame < 30; frame++) {
    for (KLFeaturePoint& point : face->featurePoints) point.x = KUInt16(150 + random.Below(7));
    // Copies, because the update overwrites both places.
    const KLPlace before = tracking.rawPoints[9], smoothedBefore = tracking.smoothedPoints[9];
    K_OK(KLTrackingUpdate(&tracking, face, true, 0));
    // The first frame has nothing before it, and its jump from the tracker's initial place would
    // drown the trembling.
    if (frame == 0) continue;
    tremble += std::abs(tracking.rawPoints[9].x - before.x);
    smoothedTremble += std::abs(tracking.smoothedPoints[9].x - smoothedBefore.x);
  }
  EXPECT_LT(smoothedTremble, tremble / 4);
  face->rightEyeCenter.x = 300;  // and is there at once when the head moves
  face->leftEyeCenter.x = 400;
  for (KLFeaturePoint& point : face->featurePoints) point.x = 350;
  K_OK(KLTrackingUpdate(&tracking, face, true, 0));
  // The points jump by about 200 pixels, and a single update has to bring the smoothed one there.
  // Smoothing that held back large moves as it does small ones would fail here.
  EXPECT_NEAR(tracking.smoothedPoints[9].x, 350, 3);
}

TEST(KLTrackingParamsTest, NeedsAllPoints) {
  KRef<KLAttributes> face;
  K_OK(KLAttributesCreate(face.Out()));
  KLTrackingParams tracking;
  K_FAILS("-1 All facial feature points are required to continue tracking",
          KLTrackingUpdate(&tracking, face, false, 50));
  K_OK(face->featurePoints.SetCount(pointCount - 1));
  K_FAILS("-10 pointSize is invalid (pointSize)", KLTrackingUpdate(&tracking, face, true, 50));
  K_OK(face->featurePoints.SetCount(pointCount));
  K_OK(KLTrackingUpdate(&tracking, face, true, 50));  // all of them in one corner
  // Points without any extent are no error, but no face is tracked from them.
  EXPECT_FALSE(tracking.face.isTracked);
  K_OK(KLTrackingUpdate(&tracking, face, true, 0));
  // One point of unknown confidence is enough to stop tracking.
  face->featurePoints[5].confidence = kbqUnknown;
  K_FAILS("-1 All facial feature points are required to continue tracking",
          KLTrackingUpdate(&tracking, face, true, 50));

  KLPlace points[pointCount], group[pointCount];
  // Each point carries its own index, so the result shows which ones were picked: the group runs
  // from 31 to 35.
  for (KInt32 i = 0; i < pointCount; i++) points[i] = {KSingle(i), KSingle(-i)};
  K_OK(KLLandmarkGroupPoints(points, klgNoseBottom, group));
  EXPECT_EQ(group[0].x, 31);
  EXPECT_EQ(group[4].y, -35);
  K_FAILS("-12 landmarkID is out of range (landmarkID)", KLLandmarkGroupPoints(points, 8, group));
}

TEST(FfpModelTest, KnowsTheCentresOfItsGroups) {
  const KRef<FfpModel> model = PointModel();
  KLFeaturePoint points[pointCount] = {}, center{7, 8, 9, 10};
  // The right eye has six points, 36 to 41, and the other four are zero: x is 15 / 6 = 2.5 and
  // becomes 3, y is 3 / 6 and becomes 1, confidence is 150 / 6 = 25. The code 7 was in the centre
  // before and is kept.
  points[36] = {0, 10, 3, 100};
  points[37] = {0, 5, 0, 50};
  K_OK(FfpModelGetRightEyeCenter(model, points, &center));
  EXPECT_EQ(center, (KLFeaturePoint{7, 3, 1, 25}));  // halves go up

  const ShapeModelWriter onePoint{.meanShape = {0.5f, 0.5f}};
  // The place of a single point on the mean head. Five zero bytes before it say that none of the
  // five groups is there, and asking for the centre of a missing group leaves the result as it
  // was.
  const std::string place(3 * sizeof(KSingle), 0);
  KRef<FfpModel> bare;
  K_OK(ReadModel(onePoint.Write(std::string(5, 0) + place), bare.Out()));
  K_OK(FfpModelGetNoseTip(bare, points, &center));
  EXPECT_EQ(center, (KLFeaturePoint{7, 3, 1, 25}));
  // The first group has one point, with index 1, but the model's only point has index 0.
  K_FAILS("-29 Invalid feature point index",
          ReadModel(onePoint.Write(std::string{1, 1, 1, 0, 0, 0, 0} + place), bare.Out()));
  K_FAILS("-15 Unexpected end of stream", ReadModel(onePoint.Write(std::string(5, 0)), bare.Out()));

  // 77 is a mark: when no pose can be worked out, the call succeeds and leaves the pose untouched,
  // so callers must set it beforehand.
  KLHeadPose pose{.yaw = 77};
  K_OK(FfpModelGetPose(model, std::vector<KLFeaturePoint>(pointCount), &pose));  // all at one place
  EXPECT_EQ(pose.yaw, 77);
  // Point 20 is among the points 17 to 67 that the pose is taken from.
  points[20].confidence = kbqUnknown;
  K_OK(FfpModelGetPose(model, points, &pose));
  EXPECT_EQ(pose.yaw, 77);
}
