#include "core/services/streams/KHash.h"

#include <zlib.h>

#include <array>
#include <cstring>

#include "core/object/KType.h"
#include "core/services/streams/KCrc32C.h"
#include "core/services/system/KProcessorInfo.h"

namespace {

constexpr auto crc16Table = [] {
  std::array<KUInt16, 256> table{};
  for (KUInt32 byte = 0; byte < 256; byte++) {
    KUInt32 value = byte << 8;
    for (int bit = 0; bit < 8; bit++) value = value & 0x8000 ? value << 1 ^ 0x1021 : value << 1;
    table[byte] = KUInt16(value);
  }
  return table;
}();

KUInt32 Crc16(KUInt32 value, const void* pData, KSizeType length) {
  const KUInt8* p = static_cast<const KUInt8*>(pData);
  for (; length > 0; p++, length--) value = (value << 8 & 0xFFFF) ^ crc16Table[value >> 8 ^ *p];
  return value;
}

KUInt32 Crc32(KUInt32 value, const void* pData, KSizeType length) {
  return length > 0 ? ~KUInt32(crc32_z(~value, static_cast<const Bytef*>(pData), length)) : value;
}

KUInt32 Murmur2(KUInt32 seed, const void* pData, KSizeType length) {
  constexpr KUInt32 multiplier = 0x5BD1E995;
  const KUInt8* p = static_cast<const KUInt8*>(pData);
  KUInt32 hash = seed ^ KUInt32(length);
  for (; length >= 4; p += 4, length -= 4) {
    KUInt32 block;
    std::memcpy(&block, p, sizeof block);
    block *= multiplier;
    hash = hash * multiplier ^ (block ^ block >> 24) * multiplier;
  }
  if (length > 0) {
    KUInt32 tail = 0;
    std::memcpy(&tail, p, length);
    hash = (hash ^ tail) * multiplier;
  }
  hash = (hash ^ hash >> 13) * multiplier;
  return hash ^ hash >> 15;
}

struct Algorithm {
  KChecksumProc update;
  KSizeType valueSize;
  KUInt32 initialValue, finalMask;
};
enum : KInt32 { crc32CByTable = 3, crc32CByProcessor = 6 };
constexpr Algorithm algorithms[] = {
    // by state
    {},
    {Crc16, 2, 0xFFFF, 0},
    {Crc32, 4, 0xFFFFFFFF, 0xFFFFFFFF},
    {KCrc32CByTable, 4, 0xFFFFFFFF, 0xFFFFFFFF},
    {Murmur2, 4, 0, 0},
    {},
    {KProcessorCrc32CUpdate, 4, 0xFFFFFFFF, 0xFFFFFFFF},
};

const Algorithm* AlgorithmOf(const KHashContext& context) {  // NULL: none runs
  const bool isKnown = context.state > 0 && context.state < KInt32(std::size(algorithms));
  return isKnown && algorithms[context.state].update ? &algorithms[context.state] : nullptr;
}

}  // namespace

K_STATIC_TYPE(KHash)

KResult KHashInit(KHashContext* pContext, KInt32 type, const void* pSeed, KSizeType seedSize) {
  K_NOT_NULL(pContext);
  if (seedSize > 0) K_NOT_NULL(pSeed);
  K_ARGUMENT(type >= khtCrc16 && type <= khtMurmur2, type, keArgumentEnum, "is an invalid enum value");
  KInt32 state = type + 1;
  if (type == khtCrc32C) {
    KBoolean isSupported;
    K_TRY(KProcessorInfoIsSupported(kpfCrc32, &isSupported));
    state = isSupported ? crc32CByProcessor : crc32CByTable;
  }
  const Algorithm& algorithm = algorithms[state];
  K_ARGUMENT(seedSize == 0 || seedSize == algorithm.valueSize, seedSize, keArgumentOutOfRange,
             "is out of range");
  *pContext = {state, seedSize > 0 ? 0 : algorithm.initialValue};
  if (seedSize > 0) std::memcpy(&pContext->value, pSeed, seedSize);
  return 0;
}

KResult KHashUpdate(KHashContext* pContext, const void* pBuffer, KSizeType length) {
  K_NOT_NULL(pContext);
  if (length > 0) K_NOT_NULL(pBuffer);
  const Algorithm* pAlgorithm = AlgorithmOf(*pContext);
  if (!pAlgorithm) return KErrorReportW(keInvalidOperation);
  pContext->value = pAlgorithm->update(pContext->value, pBuffer, length);
  return 0;
}

KResult KHashFinish(KHashContext* pContext, void* pResult, KSizeType resultSize) {
  K_NOT_NULL(pContext);
  K_NOT_NULL(pResult);
  const Algorithm* pAlgorithm = AlgorithmOf(*pContext);
  if (!pAlgorithm) return KErrorReportW(keInvalidOperation);
  K_ARGUMENT(resultSize <= pAlgorithm->valueSize, resultSize, keArgumentOutOfRange, "is out of range");
  const KUInt32 value = pContext->value ^ pAlgorithm->finalMask;
  std::memcpy(pResult, &value, resultSize);
  pContext->state = -1;
  return 0;
}

KResult KHashBufferCrc16(const void* pBuffer, KSizeType length, KInt32* pResult) {
  if (length > 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pResult);
  *pResult = KInt32(Crc16(0xFFFF, pBuffer, length));
  return 0;
}

KResult KHashBufferMurmur2(const void* pBuffer, KSizeType length, KUInt32 seed, KUInt32* pResult) {
  if (length > 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pResult);
  *pResult = Murmur2(seed, pBuffer, length);
  return 0;
}

KResult KHashBase64Encode(HKBuffer hBuffer, HKString* phValue) {
  K_NOT_NULL(hBuffer);
  const void* pBuffer = hBuffer->ptr;
  K_NOT_NULL(pBuffer);
  K_NOT_NULL(phValue);
  KSizeType length = (hBuffer->size + 2) / 3 * 4, textSize;
  K_TRY(KArraySize(sizeof(KWChar), KInt64(length + 1), &textSize));
  void* pText;
  K_TRY(KMemoryAlloc(textSize, &pText));
  KWChar* szText = static_cast<KWChar*>(pText);
  KResult result = KBase64EncodeToWide(pBuffer, hBuffer->size, false, szText, &length);
  szText[length] = 0;
  if (result >= 0) result = KStringAttachW(szText, KInt32(length), KMemoryType::Default, phValue);
  if (result < 0) KMemoryFree(pText);
  return result;
}

KResult KHashBase64Decode(const KText& hBase64Hash, HKBuffer* phBuffer) {
  K_ARGUMENT(!KStringIsNullOrEmpty(hBase64Hash), hBase64Hash, keArgument, "is NULL or an empty string");
  K_NOT_NULL(phBuffer);
  const HKString hText = hBase64Hash;
  const bool isWide = KStringHasBufferW(hText);  // else the wide text would be made for this alone
  KInt32 length;
  K_TRY(isWide ? KStringGetLengthW(hText, &length) : KStringGetLengthA(hText, &length));
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreate(KSizeType(length) / 4 * 3 + 2, buffer.Out()));
  K_TRY(isWide ? KBase64DecodeCharsW(KStringViewW(hText).data(), length, buffer->ptr, buffer->size, &length)
               : KBase64DecodeCharsA(KStringViewA(hText).data(), length, buffer->ptr, buffer->size, &length));
  K_TRY(KBufferSetSize(buffer, KSizeType(length)));
  *phBuffer = buffer.Detach();
  return 0;
}
