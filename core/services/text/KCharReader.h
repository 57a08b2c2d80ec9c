// What the readers have in common that hold characters, narrow or wide, and take them away one by one or line
// by line. A type derived from it says where the characters come from.

#pragma once

#include "core/services/text/KCharMode.h"
#include "core/services/text/KTextReader.h"

struct KCharReader : KTextReader {
  KResult PeekCharA(KInt32* pValue) override;
  KResult PeekCharW(KInt32* pValue) override;
  KResult ReadCharA(KInt32* pValue) override;
  KResult ReadCharW(KInt32* pValue) override;
  KResult ReadCharsA(KAChar* arBuffer, KInt32 count, KInt32* pCharsRead) override;
  KResult ReadCharsW(KWChar* arBuffer, KInt32 count, KInt32* pCharsRead) override;
  KResult ReadLine(HKString* phValue) override;
  KResult ReadToEnd(HKString* phValue) override;

  virtual KResult IsAtEnd(KBoolean* pValue);

 protected:
  // More characters, which stay where they are until the next call; none: the end.
  virtual KResult Fill(std::string_view* pChars) = 0;
  virtual KResult Fill(std::u16string_view* pChars) = 0;

  KCharMode modeOfLines = KCharMode::Ansi;  // while no character has decided

 private:
  template <class C>
  std::basic_string_view<C>& Held();
  template <class C>
  KResult Refill();
  template <class C>
  KResult Hold();
  template <class C>
  KResult TakeChar(KInt32* pValue, bool isPeek);
  template <class C>
  KResult TakeChars(C* arBuffer, KInt32 count, KInt32* pCharsRead);
  template <class C>
  std::basic_string_view<C> TakePiece(bool isLine, bool* pIsWhole);
  template <class C>
  KResult TakeText(bool isLine, HKString* phValue);
  KResult ReadText(bool isLine, HKString* phValue);
  bool IsNarrow() { return (mode == KCharMode::None ? modeOfLines : mode) == KCharMode::Ansi; }

  KCharMode mode = KCharMode::None;
  std::string_view narrowChars;  // held and not taken yet: those of one kind only
  std::u16string_view wideChars;
  KRef<KString> changedChars;  // where they stand when they were held in the other kind before
  bool skipsLineFeed = false;  // it would belong to a line break that has begun with CR
};
