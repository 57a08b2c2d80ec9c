/*
 * Keeps the minutiae of a record, the ridge counts to their neighbours and the extra bytes of each
 * minutia as parallel lists with one numbering. A minutia's index picks its row of slots and its
 * bytes, and slots and extras in turn name minutiae by index. So a change of order or number has
 * to move the rows and also rewrite the indexes inside them. Insert, Remove and Sort do both
 * through InsertMinutia, Renumber and Reorder, and RemoveAt and RemoveDuplicates go through
 * Remove.
 */
#include "standards/iso/minutiae/FmrMinutiae.h"

#include <algorithm>
#include <tuple>
#include <vector>

#include "biometrics/model/KFRecord.h"
#include "core/base/KFormat.h"
#include "core/object/KError.h"
#include "core/object/KType.h"
#include "standards/iso/common/BdifQualityBlock.h"

namespace {

constexpr KMember minutiaFields[] = {
    KFieldOf<&FmrMinutia::x>(u"X"),
    KFieldOf<&FmrMinutia::y>(u"Y"),
    KFieldOf<&FmrMinutia::type>(u"Type"),
    KFieldOf<&FmrMinutia::angle>(u"Angle"),
    KFieldOf<&FmrMinutia::quality>(u"Quality"),
};
constexpr KMember coreFields[] = {
    KFieldOf<&FmrCore::x>(u"X"),
    KFieldOf<&FmrCore::y>(u"Y"),
    KFieldOf<&FmrCore::angle>(u"Angle"),
};
constexpr KMember deltaFields[] = {
    KFieldOf<&FmrDelta::x>(u"X"),           KFieldOf<&FmrDelta::y>(u"Y"),
    KFieldOf<&FmrDelta::angle1>(u"Angle1"), KFieldOf<&FmrDelta::angle2>(u"Angle2"),
    KFieldOf<&FmrDelta::angle3>(u"Angle3"),
};

KResult MinutiaText(const void* pValue, HKString hFormat, HKString* phString) {
  const FmrMinutia& value = *static_cast<const FmrMinutia*>(pValue);
  KRef<KString> angle, quality;
  K_TRY(BdifMinutiaAngleToString(value.angle, hFormat, angle.Out()));
  K_TRY(BdifQualityToString(value.quality, hFormat, quality.Out()));
  // {V} takes three arguments, the type function, a pointer and a size, so seven arguments serve
  // five placeholders. hFormat reaches just the angle and quality texts.
  return KStringFormatW(phString, u"{{X={US}, Y={US}, Type={V}, Angle={NS}, Quality={NS}}}", value.x, value.y,
                        BdifFPMinutiaTypeTypeOf, &value.type, sizeof value.type, angle, quality);
}

KResult CoreText(const void* pValue, HKString hFormat, HKString* phString) {
  const FmrCore& value = *static_cast<const FmrCore*>(pValue);
  KRef<KString> angle;
  K_TRY(BdifMinutiaAngleToString(value.angle, hFormat, angle.Out()));
  return KStringFormatW(phString, u"{{X={US}, Y={US}, Angle={NS}}}", value.x, value.y, angle);
}

KResult DeltaText(const void* pValue, HKString hFormat, HKString* phString) {
  const FmrDelta& value = *static_cast<const FmrDelta*>(pValue);
  KRef<KString> angle1, angle2, angle3;
  K_TRY(BdifMinutiaAngleToString(value.angle1, hFormat, angle1.Out()));
  K_TRY(BdifMinutiaAngleToString(value.angle2, hFormat, angle2.Out()));
  K_TRY(BdifMinutiaAngleToString(value.angle3, hFormat, angle3.Out()));
  return KStringFormatW(phString, u"{{X={US}, Y={US}, Angle1={NS}, Angle2={NS}, Angle3={NS}}}", value.x,
                        value.y, angle1, angle2, angle3);
}

// Type and quality are left out: minutiae that differ just in these share a place, while the same
// point with another angle is a different place.
auto PlaceOf(const FmrMinutia& minutia) { return std::tuple(minutia.x, minutia.y, minutia.angle); }

// Each minutia that stands where an earlier one does.
std::vector<bool> FindDuplicates(std::span<const FmrMinutia> minutiae) {
  std::vector<KInt32> order(minutiae.size());
  for (KSizeType i = 0; i < order.size(); i++) order[i] = KInt32(i);
  // The sort is stable, so among equal places the lowest index comes first and stays unmarked. For
  // places A, B, A the order becomes 0, 2, 1 and index 2 is marked.
  std::ranges::stable_sort(order, {}, [&](KInt32 i) { return PlaceOf(minutiae[KSizeType(i)]); });
  std::vector<bool> areDuplicates(minutiae.size());
  // Equal places are now adjacent, so comparing with the predecessor also finds a run of three or
  // more. An empty or single list skips the loop.
  for (KSizeType i = 1; i < order.size(); i++)
    areDuplicates[KSizeType(order[i])] =
        PlaceOf(minutiae[KSizeType(order[i])]) == PlaceOf(minutiae[KSizeType(order[i - 1])]);
  return areDuplicates;
}

}  // namespace

