#include "standards/iso/minutiae/FmrFeatureBytes.h"

#include <algorithm>
#include <array>

#include "core/base/KFormat.h"
#include "standards/iso/minutiae/FmrNeighborSlots.h"

namespace {

// ---- Ridge counts ----

// How an entry stands in a file: editions begin to count at different numbers.
struct EntryForm {
  KInt32 minutiaBase, neighborBase, ridgeCountBase;
  KUInt8 none;  // neighbour and ridge count of an empty slot

  bool IsEmpty(KUInt8 neighbor, KUInt8 ridgeCount) const { return neighbor == none && ridgeCount == none; }
};
EntryForm EntryFormOf(KVersion version) {
  if (version == fmr20) return {1, 1, 0, 0};
  if (version == fmr30) return {1, 0, 1, 0xFF};
  return {0, 0, 1, 0};
}

constexpr KUInt8 unknownRidgeCount = 255;

KResult RequireForm(bool isValid, const FmrHolder& holder, const FmrNeighbors& neighbors,
                    const KWChar* format) {
  if (isValid) return 0;
  KRef<KString> message;
  K_TRY(KStringFormatW(message.Out(), format, holder.name, neighbors.slotCount));
  return KErrorReportN(keFormat, message);
}

// One slot of the minutia whose group it is; the first of a group says which that is.
KResult ReadEntry(BdifReader& io, const FmrHolder& holder, const FmrMinutiae& minutiae,
                  const FmrNeighbors& neighbors, KInt32 group, KInt32 slot, KInt32& minutia,
                  BdifFPMinutiaNeighbor& value) {
  const EntryForm form = EntryFormOf(holder.edition.version);
  KUInt8 savedMinutia, savedNeighbor, savedCount;
  K_TRY(io(savedMinutia, savedNeighbor, savedCount));
  const KInt32 center = savedMinutia - form.minutiaBase;
  K_TRY(RequireForm(
      center >= 0 && center < minutiae.count && (holder.edition.version != fmr20 || center == group), holder,
      neighbors, u"{S} saved {I}-neighbor ridge count first minutia index is invalid"));
  K_TRY(RequireForm(slot == 0 || center == minutia, holder, neighbors,
                    u"{S} saved {I}-neighbor ridge count first minutia index is not the same as in "
                    u"previous ridge count data"));
  minutia = center;
  value = {};
  if (form.IsEmpty(savedNeighbor, savedCount)) return 0;
  const KInt32 rc = savedCount == unknownRidgeCount ? unknownRidgeCount : savedCount - form.ridgeCountBase;
  K_IN_RANGE(rc, 0, unknownRidgeCount);
  value = {{savedNeighbor - form.neighborBase, KUInt8(rc)}};
  K_TRY(RequireForm(value.index != center, holder, neighbors,
                    u"{S} saved {I}-neighbor ridge count first minutia index is equal to second minutia "
                    u"index"));
  return RequireForm(value.index < minutiae.count, holder, neighbors,
                     u"{S} saved {I}-neighbor ridge count second minutia index is invalid");
}

}  // namespace

KResult FmrReadRidgeCounts(BdifReader& io, const FmrHolder& holder, FmrMinutiae& minutiae,
                           FmrNeighbors& neighbors) {
  constexpr KWChar otherLength[] =
      u"{S} saved and expected {I}-neighbor ridge counts data lengths do not match";
  const KInt32 entryCount = KInt32(io.Rest() / 3), groupCount = entryCount / neighbors.slotCount;
  K_TRY(RequireForm(io.Rest() % 3 == 0, holder, neighbors, otherLength));
  K_TRY(RequireForm(groupCount <= minutiae.count, holder, neighbors,
                    u"{S} saved {I}-neighbor ridge counts data is invalid"));
  if (holder.edition.version == fmr20 && entryCount != minutiae.count * neighbors.slotCount)
    return io.IsLenient() ? KResult(0) : RequireForm(false, holder, neighbors, otherLength);
  K_TRY(neighbors.SetPresent(true, minutiae.count));
  std::ranges::fill(neighbors.slots, BdifFPMinutiaNeighbor());
  for (KInt32 group = 0, minutia = 0; group < groupCount; group++)
    for (KInt32 slot = 0; slot < neighbors.slotCount; slot++) {
      BdifFPMinutiaNeighbor value;
      K_TRY(ReadEntry(io, holder, minutiae, neighbors, group, slot, minutia, value));
      neighbors.Of(minutia)[KSizeType(slot)] = value;
    }
  return holder.edition.version == fmr20 ? KResult(0)
                                         : FmrArrangeNeighbors(holder, minutiae, neighbors, !io.IsLenient());
}

