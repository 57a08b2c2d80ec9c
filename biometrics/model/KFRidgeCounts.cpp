#include "biometrics/model/KFRidgeCounts.h"

#include <algorithm>

#include "biometrics/model/KFRecord.h"

namespace {

using Type = KFRidgeCountsType;

struct FingerForm {
  using Index = KUInt8;
  using Count = KUInt8;   // how many free neighbours follow
  using Counts = KUInt8;  // of a pair

  static KUInt32 CodeOf(KUInt8 ridgeCount) {
    return ridgeCount == 255 ? 15 : std::min<KUInt32>(ridgeCount, 14);
  }
  static Counts Join(KUInt8 first, KUInt8 second) { return Counts(CodeOf(first) << 4 | CodeOf(second)); }
  static KUInt8 First(Counts counts) { return counts >= 0xF0 ? 255 : counts >> 4; }
  static KUInt8 Second(Counts counts) { return (counts & 15) == 15 ? 255 : counts & 15; }
};

struct PalmForm {
  using Index = KUInt16;
  using Count = KUInt16;
  using Counts = KUInt16;

  static Counts Join(KUInt8 first, KUInt8 second) { return Counts(first | second << 8); }
  static KUInt8 First(Counts counts) { return KUInt8(counts); }
  static KUInt8 Second(Counts counts) { return counts >> 8; }
};

template <class Form>
constexpr KInt32 namedPairSize = 2 * sizeof(typename Form::Index) + sizeof(typename Form::Counts);

// Free neighbours may have been emptied by the removal of a minutia: those are not stored.
KInt32 FreeNeighbors(const KFNeighbors& entry, KFMinutiaNeighbor* slots) {
  const auto end = std::copy_if(entry.slots, entry.slots + entry.count, slots,
                                [](const KFMinutiaNeighbor& slot) { return slot.index != -1; });
  return KInt32(end - slots);
}

template <class Form>
KInt64 SizeOfFree(const KFSubRecord& subRecord) {
  KInt64 size = 0;
  for (const KFNeighbors& entry : subRecord.neighbors) {
    const KInt32 count =
        KInt32(std::count_if(entry.slots, entry.slots + entry.count,
                             [](const KFMinutiaNeighbor& slot) { return slot.index != -1; }));
    size += KInt32(sizeof(typename Form::Count)) + (count + 1) / 2 * namedPairSize<Form>;
  }
  return size;
}

template <class Form>
KInt64 SizeOf(const KFSubRecord& subRecord, Type type) {
  if (type == Type::Unspecified) return SizeOfFree<Form>(subRecord);
  const KInt32 pairSize =
      KFRidgeCountsTypeHasIndexes(type) ? namedPairSize<Form> : sizeof(typename Form::Counts);
  return KInt64(subRecord.minutiae.count) * (KFRidgeCountsTypeGetSectorCount(type) / 2) * pairSize;
}

template <class Form>
void WritePairs(const KFMinutiaNeighbor* slots, KInt32 count, bool areNamed, KFByteWriter& out) {
  for (KInt32 i = 0; i < count; i += 2) {
    const KFMinutiaNeighbor &first = slots[i], &second = slots[i + 1];
    if (areNamed) {
      out.Put<typename Form::Index>(typename Form::Index(first.index));
      out.Put<typename Form::Index>(typename Form::Index(second.index));
    }
    out.Put<typename Form::Counts>(
        Form::Join(first.index == -1 ? 255 : first.ridgeCount, second.index == -1 ? 255 : second.ridgeCount));
  }
}

template <class Form>
void Write(const KFSubRecord& subRecord, Type type, KFByteWriter& out) {
  const KInt32 sectorCount = KFRidgeCountsTypeGetSectorCount(type);
  const bool areNamed = KFRidgeCountsTypeHasIndexes(type);
  for (const KFNeighbors& entry : subRecord.neighbors) {
    if (type == Type::Unspecified) {
      KFMinutiaNeighbor slots[KFNeighbors::capacity + 1];
      const KInt32 count = FreeNeighbors(entry, slots);
      out.Put<typename Form::Count>(typename Form::Count(count));
      WritePairs<Form>(slots, count, true, out);
    } else {
      WritePairs<Form>(entry.slots, sectorCount, areNamed, out);
    }
  }
}

// False when an index names no minutia.
template <class Form>
bool ReadNamedPairs(KFMinutiaNeighbor* slots, KInt32 count, KInt32 minutiaCount, bool mayBeEmpty,
                    KFByteReader& in) {
  using Index = typename Form::Index;
  bool isValid = true;
  const auto read = [&](Index index, KUInt8 ridgeCount) -> KFMinutiaNeighbor {
    if (mayBeEmpty && index == Index(-1)) return {};
    isValid &= index < minutiaCount;
    return {index, ridgeCount};
  };
  for (KInt32 i = 0; i < count; i += 2) {
    const Index first = in.Get<Index>(), second = in.Get<Index>();
    const typename Form::Counts counts = in.Get<typename Form::Counts>();
    slots[i] = read(first, Form::First(counts));
    if (i + 1 < count) slots[i + 1] = read(second, Form::Second(counts));
  }
  return isValid;
}

template <class Form>
bool ReadFree(KFSubRecord& subRecord, KFByteReader& in) {
  using Count = typename Form::Count;
  for (KFNeighbors& entry : subRecord.neighbors) {
    if (in.end - in.at < KSSizeType(sizeof(Count))) return false;
    entry.count = KUInt8(in.Get<Count>());
    if (entry.count > KFNeighbors::capacity || in.end - in.at < (entry.count + 1) / 2 * namedPairSize<Form> ||
        !ReadNamedPairs<Form>(entry.slots, entry.count, subRecord.minutiae.count, false, in))
      return false;
  }
  return true;
}

template <class Form>
bool Read(KFSubRecord& subRecord, Type type, KFByteReader& in) {
  if (type == Type::Unspecified) return ReadFree<Form>(subRecord, in);
  if (in.end - in.at < SizeOf<Form>(subRecord, type)) return false;
  const KInt32 sectorCount = KFRidgeCountsTypeGetSectorCount(type);
  bool isValid = true;
  for (KFNeighbors& entry : subRecord.neighbors) {
    entry.count = sectorCount;
    if (KFRidgeCountsTypeHasIndexes(type)) {
      isValid &= ReadNamedPairs<Form>(entry.slots, sectorCount, subRecord.minutiae.count, true, in);
      continue;
    }
    for (KInt32 i = 0; i < sectorCount; i += 2) {
      const auto counts = in.Get<typename Form::Counts>();
      entry.slots[i].ridgeCount = Form::First(counts);
      entry.slots[i + 1].ridgeCount = Form::Second(counts);
    }
  }
  return isValid;
}

KInt64 Align(KInt64 size, KInt32 alignment) { return (size + alignment - 1) / alignment * alignment; }

}  // namespace

KInt64 KFRidgeCountsGetSize(const KFSubRecord& subRecord, KFRidgeCountsType type, KInt32 alignment) {
  return Align(
      subRecord.record->IsPalm() ? SizeOf<PalmForm>(subRecord, type) : SizeOf<FingerForm>(subRecord, type),
      alignment);
}

void KFRidgeCountsWrite(const KFSubRecord& subRecord, KFRidgeCountsType type, KFByteWriter& out) {
  if (type == Type::None) return;
  subRecord.record->IsPalm() ? Write<PalmForm>(subRecord, type, out)
                             : Write<FingerForm>(subRecord, type, out);
}

KResult KFRidgeCountsRead(KFSubRecord& subRecord, KFRidgeCountsType type, KInt32 alignment,
                          std::span<const KUInt8> data) {
  KFByteReader in{data.data(), data.data() + data.size()};
  const bool isValid =
      type == Type::None || (subRecord.record->IsPalm() ? Read<PalmForm>(subRecord, type, in)
                                                        : Read<FingerForm>(subRecord, type, in));
  const KInt64 size = in.at - data.data();
  return isValid && KInt64(data.size()) == Align(size, alignment) ? KResult(0) : KErrorReportW(keFormat);
}
