// Two values, the first of which names the second.

#pragma once

#include "core/object/KValue.h"

struct KKeyValuePair {
  KRef<KValue> key, value;

  bool operator==(const KKeyValuePair& other) const;  // of what the values hold
};
K_DECLARE_TYPE(KKeyValuePair);
