#include "devices/manager/KFScanner.h"

#include "devices/manager/KFingerCapture.h"

namespace {

constexpr KMethod methods[] = {KMethodOf<KFScannerCapture>(u"Capture"),
                               KMethodOf<KFScannerCancel>(u"Cancel")};
constexpr KMember properties[] = {
    KPropertyOf<KFScannerIsSpoofDetectionSupported>(u"IsSpoofDetectionSupported"),
    KPropertyOf<KFScannerGetSpoofDetection, KFScannerSetSpoofDetection>(u"SpoofDetection"),
};

// What the module lists for the device; a module without such a list has the one value.
template <class T>
KResult GetSupported(HKFScanner hScanner, KResult (*KdmInterface::*list)(HKdmDevice, T*, KInt32), T onlyValue,
                     T** parValues, KInt32* pValueCount) {
  K_TRY(KDeviceCheck(hScanner));
  K_NOT_NULL(parValues);
  K_NOT_NULL(pValueCount);
  const auto get = hScanner->module->*list;
  const KResult count = get ? get(hScanner->handle, nullptr, 0) : KResult(1);
  K_TRY(count);
  void* pValues;
  K_TRY(KMemoryAllocArray(KSizeType(count.code), sizeof(T), &pValues));
  T* arValues = static_cast<T*>(pValues);
  if (!get) arValues[0] = onlyValue;
  if (const KResult result = get ? get(hScanner->handle, arValues, count) : KResult(0); result < 0) {
    KMemoryFree(pValues);
    return result;
  }
  *parValues = arValues;
  *pValueCount = count;
  return 0;
}

KResult Begin(KFScanner& scanner, const std::shared_ptr<KFingerCapture>& capture) {
  const KMonitorGuard guard(scanner.lock);
  if (scanner.capture) return KErrorReportW(keInvalidOperation, u"Scanner is already capturing");
  scanner.capture = capture;
  return 0;
}

std::shared_ptr<KFingerCapture> RunningCapture(KFScanner& scanner) {  // NULL: none
  const KMonitorGuard guard(scanner.lock);
  return scanner.capture;
}

}  // namespace

K_OBJECT_TYPE(KFScanner, KDevice, .methods = methods, .properties = properties)

KResult KFScannerCapture(HKFScanner hScanner, HKFrictionRidge hSample, KInt32 timeoutMilliseconds,
                         KBiometricStatus* pStatus) {
  K_TRY(KDeviceCheck(hScanner));
  K_NOT_NULL(hSample);
  K_ARGUMENT(timeoutMilliseconds >= -1, timeoutMilliseconds, keArgumentOutOfRange, "is less than -1");
  K_NOT_NULL(pStatus);
  const KRef<KObject> manager = hScanner->manager.Get();  // stays plugged as long as this goes on
  const auto capture = std::make_shared<KFingerCapture>(*hScanner, *hSample, timeoutMilliseconds);
  K_TRY(capture->Init());
  K_TRY(Begin(*hScanner, capture));
  const KResult result = capture->Run(pStatus);
  const KMonitorGuard guard(hScanner->lock);
  hScanner->capture = nullptr;
  return result;
}

KResult KFScannerCancel(HKFScanner hScanner) {
  K_NOT_NULL(hScanner);
  const auto capture = RunningCapture(*hScanner);
  return capture ? capture->Cancel() : KResult(0);
}

KResult KFScannerGetSupportedImpressionTypes(HKFScanner hScanner, KFImpressionType** parValues,
                                             KInt32* pValueCount) {
  return GetSupported(hScanner, &KdmInterface::getFScannerSupportedImpressionTypes,
                      KFImpressionType::LiveScanPlain, parValues, pValueCount);
}

KResult KFScannerGetSupportedPositions(HKFScanner hScanner, KFPosition** parValues, KInt32* pValueCount) {
  return GetSupported(hScanner, &KdmInterface::getFScannerSupportedPositions, KFPosition::Unknown, parValues,
                      pValueCount);
}

KResult KFScannerIsSpoofDetectionSupported(HKFScanner hScanner, KBoolean* pValue) {
  K_TRY(KDeviceCheck(hScanner));
  K_NOT_NULL(pValue);
  *pValue = false;
  const auto isSupported = hScanner->module->isBiometricDeviceSpoofDetectionSupported;
  return isSupported ? isSupported(hScanner->handle, pValue) : KResult(0);
}

KResult KFScannerGetSpoofDetection(HKFScanner hScanner, KBoolean* pValue) {
  K_TRY(KDeviceCheck(hScanner));
  K_NOT_NULL(pValue);
  *pValue = false;
  const auto get = hScanner->module->getBiometricDeviceSpoofDetection;
  return get ? get(hScanner->handle, pValue) : KResult(0);
}

KResult KFScannerSetSpoofDetection(HKFScanner hScanner, KBoolean value) {
  K_TRY(KDeviceCheck(hScanner));
  const auto set = hScanner->module->setBiometricDeviceSpoofDetection;
  if (!set) return KErrorReportW(keNotSupported);
  return set(hScanner->handle, value, RunningCapture(*hScanner).get());
}
