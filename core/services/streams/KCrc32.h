// The CRC-32 of a block of bytes (that of zip and PNG).

#pragma once

#include "core/services/streams/KHash.h"

inline KUInt32 KCrc32Compute(const void* pData, KUInt32 length) {  // 0 for no data
  KHashContext context;
  KUInt32 crc = 0;
  if (!pData || KHashInit(&context, khtCrc32, nullptr, 0) < 0 || KHashUpdate(&context, pData, length) < 0 ||
      KHashFinish(&context, &crc, sizeof crc) < 0)
    return 0;
  return crc;
}
