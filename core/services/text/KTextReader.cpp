#include "core/services/text/KTextReader.h"

#include "core/object/KSharedObject.h"

namespace {

KResult NotImplemented() { return KErrorReportW(keNotImplemented); }

constexpr KMember properties[] = {
    KPropertyOf<KTextReaderGetNull>(u"Null"),
    KPropertyOf<KTextReaderSynchronized>(u"Synchronized"),
};

constexpr KMethod synchronizers[] = {KMethodOf<KTextReaderSynchronized>(u"KTextReaderSynchronized")};

}  // namespace

K_OBJECT_TYPE(KTextReader, KObject, .attributes = KAttributes::Public | KAttributes::Abstract,
              .properties = properties, .initialize = KSharedObject<KNullTextReader>::Create,
              .finalize = KSharedObject<KNullTextReader>::Release)
K_OBJECT_TYPE(KNullTextReader, KTextReader)
K_OBJECT_TYPE(KSyncTextReader, KTextReader, .constructors = synchronizers)

KResult KTextReader::PeekCharA(KInt32*) { return NotImplemented(); }
KResult KTextReader::PeekCharW(KInt32*) { return NotImplemented(); }
KResult KTextReader::ReadCharA(KInt32*) { return NotImplemented(); }
KResult KTextReader::ReadCharW(KInt32*) { return NotImplemented(); }
KResult KTextReader::ReadCharsA(KAChar*, KInt32, KInt32*) { return NotImplemented(); }
KResult KTextReader::ReadCharsW(KWChar*, KInt32, KInt32*) { return NotImplemented(); }
KResult KTextReader::ReadLine(HKString*) { return NotImplemented(); }
KResult KTextReader::ReadToEnd(HKString*) { return NotImplemented(); }

#define K_SYNC_READ(Name, pResult, Result)         \
  KResult KSyncTextReader::Name(Result* pResult) { \
    K_NOT_NULL(pResult);                           \
    return Call(&KTextReader::Name, pResult);      \
  }
K_SYNC_READ(PeekCharA, pValue, KInt32)
K_SYNC_READ(PeekCharW, pValue, KInt32)
K_SYNC_READ(ReadCharA, pValue, KInt32)
K_SYNC_READ(ReadCharW, pValue, KInt32)
K_SYNC_READ(ReadLine, phValue, HKString)
K_SYNC_READ(ReadToEnd, phValue, HKString)

#define K_SYNC_READ_CHARS(Name, C)                                               \
  KResult KSyncTextReader::Name(C* szBuffer, KInt32 count, KInt32* pCharsRead) { \
    K_NOT_NULL(szBuffer);                                                        \
    K_ARGUMENT(count >= 0, count, keArgumentOutOfRange, "is less than one");     \
    K_NOT_NULL(pCharsRead);                                                      \
    return Call(&KTextReader::Name, szBuffer, count, pCharsRead);                \
  }
K_SYNC_READ_CHARS(ReadCharsA, KAChar)
K_SYNC_READ_CHARS(ReadCharsW, KWChar)

KResult KTextReaderGetNull(HKTextReader* phValue) { return KSharedObject<KNullTextReader>::Get(phValue); }

KResult KTextReaderSynchronized(HKTextReader hReader, HKTextReader* phSyncReader) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(phSyncReader);
  return KSynchronize<KSyncTextReader>(hReader, phSyncReader);
}

KResult KTextReaderReadLine(HKTextReader hReader, HKString* phValue) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(phValue);
  return hReader->ReadLine(phValue);
}
