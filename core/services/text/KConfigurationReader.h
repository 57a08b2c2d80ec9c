// Settings from a text file, item by item:
//
//   # a comment, as behind ";"
//   [Section]
//   Key = value

#pragma once

#include "core/services/text/KTextReader.h"

enum class KConfigurationItem { KeyValue = 1, SectionStart = 2, SectionEnd = 3, End = 4 };

class KConfigurationReader {
 public:
  KResult Open(const KText& fileName);
  void Open(HKTextReader hReader) { reader = hReader; }
  KResult Read(KConfigurationItem* pItem);

  // Of the last item.
  std::u16string_view Section() const { return section; }  // empty before the first one
  std::u16string_view Key() const { return key; }
  std::u16string_view Value() const { return value; }  // empty in a line without "="

 private:
  KRef<KTextReader> reader;
  std::u16string section, nextSection, key, value;
  bool isInSection = false, hasNextSection = false;
};
