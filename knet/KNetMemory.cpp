#include "knet/KNetMemory.h"

#include <tuple>
#include <utility>
#include <vector>

#include "core/base/KMemory.h"
#include "core/services/threads/KMonitor.h"

namespace {

constexpr KSizeType maxKeptSize = 64 << 20;  // of a block: whoever needs more, computes for long anyway
constexpr KSizeType alignment = 64;

using Block = std::pair<KSingle*, KSizeType>;

KMonitor lock = KMonitorReady;

std::vector<Block>& KeptBlocks() {  // never destroyed: threads may outlive static objects
  static auto& blocks = *new std::vector<Block>;
  return blocks;
}

}  // namespace

KResult KNetMemory::Take(KInt64 valueCount) {
  KSizeType needed;
  K_TRY(KArraySize(sizeof(KSingle), valueCount, &needed));
  if (needed <= maxKeptSize) {
    const KMonitorGuard guard(lock);
    if (!KeptBlocks().empty()) {
      std::tie(values, size) = KeptBlocks().back();
      KeptBlocks().pop_back();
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
  KeptBlocks().emplace_back(values, size);
}

KResult KNetMemory::FreeAll() {
  const KMonitorGuard guard(lock);
  for (const auto& [values, size] : KeptBlocks()) KMemoryAlignedFree(values);
  KeptBlocks().clear();
  return 0;
}
