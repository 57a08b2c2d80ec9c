#include "core/services/streams/KMemoryStream.h"
#include "media/sound/KXiffReader.h"
#include "media/sound/KXiffWriter.h"
#include "tests/media/sound/Sounds.h"

namespace {

Bytes BytesOf(HKMemoryStream hStream) {
  const KUInt8* p = KBufferBytes(hStream->buffer).data();
  return {p, p + hStream->length};
}

KRef<KXiffReader> Open(Bytes& bytes) {
  KRef<KMemoryStream> stream;
  KRef<KXiffReader> reader;
  EXPECT_EQ(KMemoryStreamCreateFromMemory(bytes.data(), bytes.size(), KFileAccess::Read, false, stream.Out()),
            0);
  EXPECT_PRED_FORMAT1(KTestSucceeded, KXiffReaderCreate(stream, 0, reader.Out()));
  return reader;
}

}  // namespace

TEST(KXiffTest, ChunksOfBothByteOrdersComeBack) {
  for (const KXiffType type : {KXiffType::Iff, KXiffType::Riff}) {
    KRef<KMemoryStream> stream;
    KRef<KXiffWriter> writer;
    K_OK(KMemoryStreamCreate(stream.Out()));
    K_OK(KXiffWriterCreate(stream, type, KXiffId("TEST"), 0, writer.Out()));
    K_FAILS("-7 Can not close root XIFF chunk", KXiffWriterCloseChunk(writer));
    K_FAILS("-7 Raw data writing to XIFF chunk group is not allowed", KXiffWriterWrite(writer, "", 1));
    K_FAILS("-10 chunkId specified XIFF group chunk (chunkId)",
            KXiffWriterOpenChunk(writer, KXiffId("LIST")));
    K_OK(KXiffWriterOpenChunk(writer, KXiffId("odd ")));
    K_OK(KXiffWriterWrite(writer, "abc", 3));
    K_OK(KXiffWriterCloseChunk(writer));
    K_OK(KXiffWriterOpenChunk(writer, KXiffId("next")));
    K_OK(KXiffWriterWriteUInt32(writer, 0x01020304));
    K_OK(writer.Release());  // closes it
    Bytes bytes = BytesOf(stream);
    EXPECT_EQ(bytes.size(), 36u);
    EXPECT_EQ(bytes[type == KXiffType::Iff ? 7 : 4], 28);

    const KRef<KXiffReader> reader = Open(bytes);
    EXPECT_EQ(reader->Current().groupType, KXiffId("TEST"));
    KBoolean isRead;
    KUInt32 number;
    KUInt16 half;
    K_OK(KXiffReaderReadSubchunk(reader, &isRead));
    EXPECT_EQ(reader->Current().id, KXiffId("odd "));
    K_OK(KXiffReaderReadUInt16(reader, &half));
    K_FAILS("-29 XIFF chunk size is less than expected", KXiffReaderReadUInt16(reader, &half));
    K_OK(KXiffReaderCloseChunk(reader));
    K_OK(KXiffReaderReadSubchunk(reader, &isRead));
    K_OK(KXiffReaderReadUInt32(reader, &number));
    EXPECT_EQ(number, 0x01020304u);
    K_FAILS("-7 Can not open subchunk in non-group XIFF chunk", KXiffReaderReadSubchunk(reader, &isRead));
    K_OK(KXiffReaderCloseChunk(reader));
    K_OK(KXiffReaderReadSubchunk(reader, &isRead));
    EXPECT_FALSE(isRead);
    K_FAILS("-7 Can not close root XIFF chunk", KXiffReaderCloseChunk(reader));
  }
}

TEST(KXiffTest, NoChunkReachesBeyondItsGroup) {
  const Bytes file = {'R', 'I', 'F', 'F', 16, 0, 0, 0, 'T', 'E', 'S', 'T',
                      'd', 'a', 't', 'a', 3,  0, 0, 0, 1,   2,   3,   0};
  Bytes padded = file, large = file;
  KBoolean isRead;
  KRef<KXiffReader> reader = Open(padded);
  K_OK(KXiffReaderReadSubchunk(reader, &isRead));
  K_OK(KXiffReaderCloseChunk(reader));
  K_OK(KXiffReaderReadSubchunk(reader, &isRead));  // only the pad byte is left
  EXPECT_FALSE(isRead);
  large[16] = 5;
  reader = Open(large);
  K_FAILS("-29 XIFF chunk size is less than expected", KXiffReaderReadSubchunk(reader, &isRead));
}
