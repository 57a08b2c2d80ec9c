// What JPEG pictures lose on their way through a network: everything before the coded data (RFC 2435).

#pragma once

#include <span>
#include <vector>

#include "core/base/KTypes.h"

struct RtpJpegHeader {
  KUInt8 type;     // 0: half of the colours' columns; 1: and half of their rows
  KUInt8 quality;  // 1 to 99 name the usual tables
  KUInt32 width, height;
  KUInt32 restartInterval;         // 0: none
  std::span<const KUInt8> tables;  // of 64 bytes each, for brightness and colours, unless the usual ones
};

std::vector<KUInt8> RtpJpegWriteHeader(const RtpJpegHeader& header);  // empty: there are no such pictures
