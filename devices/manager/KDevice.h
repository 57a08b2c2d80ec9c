// A device that a module has announced. It stays what it is when the device goes, but then does nothing more.

#pragma once

#include "devices/manager/KdmInterface.h"

struct KDevice : KObject {
  KWeakReference manager;
  KRef<KPlugin> plugin;
  const KdmInterface* module = nullptr;
  HKdmDevice handle = nullptr;
  KDeviceType deviceType = KDeviceType::None;
  KRef<KString> id, displayName, make, model, serialNumber;
  std::atomic<bool> isAvailable{false};
  bool isConnected = false;                        // by the program, which may disconnect it
  std::vector<KRef<KPropertyDescriptor>> members;  // that its module gave it

  KResult GetOwner(HKObject* phOwner) override;
  KResult GetPropertyValue(HKString hName, HKValue* phValue) override;
  KResult SetPropertyValue(HKString hName, HKValue hValue) override;
  KResult AddRuntimeMembers(KDescriptors* pDescriptors) override;
};
using HKDevice = KDevice*;
K_DECLARE_TYPE(KDevice);

KResult KDeviceGetDeviceType(HKDevice hDevice, KDeviceType* pValue);
KResult KDeviceGetId(HKDevice hDevice, HKString* phValue);  // the same whenever it is plugged in
KResult KDeviceGetDisplayName(HKDevice hDevice, HKString* phValue);
KResult KDeviceGetMake(HKDevice hDevice, HKString* phValue);
KResult KDeviceGetModel(HKDevice hDevice, HKString* phValue);
KResult KDeviceGetSerialNumber(HKDevice hDevice, HKString* phValue);  // NULL: not known
KResult KDeviceGetPlugin(HKDevice hDevice, HKPlugin* phValue);
KResult KDeviceIsAvailable(HKDevice hDevice, KBoolean* pValue);  // false once it has gone

// ---- For the device manager ----

KResult KDeviceInit(HKDevice hDevice, HKObject hManager, HKPlugin hPlugin, HKdmDevice handle);
KResult KDeviceCheck(HKDevice hDevice);  // before a call of its module
KResult KDeviceSetLost(HKDevice hDevice);

// ---- For modules ----

// A property that the module's devices have. Without a setter it is read-only.
using KDeviceGetValueProc = KResult (*)(HKdmDevice hDevice, HKValue* phValue, void* pParam);
using KDeviceSetValueProc = KResult (*)(HKdmDevice hDevice, HKValue hValue, void* pParam);
KResult KDevicePropertyDescriptorCreate(KTypeArgument hOwnerType, const KText& name, KTypeArgument hValueType,
                                        KAttributes attributes, HKCallback hGetValue, HKCallback hSetValue,
                                        HKPropertyDescriptor* phProperty);