K_STRUCT_TYPE(FmrMinutia, .toString = MinutiaText, .fields = minutiaFields)
K_STRUCT_TYPE(FmrCore, .toString = CoreText, .fields = coreFields)
K_STRUCT_TYPE(FmrDelta, .toString = DeltaText, .fields = deltaFields)

// ---- Neighbours ----

static constexpr BdifFPMinutiaNeighbor noNeighborYet{{-1, 0}};

KInt32 FmrNeighbors::CountMinutiaeWithNeighbors() const {
  // The quotient is the number of rows, one for each minutia. It is 0 when there are no slots.
  KInt32 count = 0;
  for (KInt32 i = 0; i < slots.count / slotCount; i++)
    count += std::ranges::any_of(Of(i), [](const BdifFPMinutiaNeighbor& n) { return n.index >= 0; });
  return count;
}

KResult FmrNeighbors::SetPresent(bool value, KInt32 minutiaCount) {
  // A repeated call with the same value ends here, so ridge counts already stored are not reset.
  if (value == isPresent) return 0;
  // The flag changes last, so it keeps its old value if SetCount fails. Extras stay as they are.
  K_TRY(slots.SetCount(value ? minutiaCount * slotCount : 0));
  std::ranges::fill(slots, noNeighborYet);
  isPresent = value;
  return 0;
}

KResult FmrNeighbors::InsertMinutia(KInt32 index) {
  if (isPresent) {
    // References at or after the new place move up by one, while empty slots hold -1 and stay. For
    // index 2, a 2 becomes 3 and a 1 remains.
    for (BdifFPMinutiaNeighbor& slot : slots) slot.index += slot.index >= index;
    // Each insert at the same position pushes the former row along: with four slots and index 2
    // they go in at 8, and the old row then starts at 12.
    for (KInt32 i = 0; i < slotCount; i++) K_TRY(slots.Insert(index * slotCount, noNeighborYet));
  }
  for (FmrExtraNeighbor& extra : extras) {
    extra.minutia += extra.minutia >= index;
    extra.neighbor += extra.neighbor >= index;
  }
  return 0;
}

