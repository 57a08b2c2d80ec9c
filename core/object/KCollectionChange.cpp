#include "core/object/KCollectionChange.h"

#include "core/object/KType.h"

K_ENUM_TYPE(KCollectionChangedAction)

static KResult Raise(HKObject hObject, const KCollectionChange& change, KEvent* pEvent) {
  K_NOT_NULL(hObject);
  K_NOT_NULL(pEvent);
  return KEventRaise<KCollectionChangedProc>(pEvent, hObject, &change);
}

KResult KObjectRaiseItemAdded(HKObject hObject, KInt32 index, const void* pItem, KEvent* pEvent) {
  return Raise(hObject, {.action = KCollectionChangedAction::Add, .newIndex = index, .pNewItem = pItem},
               pEvent);
}

KResult KObjectRaiseItemRemoved(HKObject hObject, KInt32 index, const void* pItem, KEvent* pEvent) {
  return Raise(hObject, {.action = KCollectionChangedAction::Remove, .oldIndex = index, .pOldItem = pItem},
               pEvent);
}

KResult KObjectRaiseItemChanged(HKObject hObject, KInt32 index, const void* pNewItem, const void* pOldItem,
                                KEvent* pEvent) {
  return Raise(hObject, {KCollectionChangedAction::Replace, index, index, pNewItem, pOldItem}, pEvent);
}

KResult KObjectRaiseReset(HKObject hObject, KEvent* pEvent) {
  return Raise(hObject, {.action = KCollectionChangedAction::Reset}, pEvent);
}
