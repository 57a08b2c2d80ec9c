#include "core/services/tracing/KTraceSettings.h"

#include <algorithm>
#include <iterator>

#include "core/services/tracing/KTrace.h"

namespace {

constexpr std::u16string_view listenerSections = u"KTrace.Listeners.";

// Of several types of events, joined.
KResult ParseEventTypes(const KText& text, KInt32* pTypes) {
  KEnumText types = KEnumLink<KTraceEventType>::text;
  types.isSet = true;
  return KEnumParse(types, text, pTypes);
}

KResult AddListenerTo(HKTraceSource hSource, HKString hListenerName) {
  KRef<KTraceListener> listener;
  K_TRY(KTraceListenersFind(hListenerName, listener.Out()));
  return listener ? KTraceSourceAddListener(hSource, listener, nullptr) : KResult(0);
}

KResult RemoveListenerFrom(HKTraceSource hSource, HKString hListenerName) {
  return KTraceSourceRemoveListener(hSource, hListenerName, nullptr);
}

KResult ClearListenersOf(HKTraceSource hSource, HKString) { return KTraceSourceClearListeners(hSource); }

void TellOf(KResult result) {
  if (result < 0) KErrorSuppressed(result);
}

}  // namespace

KResult KTraceSettings::Read(const KText& fileName) {
  KConfigurationReader reader;
  K_TRY(reader.Open(fileName));
  for (;;) {
    KConfigurationItem item;
    K_TRY(reader.Read(&item));
    switch (item) {
      case KConfigurationItem::SectionStart:
        listener = {};
        source = {};
        if (reader.Section() == u"KTrace.Listeners.Clear") TellOf(KTraceListenersClear());
        break;
      case KConfigurationItem::KeyValue:
        TellOf(TakeValue(reader));
        break;
      case KConfigurationItem::SectionEnd:
        TellOf(EndSection(reader.Section()));
        break;
      case KConfigurationItem::End:
        return 0;
    }
  }
}

void KTraceSettings::Add(KTraceSettings&& more) {
  std::move(more.sources.begin(), more.sources.end(), std::back_inserter(sources));
}

KResult KTraceSettings::TakeValue(const KConfigurationReader& reader) {
  const std::u16string_view section = reader.Section(), key = reader.Key(), value = reader.Value();
  constexpr KWChar replacement = 0xFFFD;  // of what was no text
  if (value.find(replacement) != value.npos) return KErrorReportW(keFormat);
  if (section.starts_with(listenerSections)) return TakeListenerValue(key, value);
  if (section == u"KTrace.Source") return TakeSourceValue(key, value);
  const auto set = key == u"AutoFlush"       ? KTraceSetAutoFlush
                   : key == u"UseGlobalLock" ? KTraceSetUseGlobalLock
                                             : nullptr;
  if (section != u"KTrace" || !set) return 0;
  KBoolean isOn;
  K_TRY(KBooleanParseN(value, nullptr, &isOn));
  return set(isOn);
}

KResult KTraceSettings::TakeListenerValue(std::u16string_view key, const KText& value) {
  if (key == u"Type") return KStringGet(value, listener.type.Out());
  if (key == u"Name") return KStringGet(value, listener.name.Out());
  if (key == u"FileName") return KStringGet(value, listener.fileName.Out());
  KInt32 bits;
  if (key == u"FilterEventTypes") {
    K_TRY(ParseEventTypes(value, &bits));
    listener.filter = bits;
  } else if (key == u"TraceOutputOptions") {
    K_TRY(KEnumParse(KEnumLink<KTraceOptions>::text, value, &bits));
    listener.options = KTraceOptions(bits);
  }
  return 0;
}

