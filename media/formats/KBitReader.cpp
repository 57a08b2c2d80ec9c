#include "media/formats/KBitReader.h"

#include "core/object/KError.h"

KBitReader::KBitReader(HKStream stream, bool withMarkers) : hStream(stream), hasMarkers(withMarkers) {}

KInt32 KBitReader::NextByte() {
  if (next == end) {
    if (failure < 0) return -1;
    next = end = 0;
    failure = hStream->Read(buffer, hStream->canSeek ? bufferSize : 1, &end);  // what is too much goes back
    if (failure < 0 || end == 0) return -1;
  }
  return buffer[next++];
}

KInt32 KBitReader::NextDataByte() {
  const KInt32 byte = NextByte();
  if (byte != 0xFF || !hasMarkers) return byte;
  KInt32 code;
  do code = NextByte();
  while (code == 0xFF);  // more of them may fill the space before a marker
  if (code == 0) return byte;
  marker = KUInt8(std::max(code, 0));
  return -1;
}

void KBitReader::Fill() {
  while (count <= 56 && !isAtEnd) {
    const KInt32 byte = NextDataByte();
    isAtEnd = byte < 0;
    if (isAtEnd) return;
    bits |= KUInt64(byte) << (56 - count);
    count += 8;
  }
}

KResult KBitReader::NextMarker(KUInt8* pCode) {
  while (!isAtEnd) isAtEnd = NextDataByte() < 0;
  if (marker == 0) return failure < 0 ? failure : KErrorReportW(keEndOfStream);
  *pCode = marker;
  bits = count = marker = 0;
  isAtEnd = false;
  return 0;
}

KResult KBitReader::Finish() {
  if (failure < 0 || next == end) return failure;
  const KInt64 excess = KInt64(end - next);
  next = end;
  return KStreamSeek(hStream, -excess, KSeekOrigin::Current);
}
