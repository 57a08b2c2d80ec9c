// Characters and lines of a string.

#pragma once

#include "core/services/text/KCharReader.h"

struct KStringReader final : KCharReader {
  KResult SetString(HKString hValue);

 protected:
  KResult Fill(std::string_view* pChars) override;
  KResult Fill(std::u16string_view* pChars) override;

 private:
  KRef<KString> string;
  bool isGiven = false;  // all of it, at once
};
using HKStringReader = KStringReader*;
K_DECLARE_TYPE(KStringReader);

KResult KStringReaderCreate(const KText& string, HKStringReader* phReader);
