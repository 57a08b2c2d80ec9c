/*
 * Weighs detected faces against each other to thin them out and put them in order, and describes
 * the fields of two types for K_STRUCT_TYPE. KleSuppressOverlappingFaces drops faces that overlap
 * a more certain one too much, as OverlapOf measures it; KleRankDetectedFaces sorts by a priority
 * that it stores in the faces. Both change the caller's list in place.
 */
#include "biometrics/faces/detection/KDetectedFace.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr KMember faceFields[] = {
    KFieldOf<&KDetectedFace::x>(u"X"),
    KFieldOf<&KDetectedFace::y>(u"Y"),
    KFieldOf<&KDetectedFace::width>(u"Width"),
    KFieldOf<&KDetectedFace::height>(u"Height"),
    KFieldOf<&KDetectedFace::confidence>(u"Confidence"),
};
constexpr KMember rotationFields[] = {
    KFieldOf<&KleRotation::yaw>(u"Yaw"),
    KFieldOf<&KleRotation::pitch>(u"Pitch"),
    KFieldOf<&KleRotation::roll>(u"Roll"),
};

// The common area as a part of the area covered together. Two 10 by 10 boxes, 5 apart sideways,
// share 50 of 150, which is 0.33 and above kleMaximalOverlap.
KSingle OverlapOf(const KDetectedFace& a, const KDetectedFace& b) {
  const KSingle width = std::min(a.x + a.width, b.x + b.width) - std::max(a.x, b.x),
                height = std::min(a.y + a.height, b.y + b.height) - std::max(a.y, b.y);
  // Without the clamps, boxes apart in both directions would get a positive area from two negative
  // sides.
  const KSingle common = std::max(width, 0.f) * std::max(height, 0.f);
  return common / (a.Area() + b.Area() - common);
}

}  // namespace

K_STRUCT_TYPE(KDetectedFace, .fields = faceFields)
K_STRUCT_TYPE(KleRotation, .fields = rotationFields)

KInt32 KDetectedFace::EstimateEyeDistance() const { return KInt32((width + height) * 0.2f + 0.5f); }

bool KDetectedFace::IsPlausible() const {
  constexpr KSingle most = 0x1p30f;  // what is no number isn't below it
  return width > 0 && height > 0 && std::abs(x) + std::abs(y) + width + height < most &&
         std::isfinite(confidence);
}

void KleSuppressOverlappingFaces(KSingle iouThreshold, KListOf<KDetectedFace>* pFaces) {
  std::ranges::sort(*pFaces, [](const KDetectedFace& a, const KDetectedFace& b) {
    return a.confidence != b.confidence ? a.confidence > b.confidence : a.Area() > b.Area();
  });
  KInt32 count = 0;
  for (const KDetectedFace& face : *pFaces) {
    const auto covers = [&](const KDetectedFace& better) { return OverlapOf(better, face) > iouThreshold; };
    // Kept faces are packed at the front. The count never passes the face being read, so no face
    // is overwritten before its turn, and suppressed ones don't suppress others.
    if (std::none_of(pFaces->begin(), pFaces->begin() + count, covers)) (*pFaces)[count++] = face;
  }
  (void)pFaces->SetCount(count);  // which is no more than before
}

void KleRankDetectedFaces(KSize imageSize, bool favorLargestFace, KListOf<KDetectedFace>* pFaces) {
  if (pFaces->count < 2) return;
  const KSingle centerX = KSingle(imageSize.width) / 2, centerY = KSingle(imageSize.height) / 2;
  const KSingle maxHeight = std::ranges::max(*pFaces, {}, &KDetectedFace::height).height;
  for (KDetectedFace& face : *pFaces) {
    const KSingle distance =
        std::hypot(face.x + face.width / 2 - centerX, face.y + face.height / 2 - centerY);
    // In a 640 by 480 image the corners are 400 from the middle. A face 100 off it, half as high
    // as the highest and 0.8 certain, gets 0.75 * 0.5 * 0.8 = 0.3.
    face.priority =
        (1 - distance / std::hypot(centerX, centerY)) * (face.height / maxHeight) * face.confidence;
  }
  std::ranges::sort(*pFaces, [=](const KDetectedFace& a, const KDetectedFace& b) {
    return favorLargestFace || a.priority == b.priority ? a.Area() > b.Area() : a.priority > b.priority;
  });
}
