#include "media/formats/jpeg2000/Jpeg2KBoxes.h"

#include <algorithm>
#include <cstring>

static KResult Refuse(const KWChar* message) { return KErrorReportW(keFormat, message); }

KResult Jpeg2KBoxReader::ReadBytes(void* pBytes, KUInt32 size) {
  if (!boxes.empty()) {
    if (boxes.back() < size) return Refuse(u"Unexpected end of JP2 box");
    boxes.back() -= size;
  }
  return KBinaryReaderReadBytes(hReader, pBytes, size, true, nullptr);
}

KResult Jpeg2KBoxReader::ReadRest(HKBuffer* phBuffer) {
  return KBinaryReaderReadNewBuffer(hReader, std::exchange(boxes.back(), 0), false, phBuffer);
}

KResult Jpeg2KBoxReader::Begin(KUInt32* pType) {
  constexpr KUInt32 toTheEnd = 0, isLong = 1;
  KUInt32 shortLength, headerSize = 8;
  K_TRY(Read(&shortLength, pType));
  KUInt64 length = shortLength;
  if (shortLength == isLong) {
    K_TRY(Read(&length));
    if (length > K_UINT_MAX)
      return KErrorReportW(keNotSupported, u"Cannot handle JP2 box sizes higher than 2^32");
    headerSize = 16;
  } else if (shortLength == toTheEnd && !boxes.empty()) {
    length = KUInt64(boxes.back()) + headerSize;
  } else if (shortLength == toTheEnd) {
    KInt64 position, end;
    K_TRY(KStreamGetPosition(hReader->stream, &position));
    K_TRY(KStreamGetLength(hReader->stream, &end));
    length = KUInt64(std::max<KInt64>(end - position, 0)) + headerSize;
    if (length > K_UINT_MAX) return KErrorReportW(keOverflow);
  }
  if (length < headerSize) return Refuse(u"JP2 box length is less than its header");
  const KUInt32 content = KUInt32(length) - headerSize;
  if (!boxes.empty()) {
    if (boxes.back() < content) return Refuse(u"JP2 box length is greater than outter box content length");
    boxes.back() -= content;
  }
  boxes.push_back(content);
  return 0;
}

KResult Jpeg2KBoxReader::End() {
  if (boxes.back() != 0) return Refuse(u"JP2 box contains more content than expected");
  boxes.pop_back();
  return 0;
}

KResult Jpeg2KBoxReader::Skip() {
  const KUInt32 left = boxes.back();
  boxes.pop_back();
  return left > 0 ? KBinaryReaderSeek(hReader, left, KSeekOrigin::Current) : KResult(0);
}

void Jpeg2KBoxWriter::WriteNumber(KUInt32 value, KSizeType size) {
  for (; size > 0; size--) bytes.push_back(KUInt8(value >> 8 * (size - 1)));
}

void Jpeg2KBoxWriter::Begin(KUInt32 type) {
  starts.push_back(bytes.size());
  Write(0u, type);  // End knows the length
}

void Jpeg2KBoxWriter::End(KUInt32 sizeElsewhere) {
  const KSizeType start = starts.back();
  starts.pop_back();
  const KUInt32 length = KInByteOrder(KUInt32(bytes.size() - start) + sizeElsewhere, KByteOrder::BigEndian);
  std::memcpy(&bytes[start], &length, sizeof length);
}
