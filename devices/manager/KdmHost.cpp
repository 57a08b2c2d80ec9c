#include "devices/manager/KdmHost.h"

#include "core/object/KProperty.h"
#include "devices/manager/KDeviceManager.h"
#include "platform/DeviceRegistry.h"

namespace {

KResult IsDeviceDriverLoaded(const KText& driverName, KBoolean* pValue) {
  K_NOT_NULL(pValue);
  *pValue = platform::IsDriverLoaded(std::string(KStringViewA(driverName)));
  return 0;
}

KResult NotifyDeviceAdded(HKdmDevice hDevice, HKPlugin hPlugin, void*) {
  return KDeviceManagerAddDevice(hPlugin, hDevice);
}

KResult NotifyDeviceLost(HKdmDevice hDevice, HKPlugin hPlugin, void*) {
  const KRef<KDevice> device = KDeviceManagerFindDevice(hPlugin, hDevice);
  return device ? KDeviceSetLost(device) : KResult(0);
}

KResult NotifyDeviceRemoved(HKdmDevice hDevice, HKPlugin hPlugin, void*) {
  return KDeviceManagerRemoveDevices(hPlugin, hDevice);
}

KResult NotifyDevicePropertyChanged(HKdmDevice hDevice, HKPlugin hPlugin, const KText& propertyName, void*) {
  K_NOT_NULL(hPlugin);
  const KRef<KDevice> device = KDeviceManagerFindDevice(hPlugin, hDevice);
  return device ? KObjectOnPropertyChangedW(device, propertyName) : KResult(0);
}

KResult IsDevicePresentByName(const KText& deviceClass, const KText& manufacturer, const KText& friendlyName,
                              KBoolean* pValue) {
  K_NOT_NULL(pValue);
  const std::string_view name = KStringViewA(deviceClass);
  if (name.find("USB") != name.npos && name.find("WINDOWS_PORTABLE_DEVICE") != name.npos)
    return KErrorReportW(keNotSupported, u"Device class not supported.");
  const auto holds = [](const std::string& text, const KText& part) {
    return text.find(KStringViewA(part)) != text.npos;
  };
  *pValue = false;
  for (const platform::DevicePointer& device : platform::PresentDevices())
    if ((name.empty() || device->deviceClass == name) && holds(device->maker, manufacturer) &&
        holds(device->name, friendlyName))
      *pValue = true;
  return 0;
}

KResult Matches(const platform::Device& device, KdmDeviceFilter pFilter, void* pFilterParam,
                KBoolean* pMatches) {
  KRef<KPropertyBag> properties;
  K_TRY(KPropertyBagCreate(properties.Out()));
  K_TRY(KObjectSetProperty(properties, u"VID", device.vendorId));
  K_TRY(KObjectSetProperty(properties, u"PID", device.productId));
  K_TRY(KObjectSetProperty(properties, u"MFG", device.maker));
  return pFilter(properties, pFilterParam, pMatches);
}

KResult IsUsbDevicePresent(const KText& vendorId, KdmDeviceFilter pFilter, void* pFilterParam,
                           KBoolean* pValue) {
  K_NOT_NULL(pValue);
  *pValue = false;
  for (const platform::DevicePointer& device : platform::PresentDevices()) {
    if (device->deviceClass != "USB" || (vendorId && device->vendorId != KStringViewA(vendorId))) continue;
    *pValue = true;
    if (pFilter) K_TRY(Matches(*device, pFilter, pFilterParam, pValue));
    if (*pValue) break;
  }
  return 0;
}

}  // namespace

const KdmHost kdmHost{
    .isDeviceDriverLoaded = IsDeviceDriverLoaded,
    .notifyDeviceAdded = NotifyDeviceAdded,
    .notifyDeviceLost = NotifyDeviceLost,
    .notifyDeviceRemoved = NotifyDeviceRemoved,
    .notifyDevicePropertyChanged = NotifyDevicePropertyChanged,
    .isDevicePresentByName = IsDevicePresentByName,
    .isUsbDevicePresent = IsUsbDevicePresent,
};

KResult KdmCheckInterface(const KdmInterface& module) {
  const auto count = [](auto... entries) { return (int(entries != nullptr) + ...); };
  const int spoofDetection =
      count(module.isBiometricDeviceSpoofDetectionSupported, module.getBiometricDeviceSpoofDetection,
            module.setBiometricDeviceSpoofDetection);
  const int connecting = count(module.isConnectToDeviceSupported, module.getConnectToDeviceParameters,
                               module.connectToDevice, module.disconnectFromDevice);
  const int sequence = count(module.startBiometricDeviceSequence, module.endBiometricDeviceSequence);
  const struct {
    bool isKept;
    const KWChar* message;
  } rules[] = {
      {module.getSupportedDeviceTypes != nullptr, u"GetSupportedDeviceTypes is missing"},
      {module.refreshDevices != nullptr, u"RefreshDevices is missing"},
      {module.getDeviceType != nullptr, u"GetDeviceType is missing"},
      {module.getDeviceId != nullptr, u"GetDeviceId is missing"},
      {module.getDeviceDisplayName != nullptr, u"GetDeviceDisplayName is missing"},
      {module.cancelBiometricDevice != nullptr, u"CancelBiometricDevice is missing"},
      {module.captureFScanner != nullptr, u"CaptureFScanner is missing"},
      {spoofDetection == 0 || spoofDetection == 3, u"Some spoof detection functions are missing"},
      {connecting == 0 || connecting == 4, u"Some connect to device functions are missing"},
      {sequence != 1, u"StartBiometricDeviceSequence or EndBiometricDeviceSequence is missing"},
  };
  for (const auto& rule : rules)
    if (!rule.isKept) return KErrorReportW(keArgument, rule.message);
  return 0;
}
