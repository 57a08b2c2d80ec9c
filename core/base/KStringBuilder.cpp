#include "core/base/KStringBuilder.h"

#include <algorithm>

#include "core/base/KStringOperations.h"

KResult KStringBuilder::Append(std::string_view value) {
  const auto isAscii = [](KAChar c) { return KUInt8(c) < 128; };
  const auto ascii = KSizeType(std::find_if_not(value.begin(), value.end(), isAscii) - value.begin());
  KWChar* room;
  K_TRY(Extend(ascii, &room));
  std::copy_n(value.begin(), ascii, room);
  return ascii == value.size() ? KResult(0) : Append(KToWide(value.substr(ascii)));
}

KResult KStringBuilder::Insert(KInt32 index, KWChar character, KInt32 count) {
  KWChar* room;
  K_TRY(Extend(KSizeType(count), &room));
  std::copy_backward(text + index, room, text + length);
  std::fill_n(text + index, count, character);
  return 0;
}

KResult KStringBuilder::Grow(KSizeType count) {
  const KSizeType needed = KSizeType(length) + count;
  if (needed > KSizeType(K_INT_MAX)) return KErrorReportW(keOverflow);
  const KInt32 newCapacity = KInt32(std::clamp(KSizeType(capacity) * 2, needed, KSizeType(K_INT_MAX)));
  void* pBlock = text == small ? nullptr : text;
  K_TRY(KMemoryReallocArray(sizeof(KWChar), &pBlock, newCapacity));
  if (text == small) std::copy_n(small, length, static_cast<KWChar*>(pBlock));
  text = static_cast<KWChar*>(pBlock);
  capacity = newCapacity;
  return 0;
}

void KStringBuilder::Dispose() {
  if (text != small) KMemoryFree(text);
  text = small;
  length = 0;
  capacity = smallCapacity;
}

KResult KStringBuilderInit(KStringBuilder* pStringBuilder) { return KStringBuilderDispose(pStringBuilder); }

KResult KStringBuilderDispose(KStringBuilder* pStringBuilder) {
  K_NOT_NULL(pStringBuilder);
  pStringBuilder->Dispose();
  return 0;
}

KResult KStringBuilderAppend(KStringBuilder* pStringBuilder, const KText& value) {
  K_NOT_NULL(pStringBuilder);
  return pStringBuilder->Append(KStringViewW(value));
}

KResult KStringBuilderToString(const KStringBuilder* pStringBuilder, HKString* phValue) {
  K_NOT_NULL(pStringBuilder);
  return pStringBuilder->ToString(phValue);
}

KResult KStringBuilderDetachA(KStringBuilder* pStringBuilder, KBoolean addTerminator, KAChar** parValue,
                              KInt32* pValueLength) {
  KRef<KString> text;
  K_TRY(KStringBuilderToString(pStringBuilder, text.Out()));
  K_TRY(KStringToArrayA(text, addTerminator, parValue, pValueLength));
  return KStringBuilderDispose(pStringBuilder);
}

KResult KStringBuilderDetachW(KStringBuilder* pStringBuilder, KBoolean addTerminator, KWChar** parValue,
                              KInt32* pValueLength) {
  KRef<KString> text;
  K_TRY(KStringBuilderToString(pStringBuilder, text.Out()));
  K_TRY(KStringToArrayW(text, addTerminator, parValue, pValueLength));
  return KStringBuilderDispose(pStringBuilder);
}
