#include "core/object/KExpandableObject.h"

#include "core/object/KProperty.h"
#include "core/object/KTypeMembers.h"

static bool IsDeclared(HKType hType, HKString hName) {
  const KMember* pProperty = nullptr;
  return KTypeFindProperty(hType, hName, false, true, &pProperty) >= 0 && pProperty;
}

K_OBJECT_TYPE(KExpandableObject, KObject)

KResult KExpandableObject::CopyFrom(HKObject hSrcObject) {
  K_TRY(KObjectCopyProperties(this, hSrcObject));
  auto* source = dynamic_cast<HKExpandableObject>(hSrcObject);
  if (!source || source == this) return 0;
  KRef<KPropertyBag> copy;
  K_TRY(KExpandableObjectGetAddedProperties(source, copy.Out()));
  const platform::Guard guard(lock);
  K_TRY(KExpandableObjectCheckChange(this));
  added = std::move(copy);
  return 0;
}

KResult KExpandableObject::Clone(HKObject* phClone) {
  KRef<KObject> clone;
  K_TRY(KTypeCreateInstance(type, clone.Out()));
  K_TRY(static_cast<HKExpandableObject>(HKObject(clone))->CopyFrom(this));
  *phClone = clone.Detach();
  return 0;
}

KResult KExpandableObject::GetPropertyValue(HKString hName, HKValue* phValue) {
  if (IsDeclared(type, hName)) return KObject::GetPropertyValue(hName, phValue);
  const platform::Guard guard(lock);
  *phValue = nullptr;
  return added ? added->GetPropertyValue(hName, phValue) : KResult(0);
}

KResult KExpandableObject::SetPropertyValue(HKString hName, HKValue hValue) {
  if (IsDeclared(type, hName)) return KObject::SetPropertyValue(hName, hValue);
  K_TRY(OnPropertyChanging(hName));
  {
    const platform::Guard guard(lock);
    K_TRY(KExpandableObjectCheckChange(this));
    if (!added) K_TRY(KPropertyBagCreate(added.Out()));
    K_TRY(KPropertyBagSetW(added, hName, hValue));
  }
  return OnPropertyChanged(hName);
}

KResult KExpandableObject::ResetPropertyValue(HKString hName) {
  if (IsDeclared(type, hName)) return KObject::ResetPropertyValue(hName);
  K_TRY(OnPropertyChanging(hName));
  {
    const platform::Guard guard(lock);
    K_TRY(KExpandableObjectCheckChange(this));
    if (added) K_TRY(KPropertyBagRemoveW(added, hName));
  }
  return OnPropertyChanged(hName);
}

KResult KExpandableObject::AddRuntimeMembers(KDescriptors* pDescriptors) {
  const platform::Guard guard(lock);
  return added ? added->AddRuntimeMembers(pDescriptors) : KResult(0);
}

KResult KExpandableObjectCopyFrom(HKExpandableObject hObject, HKObject hSrcObject) {
  K_NOT_NULL(hObject);
  K_NOT_NULL(hSrcObject);
  return hObject->CopyFrom(hSrcObject);
}

KResult KExpandableObjectGetAddedProperties(HKExpandableObject hObject, HKPropertyBag* phValue) {
  K_NOT_NULL(hObject);
  K_NOT_NULL(phValue);
  KRef<KPropertyBag> copy;
  K_TRY(KPropertyBagCreate(copy.Out()));
  const platform::Guard guard(hObject->lock);
  if (hObject->added) copy->entries = hObject->added->entries;
  *phValue = copy.Detach();
  return 0;
}

KResult KExpandableObjectSetIsLocked(HKExpandableObject hObject, KBoolean value) {
  K_NOT_NULL(hObject);
  const platform::Guard guard(hObject->lock);
  hObject->isLocked = value;
  return 0;
}

KResult KExpandableObjectCheckChange(HKExpandableObject hObject) {
  K_NOT_NULL(hObject);
  return hObject->isLocked ? KErrorReportW(keInvalidOperation, u"KExpandableObject is locked") : KResult(0);
}
