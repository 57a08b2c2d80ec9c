// What a record's reader or check finds wrong. While findings are collected, the reader goes on where it can;
// else the first one is the error that ends it.

#pragma once

#include "core/services/lists/KList.h"

enum : KInt32 {        // levels
  bctStructure = 1,    // separators, framing, headers
  bctValue = 2,        // one field, subfield or item
  bctConsistency = 3,  // between fields, and with the record's kind
};
enum : KInt32 {  // results
  bctFailed = 1,
  bctRemark = 2,  // accepted, but worth a notice
  bctFatal = 3,   // reading can't go on
};

struct BdifConformanceTest {
  KRef<KString> text;  // what leads the message
  KInt32 fieldIndex = -1;
  KRef<KString> fieldName;
  KInt32 level = 0, result = 0;
  KRef<KString> resultMessage;

  bool operator==(const BdifConformanceTest&) const = default;
};
K_DECLARE_TYPE(BdifConformanceTest);

// A name that the finding lacks is made of the field's number and the index in it. The result is -1 after a
// fatal finding, without an error of its own.
KResult BdifConformanceTestAdd(KListOf<BdifConformanceTest>* pResults, KInt32 fieldNumber, KInt32 index,
                               const BdifConformanceTest& test);

struct BdifFinding {
  KInt32 fieldNumber = -1, index = -1;
  KInt32 level, result;
  KInt32 errorCode;  // for callers that don't collect
};
// Without collecting, it is an error that names the field.
KResult BdifConformanceTestReport(KListOf<BdifConformanceTest>* pResults, KBoolean collect,
                                  const BdifFinding& finding, const KText& message,
                                  const KText& fieldName = nullptr, const KText& text = nullptr);
