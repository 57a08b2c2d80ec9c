// Numbers, bytes and characters to a stream: the counterpart of KBinaryReader. Flush sends on what the stream
// holds back; the writer itself holds nothing.

#pragma once

#include "core/services/streams/KBinaryEnd.h"

struct KBinaryWriter final : KBinaryEnd {};
K_DECLARE_BINARY_END(KBinaryWriter, hWriter, phWriter);
KResult KBinaryWriterFlush(HKBinaryWriter hWriter);

KResult KBinaryWriterWriteByte(HKBinaryWriter hWriter, KUInt8 value);
KResult KBinaryWriterWriteBytes(HKBinaryWriter hWriter, const void* pBuffer, KSizeType bufferSize);
KResult KBinaryWriterWriteBuffer(HKBinaryWriter hWriter, KBuffer* hBuffer);

// No byte-order mark is written. Half of a character is none, and refused when it comes alone.
KResult KBinaryWriterWriteCharA(HKBinaryWriter hWriter, KAChar value);
KResult KBinaryWriterWriteCharW(HKBinaryWriter hWriter, KWChar value);
KResult KBinaryWriterWriteCharsA(HKBinaryWriter hWriter, const KAChar* arChars, KInt32 count);
KResult KBinaryWriterWriteCharsW(HKBinaryWriter hWriter, const KWChar* arChars, KInt32 count);

template <class T>
KResult KBinaryWriterWriteNumber(HKBinaryWriter hWriter, T value) {
  K_NOT_NULL(hWriter);
  const T stored = KInByteOrder(value, hWriter->byteOrder);
  return hWriter->stream->Write(&stored, sizeof stored);
}
inline constexpr auto& KBinaryWriterWriteInt16 = KBinaryWriterWriteNumber<KInt16>;
inline constexpr auto& KBinaryWriterWriteUInt16 = KBinaryWriterWriteNumber<KUInt16>;
inline constexpr auto& KBinaryWriterWriteInt32 = KBinaryWriterWriteNumber<KInt32>;
inline constexpr auto& KBinaryWriterWriteUInt32 = KBinaryWriterWriteNumber<KUInt32>;
inline constexpr auto& KBinaryWriterWriteInt64 = KBinaryWriterWriteNumber<KInt64>;
inline constexpr auto& KBinaryWriterWriteSingle = KBinaryWriterWriteNumber<KSingle>;
inline constexpr auto& KBinaryWriterWriteDouble = KBinaryWriterWriteNumber<KDouble>;
