// A failure of a thread that plays, for the next one who reads.

#pragma once

#include "core/object/KError.h"

class KMediaFailure {
 public:
  KMediaFailure() = default;  // there is none
  explicit KMediaFailure(KResult r) : result(r) { (void)KErrorGetForCode(result, error.Out()); }

  explicit operator bool() const { return result < 0; }
  KResult Throw() const { return error ? KErrorThrow(error) : result; }  // 0: there is none

 private:
  KResult result = 0;
  KRef<KError> error;  // NULL: memory was too short to tell more
};
