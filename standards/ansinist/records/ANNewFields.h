// Fields that take the place of others in a record, all together or not at all.

#pragma once

#include <vector>

#include "standards/ansinist/records/ANLayout.h"

class ANNewFields {
 public:
  explicit ANNewFields(HANRecord h) : hRecord(h) {}

  void Drop(KInt32 first, KInt32 last) { dropped.push_back({first, last}); }
  KResult Add(KInt32 number, ANTexts& texts);  // a subfield; those of a field follow each other
  KResult Add(KInt32 number, const ANLayout& layout, const void* pValue);
  KResult Exchange();

 private:
  struct Numbers {
    KInt32 first, last;
  };
  bool IsDropped(const ANField& field) const;

  HANRecord hRecord;
  std::vector<Numbers> dropped;
  std::vector<KRef<ANField>> fields;
};
