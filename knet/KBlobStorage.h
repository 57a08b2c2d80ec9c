// Tensors as model files store them: the dimensions, then the values, as floats, as halves or as places in a
// table of 16 or 256. In memory they are always floats.

#pragma once

#include "core/services/streams/KBinaryReader.h"
#include "core/services/streams/KBinaryWriter.h"
#include "knet/KBlob.h"

// Takes the whole payload of a data record into memory, no more than is there, and gives a reader of it.
KResult KModelOpen(HKBinaryReader hReader, KUInt32 payloadSize, HKBinaryReader* phModel);
// The count of items that take `itemSize` bytes at least: a damaged one asks for no memory.
KResult KModelReadCount(HKBinaryReader hModel, KSizeType itemSize, KInt32* pCount);

struct KBlobArena {  // the one block for all tensors of a network
  KRef<KBuffer> storage;
  KSizeType used = 0;  // bytes
};

KResult KBlobShapeRead(HKBinaryReader hModel, KBlobShape* pShape);
KResult KBlobRead(HKBinaryReader hModel, KBlobArena* pArena, HKBlob* phBlob);  // NULL: a block of its own
KResult KBlobWrite(HKBlob hBlob, HKBinaryWriter hWriter);                      // never as halves

// A single tensor, for KDataFileManagerLoadRecordW.
KResult KBlobLoadProc(HKBinaryReader hReader, KUInt32 payloadSize, HKBlob* phBlob);
