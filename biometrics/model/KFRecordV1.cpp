// Version 1: the oldest, for fingers. It knows neither the image nor qualities or neighbours, counts angles
// in 1/240 of a turn and coordinates from an origin.

#include <algorithm>

#include "biometrics/model/KFBlockMap.h"
#include "biometrics/model/KFRecordQuality.h"
#include "biometrics/model/KFStoredRecord.h"

namespace {

using Format = KFMinutiaFormat;

enum : KUInt8 { hasCurvatures = 1, hasPoints = 2, hasBlockOrientations = 4, hasGs = 8 };  // the first byte
enum PointKind { core = 1, doubleCore = 2, delta = 3 };
constexpr KInt32 headerSize = 7, pointSize = 4, coordinateCount = 2048;
constexpr KInt32 maxMinutiaCount = 255, maxPointCount = 15, blockSize = 16;
constexpr KUInt8 noAngle = 255;

KUInt8 SaveAngle(KInt32 angle) {
  return angle == kfNoAngle ? noAngle : KUInt8((angle * 240 + 128) / 256 % 240);
}
KUInt8 LoadAngle(KUInt8 angle) { return KUInt8((angle * 256 + 120) / 240); }

struct Origin {
  KInt32 x = coordinateCount - 1, y = coordinateCount - 1;

  void Include(const auto& points) {
    for (const auto& point : points) {
      x = std::min<KInt32>(x, point.x);
      y = std::min<KInt32>(y, point.y);
    }
  }
  bool Reaches(const auto& point) const {
    return point.x - x < coordinateCount && point.y - y < coordinateCount;
  }
  KUInt32 Pack(const auto& point, KUInt32 kind, KUInt8 angle) const {
    return angle | kind << 8 | KUInt32(point.y - y) << 10 | KUInt32(point.x - x) << 21;
  }
};

struct Contents {  // what is written of a record
  const KFSubRecord& subRecord;
  Origin origin;
  KInt32 minutiaCount = 0, pointCount = 0;
  KUInt8 flags = 0;

  explicit Contents(const KFSaving& saving) : subRecord(*saving.record.subRecords[0]) {
    const KFRecord& record = saving.record;
    const auto reaches = [&](const auto& point) { return origin.Reaches(point); };
    const auto count = [&](const auto& points) { return KInt32(std::ranges::count_if(points, reaches)); };
    origin.Include(subRecord.minutiae);
    if (saving.SavesPoints()) {
      origin.Include(record.cores);
      origin.Include(record.deltas);
      origin.Include(record.doubleCores);
      pointCount = count(record.cores) + count(record.deltas) + count(record.doubleCores);
    }
    minutiaCount = count(subRecord.minutiae);
    if (minutiaCount + pointCount == 0) origin = {0, 0};
    const auto has = [&](Format format, KUInt8 KFMinutia::*field) {
      return KHas(saving.format, format) &&
             std::ranges::any_of(subRecord.minutiae, [=](const KFMinutia& m) { return m.*field != 255; });
    };
    flags = (has(Format::HasCurvature, &KFMinutia::curvature) ? hasCurvatures : 0) |
            (has(Format::HasG, &KFMinutia::g) ? hasGs : 0) | (pointCount > 0 ? hasPoints : 0) |
            (saving.blockMap.count > 0 ? hasBlockOrientations : 0);
  }
};

KResult GetSize(const KFSaving& saving, KInt64* pSize) {
  if (saving.record.IsPalm())
    return KErrorReportW(keInvalidOperation, u"Can not save palmprint KFRecord in V1 format");
  const Contents contents(saving);
  *pSize = headerSize +
           contents.minutiaCount * (4 + !!(contents.flags & hasCurvatures) + !!(contents.flags & hasGs)) +
           (contents.pointCount > 0 ? 1 + pointSize * contents.pointCount : 0) + saving.blockMap.count;
  return 0;
}

KResult Save(const KFSaving& saving, KInt64, KFByteWriter& out) {
  const KFRecord& record = saving.record;
  const Contents contents(saving);
  const Origin& origin = contents.origin;
  K_TRY(KFStoredPointsCheck(saving));
  K_TRY(KFStoredMinutiaeCheck(contents.subRecord));
  const KUInt32 packedOrigin = KUInt32(origin.y + coordinateCount) | KUInt32(origin.x + coordinateCount)
                                                                         << 12;
  out.Put<KUInt8>(contents.flags);
  out.Put<KUInt8>(record.g);
  out.Put<KUInt16>(KUInt16(packedOrigin));
  out.Put<KUInt8>(KUInt8(packedOrigin >> 16));
  out.Put<KUInt16>(KUInt16(contents.minutiaCount));
  for (const KFMinutia& m : contents.subRecord.minutiae) {
    if (!origin.Reaches(m)) continue;
    const KUInt32 type = m.type == KFMinutiaType::Other ? 0 : KUInt32(m.type);
    out.Put<KUInt32>(origin.Pack(m, type, SaveAngle(m.angle)));
    if (contents.flags & hasCurvatures) out.Put<KUInt8>(m.curvature);
  }
  if (contents.flags & hasPoints) {
    const auto save = [&](const auto& point, PointKind kind, KInt32 angle) {
      if (origin.Reaches(point)) out.Put<KUInt32>(origin.Pack(point, kind, SaveAngle(angle)));
    };
    out.Put<KUInt8>(KUInt8(contents.pointCount));
    for (const KFCore& point : record.cores) save(point, core, point.angle);
    for (const KFDoubleCore& point : record.doubleCores) save(point, doubleCore, kfNoAngle);
    for (const KFDelta& point : record.deltas) save(point, delta, kfNoAngle);
  }
  out.Put(saving.blockMap.Span());
  if (contents.flags & hasGs)
    for (const KFMinutia& m : contents.subRecord.minutiae)
      if (origin.Reaches(m)) out.Put<KUInt8>(m.g);
  return 0;
}

KResult CheckSize(std::span<const KUInt8> data, KUInt8) {
  if (data.size() < headerSize) return KErrorReportW(keEndOfStream);
  return data[0] < 16 ? KResult(0) : KErrorReportW(keFormat);
}

class Loader {
 public:
  Loader(KFLoading& l, KFByteReader& reader) : loading(l), record(l.record), in(reader) {}

