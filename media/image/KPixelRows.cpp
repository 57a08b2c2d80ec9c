#include "media/image/KPixelRows.h"

#include "core/object/KError.h"
#include "media/image/KPixelRange.h"

// The texts are the destination's; the source's are the same with its name in them.
static KResult Refuse(bool isSource, KInt32 code, std::u16string message, std::u16string param) {
  if (isSource)
    for (std::u16string* text : {&message, &param})
      for (const auto& [from, to] : {std::pair(u"dst", u"src"), {u"Dst", u"Src"}})
        for (std::size_t at; (at = text->find(from)) != text->npos;) text->replace(at, 3, to);
  return KErrorReportN(code, message, param);
}

KResult KPixelRows::CheckFormatAndPalette(bool isSource) const {
  if (!KPixelFormatIsValid(pixelFormat))
    return Refuse(isSource, keArgument, u"dstPixelFormat is invalid", u"dstPixelFormat");
  if (!pPalette && paletteSize)
    return Refuse(isSource, keArgumentNull, u"pDstPalette is NULL", u"pDstPalette");
  if (paletteLength < 0)
    return Refuse(isSource, keArgumentOutOfRange, u"dstPaletteLength is less than zero", u"dstPaletteLength");
  if (paletteLength > KSampleFormatGetMaxPaletteLength(pixelFormat))
    return Refuse(isSource, keArgumentOutOfRange, u"dstPaletteLength is out of range", u"dstPaletteLength");
  KSizeType expectedSize;
  K_TRY(KPixelFormatGetPaletteSize(pixelFormat, paletteLength, &expectedSize));
  if (paletteSize != expectedSize)
    return Refuse(isSource, keArgument, u"dstPaletteSize do not match dstPaletteLength and dstPixelFormat",
                  {});
  return 0;
}

KResult KPixelRows::CheckPlanes(bool isSource, KUInt32 length) const {
  if (planeCount != KSampleFormatGetPlaneCount(pixelFormat))
    return Refuse(isSource, keArgument, u"dstPlaneCount do not match dstPixelFormat", u"dstPlaneCount");
  if (std::count(arpPlanes, arpPlanes + planeCount, nullptr))
    return KErrorReportW(
        keArgumentNull,
        isSource ? u"One of arSrcPlanes elements is NULL" : u"One of arpDstPlanes elements is NULL",
        isSource ? u"arpSrcPlanes" : u"arpDstPlanes");
  KSizeType rowSize;
  K_TRY(KPixelFormatGetRowSize(pixelFormat, length, 1, &rowSize));
  if (stride && KSizeType(std::abs(stride)) < rowSize)
    return Refuse(isSource, keArgument,
                  u"dstStride absolute value is less than expected for dstPixelFormat and length",
                  u"dstStride");
  return 0;
}

KResult KPixelRows::GetLayout(KPixelLayout* pLayout) const {
  *pLayout = KPixelLayout(pixelFormat, reverse, alphaFirst);
  if (!hMinValue && !hMaxValue) return 0;
  KRef<KArray> minValue, maxValue;
  K_TRY(KPixelFormatConvertMinValue(minValue.Out(), false, false, hMinValue, false, false, pixelFormat));
  K_TRY(KPixelFormatConvertMaxValue(maxValue.Out(), false, false, hMaxValue, false, false, pixelFormat));
  return KChannelRangesFromArrays(minValue, maxValue, pLayout->ranges);
}