KResult FmrNeighbors::Renumber(std::span<const KInt32> newIndexes, KUInt8 ridgeCountOfNone) {
  KInt32 kept = 0;
  for (KInt32 i = 0; isPresent && i < KInt32(newIndexes.size()); i++) {
    if (newIndexes[KSizeType(i)] < 0) continue;
    for (BdifFPMinutiaNeighbor slot : Of(i)) {
      if (slot.index >= 0) {
        slot.index = newIndexes[KSizeType(slot.index)];
        // The slot keeps its position in the row, since the position stands for a direction. It
        // just becomes empty, with the ridge count that the caller wants for that.
        if (slot.index < 0) slot.ridgeCount = ridgeCountOfNone;
      }
      // Rows are compacted in place. kept never passes the slot being read, and slot is a copy, so
      // nothing is overwritten before it has been read.
      slots[kept++] = slot;
    }
  }
  K_TRY(slots.SetCount(kept));
  kept = 0;
  const auto renumbered = [&](KInt32 index) {  // a file may name minutiae that aren't there
    return index < KInt32(newIndexes.size()) ? newIndexes[KSizeType(index)] : -1;
  };
  for (const FmrExtraNeighbor& extra : extras) {
    const KInt32 minutia = renumbered(extra.minutia), neighbor = renumbered(extra.neighbor);
    // An extra goes as soon as either of its ends is removed.
    if (minutia >= 0 && neighbor >= 0) extras[kept++] = {minutia, neighbor, extra.ridgeCount};
  }
  return extras.SetCount(kept);
}

void FmrNeighbors::Reorder(const FmrNeighbors& old, std::span<const KInt32> oldIndexes,
                           std::span<const KInt32> newIndexes) {
  for (KInt32 i = 0; i < slots.count; i++) {
    // oldIndexes maps new to old, newIndexes old to new. With four slots, slot 9 is slot 1 of
    // minutia 2; if that was minutia 5 before, its old place is 5 * 4 + 1 = 21.
    const KInt32 oldPlace = oldIndexes[KSizeType(i / slotCount)] * slotCount + i % slotCount;
    slots[i] = old.slots[oldPlace];
    if (slots[i].index >= 0) slots[i].index = newIndexes[KSizeType(slots[i].index)];
  }
  // Extras carry their minutia's index themselves, so they are renumbered where they stand, and
  // indexes beyond the minutiae are left alone.
  for (FmrExtraNeighbor& extra : extras)
    for (KInt32* const pIndex : {&extra.minutia, &extra.neighbor})
      if (*pIndex < KInt32(newIndexes.size())) *pIndex = newIndexes[KSizeType(*pIndex)];
}

KResult FmrNeighbors::CheckSlot(KInt32 minutiaIndex, KInt32 index, KInt32 minutiaCount) const {
  K_NOT_NEGATIVE(index);
  K_INDEX(minutiaIndex, minutiaCount);
  // Without ridge counts the limit is 0, so any index is refused before Of could reach into an
  // empty list.
  K_INDEX(index, isPresent ? slotCount : 0);
  return 0;
}

KResult FmrNeighbors::GetCount(KInt32* pValue) const {
  K_NOT_NULL(pValue);
  *pValue = isPresent ? slotCount : 0;
  return 0;
}

KResult FmrNeighbors::Get(KInt32 minutiaIndex, KInt32 index, KInt32 minutiaCount,
                          BdifFPMinutiaNeighbor* pValue) const {
  K_TRY(CheckSlot(minutiaIndex, index, minutiaCount));
  K_NOT_NULL(pValue);
  *pValue = Of(minutiaIndex)[KSizeType(index)];
  return 0;
}

KResult FmrNeighbors::Set(KInt32 minutiaIndex, KInt32 index, KInt32 minutiaCount,
                          const BdifFPMinutiaNeighbor* pValue) {
  K_TRY(CheckSlot(minutiaIndex, index, minutiaCount));
  K_NOT_NULL(pValue);
  // -1 stands for no neighbour. Anything from minutiaCount up is refused because Renumber and
  // Reorder use a slot's index directly as a subscript.
  if (pValue->index < -1 || pValue->index >= minutiaCount)
    return KErrorReportW(keArgument, u"Value pValue points to is invalid", u"pValue");
  Of(minutiaIndex)[KSizeType(index)] = *pValue;
  return 0;
}

