// What files, streams and the readers and writers on them are asked for.

#pragma once

#include <bit>

#include "core/base/KBytes.h"
#include "core/base/KEnum.h"

K_ENUM(KByteOrder, "KBO", LittleEndian = 0, BigEndian = 1);
K_ENUM(KFileAccess, "KFA", Read = 1, Write = 2, ReadWrite = 3);
K_ENUM(KFileMode, "KFM", CreateNew = 1, Create = 2, Open = 3, OpenOrCreate = 4, Truncate = 5, Append = 6);
K_ENUM(KFileShare, "KFS", None = 0, Read = 1, Write = 2, ReadWrite = 3);  // what others may do meanwhile
K_ENUM(KSeekOrigin, "KSO", Begin = 0, Current = 1, End = 2);

inline constexpr auto& KByteOrderIsValid = KEnumIsValid<KByteOrder>;
inline constexpr auto& KFileAccessIsValid = KEnumIsValid<KFileAccess>;
inline constexpr auto& KFileModeIsValid = KEnumIsValid<KFileMode>;
inline constexpr auto& KFileShareIsValid = KEnumIsValid<KFileShare>;
inline constexpr auto& KSeekOriginIsValid = KEnumIsValid<KSeekOrigin>;

KResult KIOTypesTypeOf(HKType* phType);  // groups the types above

constexpr bool KFileAccessHas(KFileAccess access, KFileAccess bit) {
  return (KInt32(access) & KInt32(bit)) != 0;
}

constexpr bool KByteOrderNeedsSwap(KByteOrder byteOrder) {
  static_assert(std::endian::native == std::endian::little);
  return byteOrder == KByteOrder::BigEndian;
}

// A number as it stands in a file of that byte order, or back.
template <class T>
T KInByteOrder(T value, KByteOrder byteOrder) {
  return KByteOrderNeedsSwap(byteOrder) ? KSwapByteOrder(value) : value;
}
