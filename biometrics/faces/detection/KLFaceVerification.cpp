/*
 * Looks again at each face found by a detector and keeps in the list just those that pass. With a
 * pose network, each face gets a square crop, the network answers with scores and a field of
 * offsets, and from these come a new confidence, points, box and angles, which then have to meet
 * the parameters. Without it the confidence the face came with decides alone. Faces are changed in
 * place while they are judged, and the kept ones move to the front of the same list.
 */
#include "biometrics/faces/detection/KLFaceVerification.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "biometrics/faces/points/KLImagePart.h"
#include "biometrics/model/KTrainedModel.h"
#include "knet/KBlobImages.h"
#include "knet/KNet.h"
#include "media/image/KImageResample.h"

namespace {

// One cell of the field covers 4 by 4 pixels of the crop, as 48 / 12 = 4. Both numbers belong to
// the network: the crop is what goes in, and Ask checks the grid of what comes out.
constexpr KInt32 cropSize = 48, gridSize = 12;
// Makes the strict comparison in IsFace let a confidence of 0 pass when the threshold is 0.
constexpr KSingle tolerance = 0x1p-23f;

struct Square {  // of the image
  KInt32 left, top, side;
};

// The side comes from the longer side of the box plus a tenth, about the same middle. A face at
// 100, 100 that is 40 wide and 60 high has a half of 33, so the square starts at 87, 97 and has a
// side of 66. It may reach beyond the image.
Square SquareAround(const KDetectedFace& face) {
  const KSingle half = std::max(face.width, face.height) * 0.5f * 1.1f;
  return {KInt32(std::round(face.x + face.width / 2 - half)),
          KInt32(std::round(face.y + face.height / 2 - half)), KInt32(2 * half + 0.5f)};
}

struct Answer {
  // ScoreCount comes last and so is the number of scores, 5, which Ask compares with what the
  // network gives.
  enum { FaceLogit, MaskScore, RotationX, RotationY, RotationZ, ScoreCount };

