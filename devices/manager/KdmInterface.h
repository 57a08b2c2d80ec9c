// What a module of devices and its host offer each other: a table of functions each way.
//
// The host plugs, unplugs, refreshes, connects and disconnects one at a time; captures run beside all that,
// and so do cancels and questions. Neither side calls the other while it holds a lock of its own lists.

#pragma once

#include "biometrics/samples/KFAttributes.h"
#include "core/services/plugins/KPlugin.h"
#include "media/image/KImage.h"

K_ENUM_SET(KDeviceType, "KDT", None = 0, BiometricDevice = 2, FScanner = 4, FingerScanner = 8,
           PalmScanner = 0x10, IrisScanner = 0x20);

using HKdmDevice = struct KdmDevice*;  // a module's record of a device: the host knows only its address

// Shows a frame of a capture. The host may change the frame's status: a final one ends the capture.
using KdmPreviewProc = KResult (*)(HKdmDevice hDevice, HKBiometric hBiometric, const HKImage* arhImages,
                                   KInt32 imageCount, KBiometricStatus* pStatus, void* pPreviewParam);

// Looks at the properties of a device on a USB port: "VID", "PID" and "MFG".
using KdmDeviceFilter = KResult (*)(HKPropertyBag hDevice, void* pParam, KBoolean* pMatches);

struct KdmHost {
  KResult (*isDeviceDriverLoaded)(const KText& driverName, KBoolean* pValue);
  KResult (*notifyDeviceAdded)(HKdmDevice hDevice, HKPlugin hPlugin, void* pOwner);
  KResult (*notifyDeviceLost)(HKdmDevice hDevice, HKPlugin hPlugin, void* pOwner);
  KResult (*notifyDeviceRemoved)(HKdmDevice hDevice, HKPlugin hPlugin, void* pOwner);
  KResult (*notifyDevicePropertyChanged)(HKdmDevice hDevice, HKPlugin hPlugin, const KText& propertyName,
                                         void* pOwner);  // since 1.3
  // Texts may be NULL: any will do.
  KResult (*isDevicePresentByName)(const KText& deviceClass, const KText& manufacturer,
                                   const KText& friendlyName, KBoolean* pValue);
  KResult (*isUsbDevicePresent)(const KText& vendorId, KdmDeviceFilter pFilter, void* pFilterParam,
                                KBoolean* pValue);  // since 1.7
};

// What a module lacks is NULL. The numbers are the places in the table.
struct KdmInterface {
  using Empty = const void*;
  using GetText = KResult (*)(HKdmDevice hDevice, HKString* phValue);

  KResult (*getSupportedDeviceTypes)(KDeviceType* pValue);  // 0
  KResult (*refreshDevices)();
  Empty empty2[4];
  KResult (*getDeviceType)(HKdmDevice hDevice, KDeviceType* pValue);  // 6
  Empty empty7;
  GetText getDeviceId, getDeviceDisplayName, getDeviceMake, getDeviceModel, getDeviceSerialNumber;  // 8
  Empty empty13[7];
  KResult (*isBiometricDeviceSpoofDetectionSupported)(HKdmDevice hDevice, KBoolean* pValue);  // 20
  KResult (*getBiometricDeviceSpoofDetection)(HKdmDevice hDevice, KBoolean* pValue);
  KResult (*setBiometricDeviceSpoofDetection)(HKdmDevice hDevice, KBoolean value, void* pPreviewParam);
  KResult (*cancelBiometricDevice)(HKdmDevice hDevice, void* pPreviewParam);  // 23
  // These two give the count, and without an array only that.
  KResult (*getFScannerSupportedImpressionTypes)(HKdmDevice hDevice, KFImpressionType* arValue,
                                                 KInt32 valueLength);
  KResult (*getFScannerSupportedPositions)(HKdmDevice hDevice, KFPosition* arValue, KInt32 valueLength);
  KResult (*captureFScanner)(HKdmDevice hDevice, HKBiometric hBiometric, KFImpressionType impressionType,
                             KFPosition position, const KFPosition* arMissingPositions,
                             KInt32 missingPositionCount, KBoolean isAutomatic, KInt32 timeoutMilliseconds,
                             const HKFAttributes* arhObjects, KInt32 objectCount, HKImage* arhImages,
                             KInt32 imagesLength, KInt32* pImageCount, KBiometricStatus* pStatus,
                             KdmPreviewProc pPreview, void* pPreviewParam);  // 26
  Empty empty27[7];
  KResult (*startBiometricDeviceSequence)(HKdmDevice hDevice);  // 34
  KResult (*endBiometricDeviceSequence)(HKdmDevice hDevice);
  KResult (*isConnectToDeviceSupported)(KBoolean* pValue);  // 36
  KResult (*getConnectToDeviceParameters)(HKParameterDescriptor** parhParameters, KInt32* pParameterCount);
  KResult (*connectToDevice)(HKPropertyBag hParameters, HKdmDevice* phDevice, void* pOwner);
  KResult (*disconnectFromDevice)(HKdmDevice hDevice, void* pOwner);
  KResult (*getDeviceProperties)(HKdmDevice hDevice, HKPropertyDescriptor** parhProperties,
                                 KInt32* pPropertyCount);  // 40
  Empty empty41[15];
};
static_assert(sizeof(KdmInterface) == 56 * sizeof(void*));