  KResult LoadHeader() {
    flags = in.Get<KUInt8>();
    record.g = in.Get<KUInt8>();
    const KUInt32 origin = in.Get<KUInt16>() | KUInt32(in.Get<KUInt8>()) << 16;
    originX = KInt32(origin >> 12) - coordinateCount;
    originY = KInt32(origin & 0xFFF) - coordinateCount;
    record.horzResolution = record.vertResolution = 500;
    record.quality = 100;
    record.minutiaFormat =
        KFMinutiaFormatWithout((flags & hasCurvatures ? Format::HasCurvature : Format::None) |
                                   (flags & hasGs ? Format::HasG : Format::None),
                               loading.flags);
    return 0;
  }

  KResult LoadMinutiae() {
    KFSubRecord& subRecord = *record.subRecords[0];
    const KInt32 count = in.Get<KUInt16>(), size = flags & hasCurvatures ? 5 : 4;
    K_TRY(in.Need(count * size, nullptr, keEndOfStream));
    K_TRY(places.SetCount(count));
    for (KInt32& place : places) {
      KFMinutia minutia;
      const KUInt32 bits = in.Get<KUInt32>(), type = bits >> 8 & 3;
      const KUInt8 curvature = flags & hasCurvatures ? in.Get<KUInt8>() : 255, angle = KUInt8(bits);
      if (type == 3 || angle >= 240) return KErrorReportW(keFormat);
      place = -1;
      if (subRecord.minutiae.count == maxMinutiaCount || !LoadPoint(bits, &minutia)) continue;
      place = subRecord.minutiae.count;
      minutia.type = KFMinutiaType(type);
      minutia.angle = LoadAngle(angle);
      if (KHas(record.minutiaFormat, Format::HasCurvature)) minutia.curvature = curvature;
      K_TRY(subRecord.Add(minutia));
    }
    return 0;
  }

