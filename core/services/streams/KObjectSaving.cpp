#include "core/services/streams/KObjectSaving.h"

#include "core/object/KType.h"
#include "core/services/streams/KMemoryStream.h"

static bool KnowsOnlyStreams(const KObject& object) {
  constexpr KUInt32 both = ktaSerializable | ktaMemorySerializable;
  return (object.type->declaration.abilities & both) == ktaSerializable;
}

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
  if (!KnowsOnlyStreams(*hObject)) return hObject->SaveToMemory(pBuffer, bufferSize, flags, pSize);
  KRef<KMemoryStream> stream;
  K_TRY(KMemoryStreamCreateFromMemory(pBuffer, bufferSize, KFileAccess::Write, false, stream.Out()));
  K_TRY(hObject->Save(stream, flags));
  *pSize = KSizeType(stream->position);
  return 0;
}

KResult KObjectSaveToMemoryN(HKObject hObject, KUInt32 flags, HKBuffer* phBuffer) {
  K_NOT_NULL(hObject);
  K_NOT_NULL(phBuffer);
  if (KnowsOnlyStreams(*hObject)) {
    KRef<KMemoryStream> stream;
    K_TRY(KMemoryStreamCreate(stream.Out()));
    K_TRY(hObject->Save(stream, flags));
    return KMemoryStreamGetBuffer(stream, phBuffer);
  }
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
