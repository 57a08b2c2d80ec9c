#include "core/services/text/KStringReader.h"

#include "core/object/KType.h"

K_OBJECT_TYPE(KStringReader, KTextReader)

KResult KStringReaderCreate(const KText& string, HKStringReader* phReader) {
  K_NOT_NULL(phReader);
  KRef<KStringReader> reader;
  K_TRY(KCreate(reader.Out()));
  K_TRY(reader->SetString(string));
  *phReader = reader.Detach();
  return 0;
}

KResult KStringReader::SetString(HKString hValue) {
  modeOfLines = KCharModeOfString(hValue);
  return KStringGet(hValue, string.Out());
}

KResult KStringReader::Fill(std::string_view* pChars) {
  if (!std::exchange(isGiven, true)) *pChars = KStringViewA(string);
  return 0;
}

KResult KStringReader::Fill(std::u16string_view* pChars) {
  if (!std::exchange(isGiven, true)) *pChars = KStringViewW(string);
  return 0;
}
