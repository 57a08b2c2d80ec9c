// A value that goes by a name.

#pragma once

#include "core/object/KValue.h"

struct KNameValuePair {
  KRef<KString> name;
  KRef<KValue> value;
};
K_DECLARE_TYPE(KNameValuePair);
