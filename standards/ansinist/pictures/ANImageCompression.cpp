#include "standards/ansinist/pictures/ANImageCompression.h"

K_ENUM_TYPE(ANBinaryImageCompressionAlgorithm)
K_ENUM_TYPE(ANImageCompressionAlgorithm)
K_ENUM_TYPE(ANImageColorSpace)

bool ANImageCompressionIsCompatible(ANImageCompressionAlgorithm compression, KInt32 bitsPerPixel,
                                    ANImageColorSpace colorSpace) {
  using enum ANImageColorSpace;
  const bool isGray = colorSpace == Unspecified || colorSpace == Gray || colorSpace == Unknown;
  switch (compression) {
    case ANImageCompressionAlgorithm::None:
      return isGray || colorSpace == RGB || colorSpace == sRGB;
    case ANImageCompressionAlgorithm::WSQ_20:
      return isGray && bitsPerPixel == 8;
    default:
      return compression != ANImageCompressionAlgorithm::Unspecified && KEnumIsValid(compression);
  }
}
