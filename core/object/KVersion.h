// Versions of standards and formats, such as 1.2, and ranges of them.

#pragma once

#include <compare>

#include "core/base/KValueText.h"

struct KVersion {
  KUInt16 value = 0;  // the major number in the high byte

  constexpr KVersion() = default;
  constexpr KVersion(KUInt8 major, KUInt8 minor) : value(KUInt16(major << 8 | minor)) {}
  constexpr KUInt8 Major() const { return KUInt8(value >> 8); }
  constexpr KUInt8 Minor() const { return KUInt8(value); }

  auto operator<=>(const KVersion&) const = default;
};
K_DECLARE_TYPE(KVersion);
K_VALUE_TEXT(KVersion, KVersion);

struct KVersionRange {
  KVersion last, first;

  constexpr KVersionRange() = default;
  constexpr KVersionRange(KVersion f, KVersion l) : last(l), first(f) {}

  bool operator==(const KVersionRange&) const = default;
};
K_DECLARE_TYPE(KVersionRange);

KResult KVersionRangeToStringN(const KVersionRange& value, const KText& format, HKString* phValue);
