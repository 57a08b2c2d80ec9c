/*
 * Makes an image from one video frame in memory. The subtype is looked up in a table that gives
 * the format of the image and, where there is one, the pixel format of the frame. Locate then
 * checks the sample size and finds the upper row of each plane. Frames with a known pixel format
 * go through KPixelFormatConversion; packed 16-bit colours and luma with chroma are unpacked row
 * by row here.
 */
#include "media/image/KVideoSample.h"

#include <algorithm>

#include "media/image/KPixelFormatConversion.h"

namespace {

struct Subtype {
  KInt32 code;
  KPixelFormat image;
  KPixelFormat memory;  // undefined: no pixel format describes it
  KInt32 bitsPerPixel;  // of the first plane
  bool hasChroma = false;
};

// Rgb32 is read as four channels but its image has three, so the fourth byte has no place in the
// result.
constexpr Subtype subtypes[] = {
    {kvsRgb24, kpfRgb8U, kpfRgb8U, 24},
    {kvsRgb32, kpfRgb8U, kpfRgbA8U, 32},
    {kvsRgb555, kpfRgb8U, {}, 16},
    {kvsRgb565, kpfRgb8U, {}, 16},
    {kvsArgb32, kpfRgbA8U, kpfRgbA8U, 32},
    {kvsL8, kpfGrayscale8U, kpfGrayscale8U, 8},
    {kvsL16, kpfGrayscale16U, kpfGrayscale16U, 16},
    {kvsNV12, kpfRgb8U, {}, 8, true},
    {kvsNV21, kpfRgb8U, {}, 8, true},
};

const Subtype* Find(KInt32 code) {
  const auto* pSubtype = std::ranges::find(subtypes, code, &Subtype::code);
  return pSubtype == std::end(subtypes) ? nullptr : pSubtype;
}

struct Rows {  // of a plane, from the upper one on
  const KUInt8* first = nullptr;
  KSSizeType stride = 0;

  const KUInt8* At(KUInt32 y) const { return first + KSSizeType(y) * stride; }
};

// With a negative stride the plane starts in memory with its lowest row, so the upper one is
// height - 1 rows further on. For stride -8 and height 3 that is byte 16, and At(2) leads back to
// byte 0. The height must be at least 1.
Rows RowsOf(const KUInt8* pPlane, KSSizeType stride, KUInt32 height) {
  return {stride < 0 ? pPlane - KSSizeType(height - 1) * stride : pPlane, stride};
}

// Each pixel is a 16-bit word, low byte first, with blue in the lowest five bits. With 6 green
// bits the shifts are 8 and 3 and the mask is 0xFC; with 5 they are 7 and 2 and 0xF8. The low bits
// stay zero, so a 5-bit maximum of 31 becomes 248.
void SplitRow(const KUInt8* pSrc, KUInt8* pDst, KUInt32 width, KInt32 greenBits) {
  const KInt32 redShift = greenBits + 2, greenShift = greenBits - 3, greenMask = 0xFF00 >> greenBits & 0xFF;
  for (KUInt32 x = 0; x < width; x++, pSrc += 2, pDst += 3) {
    const KInt32 value = pSrc[0] | pSrc[1] << 8;
    pDst[0] = value >> redShift & 0xF8;
    pDst[1] = value >> greenShift & greenMask;
    pDst[2] = KUInt8(value << 3);
  }
}

// BT.601 with limited range, in steps of 1 / 32768.
void ConvertLuma(const KUInt8* pLuma, const KUInt8* pChroma, KUInt8* pDst, KUInt32 width, bool isVFirst) {
  // The constants below already take off 16 for luma and 128 for chroma, and add 16384 to round.
  // Luma 235 with neutral chroma gives 8369482, and shifted by 15 that is 255. Values outside the
  // limited range are clamped.
  const auto channel = [](KInt32 value) { return KUInt8(std::clamp(value >> 15, 0, 255)); };
  for (KUInt32 x = 0; x < width; x++, pDst += 3) {
    // Two pixels share two bytes, so the even pixel number is also the offset of the pair: pixel 5
    // uses bytes 4 and 5.
    const KUInt8* pPair = pChroma + (x & ~1u);
    const KInt32 luma = 38142 * pLuma[x], u = pPair[isVFirst], v = pPair[!isVFirst];
    pDst[0] = channel(luma + 52298 * v - 7288032);
    pDst[1] = channel(luma - 12812 * u - 26640 * v + 4455968);
    pDst[2] = channel(luma + 66126 * u - 9058016);
  }
}

KResult Locate(const Subtype& subtype, const KVideoSampleFormat& format, const void* pSample,
               KSizeType sampleSize, Rows* pPixels, Rows* pChroma) {
  const KUInt32 alignment = subtype.hasChroma ? 2 : 1;  // two pixels share a pair
  KSizeType rowSize, defaultStride;
  // The least a row must hold, without padding except for a full chroma pair: 9 bytes for three
  // pixels of 24 bits, 6 for five pixels of luma. The default stride below pads the former to 12.
  K_TRY(KPixelFormatCalcRowSizeFromBits(subtype.bitsPerPixel, format.width, alignment, &rowSize));
  K_TRY(KPixelFormatCalcRowSizeFromBits(subtype.bitsPerPixel, format.width, subtype.hasChroma ? 2 : 4,
                                        &defaultStride));
  const KSSizeType stride = format.stride != 0 ? format.stride : KSSizeType(defaultStride);
  const KSizeType distance = std::abs(stride);
  // An odd height still needs a chroma row for its last luma row, so 5 rows of luma have 3 of
  // chroma.
  const KUInt32 chromaHeight = subtype.hasChroma ? (format.height + 1) / 2 : 0;
  // Dividing the sample size avoids an overflow in rows times stride. Each row, the last included,
  // must have its full stride in the sample.
  K_ARGUMENT(distance >= rowSize && distance <= sampleSize / (KUInt64(format.height) + chromaHeight),
             sampleSize, keArgumentOutOfRange, "is out of range");
  const auto* pFirst = static_cast<const KUInt8*>(pSample);
  *pPixels = RowsOf(pFirst, stride, format.height);
  // Chroma follows luma in memory whichever way the rows run, so the positive distance is used
  // here and the signed stride for the rows.
  if (subtype.hasChroma) *pChroma = RowsOf(pFirst + distance * format.height, stride, chromaHeight);
  return 0;
}

// The conversion is told where both first rows are and moves on by itself, so it is called once
// for each image row. The negative stride of a frame stored from the bottom is passed on
// unchanged.
KResult ConvertRows(const Subtype& subtype, const Rows& rows, HKImage hImage) {
  void *pDst = hImage->Row(0), *pSrc = const_cast<KUInt8*>(rows.first);
  KRef<KPixelFormatConversion> conversion;
  K_TRY(KPixelFormatConversionCreate(
      {.pixelFormat = subtype.image, .arpPlanes = &pDst, .stride = KSSizeType(hImage->stride)},
      {.pixelFormat = subtype.memory, .arpPlanes = &pSrc, .stride = rows.stride, .reverse = true},
      hImage->width, conversion.Out()));
  for (KUInt32 y = 0; y < hImage->height; y++) K_TRY(conversion->ConvertRow());
  return 0;
}

}  // namespace

