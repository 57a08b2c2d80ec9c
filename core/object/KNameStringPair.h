// A name with its text.

#pragma once

#include "core/base/KString.h"

struct KNameStringPair {
  KRef<KString> key, value;

  bool operator==(const KNameStringPair&) const = default;
};
K_DECLARE_TYPE(KNameStringPair);

KResult KNameStringPairInit(const KText& key, const KText& value, KNameStringPair* pValue);
KResult KNameStringPairCopy(const KNameStringPair* pSrcValue, KNameStringPair* pDstValue);
KResult KNameStringPairDispose(KNameStringPair* pValue);
