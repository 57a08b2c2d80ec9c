// A sample format whose samples are pixels. The type of the samples says what their channels mean: one of
// grey, or red, green and blue, each with or without an extra channel.

#pragma once

#include "media/image/KSampleFormat.h"

K_ENUM(KPixelType, "KPT", Undefined = 0, Grayscale = 1, Rgb = 3);

struct KPixelFormat : KSampleFormat {
  constexpr KPixelFormat() = default;
  constexpr explicit KPixelFormat(KUInt32 c) : KSampleFormat(c) {}
};
K_DECLARE_TYPE(KPixelFormat);

inline constexpr KPixelFormat  // those that most code is about
    kpfUndefined{0},
    kpfGrayscale1U{0x00001001}, kpfGrayscale2U{0x00101001}, kpfGrayscale4U{0x00201001},
    kpfGrayscale8U{0x00301001}, kpfGrayscale16U{0x00401001}, kpfGrayscale32F{0x00521001},
    kpfRgb8U{0x00303003}, kpfRgb16U{0x00403003}, kpfRgbA8U{0x00304103}, kpfRgbA16U{0x00404103},
    kpfRgb8UIndexed1{0x01303003}, kpfRgb8UIndexed2{0x02303003}, kpfRgb8UIndexed4{0x03303003},
    kpfRgb8UIndexed8{0x04303003};

constexpr KPixelType KPixelFormatGetPixelType(KPixelFormat pixelFormat) {
  return KPixelType(KSampleFormatGetSampleType(pixelFormat));
}
inline constexpr auto& KPixelFormatGetBitsPerPlanePixel = KSampleFormatGetBitsPerPlanePixel;
inline constexpr auto& KPixelFormatGetBytesPerPlanePixel = KSampleFormatGetBytesPerPlanePixel;
inline constexpr auto& KPixelFormatCalcRowSizeFromBits = KSampleFormatCalcRowSize;

bool KPixelFormatIsValid(KPixelFormat pixelFormat);
KResult KPixelFormatCreate(KPixelType pixelType, KExtraChannel extraChannel, KInt32 channelCount,
                           KChannelFormat channelFormat, KInt32 bitsPerChannel, KInt32 bitsPerIndex,
                           KBoolean separated, KPixelFormat* pValue);

// As for any samples, for valid pixel formats only.
KResult KPixelFormatGetUnindexedFormat(KPixelFormat pixelFormat, KPixelFormat* pValue);
KResult KPixelFormatGetUnseparatedFormat(KPixelFormat pixelFormat, KPixelFormat* pValue);
KResult KPixelFormatGetSeparatedFormat(KPixelFormat pixelFormat, KPixelFormat* pValue);
KResult KPixelFormatGetRowSize(KPixelFormat pixelFormat, KUInt32 width, KUInt32 alignment, KSizeType* pValue);
KResult KPixelFormatGetPaletteSize(KPixelFormat pixelFormat, KInt32 length, KSizeType* pValue);

KResult KPixelFormatToString(KPixelFormat pixelFormat, const KText& format, HKString* phString);

// Checks an image that only some operations take.
#define K_PIXEL_FORMAT(hImage, format)                                \
  do {                                                                \
    K_NOT_NULL(hImage);                                               \
    K_ARGUMENT((hImage)->pixelFormat == (format), hImage, keArgument, \
               "type is not the one that is expected");               \
  } while (0)
