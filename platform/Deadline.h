// How long several waits may take together.

#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/System.h"

namespace platform {

class Deadline {
 public:
  explicit Deadline(std::int32_t milliseconds)  // -1: without limit
      : end(milliseconds < 0 ? -1 : MonotonicTime() + milliseconds * 1000000LL) {}

  std::int32_t Left() const {  // milliseconds, rounded up: an early end would be asked again, over and over
    if (end < 0) return -1;
    return std::int32_t(std::max<std::int64_t>(end - MonotonicTime() + 999999, 0) / 1000000);
  }

 private:
  std::int64_t end;
};

}  // namespace platform
