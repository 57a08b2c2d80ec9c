// Saving of objects to memory, through what their types say of their size and bytes.

#pragma once

#include "core/object/KBuffer.h"

KResult KObjectGetSize(HKObject hObject, KUInt32 flags, KSizeType* pSize);
KResult KObjectSaveToMemoryDst(HKObject hObject, void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                               KSizeType* pSize);
KResult KObjectSaveToMemoryN(HKObject hObject, KUInt32 flags, HKBuffer* phBuffer);
KResult KObjectSaveManyToMemoryDst(KInt32 objectCount, const HKObject* arhObjects, KUInt32 flags,
                                   void* pBuffer, KSizeType bufferSize, KSizeType* pSize);  // back to back
