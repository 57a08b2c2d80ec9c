// What the tags of a TIFF image say, as the file has it: a number may be one without a name here.

#pragma once

#include "core/object/KArray.h"
#include "core/object/KRational.h"
#include "core/services/streams/KIOTypes.h"

K_ENUM(TiffCompression, "TIFFC", Uncompressed = 1, CCITT_1D = 2, Group3Fax = 3, Group4Fax = 4, LZW = 5,
       Old_JPEG = 6, JPEG = 7, Deflate = 8, PackBits = 32773, OldDeflate = 32946);
K_ENUM(TiffDataOrganization, "TIFFDO", Strips = 1, Tiles = 2);
K_ENUM(TiffExtraSampleType, "TIFFEST", None = -1, Unspecified = 0, AssociatedAlpha = 1,
       UnassociatedAlpha = 2);
K_ENUM(TiffFillOrder, "TIFFFO", Normal = 1, Reverse = 2);
K_ENUM(TiffOrientation, "TIFFO", Unspecified = 0, TopDownLeftToRight = 1, TopDownRightToLeft = 2,
       BottomUpRightToLeft = 3, BottomUpLeftToRight = 4, LeftToRightTopDown = 5, RightToLeftTopDown = 6,
       RightToLeftBottomUp = 7, LeftToRightBottomUp = 8);
K_ENUM(TiffPhotometricInterpretation, "TIFFPI", WhiteIsZero = 0, BlackIsZero = 1, RGB = 2, RGB_Palette = 3,
       TransparencyMask = 4, Separated = 5, YCbCr = 6, CIE_Lab = 8);
K_ENUM(TiffPlanarConfiguration, "TIFFPC", Chunky = 1, Planar = 2);
K_ENUM(TiffPredictor, "TIFFP", None = 1, HorizontalDifferencing = 2, FPHorizontalDifferencing = 3);
K_ENUM(TiffSampleFormat, "TIFFSF", UnsignedInteger = 1, SignedInteger = 2, FloatingPoint = 3, Undefined = 4);
K_ENUM(TiffSubfileType, "TIFFST", None = 0, ReducedResolution = 1, Page = 2, TransparencyMask = 4);
K_ENUM(TiffThresholding, "TIFFTH", None = 1, Ordered = 2, Random = 3);

struct TiffSampleInfo {
  KUInt32 bitCount = 0;
  TiffSampleFormat format = TiffSampleFormat::UnsignedInteger;
  TiffExtraSampleType extraType = TiffExtraSampleType::None;
};
K_DECLARE_TYPE(TiffSampleInfo);

struct TiffDataPartInfo {  // a strip or a tile
  KUInt32 offset = 0;      // from where the file begins
  KUInt32 byteCount = 0;   // 0: not given
};
K_DECLARE_TYPE(TiffDataPartInfo);

struct TiffTags {
  KByteOrder byteOrder = KByteOrder::LittleEndian;
  TiffSubfileType subfileType = TiffSubfileType::None;
  KRef<KArray> sampleInfos;
  KInt32 samplesPerPixel = 0, extraSamples = 0;
  TiffCompression compression = TiffCompression::Uncompressed;
  TiffPhotometricInterpretation photometricInterpretation{-1};  // not given
  TiffThresholding thresholding = TiffThresholding::None;
  KUInt32 cellWidth = 0, cellHeight = 0;
  TiffFillOrder fillOrder = TiffFillOrder::Normal;
  TiffDataOrganization dataOrganization = TiffDataOrganization::Strips;
  KRef<KArray> dataPartInfos;
  KInt32 dataPartCount = 0;
  TiffOrientation orientation = TiffOrientation::Unspecified;
  KUInt32 rowsPerStrip = K_UINT_MAX;
  KURational xResolution, yResolution, xPosition, yPosition;
  TiffPlanarConfiguration planarConfiguration = TiffPlanarConfiguration::Chunky;
  KUInt32 t4Options = 0, t6Options = 0;
  KInt32 resolutionUnit = 2;  // 1: none; 2: inch; 3: centimetre
  KUInt32 pageNumber = K_UINT_MAX, numberOfPages = 0;
  TiffPredictor predictor = TiffPredictor::None;
  KUInt32 tileWidth = 0, tileHeight = 0;
  KInt32 tilesHorz = 0, tilesVert = 0;

  // Texts, and numbers of the type that the file has them in. NULL: not given.
  KRef<KArray> documentName, imageDescription, make, model, pageName, software, dateTime, artist,
      hostComputer, copyright;
  KRef<KArray> colorMap, sMinSampleValue, sMaxSampleValue;
  KRef<KArray> unknownTags;  // kept on request, as pairs

  KResult SetSamples(std::span<const TiffSampleInfo> samples);
  KResult SetDataParts(std::span<const TiffDataPartInfo> parts);
  std::span<TiffSampleInfo> Samples() const { return Elements<TiffSampleInfo>(sampleInfos); }
  std::span<TiffDataPartInfo> DataParts() const { return Elements<TiffDataPartInfo>(dataPartInfos); }

 private:
  template <class T>
  static std::span<T> Elements(HKArray hArray) {
    return hArray ? std::span(static_cast<T*>(hArray->values), KSizeType(hArray->valuesLength))
                  : std::span<T>();
  }
};
