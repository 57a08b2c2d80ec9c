// The editions of the iris image standards, and what each of them allows.

#pragma once

#include "standards/iso/common/BdifCode.h"
#include "standards/iso/common/BdifRecord.h"

K_ENUM(IirCaptureDeviceTechnology, "IIRCDT", Undefined = 0, CmosCcd = 1);
K_ENUM(IirImageFormat, "IIRIF", Mono_Raw = 2, RGB_Raw = 4, Mono_JPEG = 6, RGB_JPEG = 8, Mono_JPEG_LS = 10,
       RGB_JPEG_LS = 12, Mono_JPEG_2000 = 14, RGB_JPEG_2000 = 16, Mono_PNG = 18);
K_ENUM(IirImageKind, "IIRIK", Uncropped = 1, Vga = 2, Cropped = 3, CroppedAndMasked = 7);
K_ENUM(IirPreviousCompression, "IIRPC", Undefined = 0, LosslessOrNone = 1, Lossy = 2);
K_ENUM(IirImageTransformation, "IIRIT", Undefined = 0, Standard = 1);
K_ENUM(IirIrisBoundary, "IIRIB", Undefined = 0, Processed = 1);
K_ENUM(IirIrisOcclusionFilling, "IIRIOF", Zero = 0, Unit = 1);
K_ENUM(IirIrisOcclusions, "IIRIO", Undefined = 0, Processed = 1);

inline constexpr KVersion iir10{1, 0}, iir20{2, 0};

KResult IirCheckEdition(BdifStandard standard, KVersion version);
BdifCodeTable IirImageFormats(KVersion version);

constexpr bool IirIsRaw(IirImageFormat format) {
  return format == IirImageFormat::Mono_Raw || format == IirImageFormat::RGB_Raw;
}
constexpr bool IirIsRawDepth(KUInt8 depth) { return depth == 8 || depth == 16; }
bool IirIsQualityValid(BdifStandard standard, KUInt8 value);
constexpr bool IirIsImageTypeValid(IirImageKind value) { return KInt32(value) >= 1 && KInt32(value) <= 7; }
