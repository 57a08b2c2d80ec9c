// Bits of coded pixels in a stream, the highest of each byte first.
//
// The data of JPEG and WSQ files end at a marker, which is a byte FF and its code; a byte FF of theirs has a
// 00 behind it, which doesn't count. Other data end with the stream.

#pragma once

#include "core/services/streams/KStream.h"
#include "media/formats/KHuffmanTable.h"

class KBitReader {
 public:
  KBitReader(HKStream stream, bool withMarkers);

  // Up to 16 bits. Negative, here and below: the data end before.
  KInt32 Read(KInt32 size) {
    if (count < size) Fill();
    if (count < size) return -1;
    const KInt32 value = KInt32(bits >> 1 >> (63 - size));
    Drop(size);
    return value;
  }

  KInt32 ReadSymbol(const KHuffmanDecoder& decoder) {  // negative as well for bits that are no code
    if (count < KHuffmanTable::maxLength) Fill();
    const KHuffmanDecoder::Match match = decoder.Find(KUInt16(bits >> 48));
    if (match.length > count) return -1;
    Drop(match.length);
    return match.symbol;
  }

  bool IsAtEnd() const { return isAtEnd && count < KHuffmanTable::maxLength; }  // too few bits for a code

  // The code of the marker behind the data; what is left of them is skipped. Then reading goes on behind it.
  KResult NextMarker(KUInt8* pCode);

  // Leaves the stream behind the marker; without one, up to 8 bytes behind the bits that were read.
  KResult Finish();

 private:
  void Drop(KInt32 size) {
    bits <<= size;
    count -= size;
  }
  void Fill();
  KInt32 NextByte();  // negative: there is none
  KInt32 NextDataByte();

  static constexpr KInt32 bufferSize = 8192;
  HKStream hStream;
  bool hasMarkers;
  KUInt64 bits = 0;  // from the highest on; below them all is 0
  KInt32 count = 0;
  bool isAtEnd = false;
  KUInt8 marker = 0;            // that ended the data
  KResult failure;              // of the stream
  KSizeType next = 0, end = 0;  // of what the buffer holds
  KUInt8 buffer[bufferSize];
};
