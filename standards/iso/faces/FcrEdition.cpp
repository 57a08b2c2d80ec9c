#include "standards/iso/faces/FcrEdition.h"

#include "core/object/KType.h"

K_ENUM_TYPE(FcrFaceImageType, .upperName = u"FCR_Face_Image_Type")
K_ENUM_TYPE(FcrImageDataType, .upperName = u"FCR_Image_Data_Type")
K_ENUM_TYPE(FcrImageColorSpace, .upperName = u"FCR_Image_Color_Space")

namespace {

// ISO's codes, and ANSI's.

constexpr BdifCode genders[] = {{0, {0, 0}}, {1, {1, 1}}, {2, {2, 2}}, {255, {255, 3}}, {255, {255, 255}}};

constexpr BdifCode eyeColors[] = {
    {0, {0, 0}},     {1, {1, -1}},    {2, {2, 1}},    {3, {3, 2}},    {4, {4, -1}},      {5, {5, 3}},
    {6, {-1, 0x12}}, {7, {-1, 0x22}}, {8, {6, 0x10}}, {9, {7, 0x20}}, {255, {255, 255}},
};

constexpr BdifCode hairColors[] = {
    {0, {0, 0}},      {1, {1, 1}},     {2, {2, 2}},      {3, {3, 3}},
    {4, {4, 4}},      {5, {5, 5}},     {6, {7, 6}},      {7, {-1, 0x10}},
    {8, {-1, 0x20}},  {9, {-1, 0x30}}, {10, {-1, 0x40}}, {12, {-1, 0x13}},
    {13, {-1, 0x14}}, {14, {6, 0x15}}, {15, {-1, 0x16}}, {255, {255, 255}},
};

// Codes of 1.0, and of 3.0.

constexpr BdifCode faceImageTypes[] = {
    // 3.0 says the same of all other types
    {0, {0, 0}}, {1, {1, 1}}, {2, {2, 2}}, {4, {-1, 3}}, {4, {-1, 4}}, {3, {3, 3}},
};
constexpr BdifCode colorSpaces[] = {
    {0, {0, 0}}, {1, {1, 1}}, {2, {2, 2}}, {3, {3, 3}}, {4, {4, 6}}, {5, {-1, 4}}, {6, {-1, 5}}, {4, {6, 6}},
};

bool IsAnsi(const BdifEdition& edition) { return edition.standard == BdifStandard::Ansi; }
bool Is30(const BdifEdition& edition) { return edition.version == fcr30; }

constexpr KUInt32 FromOn(BdifFaceProperties value) { return ~(KUInt32(value) - 1); }  // it and all above

constexpr KUInt32 ExchangeBits10And11(KUInt32 bits) {
  return (bits & ~0xC00u) | (bits & 0x400) << 1 | (bits & 0x800) >> 1;
}

// Bit m: the minor number m exists.
constexpr KUInt32 UpTo(KInt32 minor) { return (2u << minor) - 2; }
constexpr KUInt32 Without(KUInt32 minors, KInt32 minor) { return minors & ~(1u << minor); }

constexpr KUInt32 pointCodes[16] = {
    0,       0,        UpTo(14), UpTo(14), UpTo(6), UpTo(4), UpTo(4),
    UpTo(1), UpTo(10), UpTo(15), UpTo(10), UpTo(6), UpTo(4),
};
constexpr KUInt32 landmarkCodes[16] = {
    0,
    Without(UpTo(9), 4),
    Without(UpTo(10), 8),
    UpTo(12),
    UpTo(4),
    Without(Without(UpTo(14), 5), 8),
    UpTo(7),
    UpTo(14),
    UpTo(2),
};

}  // namespace

KResult FcrCheckEdition(BdifStandard standard, KVersion version) {
  K_VALID_ENUM(standard);
  K_VALID(version == fcr10 || version == fcr30, version);
  if (standard == BdifStandard::Ansi && version == fcr30)
    return KErrorReportW(keArgument, u"Specified version for given standard is invalid");
  return 0;
}

