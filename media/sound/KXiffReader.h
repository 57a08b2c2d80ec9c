// Reads a file of chunks: one is open at a time, the root first. No chunk reaches beyond its group.

#pragma once

#include "core/services/lists/KList.h"
#include "core/services/streams/KBinaryReader.h"
#include "media/sound/KXiffType.h"

struct KXiffReader final : KObject {
  struct OpenChunk : KXiffChunk {
    KUInt32 remaining = 0;  // bytes that were not read yet
  };

  KXiffType xiffType = KXiffType::Iff;
  KRef<KBinaryReader> reader;
  KListOf<OpenChunk> chunks;  // from the root to the current one
  bool isPadPending = false;  // the last closed chunk was odd

  OpenChunk& Current() const { return chunks[chunks.count - 1]; }
  KResult ReadHead(OpenChunk* pChunk);
};
using HKXiffReader = KXiffReader*;
K_DECLARE_TYPE(KXiffReader);

KResult KXiffReaderCreate(HKStream hStream, KUInt32 flags, HKXiffReader* phReader);

// Of the current chunk.
KResult KXiffReaderGetChunkId(HKXiffReader hReader, KUInt32* pValue);
KResult KXiffReaderGetChunkSize(HKXiffReader hReader, KUInt32* pValue);
KResult KXiffReaderGetGroupType(HKXiffReader hReader, KUInt32* pValue);  // 0: it is no group

KResult KXiffReaderReadSubchunk(HKXiffReader hReader, KBoolean* pIsRead);  // false: the group has no more
KResult KXiffReaderCloseChunk(HKXiffReader hReader);                       // skips what was not read

KResult KXiffReaderRead(HKXiffReader hReader, void* pBuffer, KSizeType length);
KResult KXiffReaderReadNewBuffer(HKXiffReader hReader, KSizeType length, KBuffer** phBuffer);
KResult KXiffReaderReadUInt16(HKXiffReader hReader, KUInt16* pValue);
KResult KXiffReaderReadUInt32(HKXiffReader hReader, KUInt32* pValue);
