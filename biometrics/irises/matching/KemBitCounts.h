// Counts the bits in which rows of codes differ, many at a time.

#pragma once

#include "core/base/KTypes.h"

inline constexpr KInt32 kemColumnCount = 16;  // of a row, whether these are bytes or groups of four

// Rows of 16 bytes, at most 31 of them: for each column of bytes.
void KemCountByteDifferences(const KUInt8* pRows1, const KUInt8* pRows2, KInt32 rowCount, KUInt8* arCounts);
// Rows of 64 bytes, at most 32 of them: for each column of four bytes.
void KemCountGroupDifferences(const KUInt8* pRows1, const KUInt8* pRows2, KInt32 rowCount, KUInt32* arCounts);