KResult FmrNeighbors::GetAll(KInt32 minutiaIndex, KInt32 minutiaCount, BdifFPMinutiaNeighbor** parValues,
                             KInt32* pValueCount) const {
  K_NOT_NULL(parValues);
  K_NOT_NULL(pValueCount);
  K_INDEX(minutiaIndex, minutiaCount);
  *parValues = nullptr;
  *pValueCount = 0;
  // Absent ridge counts are no error: the caller gets null and 0, set above.
  if (!isPresent) return 0;
  void* pValues;
  K_TRY(KListToArrayRange(&slots, minutiaIndex * slotCount, slotCount, sizeof(BdifFPMinutiaNeighbor), nullptr,
                          &pValues, pValueCount));
  *parValues = static_cast<BdifFPMinutiaNeighbor*>(pValues);
  return 0;
}

// ---- Minutiae ----

KResult FmrMinutiae::Insert(KInt32 index, const FmrMinutia& value) {
  K_IN_RANGE(index, 0, count);
  // Room is made in each list that will grow before any is changed. Otherwise a failure halfway
  // would leave lists of different lengths, and indexes would no longer match.
  K_TRY(KListEnsureFree(this, 1));
  for (FmrMinutiaBytes* pBytes : {&curvatures, &gs})
    if (pBytes->isPresent) K_TRY(KListEnsureFree(&pBytes->values, 1));
  for (FmrNeighbors* pNeighbors : {&fourNeighbors, &eightNeighbors})
    if (pNeighbors->isPresent) K_TRY(KListEnsureFree(&pNeighbors->slots, pNeighbors->slotCount));
  // There is room for all: nothing fails from here on.
  for (FmrMinutiaBytes* pBytes : {&curvatures, &gs})
    if (pBytes->isPresent) K_TRY(pBytes->values.Insert(index, 0xFF));
  K_TRY(fourNeighbors.InsertMinutia(index));
  K_TRY(eightNeighbors.InsertMinutia(index));
  return KListOf::Insert(index, value);
}

KResult FmrMinutiae::RemoveAt(KInt32 index) {
  K_INDEX(index, count);
  std::vector<bool> areRemoved(KSizeType(count), false);
  areRemoved[KSizeType(index)] = true;
  // Slots that named the removed minutia get ridge count 0 here, not the default of Remove.
  return Remove(areRemoved, 0);
}

KResult FmrMinutiae::Remove(const std::vector<bool>& areRemoved, KUInt8 ridgeCountOfNone) {
  std::vector<KInt32> newIndexes;
  KInt32 kept = 0;
  // areRemoved needs one entry for each minutia. {false, true, false} gives {0, -1, 1} and kept =
  // 2.
  for (const bool isRemoved : areRemoved) newIndexes.push_back(isRemoved ? -1 : kept++);
  K_TRY(fourNeighbors.Renumber(newIndexes, ridgeCountOfNone));
  K_TRY(eightNeighbors.Renumber(newIndexes, ridgeCountOfNone));
  // A new index is never above the old one, so copying forward within the same list loses nothing.
  const auto keep = [&](auto& list) {
    for (KInt32 i = 0; i < list.count; i++)
      if (newIndexes[KSizeType(i)] >= 0) list[newIndexes[KSizeType(i)]] = list[i];
    return list.SetCount(kept);
  };
  // Absent bytes must be skipped: their list is empty, and SetCount(kept) would make it grow.
  for (FmrMinutiaBytes* pBytes : {&curvatures, &gs})
    if (pBytes->isPresent) K_TRY(keep(pBytes->values));
  return keep(static_cast<KListOf<FmrMinutia>&>(*this));
}

KResult FmrMinutiae::Clear() {
  // The isPresent flags stay set, so minutiae inserted later still get their slots and bytes.
  for (FmrMinutiaBytes* pBytes : {&curvatures, &gs}) K_TRY(pBytes->values.Clear());
  for (FmrNeighbors* pNeighbors : {&fourNeighbors, &eightNeighbors}) {
    K_TRY(pNeighbors->slots.Clear());
    K_TRY(pNeighbors->extras.Clear());
  }
  return KListOf::Clear();
}

