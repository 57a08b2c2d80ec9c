// The plain value types. Handles, pointers and sizes have the machine's width.

#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>

using KInt8 = signed char;
using KUInt8 = unsigned char;
using KInt16 = short;
using KUInt16 = unsigned short;
using KInt32 = int;
using KUInt32 = unsigned int;
using KInt64 = long long;
using KUInt64 = unsigned long long;
using KSizeType = std::size_t;  // another type than KUInt64, so that each has its own type record
using KSSizeType = std::ptrdiff_t;
using KSingle = float;
using KDouble = double;
using KAChar = char;      // UTF-8
using KWChar = char16_t;  // UTF-16
using KPointer = void*;

struct KBoolean {
  KInt32 value = 0;

  KBoolean() = default;
  constexpr KBoolean(bool b) : value(b) {}
  constexpr operator bool() const { return value != 0; }
};

inline constexpr KInt32 K_INT_MAX = std::numeric_limits<KInt32>::max();
inline constexpr KUInt32 K_UINT_MAX = std::numeric_limits<KUInt32>::max();
inline constexpr KSizeType K_MAX_BLOCK_SIZE = K_UINT_MAX;  // a larger block is an overflow
