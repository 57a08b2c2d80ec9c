// Objects that take properties which their type doesn't declare: who sets one by a new name adds it.
//
//   KObjectSetProperty(hInfo, u"HorzResolution", KSingle(500));    (core/object/KProperty.h)

#pragma once

#include "core/object/KPropertyBag.h"
#include "platform/Lock.h"

struct KExpandableObject : KObject {
  platform::RecursiveLock lock = platform::readyLock;  // of the two below, and for derived types
  bool isLocked = false;                               // nothing changes meanwhile
  KRef<KPropertyBag> added;                            // NULL: none yet

  // The properties that both types declare, and the added ones. A clone is a new object that has copied.
  virtual KResult CopyFrom(HKObject hSrcObject);
  KResult Clone(HKObject* phClone) override;

  KResult GetPropertyValue(HKString hName, HKValue* phValue) override;
  KResult SetPropertyValue(HKString hName, HKValue hValue) override;
  KResult ResetPropertyValue(HKString hName) override;
  KResult AddRuntimeMembers(KDescriptors* pDescriptors) override;
};
using HKExpandableObject = KExpandableObject*;
K_DECLARE_TYPE(KExpandableObject);

KResult KExpandableObjectCopyFrom(HKExpandableObject hObject, HKObject hSrcObject);
KResult KExpandableObjectGetAddedProperties(HKExpandableObject hObject, HKPropertyBag* phValue);  // a copy
KResult KExpandableObjectSetIsLocked(HKExpandableObject hObject, KBoolean value);
KResult KExpandableObjectCheckChange(HKExpandableObject hObject);  // for setters: refused while it is locked
