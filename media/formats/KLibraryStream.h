// A KStream under a C library that leaves a failed call by a jump. That jump ends in Run, and what runs there
// must own nothing.

#pragma once

#include <csetjmp>

#include "core/services/streams/KStream.h"

class KLibraryStream {
 public:
  explicit KLibraryStream(HKStream stream) : hStream(stream) {}
  KLibraryStream(const KLibraryStream&) = delete;
  KLibraryStream& operator=(const KLibraryStream&) = delete;

  // Runs calls of the library. A failed one ends them all and is reported.
  template <class Calls>
  KResult Run(Calls calls) {
    return Jumps(calls) ? Report() : KResult(0);
  }

 protected:
  template <class Calls>
  bool Jumps(const Calls& calls) {
    static_assert(std::is_trivially_destructible_v<Calls>);
    if (setjmp(place)) return true;
    calls();
    return false;
  }
  [[noreturn]] void Fail(const char* text);  // jumps
  KResult Report() const;

  HKStream hStream;
  bool hasStreamFailed = false;  // its error is the thread's last one

 private:
  std::jmp_buf place;
  char message[200] = "";
};
