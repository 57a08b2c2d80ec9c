// The layout of samples, of sound and of pixels alike, as one 32-bit code:
//
//   bits 0-7    sample type (for a pixel format the KPixelType)
//   bits 8-11   extra channel            12-15  channel count, the extra channel included
//   bits 16-19  channel format           20-23  log2 of the bits per channel
//   bits 24-27  log2 of the bits per palette index, plus 1; 0: not indexed
//   bit  28     separated: one plane for each channel
//
// Codes are taken apart here only. Functions that give a plain number check nothing: ask KSampleFormatIsValid
// about a code that comes from outside.

#pragma once

#include <algorithm>

#include "core/object/KObject.h"

K_ENUM(KExtraChannel, "KEC", None = 0, Alpha = 1, PAlpha = 2);  // PAlpha: colours are premultiplied by it
K_ENUM(KChannelFormat, "KCF", UnsignedInteger = 0, SignedInteger = 1, FloatingPoint = 2);

struct KSampleFormat {
  KUInt32 code = 0;

  constexpr KSampleFormat() = default;
  constexpr explicit KSampleFormat(KUInt32 c) : code(c) {}
  constexpr operator KUInt32() const { return code; }
};
K_DECLARE_TYPE(KSampleFormat);

inline constexpr KInt32 K_MAX_CHANNEL_COUNT = 15;

constexpr KInt32 KSampleFormatGetSampleType(KSampleFormat format) { return format & 0xFF; }
constexpr KExtraChannel KSampleFormatGetExtraChannel(KSampleFormat format) {
  return KExtraChannel(format >> 8 & 0xF);
}
constexpr KInt32 KSampleFormatGetChannelCount(KSampleFormat format) { return format >> 12 & 0xF; }
constexpr KChannelFormat KSampleFormatGetChannelFormat(KSampleFormat format) {
  return KChannelFormat(format >> 16 & 0xF);
}
constexpr bool KSampleFormatIsIndexed(KSampleFormat format) { return (format >> 24 & 0xF) != 0; }
constexpr bool KSampleFormatIsSeparated(KSampleFormat format) { return format >> 28 & 1; }

constexpr KInt32 KSampleFormatGetBitsPerChannel(KSampleFormat format) { return 1 << (format >> 20 & 0xF); }
constexpr KInt32 KSampleFormatGetBytesPerChannel(KSampleFormat format) {
  return (KSampleFormatGetBitsPerChannel(format) + 7) / 8;
}
constexpr KInt32 KSampleFormatGetBytesPerPixel(KSampleFormat format) {  // of all channels, never of an index
  return (KSampleFormatGetChannelCount(format) * KSampleFormatGetBitsPerChannel(format) + 7) / 8;
}
constexpr KInt32 KSampleFormatGetBitsPerIndex(KSampleFormat format) {
  return KSampleFormatIsIndexed(format) ? 1 << ((format >> 24 & 0xF) - 1) : 0;
}
constexpr KInt32 KSampleFormatGetMaxPaletteLength(KSampleFormat format) {
  return KSampleFormatIsIndexed(format) ? 1 << std::min(KSampleFormatGetBitsPerIndex(format), 30) : 0;
}
constexpr KInt32 KSampleFormatGetPlaneCount(KSampleFormat format) {
  return KSampleFormatIsSeparated(format) ? KSampleFormatGetChannelCount(format) : 1;
}
constexpr KInt32 KSampleFormatGetBitsPerPlanePixel(KSampleFormat format) {
  if (KSampleFormatIsIndexed(format)) return KSampleFormatGetBitsPerIndex(format);
  return KSampleFormatGetBitsPerChannel(format) *
         (KSampleFormatIsSeparated(format) ? 1 : KSampleFormatGetChannelCount(format));
}
constexpr KInt32 KSampleFormatGetBytesPerPlanePixel(KSampleFormat format) {
  return (KSampleFormatGetBitsPerPlanePixel(format) + 7) / 8;
}

bool KSampleFormatIsValid(KSampleFormat format);
KResult KSampleFormatCreate(KInt32 sampleType, KExtraChannel extraChannel, KInt32 channelCount,
                            KChannelFormat channelFormat, KInt32 bitsPerChannel, KInt32 bitsPerIndex,
                            KBoolean separated, KSampleFormat* pValue);

// The same samples without a palette, with the channels in one plane, or in a plane each where they can be.
KResult KSampleFormatGetUnindexedFormat(KSampleFormat format, KSampleFormat* pValue);
KResult KSampleFormatGetUnseparatedFormat(KSampleFormat format, KSampleFormat* pValue);
KResult KSampleFormatGetSeparatedFormat(KSampleFormat format, KSampleFormat* pValue);

// Bytes of a row, in whole multiples of the alignment, and of a palette.
KResult KSampleFormatCalcRowSize(KUInt32 bitsPerSample, KUInt32 length, KUInt32 alignment, KSizeType* pValue);
KResult KSampleFormatGetRowSize(KSampleFormat format, KUInt32 length, KUInt32 alignment, KSizeType* pValue);
KResult KSampleFormatGetPaletteSize(KSampleFormat format, KInt32 length, KSizeType* pValue);

KResult KSampleFormatGetChannelType(KSampleFormat format, HKType* phType);  // of one channel's value

// "Rgb8UIndexed4"; the name is that of the sample type, and without one the code itself is written.
KResult KSampleFormatToString(KSampleFormat format, const KText& name, HKString* phString);
