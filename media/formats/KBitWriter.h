// Bits of coded pixels to a stream, the highest of each byte first. As JPEG and WSQ files have it, a byte FF
// gets a 00 behind it, and the last byte is filled with ones.

#pragma once

#include "core/services/streams/KStream.h"
#include "media/formats/KHuffmanTable.h"

class KBitWriter {
 public:
  explicit KBitWriter(HKStream stream) : hStream(stream) {}

  void Write(KUInt32 value, KInt32 size) {  // the lowest 32 bits or fewer, all above them 0
    bits = bits << size | value;
    count += size;
    while (count >= 8) WriteByte(KUInt8(bits >> (count -= 8)));
  }
  void Write(KHuffmanCode code) { Write(code.bits, code.length); }

  KResult Finish();  // tells as well whether the stream took all

 private:
  void WriteByte(KUInt8 value) {
    if (size + 2 > bufferSize) Flush();
    buffer[size++] = value;
    if (value == 0xFF) buffer[size++] = 0;
  }
  void Flush();

  static constexpr KInt32 bufferSize = 8192;
  HKStream hStream;
  KUInt64 bits = 0;  // the lowest ones are still to be written
  KInt32 count = 0;
  KResult failure;
  KInt32 size = 0;
  KUInt8 buffer[bufferSize];
};