KResult FmrMinutiae::CopyFrom(const FmrMinutiae& other) {
  const auto copyNeighbors = [](FmrNeighbors& to, const FmrNeighbors& from) {
    // slotCount is not copied. It already agrees, as four is copied to four and eight to eight.
    to.isPresent = from.isPresent;
    K_TRY(to.extras.CopyFrom(from.extras));
    return to.slots.CopyFrom(from.slots);
  };
  const auto copyBytes = [](FmrMinutiaBytes& to, const FmrMinutiaBytes& from) {
    to.isPresent = from.isPresent;
    return to.values.CopyFrom(from.values);
  };
  K_TRY(copyNeighbors(fourNeighbors, other.fourNeighbors));
  K_TRY(copyNeighbors(eightNeighbors, other.eightNeighbors));
  K_TRY(copyBytes(curvatures, other.curvatures));
  K_TRY(copyBytes(gs, other.gs));
  return KListOf::CopyFrom(other);
}

KResult FmrMinutiae::Sort(KFMinutiaOrder order) {
  using enum KFMinutiaOrder;
  // The direction flags are put aside just for this check; the sort below gets the whole order.
  const KFMinutiaOrder kind = order & ~(Ascending | Descending);
  if (order == None) return 0;
  if (kind != CartesianXY && kind != CartesianYX && kind != Angle && kind != Polar)
    return KErrorReportW(keNotImplemented,
                         u"FmrFingerView minutiae sort in the specified order is not implemented");
  const std::span<const FmrMinutia> minutiae = Span();
  KRef<KFRecord> likeness;
  // The sorting itself is left to a temporary record that gets the same minutiae and returns their
  // indexes in the wanted order.
  K_TRY(KFRecordCreateEx(false, 1, 1, 500, 500, 0, likeness.Out()));
  for (const FmrMinutia& minutia : minutiae)
    K_TRY(likeness->subRecords[0]->Add({minutia.x, minutia.y, KFMinutiaType(minutia.type), minutia.angle}));
  std::vector<KInt32> oldIndexes(minutiae.size()), newIndexes(oldIndexes);
  K_TRY(KFSubRecordGetMinutiaIndices(likeness->subRecords[0], order, oldIndexes.data()));
  // This inverts the permutation: oldIndexes {2, 0, 1} gives newIndexes {1, 2, 0}.
  for (KInt32 i = 0; i < count; i++) newIndexes[KSizeType(oldIndexes[KSizeType(i)])] = i;

  FmrMinutiae old;
  // Reordering reads from this copy, as entries in the list itself may already be overwritten. It
  // is the last step that can fail, so an error leaves the minutiae unsorted but whole.
  K_TRY(old.CopyFrom(*this));
  const auto reorder = [&](auto& list, const auto& oldList) {
    for (KInt32 i = 0; i < list.count; i++) list[i] = oldList[oldIndexes[KSizeType(i)]];
  };
  reorder(*this, old);
  reorder(curvatures.values, old.curvatures.values);
  reorder(gs.values, old.gs.values);
  fourNeighbors.Reorder(old.fourNeighbors, oldIndexes, newIndexes);
  eightNeighbors.Reorder(old.eightNeighbors, oldIndexes, newIndexes);
  return 0;
}

KResult FmrMinutiae::CheckUnique() const {
  return std::ranges::count(FindDuplicates(Span()), true) == 0
             ? KResult(0)
             : KErrorReportW(keFailed, u"Minutiae are not unique");
}

// The first minutia at each place stays. Slots that named a removed one become empty and are not
// redirected to the one kept.
KResult FmrMinutiae::RemoveDuplicates() { return Remove(FindDuplicates(Span())); }
