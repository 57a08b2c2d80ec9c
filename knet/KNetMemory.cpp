#include "knet/KNetMemory.h"

#include <algorithm>
#include <new>
#include <utility>

#include "core/base/KMemory.h"
#include "core/services/threads/KMonitor.h"

namespace {

constexpr KSizeType maxKeptSize = 64 << 20;  // of a block: whoever needs more, computes for long anyway
constexpr KSizeType alignment = 64;

struct Kept {  // stands in the block itself: to keep one takes no memory
  Kept* next;
  KSizeType size;
};

KMonitor lock = KMonitorReady;
Kept* lastKept;

}  // namespace

KResult KNetMemory::Take(KInt64 valueCount) {
  KSizeType needed;
  K_TRY(KArraySize(sizeof(KSingle), valueCount, &needed));
  needed = std::max(needed, sizeof(Kept));
  if (needed <= maxKeptSize) {
    const KMonitorGuard guard(lock);
    if (lastKept) {
      size = lastKept->size;
      values = reinterpret_cast<KSingle*>(std::exchange(lastKept, lastKept->next));
    }
  }
  if (size >= needed) return 0;
  KMemoryAlignedFree(std::exchange(values, nullptr));
  size = 0;
  K_TRY(KMemoryAlignedAlloc(needed, alignment, 0, reinterpret_cast<void**>(&values)));
  size = needed;
  return 0;
}

KNetMemory::~KNetMemory() {
  if (size > maxKeptSize) KMemoryAlignedFree(std::exchange(values, nullptr));
  if (!values) return;
  const KMonitorGuard guard(lock);
  lastKept = new (values) Kept{lastKept, size};
}

KResult KNetMemory::FreeAll() {
  const KMonitorGuard guard(lock);
  while (lastKept) KMemoryAlignedFree(std::exchange(lastKept, lastKept->next));
  return 0;
}
