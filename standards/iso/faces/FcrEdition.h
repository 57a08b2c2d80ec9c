// The editions of the face image standards: what each of them allows, and how its values stand in files.

#pragma once

#include "standards/iso/common/BdifCode.h"
#include "standards/iso/common/BdifFace.h"
#include "standards/iso/common/BdifRecord.h"

K_ENUM(FcrFaceImageType, "FCRFIT", Basic = 0, FullFrontal = 1, TokenFrontal = 2, Other = 3,
       PostProcessedFrontal = 4, Basic3D = 0x80, FullFrontal3D = 0x81, TokenFrontal3D = 0x82);
K_ENUM(FcrImageDataType, "FCRIDT", JPEG = 0, JPEG_2000 = 1, JPEG_2000_Lossless = 2, PNG = 3);
K_ENUM(FcrImageColorSpace, "FCRICS", Unspecified = 0, RGB_24_Bit = 1, YUV_422 = 2, Grayscale8Bit = 3,
       Other = 4, Vendor = 128);
inline constexpr auto fcrRgb48Bit = FcrImageColorSpace(5),
                      fcrGrayscale16Bit = FcrImageColorSpace(6);  // since 3.0, without names

inline constexpr KVersion fcr10{1, 0}, fcr30{3, 0};

KResult FcrCheckEdition(BdifStandard standard, KVersion version);

BdifCodeTable FcrGenders(const BdifEdition& edition);
BdifCodeTable FcrEyeColors(const BdifEdition& edition);
BdifCodeTable FcrHairColors(const BdifEdition& edition);
BdifCodeTable FcrFaceImageTypes(const BdifEdition& edition);
BdifCodeTable FcrColorSpaces(const BdifEdition& edition);

KUInt32 FcrPropertiesToBits(const BdifEdition& edition, BdifFaceProperties value);  // 24 of them
BdifFaceProperties FcrPropertiesFromBits(const BdifEdition& edition, KUInt32 bits);

bool FcrArePropertiesValid(const BdifEdition& edition, BdifFaceProperties value);
bool FcrIsFaceImageTypeValid(const BdifEdition& edition, FcrFaceImageType value);
bool FcrIsImageDataTypeValid(KVersion version, FcrImageDataType value);
bool FcrIsFeaturePointValid(KVersion version, const BdifFaceFeaturePoint& point);  // wherever it lies

// Frontal pictures are made for recognition: they must keep to more.
constexpr bool FcrIsFrontal(FcrFaceImageType type) {
  return type == FcrFaceImageType::FullFrontal || type == FcrFaceImageType::TokenFrontal;
}
bool FcrIsSizeValid(FcrFaceImageType type, KUInt32 width, KUInt32 height);
bool FcrIsColorSpaceValid(KVersion version, FcrFaceImageType type, FcrImageColorSpace value);
bool FcrAreCompatible(FcrImageDataType dataType, FcrImageColorSpace colorSpace);