KResult KTraceSettings::TakeSourceValue(std::u16string_view key, const KText& value) {
  if (key == u"Name") return KStringGet(value, source.name.Out());
  if (key == u"Level") {
    KInt32 level;
    K_TRY(KEnumParse(KEnumLink<KTraceEventType>::text, value, &level));
    if (KEnumIsValid(KTraceEventType(level))) source.level = KTraceEventType(level);
    return 0;
  }
  const auto apply = key == u"AddListener"      ? AddListenerTo
                     : key == u"RemoveListener" ? RemoveListenerFrom
                     : key == u"ClearListeners" ? ClearListenersOf
                                                : nullptr;
  if (!apply) return 0;
  Entry& entry = source.entries.emplace_back();
  entry.apply = apply;
  return KStringGet(value, entry.listenerName.Out());
}

KResult KTraceSettings::EndSection(std::u16string_view section) {
  if (section == u"KTrace.Listeners.Add") return AddListener(listener);
  if (section == u"KTrace.Listeners.Edit") return EditListener(listener);
  if (section == u"KTrace.Listeners.Remove") return KTraceListenersRemoveByName(listener.name, nullptr);
  if (section == u"KTrace.Source" && !KStringIsNullOrEmpty(source.name)) sources.push_back(std::move(source));
  return 0;
}

KResult KTraceSettings::AddListener(const Listener& settings) {
  if (!settings.type) return KErrorReportW(keArgumentNull, u"pConfig->hType is NULL");
  const std::u16string_view type = KStringViewW(settings.type);
  KRef<KTraceListener> added;
  if (type == u"KDefaultTraceListener") {
    K_TRY(KDefaultTraceListenerCreate(added.Out()));
  } else if (type == u"KConsoleTraceListenerCreate") {
    K_TRY(KConsoleTraceListenerCreate(added.Out()));
  } else if (type == u"KTextWriterTraceListener") {
    KRef<KTextWriterTraceListener> writing;
    K_TRY(KTextWriterTraceListenerCreate(nullptr, writing.Out()));
    if (settings.fileName) K_TRY(KTextWriterTraceListenerSetFileName(writing, settings.fileName));
    added = writing;
  } else {
    return KErrorReportW(keFailed, u"Unknown trace listener type specified in configuration");
  }
  K_TRY(KTraceListenerSetName(added, settings.name));
  if (settings.filter) K_TRY(KTraceListenerSetFilter(added, *settings.filter));
  if (settings.options) K_TRY(KTraceListenerSetOptions(added, *settings.options));
  return KTraceListenersAdd(added, nullptr);
}

KResult KTraceSettings::EditListener(const Listener& settings) {
  KRef<KTraceListener> edited;
  K_TRY(KTraceListenersFind(settings.name, edited.Out()));
  if (!edited) return 0;
  if (settings.filter) K_TRY(KTraceListenerSetFilter(edited, *settings.filter));
  const auto hWriting = dynamic_cast<HKTextWriterTraceListener>(static_cast<HKTraceListener>(edited));
  return hWriting && settings.fileName ? KTextWriterTraceListenerSetFileName(hWriting, settings.fileName)
                                       : KResult(0);
}

bool KTraceSettings::Source::Fits(std::u16string_view sourceName) const {
  const std::u16string_view pattern = KStringViewW(name);
  return pattern.ends_with(u'*') ? sourceName.starts_with(pattern.substr(0, pattern.size() - 1))
                                 : sourceName == pattern;
}

KResult KTraceSettings::ApplyTo(HKTraceSource hSource) const {
  K_TRY(AddListenerTo(hSource, KText(u"Default")));
  const std::u16string_view name = KStringViewW(hSource->name);
  if (name.empty()) return KErrorReportW(keArgument, u"hName is NULL or an empty string", u"hName");
  for (const Source& settings : sources) {
    if (!settings.Fits(name)) continue;
    if (settings.level) K_TRY(KTraceSourceSetLevel(hSource, *settings.level));
    for (const Entry& entry : settings.entries) K_TRY(entry.apply(hSource, entry.listenerName));
    break;
  }
  return 0;
}
