// Saving of objects to memory. A type that saves itself there is asked for its size first; one that only
// knows streams is given one over the memory.

#pragma once

#include "core/object/KBuffer.h"

KResult KObjectGetSize(HKObject hObject, KUInt32 flags, KSizeType* pSize);
KResult KObjectSaveToMemoryDst(HKObject hObject, void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize);
KResult KObjectSaveToMemoryN(HKObject hObject, KUInt32 flags, HKBuffer* phBuffer);
KResult KObjectSaveManyToMemoryDst(KInt32 objectCount, const HKObject* arhObjects, KUInt32 flags,
                                   void* pBuffer, KSizeType bufferSize, KSizeType* pSize);  // back to back
