// Characters and lines from anywhere, narrow (A) or wide (W).
//
// The end is no failure: a character is -1 then, a text NULL, and a count 0. A line ends at CR, LF or both.

#pragma once

#include "core/services/threads/KSynchronized.h"

struct KTextReader : KObject {
  static constexpr const KWChar* isNullMessage = u"hReader is NULL";

  virtual KResult PeekCharA(KInt32* pValue);  // the next character, which stays
  virtual KResult PeekCharW(KInt32* pValue);
  virtual KResult ReadCharA(KInt32* pValue);
  virtual KResult ReadCharW(KInt32* pValue);
  virtual KResult ReadCharsA(KAChar* arBuffer, KInt32 count, KInt32* pCharsRead);  // fewer only at the end
  virtual KResult ReadCharsW(KWChar* arBuffer, KInt32 count, KInt32* pCharsRead);
  virtual KResult ReadLine(HKString* phValue);  // without its line break
  virtual KResult ReadToEnd(HKString* phValue);
};
using HKTextReader = KTextReader*;
K_DECLARE_TYPE(KTextReader);

// A reader that has nothing, of any type.
template <class Base>
struct KNullReaderOf : Base {
  KResult PeekCharA(KInt32* pValue) override { return Tell(pValue, -1); }
  KResult PeekCharW(KInt32* pValue) override { return Tell(pValue, -1); }
  KResult ReadCharA(KInt32* pValue) override { return Tell(pValue, -1); }
  KResult ReadCharW(KInt32* pValue) override { return Tell(pValue, -1); }
  KResult ReadCharsA(KAChar*, KInt32, KInt32* pCharsRead) override { return TellCount(pCharsRead); }
  KResult ReadCharsW(KWChar*, KInt32, KInt32* pCharsRead) override { return TellCount(pCharsRead); }
  KResult ReadLine(HKString* phValue) override { return KStringGet(nullptr, phValue); }
  KResult ReadToEnd(HKString* phValue) override { return KStringGet(nullptr, phValue); }

 private:
  static KResult Tell(KInt32* pValue, KInt32 value) {
    K_NOT_NULL(pValue);
    *pValue = value;
    return 0;
  }
  static KResult TellCount(KInt32* pCharsRead) {
    K_NOT_NULL(pCharsRead);
    *pCharsRead = 0;
    return 0;
  }
};
using KNullTextReader = KNullReaderOf<KTextReader>;
K_DECLARE_TYPE(KNullTextReader);

struct KSyncTextReader final : KSynchronizedOf<KTextReader> {
  KResult PeekCharA(KInt32* pValue) override;
  KResult PeekCharW(KInt32* pValue) override;
  KResult ReadCharA(KInt32* pValue) override;
  KResult ReadCharW(KInt32* pValue) override;
  KResult ReadCharsA(KAChar* szBuffer, KInt32 count, KInt32* pCharsRead) override;
  KResult ReadCharsW(KWChar* szBuffer, KInt32 count, KInt32* pCharsRead) override;
  KResult ReadLine(HKString* phValue) override;
  KResult ReadToEnd(HKString* phValue) override;
};
K_DECLARE_TYPE(KSyncTextReader);

KResult KTextReaderGetNull(HKTextReader* phValue);  // the one of the process
KResult KTextReaderSynchronized(HKTextReader hReader, HKTextReader* phSyncReader);
KResult KTextReaderReadLine(HKTextReader hReader, HKString* phValue);