  KRef<KBlob> scores;  // in this order
  KRef<KBlob> field;   // two planes for each point: how far it is from each cell, in cells
};

// Writes to pAnswer only after the shapes have been checked, as IsFace and SetPoints read the
// numbers through bare pointers and would run past the end of a smaller blob.
KResult Ask(HKNet hNet, HKImage hImage, const Square& square, Answer* pAnswer) {
  KRef<KImage> crop;
  KRef<KBlob> input, outputs[2];
  K_TRY(KImageCreate(kpfRgb8U, cropSize, cropSize, 0, 0, crop.Out()));
  K_TRY(KImageResizeRgbInto(hImage, square.left, square.top, square.side, square.side, crop, 0, 0, cropSize,
                            cropSize, KInterpolationMode::Bilinear));
  K_TRY(KleCreateDetectionInput(crop, input.Out()));
  K_TRY(KNetRun(hNet, input, {-4, -1}, outputs));
  const KBlobShape &scores = outputs[0]->shape, &field = outputs[1]->shape;
  const bool isExpected = scores.dimensionCount == 4 && scores.Count() == Answer::ScoreCount &&
                          field == KBlobShape{1, 2 * kdpCount, gridSize, gridSize};
  if (!isExpected) return KErrorReportW(keFailed);
  *pAnswer = {outputs[0], outputs[1]};
  return 0;
}

// The comparison is false for a negative position as well, and the upper limit is applied before
// the conversion, so a huge offset can't overflow the integer. The result is from 0 to 11.
KInt32 CellOf(KSingle position) {  // that is no number: the first one
  return position > 0 ? KInt32(std::min(position, KSingle(gridSize - 1))) : 0;
}

// Each cell knows where the point is, and the nearest one knows it best.
KDetectedFace::Point KleLocateDetectionLandmark(const KSingle* arOffsets, const Square& square) {
  constexpr KInt32 planeSize = gridSize * gridSize, lookCount = 5;
  // The search starts in the middle of the grid and follows the offsets five times. If cell column
  // 6 says 2.3, x becomes 6 + 0.5 + 2.3 = 8.8, and the next look is in column 8, which is nearer
  // to the point.
  KSingle x = gridSize / 2, y = x;
  for (KInt32 i = 0; i < lookCount; i++) {
    const KInt32 column = CellOf(x), row = CellOf(y), cell = row * gridSize + column;
    x = KSingle(column) + 0.5f + arOffsets[cell];
    y = KSingle(row) + 0.5f + arOffsets[planeSize + cell];
  }
  // From cells to pixels of the image: with a side of 66 and a left of 87, an x of 6 becomes 6 /
  // 12 * 66 + 87 = 120.
  return {x / gridSize * KSingle(square.side) + KSingle(square.left),
          y / gridSize * KSingle(square.side) + KSingle(square.top)};
}

// Two columns are enough for the three angles that SetPose takes from them. The defaults are those
// of a head that isn't turned.
struct Rotation {  // the first two columns of a matrix
  KSingle m00 = 1, m10 = 0, m20 = 0, m01 = 0, m11 = 1, m21 = 0;
};

// By as many radians as the vector is long, about its direction.
Rotation KleRotationVectorToMatrix(KSingle x, KSingle y, KSingle z) {
  const KSingle angle = std::hypot(x, y, z);
  // A vector of no length has no direction, and dividing by its length would spoil the matrix.
  if (!(angle > 0)) return {};
  x /= angle, y /= angle, z /= angle;
  const KSingle c = std::cos(angle), s = std::sin(angle), rest = 1 - c;
  return {rest * x * x + c,     rest * x * y + z * s, rest * x * z - y * s,
          rest * x * y - z * s, rest * y * y + c,     rest * y * z + x * s};
}

// A sine of zero gives 0 even with a negative cosine, where atan2 alone would give 180.
KSingle DegreesOf(KSingle sine, KSingle cosine) {
  return sine == 0 ? 0 : std::atan2(sine, cosine) * 180 / std::numbers::pi_v<KSingle>;
}

// Yaw and pitch stay within 90 degrees either way, as their cosines are lengths and never
// negative. A vector of 30 degrees about z gives a roll of 30, one about x a pitch of 30, and one
// about y a yaw of -30.
void SetPose(const KSingle* arScores, KDetectedFace& face) {
  const Rotation m = KleRotationVectorToMatrix(arScores[Answer::RotationX], arScores[Answer::RotationY],
                                               arScores[Answer::RotationZ]);
  face.yaw = DegreesOf(m.m20, std::hypot(m.m00, m.m10));
  face.pitch = DegreesOf(m.m21, std::hypot(m.m01, m.m11));
  face.roll = -DegreesOf(m.m01, m.m11);
}

// Roll is compared in the upright image, while the last condition limits it to less than 60
// degrees in the image as it is. For a narrow maximalRoll, `extra` makes up for the turn of the
// image: with 15 and one quarter turn the limit is 15 + 90 + 15 = 120, so a roll of 20 (|20 - 90|
// = 70) passes and one of -40 (130) doesn't.
bool IsPoseWanted(const KDetectedFace& face, const KLDetectionParams& params, KInt32 quarterTurns) {
  constexpr KSingle slack = 15, mostSeen = 60, bases[] = {0, -90, 180, 90}, extras[] = {0, 90, 180, 90};
  const KSingle roll = std::abs(face.roll + bases[quarterTurns]),
                extra = params.maximalRoll < mostSeen ? extras[quarterTurns] : 0;
  // The smaller of the two ways round the circle counts: 350 degrees are 10.
  return std::min(roll, 360 - roll) < params.maximalRoll + extra + slack &&
         std::abs(face.yaw) < params.maximalYaw + slack &&
         std::abs(face.pitch) < params.maximalPitch + slack && std::abs(face.roll) < mostSeen;
}

bool SetPoints(const Answer& answer, const Square& square, KDetectedFace& face) {
  // The order in which the network gives the first five points. The two after them are opposite
  // corners of the face, from which the box is made.
  constexpr KDetectedPointIndex meanings[] = {kdpMouth, kdpBothEyes, kdpRightEye, kdpLeftEye, kdpNoseTip};
  constexpr KInt32 topLeft = 5, bottomRight = 6;
  KDetectedFace::Point points[kdpCount];
  const KInt32 planesSize = 2 * gridSize * gridSize;
  for (KInt32 i = 0; i < kdpCount; i++) {
    // Each point has an x plane and a y plane of 144 cells, so point i starts 288 * i numbers into
    // the field.
    points[i] = KleLocateDetectionLandmark(answer.field->data + i * planesSize, square);
    if (!std::isfinite(points[i].x) || !std::isfinite(points[i].y)) return false;
  }
  for (KInt32 i = 0; i < topLeft; i++) {
    face.points[meanings[i]] = points[i];
    face.pointPresent[meanings[i]] = true;
  }
  face.x = points[topLeft].x;
  face.y = points[topLeft].y;
  face.width = points[bottomRight].x - face.x;
  face.height = points[bottomRight].y - face.y;
  return face.IsPlausible();
}

bool IsFace(const Answer& answer, const Square& square, const KLDetectionParams& params, KInt32 quarterTurns,
            KDetectedFace& face) {
  const KSingle* const arScores = answer.scores->data;
  const KSingle score = 1 / (1 + std::exp(-arScores[Answer::FaceLogit]));
  // The harmonic mean of the earlier confidence and the new score, which stays close to the lower
  // one: 0.9 and 0.6 give 1.08 / 1.5 = 0.72. Two zeros give no number, which the negated
  // comparison below rejects.
  face.confidence = 2 * face.confidence * score / (score + face.confidence);
  face.faceMaskScore = arScores[Answer::MaskScore];
  if (!(face.confidence * 100 > KSingle(params.confidenceThreshold) - tolerance)) return false;
  if (!SetPoints(answer, square, face)) return false;
  // Must come after SetPoints, so that the size is judged by the new points and box and not by
  // those the face came with.
  const KInt32 eyeDistance = face.EstimateEyeDistance();
  if (eyeDistance < params.minimalInterOcularDistance || eyeDistance > params.maximalInterOcularDistance)
    return false;
  SetPose(arScores, face);
  return IsPoseWanted(face, params, quarterTurns);
}

}  // namespace

