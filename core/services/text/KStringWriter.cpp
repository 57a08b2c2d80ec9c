#include "core/services/text/KStringWriter.h"

static constexpr KMethod constructors[] = {KMethodOf<KStringWriterCreate>(u"KStringWriterCreate")};

K_OBJECT_TYPE(KStringWriter, KTextWriter, .constructors = constructors)

KResult KStringWriterCreate(HKStringWriter* phWriter) {
  K_NOT_NULL(phWriter);
  return KCreate(phWriter);
}

KResult KStringWriter::Append(std::string_view text) { return narrowText.AddRange(text); }
KResult KStringWriter::Append(std::u16string_view text) { return wideText.AddRange(text); }

KResult KStringWriter::GetEncoding(KEncoding* pValue) {
  K_NOT_NULL(pValue);
  if (mode == KCharMode::None) mode = KCharMode::Wide;
  *pValue = mode == KCharMode::Ansi ? KEncoding::Default : KEncoding::Utf16;
  return 0;
}

KResult KStringWriter::ToString(HKString, HKString* phValue) {
  if (mode == KCharMode::Ansi)
    return KStringCreate(std::string_view(narrowText.begin(), KSizeType(narrowText.count)), phValue);
  return KStringCreate(std::u16string_view(wideText.begin(), KSizeType(wideText.count)), phValue);
}
