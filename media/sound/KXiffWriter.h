// Writes a file of chunks to a stream that can seek: sizes are filled in when their chunks are closed. The
// end of the writer closes what is open, so that a file is complete when the last reference has gone.

#pragma once

#include "core/services/lists/KList.h"
#include "core/services/streams/KBinaryWriter.h"
#include "media/sound/KXiffType.h"

struct KXiffWriter final : KObject {
  KXiffType xiffType = KXiffType::Iff;
  KRef<KBinaryWriter> writer;
  KListOf<KXiffChunk> chunks;  // from the root to the current one
  bool isPadPending = false;   // the last closed chunk was odd

  KResult Close() override;

  KXiffChunk& Current() const { return chunks[chunks.count - 1]; }
  KResult Open(KUInt32 id, KUInt32 groupType);
  KResult CloseCurrent();
};
using HKXiffWriter = KXiffWriter*;
K_DECLARE_TYPE(KXiffWriter);

KResult KXiffWriterCreate(HKStream hStream, KXiffType xiffType, KUInt32 groupType, KUInt32 flags,
                          HKXiffWriter* phWriter);
KResult KXiffWriterOpenChunk(HKXiffWriter hWriter, KUInt32 chunkId);  // of data
KResult KXiffWriterCloseChunk(HKXiffWriter hWriter);

KResult KXiffWriterWrite(HKXiffWriter hWriter, const void* pBuffer, KSizeType length);
KResult KXiffWriterWriteUInt16(HKXiffWriter hWriter, KUInt16 value);
KResult KXiffWriterWriteUInt32(HKXiffWriter hWriter, KUInt32 value);
