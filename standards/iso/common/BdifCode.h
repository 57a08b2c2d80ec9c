// Values that stand in records under codes of their own, which may differ between two kinds of records.

#pragma once

#include <algorithm>

#include "standards/iso/common/BdifBytes.h"

struct BdifCode {
  KInt32 value, codes[2];  // -1: that kind has none
};

// Of rows with the same value or the same code, the first one counts.
struct BdifCodeTable {
  std::span<const BdifCode> rows;
  bool kind;

  KInt32 CodeOf(auto value) const {
    const auto row =
        std::ranges::find_if(rows, [&](auto& r) { return r.value == KInt32(value) && r.codes[kind] >= 0; });
    return row == rows.end() ? -1 : row->codes[kind];
  }
  KInt32 ValueOf(KUInt64 code) const {
    const auto row = std::ranges::find(rows, KInt32(code), [&](auto& r) { return r.codes[kind]; });
    return row == rows.end() ? -1 : row->value;
  }
  bool Has(auto value) const { return CodeOf(value) >= 0; }
};

auto BdifCoded(BdifCodeTable table, auto& value) {  // in one byte; an unknown code becomes -1
  return BdifPlace{1, [=, &value] { return KUInt64(KInt64(table.CodeOf(value))); },
                   [=, &value](auto code) { BdifSet(value, KUInt64(KInt64(table.ValueOf(code)))); }};
}
