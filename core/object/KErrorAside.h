// Leaves the thread's last error as it was, whatever fails before the end of the block.

#pragma once

#include "core/object/KError.h"

class KErrorAside {
 public:
  KErrorAside() { (void)KErrorGetLast(0, error.Out()); }
  ~KErrorAside() { (void)KErrorSetLastObject(error, kefNoCallStack); }
  KErrorAside(const KErrorAside&) = delete;
  KErrorAside& operator=(const KErrorAside&) = delete;

 private:
  KRef<KError> error;
};
