// Checksums and hashes, of a whole block or of bytes as they come.

#pragma once

#include "core/base/KBase64.h"
#include "core/object/KBuffer.h"

enum : KInt32 {   // types
  khtCrc16 = 0,   // CCITT-FALSE
  khtCrc32 = 1,   // that of zip and PNG
  khtCrc32C = 2,  // Castagnoli's
  khtMurmur2 = 3,
};

struct KHashContext {
  KInt32 state = -1;  // which algorithm runs; -1: finished
  KUInt32 value = 0;
};
KResult KHashTypeOf(HKType* phType);

// A seed takes the place of the initial value, byte by byte.
KResult KHashInit(KHashContext* pContext, KInt32 type, const void* pSeed, KSizeType seedSize);
KResult KHashUpdate(KHashContext* pContext, const void* pBuffer, KSizeType length);
KResult KHashFinish(KHashContext* pContext, void* pResult, KSizeType resultSize);

KResult KHashBufferCrc16(const void* pBuffer, KSizeType length, KInt32* pResult);
KResult KHashBufferMurmur2(const void* pBuffer, KSizeType length, KUInt32 seed, KUInt32* pResult);

KResult KHashBase64Encode(HKBuffer hBuffer, HKString* phValue);
KResult KHashBase64Decode(const KText& hBase64Hash, HKBuffer* phBuffer);
inline constexpr auto& KHashBase64DecodeCharsW = KBase64DecodeCharsW;
