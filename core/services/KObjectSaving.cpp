#include "core/services/KObjectSaving.h"

KResult KObjectGetSize(HKObject hObject, KUInt32 flags, KSizeType* pSize) {
  K_NOT_NULL(hObject);
  K_NOT_NULL(pSize);
  return hObject->GetSize(flags, pSize);
}

KResult KObjectSaveToMemoryDst(HKObject hObject, void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize) {
  K_NOT_NULL(hObject);
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pSize);
  return hObject->SaveToMemory(pBuffer, bufferSize, flags, pSize);
}

KResult KObjectSaveToMemoryN(HKObject hObject, KUInt32 flags, HKBuffer* phBuffer) {
  K_NOT_NULL(hObject);
  K_NOT_NULL(phBuffer);
  KSizeType size, savedSize;
  K_TRY(hObject->GetSize(flags, &size));
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreate(size, buffer.Out()));
  K_TRY(hObject->SaveToMemory(buffer->ptr, size, flags, &savedSize));
  if (savedSize != size)
    return KErrorReportW(keFailed, u"Save and calculated size of the object do not match");
  *phBuffer = buffer.Detach();
  return 0;
}

KResult KObjectSaveManyToMemoryDst(KInt32 objectCount, const HKObject* arhObjects, KUInt32 flags,
                                   void* pBuffer, KSizeType bufferSize, KSizeType* pSize) {
  K_NOT_NEGATIVE(objectCount);
  if (objectCount > 0) K_NOT_NULL(arhObjects);
  K_NOT_NULL(pSize);
  KSizeType position = 0;
  for (KInt32 i = 0; i < objectCount; i++) {
    KSizeType size;
    K_TRY(KObjectSaveToMemoryDst(arhObjects[i], static_cast<char*>(pBuffer) + position, bufferSize - position,
                                 flags, &size));
    position += size;
  }
  *pSize = position;
  return 0;
}
