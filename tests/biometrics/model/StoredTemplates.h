// Bytes of stored templates, as a script puts them together.

#pragma once

#include <string_view>

#include "tests/biometrics/model/Records.h"

inline const Bytes storedFinger = {  // version 2: the right index finger, with one minutia
    'K', 'F', 'R', 40, 46, 0,   27, 244, 1, 88, 2,  244, 1, 244, 1, 2, 0, 254, 255, 0, 0, 0, 0,
    0,   0,   0,   0,  0,  255, 1,  4,   0, 81, 64, 1,   0, 0,   0, 0, 4, 0,   7,   0, 4, 0, 0};
inline const Bytes storedEmptyFinger = {  // version 2: the left index finger
    'K', 'F', 'R', 40, 42, 0, 27, 244, 1, 88, 2, 244, 1, 244, 1, 7, 0, 254, 255, 0, 0,
    0,   0,   0,   0,  0,  0, 0,  255, 0, 4,  0, 0,   0, 0,   4, 0, 7, 0,   4,   0, 0};
inline const Bytes storedPalm = {  // version 3: the left thenar, with one minutia
    'K', 'F', 'R', 51,  54,  0, 0, 0, 34, 0, 10, 35, 160, 15, 160, 15, 244, 1,
    244, 1,   0,   254, 255, 0, 0, 0, 0,  0, 0,  0,  0,   0,  0,   0,  20,  0,
    0,   0,   12,  255, 1,   0, 0, 0, 0,  0, 2,  65, 4,   3,  5,   0,  255, 255};

inline Bytes Join(std::string_view identifier, const std::vector<Bytes>& parts, KUInt8 headerSize = 10) {
  Bytes bytes(identifier.begin(), identifier.end());
  bytes.resize(headerSize);
  for (const Bytes& part : parts) bytes.insert(bytes.end(), part.begin(), part.end());
  bytes[3] = 0x10;
  bytes[4] = KUInt8(bytes.size());
  bytes[5] = KUInt8(bytes.size() >> 8);
  bytes[8] = headerSize;
  bytes[9] = KUInt8(parts.size());
  return bytes;
}

struct DamagedTemplate {
  Bytes bytes;
  int offset, value;
  const char* error;

  Bytes Damaged() const {
    Bytes damaged = bytes;
    damaged[KSizeType(offset)] = KUInt8(value);
    return damaged;
  }
};
