// Packets as cameras send them.

#pragma once

#include <string>
#include <vector>

#include "core/base/KTypes.h"

inline std::string RtpBytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

struct RtpPacketMaker {
  int payloadType;
  KUInt32 number = 0xFFFE, timeStamp = 0xFFFFF000;  // both soon begin again

  std::string Make(const std::string& payload, bool isLast = true) {
    std::string packet = RtpBytes({0x80, payloadType | (isLast ? 0x80 : 0), int(number >> 8), int(number)});
    for (int shift : {24, 16, 8, 0}) packet += char(timeStamp >> shift);
    packet += "cam1" + payload;
    number = (number + 1) & 0xFFFF;
    if (isLast) timeStamp += 3600;  // 40 ms
    return packet;
  }
};