KResult FmrWriteRidgeCounts(BdifWriter& io, KVersion version, const FmrMinutiae& minutiae,
                            const FmrNeighbors& neighbors) {
  const EntryForm form = EntryFormOf(version);
  for (KInt32 i = 0; i < minutiae.count; i++) {
    const auto slots = neighbors.Of(i);
    const bool isAlone = std::ranges::all_of(slots, [](const auto& slot) { return slot.index < 0; });
    if (isAlone && version != fmr20) continue;
    for (const BdifFPMinutiaNeighbor& slot : slots) {
      if (slot.index == i)
        return KErrorReportW(keInvalidOperation, u"Ridges are counted from a minutia to itself");
      const KInt32 ridgeCount =
          slot.ridgeCount == unknownRidgeCount ? unknownRidgeCount : slot.ridgeCount + form.ridgeCountBase;
      const bool isEmpty = slot.index < 0;
      K_TRY(io(BdifIn<1>(i + form.minutiaBase),
               BdifIn<1>(isEmpty ? form.none : slot.index + form.neighborBase),
               BdifIn<1>(isEmpty ? form.none : ridgeCount)));
    }
  }
  return 0;
}

// ---- Cores and deltas ----

static auto AnglesOf(auto& point) {
  if constexpr (requires { point.angle; })
    return std::array{&point.angle};
  else
    return std::array{&point.angle1, &point.angle2, &point.angle3};
}
static constexpr auto HasAngles = [](const auto& point) {
  return std::ranges::all_of(AnglesOf(point), [](const KInt32* pAngle) { return *pAngle >= 0; });
};

template <class T>
KResult FmrReadPoints(BdifReader& io, BdifStandard standard, KListOf<T>& points,
                      const FmrPointMessages& messages) {
  const bool isAnsi = standard == BdifStandard::Ansi;
  KUInt8 information, reserved, count;
  K_TRY(io.Require(io.Rest() > 0, messages.length));
  K_TRY(io(BdifBits<2, 2, 4>(information, reserved, count)));
  K_TRY(io.Require(io.IsLenient() || (reserved == 0 && (isAnsi || information == 0)), messages.count));
  K_TRY(io.Require(!isAnsi || information <= 1, messages.information));
  for (; count > 0; count--) {
    T point;
    KUInt8 own, reservedToo;
    K_TRY(io.Require(io.Rest() >= 4, messages.length));
    K_TRY(io(BdifBits<2, 14>(own, point.x), BdifBits<2, 14>(reservedToo, point.y)));
    K_TRY(io.Require(isAnsi || own <= 1, messages.information));
    K_TRY(io.Require(io.IsLenient() || (reservedToo == 0 && (!isAnsi || own == 0)), messages.value));
    if ((isAnsi ? information : own) == 1) {
      K_TRY(io.Require(io.Rest() >= AnglesOf(point).size(), messages.length));
      for (KInt32* const pAngle : AnglesOf(point)) {
        *pAngle = KInt32(io.Take(1));
        if (isAnsi && *pAngle == 180) *pAngle = 0;
        K_TRY(io.Require(*pAngle <= FmrMaxAngle(standard), messages.value));
      }
    }
    K_TRY(points.Add(point));
  }
  return 0;
}

template <class T>
KResult FmrWritePoints(BdifWriter& io, BdifStandard standard, const KListOf<T>& points) {
  const bool isAnsi = standard == BdifStandard::Ansi, haveAll = std::ranges::all_of(points, HasAngles);
  K_TRY(io(BdifBits<2, 2, 4>(isAnsi && haveAll && points.count > 0, 0, points.count)));
  for (const T& point : points) {
    const bool hasAngles = isAnsi ? haveAll : HasAngles(point);
    K_TRY(io(BdifBits<2, 14>(!isAnsi && hasAngles, point.x), BdifBits<2, 14>(0, point.y)));
    if (hasAngles)
      for (const KInt32* const pAngle : AnglesOf(point)) K_TRY(io(BdifIn<1>(*pAngle)));
  }
  return 0;
}

template KResult FmrReadPoints(BdifReader&, BdifStandard, KListOf<FmrCore>&, const FmrPointMessages&);
template KResult FmrReadPoints(BdifReader&, BdifStandard, KListOf<FmrDelta>&, const FmrPointMessages&);
template KResult FmrWritePoints(BdifWriter&, BdifStandard, const KListOf<FmrCore>&);
template KResult FmrWritePoints(BdifWriter&, BdifStandard, const KListOf<FmrDelta>&);
