#include "media/capture/KMediaFramework.h"

#include <mutex>

#include "core/object/KError.h"
#include "core/services/tracing/KTraceSource.h"
#include "media/capture/windows/WindowsMediaFramework.h"

namespace {

KRef<KTraceSource> traceSource;

std::mutex lock;  // of what follows
KRef<KMediaFramework> defaultFramework;
bool isDefaultMade = false;

KResult Initialize() { return KTraceSourceCreateA(u"Media/Framework", traceSource.Out()); }

KResult Finalize() {
  const std::lock_guard guard(lock);
  isDefaultMade = false;
  KResult result = defaultFramework.Release();
  KKeepFirst(result, traceSource.Release());
  return result;
}

}  // namespace

K_OBJECT_TYPE(KMediaFramework, KObject, .attributes = KAttributes::Public | KAttributes::Abstract,
              .initialize = Initialize, .finalize = Finalize)

KResult KMediaFramework::GetSources(KMediaType, KUInt32, HKMediaSource**, KInt32*) {
  return KErrorReportW(keNotImplemented);
}
KResult KMediaFramework::CreateFileSource(HKString, KUInt32, HKMediaSource*) {
  return KErrorReportW(keNotImplemented);
}
KResult KMediaFramework::CreateUrlSource(HKString, KUInt32, HKMediaSource*) {
  return KErrorReportW(keNotImplemented);
}
KResult KMediaFramework::CreateReader(HKMediaSource, KMediaType, KUInt32, HKMediaReader*) {
  return KErrorReportW(keNotImplemented);
}

// Not with the type: the threads that a framework starts and waits for need types too.
KResult KMediaFrameworkGetDefault(HKMediaFramework* phFramework) {
  K_NOT_NULL(phFramework);
  K_TRY(KTypeOfEnsureInitialized(KMediaFrameworkTypeOf));
  const std::lock_guard guard(lock);
  if (!isDefaultMade) {
    const KResult result = WindowsMediaFrameworkCreate(defaultFramework.Out());
    if (result == keOutOfMemory) return result;  // there may be some the next time
    if (result < 0) KErrorSuppressed(result);
    isDefaultMade = true;
  }
  return KCopyOut(defaultFramework, phFramework);
}

KResult KMediaFrameworkGetAvailable(HKMediaFramework* phFramework) {
  K_TRY(KMediaFrameworkGetDefault(phFramework));
  return *phFramework ? KResult(0) : KErrorReportW(keNotSupported, u"Media framework is not available");
}

KResult KMediaFrameworkTrace(const KText& message) {
  K_TRY(KTypeOfEnsureInitialized(KMediaFrameworkTypeOf));
  return KTraceSourceTraceInformationA(traceSource, message);
}

KResult KMediaFrameworkGetSources(HKMediaFramework hFramework, KMediaType mediaType, KUInt32 flags,
                                  HKMediaSource** parhSources, KInt32* pSourceCount) {
  K_ARGUMENT_AS(parhSources, u"arhSources", keArgumentNull, "is NULL");
  K_NOT_NULL(pSourceCount);
  *parhSources = nullptr;
  *pSourceCount = 0;
  K_NOT_NULL(hFramework);
  return hFramework->GetSources(mediaType, flags, parhSources, pSourceCount);
}

KResult KMediaFrameworkCreateFileSource(HKMediaFramework hFramework, const KText& fileName, KUInt32 flags,
                                        HKMediaSource* phSource) {
  K_ARGUMENT_AS(!KStringIsNullOrEmpty(fileName), u"hFileName", keArgument, "is NULL or an empty string");
  K_NOT_NULL(phSource);
  *phSource = nullptr;
  K_NOT_NULL(hFramework);
  return hFramework->CreateFileSource(fileName, flags, phSource);
}

KResult KMediaFrameworkCreateUrlSource(HKMediaFramework hFramework, const KText& url, KUInt32 flags,
                                       HKMediaSource* phSource) {
  K_ARGUMENT_AS(!KStringIsNullOrEmpty(url), u"hUrl", keArgument, "is NULL or an empty string");
  K_NOT_NULL(phSource);
  *phSource = nullptr;
  K_NOT_NULL(hFramework);
  return hFramework->CreateUrlSource(url, flags, phSource);
}

KResult KMediaFrameworkCreateReader(HKMediaFramework hFramework, HKMediaSource hSource, KMediaType mediaType,
                                    KUInt32 flags, HKMediaReader* phReader) {
  K_NOT_NULL(hSource);
  K_NOT_NULL(phReader);
  *phReader = nullptr;
  K_NOT_NULL(hFramework);
  return hFramework->CreateReader(hSource, mediaType, flags, phReader);
}