BdifCodeTable FcrGenders(const BdifEdition& edition) { return {genders, IsAnsi(edition)}; }
BdifCodeTable FcrEyeColors(const BdifEdition& edition) { return {eyeColors, IsAnsi(edition)}; }
BdifCodeTable FcrHairColors(const BdifEdition& edition) { return {hairColors, IsAnsi(edition)}; }
BdifCodeTable FcrFaceImageTypes(const BdifEdition& edition) { return {faceImageTypes, Is30(edition)}; }
BdifCodeTable FcrColorSpaces(const BdifEdition& edition) { return {colorSpaces, Is30(edition)}; }

// ISO has no bit for "both eyes covered": those above it stand one lower. 3.0 exchanged two of them.
KUInt32 FcrPropertiesToBits(const BdifEdition& edition, BdifFaceProperties value) {
  const KUInt32 all = KUInt32(value) & 0xFFFFFF;
  if (IsAnsi(edition)) return all;
  const KUInt32 bits = (all & 0x1FF) | (all >> 1 & ~0x1FFu);
  return Is30(edition) ? ExchangeBits10And11(bits) : bits;
}

BdifFaceProperties FcrPropertiesFromBits(const BdifEdition& edition, KUInt32 bits) {
  if (IsAnsi(edition)) return BdifFaceProperties(bits);
  if (Is30(edition)) bits = ExchangeBits10And11(bits) & 0x7FFFFF;
  return BdifFaceProperties((bits & 0x1FF) | (bits & ~0x1FFu) << 1);
}

bool FcrArePropertiesValid(const BdifEdition& edition, BdifFaceProperties value) {
  using enum BdifFaceProperties;
  if (!KHas(value, Specified)) return IsAnsi(edition) || value == NotSpecified;
  if (!Is30(edition) && KUInt32(value) & FromOn(HeadCoverings)) return false;
  return IsAnsi(edition) || !KHas(value, BothEyePatch) ||
         (Is30(edition) && !(KUInt32(value) & FromOn(HeadCoverings) << 1));
}

bool FcrIsFaceImageTypeValid(const BdifEdition& edition, FcrFaceImageType value) {
  using enum FcrFaceImageType;
  const FcrFaceImageType last = Is30(edition) ? PostProcessedFrontal : IsAnsi(edition) ? Other : TokenFrontal;
  return value >= Basic && value <= last;
}

bool FcrIsImageDataTypeValid(KVersion version, FcrImageDataType value) {
  return KEnumIsValid(value) && (version == fcr30 || value <= FcrImageDataType::JPEG_2000);
}

bool FcrIsFeaturePointValid(KVersion version, const BdifFaceFeaturePoint& point) {
  const KInt32 major = point.code >> 4, minor = point.code & 15;
  if (point.type == BdifFaceFeaturePointType::Point2D) return pointCodes[major] >> minor & 1;
  return version == fcr30 && point.type == BdifFaceFeaturePointType::Anthropometric2DLandmark &&
         landmarkCodes[major] >> minor & 1;
}

bool FcrIsSizeValid(FcrFaceImageType type, KUInt32 width, KUInt32 height) {
  if (type == FcrFaceImageType::FullFrontal) return width >= 180;
  return type != FcrFaceImageType::TokenFrontal || (width >= 240 && height == (4 * width + 1) / 3);
}

bool FcrIsColorSpaceValid(KVersion version, FcrFaceImageType type, FcrImageColorSpace value) {
  using enum FcrImageColorSpace;
  if (value == fcrRgb48Bit || value == fcrGrayscale16Bit) return version == fcr30;
  if (FcrIsFrontal(type)) return value >= RGB_24_Bit && value <= Grayscale8Bit;
  return KEnumIsValid(value);
}

bool FcrAreCompatible(FcrImageDataType dataType, FcrImageColorSpace colorSpace) {
  using enum FcrImageColorSpace;
  return dataType != FcrImageDataType::JPEG || colorSpace == Unspecified || colorSpace == RGB_24_Bit ||
         colorSpace == Grayscale8Bit;
}
