// Markers of JPEG files: each stands behind a byte FF.

#pragma once

#include "core/base/KTypes.h"

enum JpegMarker : KUInt8 {
  jmLosslessFrame = 0xC3,
  jmHuffmanTables = 0xC4,
  jmFirstRestart = 0xD0,
  jmStartOfImage = 0xD8,
  jmEndOfImage = 0xD9,
  jmStartOfScan = 0xDA,
  jmRestartInterval = 0xDD,
  jmJfif = 0xE0,
  jmExif = 0xE1,
  jmComment = 0xFE,
};
