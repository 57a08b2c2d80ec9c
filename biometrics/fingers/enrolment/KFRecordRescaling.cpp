#include "biometrics/fingers/enrolment/KFRecordRescaling.h"

#include <algorithm>
#include <bit>

#include "biometrics/model/KFRecordEditing.h"

namespace {

constexpr KInt32 maxMode = 8, fractions = 32768, maxCoordinate = 0xFFFF;

KUInt16 ToCoordinate(KInt64 value) { return KUInt16(std::clamp<KInt64>(value, 0, maxCoordinate)); }

class Axis {  // one coordinate of all minutiae
 public:
  Axis(KInt32 src, KInt32 dst, KInt32 addedOffset, KUInt32 seed, KInt32 mode)
      : from(src),
        to(dst),
        offset(addedOffset),
        state(seed),
        isDithered(mode > 0),
        isForEach((mode + 1) / 2 % 2 == 0),
        isSymmetric(mode > 4),
        fraction(KFRandomNext(&state)) {
    if (isForEach) state = seed;
  }

  KUInt16 Round(KUInt16 value) const { return ToCoordinate((from + 2 * to * value) / (2 * from) + offset); }
  KUInt16 Convert(KUInt16 value) {
    if (!isDithered) return Round(value);
    if (isForEach) fraction = KFRandomNext(&state);
    if (!isSymmetric)
      return ToCoordinate((KInt64(value) * fractions + fraction) * to / (from * fractions) + offset);
    const KSingle shift = KSingle(fraction) / fractions * 2 - 1;
    return ToCoordinate(KInt64(std::max(0.f, (value + shift) * KSingle(to) / KSingle(from)) + 0.5f) + offset);
  }

 private:
  KInt64 from, to, offset;
  KUInt32 state;
  bool isDithered, isForEach, isSymmetric;
  KInt32 fraction;
};

struct Axes {
  Axis x, y;

  explicit Axes(const KFRescaling& r)
      : x(r.srcHorz, r.dstHorz, r.offsetX, r.seedX, r.mode),
        y(r.srcVert, r.dstVert, r.offsetY, r.seedY, r.mode) {}
  template <class T>
  void Round(const KListOf<T>& points) const {
    for (T& point : points) {
      point.x = x.Round(point.x);
      point.y = y.Round(point.y);
    }
  }
};

KResult Check(const KFRescaling& rescaling) {
  const KInt32 mode = rescaling.mode;
  K_IN_RANGE(mode, 0, maxMode);
  for (const KInt32 resolution : {rescaling.srcHorz, rescaling.srcVert, rescaling.dstHorz, rescaling.dstVert})
    K_ARGUMENT(resolution >= 1 && resolution <= 0xFFFF, resolution, keArgumentOutOfRange, "is out of range");
  return 0;
}

void SeedFrom(const KListOf<KFMinutia>& minutiae, KFRescaling& rescaling) {
  rescaling.seedX = rescaling.seedY = 0;
  for (const KFMinutia& m : minutiae) {
    rescaling.seedX = std::rotl(rescaling.seedX, 7) + m.x + (KUInt32(m.y) << 16);
    rescaling.seedY = std::rotl(rescaling.seedY, 7) + (KUInt32(m.x) << 16) + m.y;
  }
}

}  // namespace

KInt32 KFRandomNext(KUInt32* pState) {
  *pState = *pState * 214013 + 2531011;
  return KInt32(*pState >> 16 & 0x7FFF);
}

KResult KFSubRecordRescale(HKFSubRecord hSubRecord, const KFRescaling& rescaling) {
  K_SUB_RECORD(hSubRecord);
  K_TRY(Check(rescaling));
  K_TRY(KFSubRecordUpdate(hSubRecord));
  KFRescaling seeded = rescaling;
  if (rescaling.mode > 0 && rescaling.mode % 2 == 0) SeedFrom(hSubRecord->minutiae, seeded);
  Axes axes(seeded);
  for (KFMinutia& m : hSubRecord->minutiae) {
    m.x = axes.x.Convert(m.x);
    m.y = axes.y.Convert(m.y);
  }
  const bool isScaled = rescaling.srcHorz != rescaling.dstHorz || rescaling.srcVert != rescaling.dstVert;
  const bool hasSectors = KFRidgeCountsTypeGetSectorCount(hSubRecord->record->ridgeCountsType) > 0;
  return isScaled && hasSectors ? KFSubRecordResetMinutiaNeighbors(hSubRecord, false) : KResult(0);
}

KResult KFRecordRescale(HKFRecord hRecord, const KFRescaling& rescaling) {
  K_NOT_NULL(hRecord);
  for (const KRef<KFSubRecord>& subRecord : hRecord->subRecords)
    K_TRY(KFSubRecordRescale(subRecord, rescaling));
  const Axes axes(rescaling);
  axes.Round(hRecord->cores);
  axes.Round(hRecord->deltas);
  axes.Round(hRecord->doubleCores);
  return 0;
}

KResult KFRecordDropOutside(HKFRecord hRecord) {
  K_NOT_NULL(hRecord);
  const KInt32 lastX = hRecord->MaxX(), lastY = hRecord->MaxY();
  KInt32 minX, minY, maxX, maxY;
  K_TRY(KFRecordGetFeatureBounds(hRecord, &minX, &minY, &maxX, &maxY));
  return maxX <= lastX && maxY <= lastY ? KResult(0) : KFRecordCrop(hRecord, 0, 0, lastX + 1, lastY + 1);
}

KResult KFImageSeeds(HKImage hImage, KUInt32* arSeeds, KInt32 seedsCnt) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(arSeeds);
  K_ARGUMENT(seedsCnt >= 1, seedsCnt, keArgumentOutOfRange, "is less than one");
  K_ARGUMENT(seedsCnt % 2 != 0, seedsCnt, keArgument, "is even");
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  std::fill_n(arSeeds, seedsCnt, 0);
  for (KUInt32 y = 0; y < hImage->height; y++) {
    const KUInt8* pRow = hImage->Row(y);
    KInt32 index = KInt32(arSeeds[0] % KUInt32(seedsCnt));
    for (KUInt32 x = 0; x < hImage->width; x++) {
      arSeeds[index] = std::rotl(arSeeds[index], 7) + pRow[x];
      index = index + 1 == seedsCnt ? 0 : index + 1;
    }
  }
  return 0;
}
