#include <algorithm>

#include "biometrics/model/KFRecordEditing.h"
#include "biometrics/model/KFVector.h"

namespace {

using Partners = KListOf<KInt32>;  // for each minutia its partner in another sub-record, -1 without one

constexpr KInt32 maxSquaredDistance = 256, maxAngleDifference = 16;

struct Choice {  // the nearest so far
  KInt32 partner = -1, cost = K_INT_MAX;

  void Offer(KInt32 candidate, KInt32 itsCost) {
    if (itsCost < cost) *this = {candidate, itsCost};
  }
};

// Two minutiae are partners when each is the other's nearest.
KResult FindPartners(const KFSubRecord& a, const KFSubRecord& b, Partners* pPartners) {
  KListOf<Choice> choicesOfA, choicesOfB;
  K_TRY(choicesOfA.SetCount(a.minutiae.count));
  K_TRY(choicesOfB.SetCount(b.minutiae.count));
  std::ranges::fill(choicesOfA, Choice{});
  std::ranges::fill(choicesOfB, Choice{});
  for (KInt32 i = 0; i < a.minutiae.count; i++)
    for (KInt32 j = 0; j < b.minutiae.count; j++) {
      const KFMinutia &m = a.minutiae[i], &n = b.minutiae[j];
      const KInt32 dx = m.x - n.x, dy = m.y - n.y, squaredDistance = dx * dx + dy * dy;
      if (squaredDistance > maxSquaredDistance) continue;
      const KInt32 angleDifference = KFCircularDistance(m.angle, n.angle);
      if (angleDifference > maxAngleDifference) continue;
      const KInt32 cost = squaredDistance + angleDifference * angleDifference;
      choicesOfA[i].Offer(j, cost);
      choicesOfB[j].Offer(i, cost);
    }
  K_TRY(pPartners->SetCount(a.minutiae.count));
  for (KInt32 i = 0; i < a.minutiae.count; i++) {
    const KInt32 partner = choicesOfA[i].partner;
    (*pPartners)[i] = partner >= 0 && choicesOfB[partner].partner == i ? partner : -1;
  }
  return 0;
}

// How many of the eight neighbours of a minutia have partners that are its partner's neighbours.
KInt32 CountCommonNeighbors(const KFNeighbors& own, const KFNeighbors& partners, const Partners& partnerOf) {
  KInt32 count = 0;
  if (own.count != 8 || partners.count < 8) return 0;
  for (KInt32 k = 0; k < 8; k++) {
    const KInt32 neighbor = KFNeighborIndex(own.slots[k].index);
    if (neighbor != -1 && partnerOf[neighbor] != -1)
      count += KFNeighborIndex(partners.slots[k].index) == partnerOf[neighbor];
  }
  return count;
}

}  // namespace

KResult KFRecordRefineMinutiaQuality(HKFRecord hRecord, KInt32 subRecordCount) {
  K_NOT_NULL(hRecord);
  K_IN_RANGE(subRecordCount, 0, KFRecord::subRecordCount);
  if (KFRidgeCountsTypeGetSectorCount(hRecord->ridgeCountsType) != 8 || hRecord->IsPalm()) return 0;
  K_TRY(KFRecordUpdate(hRecord));
  KListOf<KInt32> scores;
  Partners partners;
  for (KInt32 c = 0; c < subRecordCount; c++) {
    KFSubRecord& current = *hRecord->subRecords[c];
    K_TRY(scores.Clear());
    K_TRY(scores.SetCount(current.minutiae.count));
    for (const KRef<KFSubRecord>& other : hRecord->subRecords) {
      if (other == &current) continue;
      K_TRY(FindPartners(current, *other, &partners));
      for (KInt32 i = 0; i < partners.count; i++) {
        const KInt32 partner = partners[i];
        if (partner == -1) continue;
        scores[i] += current.minutiae[i].type == other->minutiae[partner].type ? 12 : 6;
        scores[i] += CountCommonNeighbors(current.neighbors[i], other->neighbors[partner], partners);
      }
    }
    for (KInt32 i = 0; i < scores.count; i++) {
      KUInt8& quality = current.minutiae[i].quality;
      quality = KUInt8((quality & 0x80) | ((2 * std::max(scores[i], 1) + 1 + (quality & 0x7F)) / 3));
    }
  }
  return 0;
}
