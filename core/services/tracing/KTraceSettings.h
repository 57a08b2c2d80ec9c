// What a file of trace settings says (KTrace.h shows one). Listeners and switches change at once; what
// concerns a source is kept until it is made.

#pragma once

#include <vector>

#include "core/services/text/KConfigurationReader.h"
#include "core/services/tracing/KTraceSource.h"

class KTraceSettings {
 public:
  KResult Read(const KText& fileName);
  void Add(KTraceSettings&& more);
  KResult ApplyTo(HKTraceSource hSource) const;

 private:
  struct Listener {  // of the section that is being read
    KRef<KString> type, name, fileName;
    std::optional<KInt32> filter;
    std::optional<KTraceOptions> options;
  };
  struct Entry {
    KResult (*apply)(HKTraceSource hSource, HKString hListenerName);
    KRef<KString> listenerName;
  };
  struct Source {
    KRef<KString> name;
    std::optional<KTraceEventType> level;
    std::vector<Entry> entries;

    bool Fits(std::u16string_view sourceName) const;
  };

  KResult TakeValue(const KConfigurationReader& reader);
  KResult TakeListenerValue(std::u16string_view key, const KText& value);
  KResult TakeSourceValue(std::u16string_view key, const KText& value);
  KResult EndSection(std::u16string_view section);
  static KResult AddListener(const Listener& settings);
  static KResult EditListener(const Listener& settings);

  Listener listener;
  Source source;
  std::vector<Source> sources;  // in the order of the file
};
