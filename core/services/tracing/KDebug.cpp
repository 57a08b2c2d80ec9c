#include "core/services/tracing/KDebug.h"

#include "core/object/KError.h"
#include "core/object/KType.h"
#include "platform/System.h"

namespace {

struct Level {
  KTraceEventType type;
  const KWChar* word;
};

constexpr Level levels[] = {{KTraceEventType::Critical, u"CRITICAL"},
                            {KTraceEventType::Error, u"ERROR"},
                            {KTraceEventType::Warning, u"WARNING"},
                            {KTraceEventType::Information, u"INFORMATION"},
                            {KTraceEventType::Verbose, u"VERBOSE"}};

const KWChar* WordOf(KTraceEventType type) {
  for (const Level& level : levels)
    if (level.type == type) return level.word;
  return nullptr;
}

}  // namespace

K_STATIC_TYPE(KDebug)
K_ENUM_TYPE(KTraceEventType)

std::u16string KDebugGetLine(KTraceEventType level, HKString hCategory, HKString hText) {
  const KWChar* word = WordOf(level);
  std::u16string line = std::u16string(word ? word : u"OTHER") + u": ";
  if (!KStringIsNullOrEmpty(hCategory)) line += std::u16string(KStringViewW(hCategory)) + u": ";
  return line + std::u16string(KStringViewW(hText)) + u"\r\n";
}

KResult KDebugWrite(const KText& text) {
  const std::string_view bytes = KStringViewA(text);
  if (const auto error = platform::WriteDebugOutput(bytes.data(), bytes.size()))
    return KErrorReportWin32W(error, nullptr, nullptr, u"   at WriteConsoleW\r\n");
  return 0;
}

KResult KDebugWriteFormatV(const KText& format, KFormatArguments arguments) {
  KRef<KString> text;
  K_TRY(KStringFormatVN(text.Out(), format, arguments));
  return KDebugWrite(text);
}

KResult KDebugWriteLevelV(KTraceEventType level, const KText& category, const KText& format,
                          KFormatArguments arguments) {
  K_VALID_ENUM(level);
  if (!WordOf(level)) return KErrorReportW(keNotImplemented);
  KRef<KString> text;
  K_TRY(KStringFormatVN(text.Out(), format, arguments));
  return KDebugWrite(KDebugGetLine(level, category, text));
}

void KDebugWriteLevelRaw(KInt32 level, const KText& category, const KText& text) {
  (void)KDebugOutputW(KDebugGetLine(KTraceEventType(level), category, text).c_str());
}

bool KDebugOutputA(const KAChar* szText) {
  return platform::WriteDebugOutput(szText, std::char_traits<KAChar>::length(szText)) == 0;
}

bool KDebugOutputW(const KWChar* szText) { return KDebugOutputA(KToNarrow(szText).c_str()); }
