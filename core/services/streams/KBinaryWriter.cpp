#include "core/services/streams/KBinaryWriter.h"

namespace {

template <auto getBytes, class C>
KResult WriteChars(HKBinaryWriter hWriter, const C* arChars, KInt32 count) {
  K_NOT_NULL(hWriter);
  K_NOT_NEGATIVE(count);
  if (count > 0) K_NOT_NULL(arChars);
  while (count > 0) {
    KUInt8 bytes[128];
    KInt32 used;
    KSizeType size;
    K_TRY(getBytes(hWriter->encoding, arChars, count, kefLast, &used, bytes, sizeof bytes, &size));
    K_TRY(hWriter->stream->Write(bytes, size));
    arChars += used;
    count -= used;
  }
  return 0;
}

KResult HalfCharacter() { return KErrorReportW(keNotSupported, u"value is a part of a character", u"value"); }

}  // namespace

K_BINARY_END(KBinaryWriter, hWriter, phWriter, canWrite, "writing")

KResult KBinaryWriterFlush(HKBinaryWriter hWriter) {
  K_NOT_NULL(hWriter);
  return KStreamFlush(hWriter->stream);
}

KResult KBinaryWriterWriteByte(HKBinaryWriter hWriter, KUInt8 value) {
  K_NOT_NULL(hWriter);
  return KStreamWriteByte(hWriter->stream, value);
}
KResult KBinaryWriterWriteBytes(HKBinaryWriter hWriter, const void* pBuffer, KSizeType bufferSize) {
  K_NOT_NULL(hWriter);
  return KStreamWrite(hWriter->stream, pBuffer, bufferSize);
}
KResult KBinaryWriterWriteBuffer(HKBinaryWriter hWriter, KBuffer* hBuffer) {
  K_NOT_NULL(hBuffer);
  K_NOT_NULL(hWriter);
  return KStreamWriteBuffer(hWriter->stream, hBuffer);
}

KResult KBinaryWriterWriteCharA(HKBinaryWriter hWriter, KAChar value) {
  return KUInt8(value) < 0x80 ? KBinaryWriterWriteCharsA(hWriter, &value, 1) : HalfCharacter();
}
KResult KBinaryWriterWriteCharW(HKBinaryWriter hWriter, KWChar value) {
  return value < 0xD800 || value > 0xDFFF ? KBinaryWriterWriteCharsW(hWriter, &value, 1) : HalfCharacter();
}
KResult KBinaryWriterWriteCharsA(HKBinaryWriter hWriter, const KAChar* arChars, KInt32 count) {
  return WriteChars<KEncodingGetBytesA>(hWriter, arChars, count);
}
KResult KBinaryWriterWriteCharsW(HKBinaryWriter hWriter, const KWChar* arChars, KInt32 count) {
  return WriteChars<KEncodingGetBytesW>(hWriter, arChars, count);
}