KResult KImageGetSupportedVideoSubtypes(KInt32** parValues, KInt32* pValueCount) {
  K_NOT_NULL(parValues);
  K_NOT_NULL(pValueCount);
  void* pValues;
  // The array is allocated for the caller, who has to free it.
  K_TRY(KMemoryAllocArray(sizeof(KInt32), std::size(subtypes), &pValues));
  *parValues = static_cast<KInt32*>(pValues);
  *pValueCount = std::size(subtypes);
  std::ranges::transform(subtypes, *parValues, &Subtype::code);
  return 0;
}

KResult KImageIsVideoSubtypeSupported(KInt32 value, KBoolean* pResult) {
  K_NOT_NULL(pResult);
  *pResult = Find(value) != nullptr;
  return 0;
}

KResult KImageCreateFromVideoSample(const KVideoSampleFormat& format, const void* pSample,
                                    KSizeType sampleSize, HKImage* phImage) {
  K_NOT_NULL(pSample);
  K_NOT_NULL(phImage);
  const Subtype* pSubtype = Find(format.subtype);
  if (!pSubtype) return KErrorReportW(keNotSupported, u"The specified video format is not supported");
  KRef<KImage> image;
  K_TRY(KImageCreate(pSubtype->image, format.width, format.height, 0, 0, image.Out()));

  Rows pixels, chroma;
  K_TRY(Locate(*pSubtype, format, pSample, sampleSize, &pixels, &chroma));
  if (pSubtype->memory != kpfUndefined) {
    K_TRY(ConvertRows(*pSubtype, pixels, image));
  } else {
    // Each chroma row serves two luma rows, hence y / 2.
    for (KUInt32 y = 0; y < format.height; y++)
      if (pSubtype->hasChroma)
        ConvertLuma(pixels.At(y), chroma.At(y / 2), image->Row(y), format.width, pSubtype->code == kvsNV21);
      else
        SplitRow(pixels.At(y), image->Row(y), format.width, pSubtype->code == kvsRgb565 ? 6 : 5);
  }
  // The aspect ratio is stored in the resolution fields, and only when both numbers are known.
  if (format.pixelAspectX != 0 && format.pixelAspectY != 0) {
    image->resolutionIsAspectRatio = true;
    image->horzResolution = KSingle(format.pixelAspectX);
    image->vertResolution = KSingle(format.pixelAspectY);
  }
  *phImage = image.Detach();
  return 0;
}
