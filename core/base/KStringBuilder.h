// Text in the making: it grows at its end and becomes a string. It stands by value in its owner; short texts
// need no memory of their own.

#pragma once

#include "core/base/KString.h"

class KStringBuilder {
 public:
  KStringBuilder() {}  // `small` stays raw
  ~KStringBuilder() {
    if (text != small) [[unlikely]]
      Dispose();
  }
  KStringBuilder(const KStringBuilder&) = delete;
  KStringBuilder& operator=(const KStringBuilder&) = delete;

  KResult Append(std::u16string_view value) {
    KWChar* room;
    K_TRY(Extend(value.size(), &room));
    value.copy(room, value.size());
    return 0;
  }
  KResult Append(std::string_view value);
  KResult Append(KWChar character, KInt32 count = 1) { return Insert(length, character, count); }
  KResult Insert(KInt32 index, KWChar character, KInt32 count);

  // `count` more characters, for the caller to fill.
  KResult Extend(KSizeType count, KWChar** ppRoom) {
    if (count > KSizeType(capacity - length)) [[unlikely]]
      K_TRY(Grow(count));
    *ppRoom = text + length;
    length += KInt32(count);
    return 0;
  }
  void Truncate(KInt32 newLength) { length = newLength; }  // the memory stays for what follows
  void Dispose();

  KInt32 Length() const { return length; }
  std::u16string_view View() const { return {text, KSizeType(length)}; }
  KResult ToString(HKString* phValue) const { return KStringCreate(View(), phValue); }

 private:
  KResult Grow(KSizeType count);

  static constexpr KInt32 smallCapacity = 128;
  KWChar* text = small;
  KInt32 length = 0, capacity = smallCapacity;
  KWChar small[smallCapacity];
};

KResult KStringBuilderInit(KStringBuilder* pStringBuilder);
KResult KStringBuilderDispose(KStringBuilder* pStringBuilder);
inline constexpr auto& KStringBuilderDisposeA = KStringBuilderDispose;
KResult KStringBuilderAppend(KStringBuilder* pStringBuilder, const KText& value);
KResult KStringBuilderToString(const KStringBuilder* pStringBuilder, HKString* phValue);

// The text as an array that is the caller's from now on; the builder is empty afterwards.
KResult KStringBuilderDetachA(KStringBuilder* pStringBuilder, KBoolean addTerminator, KAChar** parValue,
                              KInt32* pValueLength);
KResult KStringBuilderDetachW(KStringBuilder* pStringBuilder, KBoolean addTerminator, KWChar** parValue,
                              KInt32* pValueLength);