KResult KleCreateDetectionInput(HKImage hImage, HKBlob* phBlob) {
  constexpr KInt32 order[] = {0, 1, 2};
  constexpr KSingle add[] = {-120, -111, -104}, scale[] = {0.00784f, 0.00784f, 0.00784f};
  return KBlobFromImages(hImage, 3, order, add, scale, phBlob);
}

KResult KleVerifyDetectedFaces(HKImage hImage, const KLDetectionParams* pParams, KInt32 quarterTurns,
                               KListOf<KDetectedFace>* pFaces) {
  K_VALID(hImage, hImage);
  K_VALID(pParams, pParams);
  K_VALID(quarterTurns >= 0 && quarterTurns < 4, quarterTurns);
  K_VALID(pFaces, pFaces);
  // Returns before the model is loaded, so an image without candidates doesn't need the model
  // file.
  if (pFaces->count == 0) return 0;
  KRef<KNet> net;
  if (pParams->detectWithPose)
    K_TRY(KLoadModel(u"faces/detect-segments/orientation/90", 0x301, KNetCreateFromReader,
                     u"Faces detection full profile orientation model file is missing", net.Out()));
  KInt32 count = 0;
  for (KDetectedFace& face : *pFaces) {
    bool isFace = KSingle(pParams->confidenceThreshold) <= face.confidence * 100;
    if (net) {
      const Square square = SquareAround(face);
      const KRect part{square.left, square.top, square.side, square.side};
      // A face from the detector whose square lies wholly outside the image is dropped without
      // asking the network. One from elsewhere is still asked about.
      if (face.fromDetector && !KLTouchesImage(part, *hImage)) continue;
      Answer answer;
      K_TRY(Ask(net, hImage, square, &answer));
      isFace = IsFace(answer, square, *pParams, quarterTurns, face);
    }
    // `count` never gets ahead of the face being looked at, so no face is overwritten before its
    // turn. An error in the loop leaves the old count and a list partly rewritten, which is of use
    // only after success.
    if (isFace) (*pFaces)[count++] = face;
  }
  return pFaces->SetCount(count);
}
