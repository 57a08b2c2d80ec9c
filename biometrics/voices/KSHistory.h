// The last few values of something, in their order.

#pragma once

#include <algorithm>
#include <type_traits>

#include "core/base/KResult.h"

template <class T>
struct KSHistory {
  KInt32 count = 0;
  T* items = nullptr;  // room for `capacity`
  KInt32 capacity = 0;
};

template <class T>  // drops the oldest value when there is no more room
KResult KSHistoryPush(KSHistory<T>* pHistory, std::type_identity_t<T> value) {
  K_ARGUMENT_AS(pHistory, u"pParams", keArgumentNull, "is NULL");
  KSHistory<T>& h = *pHistory;
  if (h.capacity < 1) return 0;
  if (h.count == h.capacity) std::copy(h.items + 1, h.items + h.count--, h.items);
  h.items[h.count++] = value;
  return 0;
}