  KResult LoadPoints() {
    K_TRY(in.Need(1, nullptr, keEndOfStream));
    const KInt32 count = in.Get<KUInt8>();
    K_TRY(in.Need(pointSize * count, nullptr, keEndOfStream));
    for (KInt32 i = 0; i < count; i++) {
      const KUInt32 bits = in.Get<KUInt32>();
      const KUInt8 angle = KUInt8(bits);
      if (angle >= 240 && angle != noAngle) return KErrorReportW(keFormat);
      if (loading.flags & KFR_SKIP_SINGULAR_POINTS) continue;
      switch (bits >> 8 & 3) {
        case core:
          K_TRY(AddPoint(record.cores, bits, {.angle = angle == noAngle ? kfNoAngle : LoadAngle(angle)}));
          break;
        case doubleCore:
          K_TRY(AddPoint(record.doubleCores, bits, {}));
          break;
        case delta:
          K_TRY(AddPoint(record.deltas, bits, {}));
          break;
      }
    }
    return 0;
  }

  KResult LoadBlockOrientations() {
    K_TRY(in.Need(2, nullptr, keEndOfStream));
    const KInt32 width = in.Get<KUInt8>() + 1, height = in.Get<KUInt8>() + 1;
    if (width > 128 || height > 128) return KErrorReportW(keFormat);
    KUInt8* pGrid = nullptr;
    if (!(loading.flags & KFR_SKIP_BLOCK_ORIENTATIONS)) {
      Cover(blockSize * width - 1, blockSize * height - 1);
      K_TRY(KFRecordSetBlockOrientationsSize(&record, width, height));
      pGrid = record.blockOrientations.begin();
    }
    KSizeType consumed;
    K_TRY(KFRecordUnpackBlockMap(in.at, KSizeType(in.end - in.at), width, height, pGrid, &consumed));
    in.Take(KInt64(consumed));
    return 0;
  }

  KResult LoadGs() {
    K_TRY(in.Need(places.count, nullptr, keEndOfStream));
    for (const KInt32 place : places) {
      const KUInt8 g = in.Get<KUInt8>();
      if (place >= 0) record.subRecords[0]->minutiae[place].g = g;
    }
    return 0;
  }

  // What is skipped at the end is not looked at.
  KResult Load() {
    K_TRY(LoadHeader());
    K_TRY(LoadMinutiae());
    const bool loadsGs = flags & hasGs && !(loading.flags & KFR_SKIP_GS);
    const bool hasMore = flags & hasBlockOrientations || loadsGs;
    if (flags & hasPoints && (hasMore || !(loading.flags & KFR_SKIP_SINGULAR_POINTS))) K_TRY(LoadPoints());
    if (flags & hasBlockOrientations) K_TRY(LoadBlockOrientations());
    return loadsGs ? LoadGs() : KResult(0);
  }

 private:
  void Cover(KInt32 x, KInt32 y) {  // the image is as large as its features need
    record.width = KUInt16(std::max<KInt32>(record.width, x + 1));
    record.height = KUInt16(std::max<KInt32>(record.height, y + 1));
  }

  template <class T>
  bool LoadPoint(KUInt32 bits, T* pPoint) {
    const KInt32 x = originX + KInt32(bits >> 21), y = originY + KInt32(bits >> 10 & 0x7FF);
    if (x < 0 || y < 0 || x >= coordinateCount || y >= coordinateCount) return false;
    pPoint->x = KUInt16(x);
    pPoint->y = KUInt16(y);
    Cover(x, y);
    return true;
  }

  template <class T>
  KResult AddPoint(KListOf<T>& points, KUInt32 bits, std::type_identity_t<T> point) {
    return points.count < maxPointCount && LoadPoint(bits, &point) ? points.Add(point) : KResult(0);
  }

  KFLoading& loading;
  KFRecord& record;
  KFByteReader& in;
  KUInt8 flags = 0;
  KInt32 originX = 0, originY = 0;
  KListOf<KInt32> places;  // where each stored minutia went; -1: nowhere
};

KResult Load(KFLoading& loading, KSizeType* pSize) {
  const KUInt8* const start = loading.data.data();
  KFByteReader in{start, start + loading.data.size()};
  K_TRY(Loader(loading, in).Load());
  *pSize = KSizeType(in.at - start);
  return 0;
}

}  // namespace

constinit const KFRecordVersion kfRecordVersion1{CheckSize, Load, GetSize, Save};
