// Handle variables that several threads read and replace. The lowest bit marks one as busy while a reader
// takes its reference, so that no writer releases the value under its hands.

#pragma once

#include <atomic>
#include <thread>

#include "core/base/KResult.h"

template <class T>
class KSharedVariable {
 public:
  explicit KSharedVariable(T** phVariable) : variable(*reinterpret_cast<std::uintptr_t*>(phVariable)) {}

  // `take(value)` references a value that is not NULL; nobody replaces it meanwhile.
  template <class Take>
  KResult Get(Take take) {
    std::uintptr_t value;
    do {
      value = WaitWhileBusy();
      if (!value) return take(nullptr);
    } while (!variable.compare_exchange_weak(value, value | busy, std::memory_order_acquire));
    const KResult result = take(reinterpret_cast<T*>(value));
    variable.store(value, std::memory_order_release);
    return result;
  }

  T* Exchange(T* h) {  // the old value, whose reference is now the caller's
    std::uintptr_t old;
    do old = WaitWhileBusy();
    while (
        !variable.compare_exchange_weak(old, reinterpret_cast<std::uintptr_t>(h), std::memory_order_acq_rel));
    return reinterpret_cast<T*>(old);
  }

  bool Remove(T* h) {  // only while it is this value, whose reference is now the caller's
    std::uintptr_t value;
    do {
      value = WaitWhileBusy();
      if (value != reinterpret_cast<std::uintptr_t>(h)) return false;
    } while (!variable.compare_exchange_weak(value, 0, std::memory_order_acq_rel));
    return true;
  }

 private:
  static constexpr std::uintptr_t busy = 1;

  std::uintptr_t WaitWhileBusy() {
    std::uintptr_t value;
    while ((value = variable.load(std::memory_order_acquire)) & busy) std::this_thread::yield();
    return value;
  }

  std::atomic_ref<std::uintptr_t> variable;
};
