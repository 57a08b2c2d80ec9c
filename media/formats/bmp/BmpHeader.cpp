/*
 * Reads the headers of a BMP file, or the information header alone, into a BmpHeader, and tells
 * from it how the pixels are stored. The raw bytes go into a Fields buffer at their offsets in the
 * header. Helpers then take them out part by part, each relying on what earlier ones have set: the
 * version decides where fields lie, the sizes and the compression decide the length of the data,
 * and the number of colours decides how much palette is read. GetMasks and GetPixelFormat later
 * work on the stored members without the stream.
 */
#include "media/formats/bmp/BmpHeader.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "core/object/KType.h"

K_ENUM_TYPE(BmpVersion)
K_ENUM_TYPE(BmpCompression)
K_ENUM_TYPE(BmpRecording)
K_ENUM_TYPE(BmpResolutionUnits)
K_ENUM_TYPE(BmpHalftoning)
K_ENUM_TYPE(BmpColorEncoding)
K_ENUM_TYPE(BmpColorSpace)
K_ENUM_TYPE(BmpIntent)

namespace {

KResult Refuse(const KWChar* message) { return KErrorReportW(keFormat, message); }

// The bytes of a header, read by their offsets. What a short header lacks is 0.
struct Fields {
  // Offsets count from the start of the information header, its size field included. At doesn't
  // check them: offset and size of the value together must stay within 124.
  KUInt8 bytes[124] = {};

  template <class T = KUInt32>
  T At(KSizeType offset) const {
    T value;
    // Copying works at offsets that aren't aligned for the type, such as a 32-bit number at 2.
    std::memcpy(&value, bytes + offset, sizeof value);
    return value;
  }
};

BmpVersion VersionOf(KUInt32 headerSize) {
  switch (headerSize) {
    case 12:
      return BmpVersion::Two;
    case 40:
    case 56:
      return BmpVersion::Three;
    case 108:
      return BmpVersion::Four;
    case 16:
    case 20:
    case 24:
    case 28:
    case 32:
    case 36:
    case 42:
    case 44:
    case 46:
    case 48:
    case 52:
    case 60:
    case 64:
      return BmpVersion::Two_OS_2;
  }
  // Sizes without a case of their own: below 65 they are refused, up to 123 they count as OS/2,
  // and from 124 on as version Five. So 41 is refused, 100 is OS/2 and 200 is Five.
  return headerSize < 65 ? BmpVersion::None : headerSize < 124 ? BmpVersion::Two_OS_2 : BmpVersion::Five;
}

// What the number of a compression means, and the bits per pixel that it goes with.
KResult GetCompression(KUInt32 number, BmpVersion version, KSizeType bitsPerPixel, BmpCompression* pValue) {
  struct Row {
    KUInt32 number;
    KUInt32 versions;  // bits
    BmpCompression compression;
    std::initializer_list<KSizeType> bitsPerPixel;
  };
  constexpr auto bit = [](BmpVersion v) { return 1u << KInt32(v); };
  constexpr KUInt32 os2 = bit(BmpVersion::Two_OS_2),
                    windows = bit(BmpVersion::Three) | bit(BmpVersion::Four) | bit(BmpVersion::Five);
  // The numbers 3 and 4 mean different things to OS/2 and Windows, so a row must match in number,
  // version and depth together. JPEG and PNG data carry their own depth, which is why 0 is allowed
  // there.
  static const Row rows[] = {
      {0, os2 | bit(BmpVersion::One), BmpCompression::Uncompressed, {1, 4, 8}},
      {0, bit(BmpVersion::Two), BmpCompression::Uncompressed, {1, 4, 8, 24}},
      {0, windows, BmpCompression::Uncompressed, {1, 4, 8, 16, 24, 32}},
      {1, os2 | windows, BmpCompression::Rle8, {8}},
      {2, os2 | windows, BmpCompression::Rle4, {4}},
      {3, os2, BmpCompression::Huffman1D, {1}},
      {3, windows, BmpCompression::BitFields, {16, 32}},
      {4, os2, BmpCompression::Rle24, {24}},
      {4, windows, BmpCompression::Jpeg, {0, 1, 4, 8, 16, 24, 32}},
      {5, windows, BmpCompression::Png, {0, 1, 4, 8, 16, 24, 32}},
  };
  if (number > 5) return Refuse(u"Invalid BMP compression value");
  for (const Row& row : rows)
    if (row.number == number && row.versions & bit(version) &&
        std::ranges::count(row.bitsPerPixel, bitsPerPixel)) {
      *pValue = row.compression;
      return 0;
    }
  return Refuse(u"Invalid BMP bits per pixel and compression combination");
}

BmpColorSpace ColorSpaceOf(KUInt32 tag, BmpVersion version) {
  // The tags for linked and embedded profiles count in version Five alone, whose header has the
  // fields that say where the profile is. In version Four they give Unknown.
  const bool hasProfile = version == BmpVersion::Five;
  return tag == 0                          ? BmpColorSpace::CalibratedRgb
         : tag == 0x57696E20               ? BmpColorSpace::WindowsColorSpace  // "Win "
         : tag == 0x73524742               ? BmpColorSpace::S_RGB              // "sRGB"
         : tag == 0x4C494E4B && hasProfile ? BmpColorSpace::ProfileLinked      // "LINK"
         : tag == 0x4D424544 && hasProfile ? BmpColorSpace::ProfileEmbedded    // "MBED"
                                           : BmpColorSpace::Unknown;
}

// ---- The parts of an information header, in the order in which they are checked ----

KResult ReadFields(HKBinaryReader hReader, BmpHeader& h, Fields& fields) {
  // This header has no size field. Its first two bytes were read as the magic, so the other eight
  // go to offset 2.
  if (h.version == BmpVersion::One)
    return KBinaryReaderReadBytes(hReader, fields.bytes + 2, 8, true, nullptr);
  K_TRY(KBinaryReaderReadUInt32(hReader, &h.headerSize));
  h.version = VersionOf(h.headerSize);
  if (h.version == BmpVersion::None) return Refuse(u"Invalid BMP header size");
  // The smallest size that gets here is 12, so known - 4 can't wrap around.
  const KUInt32 known = std::min(h.headerSize, h.version == BmpVersion::Two_OS_2 ? 64u : 124u);
  K_TRY(KBinaryReaderReadBytes(hReader, fields.bytes + 4, known - 4, true, nullptr));
  // What lies beyond the known fields is skipped, because masks or palette are read from where the
  // header ends. With a size of 200, 76 bytes are skipped.
  return h.headerSize > known ? KBinaryReaderSeek(hReader, h.headerSize - known, KSeekOrigin::Current)
                              : KResult(0);
}

KResult SetSizes(BmpHeader& h, KInt64 width, KInt64 height, KUInt32* pWidth, KUInt32* pHeight) {
  if (width < 0) return Refuse(u"BMP width is less than zero");
  // This height has no positive counterpart in a signed 32-bit number.
  if (height == std::numeric_limits<KInt32>::min()) return KErrorReportW(keOverflow);
  // A negative height means that the first row stored is the top one. The sign is kept in the
  // recording and the size handed out is positive.
  h.recording = height < 0 ? BmpRecording::TopDown : BmpRecording::BottomUp;
  *pWidth = KUInt32(width);
  *pHeight = KUInt32(std::abs(height));
  return 0;
}

KResult GetSizes(BmpHeader& h, const Fields& fields, KUInt32* pWidth, KUInt32* pHeight) {
  // The type given to At decides about the sign: the same 32 bits are -16, so 16 rows from the
  // top, for Windows, but a huge height for OS/2.
  switch (h.version) {
    case BmpVersion::One:
      h.stride = fields.At<KUInt16>(6);
      h.planes = fields.bytes[8];
      h.bitsPerPixel = fields.bytes[9];
      return SetSizes(h, fields.At<KUInt16>(2), fields.At<KUInt16>(4), pWidth, pHeight);
    case BmpVersion::Two:
      h.planes = fields.At<KUInt16>(8);
      h.bitsPerPixel = fields.At<KUInt16>(10);
      return SetSizes(h, fields.At<KInt16>(4), fields.At<KInt16>(6), pWidth, pHeight);
    default:
      h.planes = fields.At<KUInt16>(12);
      h.bitsPerPixel = fields.At<KUInt16>(14);
      return h.version == BmpVersion::Two_OS_2
                 ? SetSizes(h, fields.At<KUInt32>(4), fields.At<KUInt32>(8), pWidth, pHeight)
                 : SetSizes(h, fields.At<KInt32>(4), fields.At<KInt32>(8), pWidth, pHeight);
  }
}

KResult GetDataSize(BmpHeader& h, KUInt32 width, KUInt32 height) {
  const KUInt64 bitCount = KUInt64(width) * h.bitsPerPixel;
  // Rows are filled up to whole 32-bit words: 10 pixels of 24 bits are 240 bits, so 8 words or 32
  // bytes. Version One keeps the stride that its header gave.
  if (h.version != BmpVersion::One) h.stride = (bitCount + 31) / 32 * 4;
  if (!h.HasAllPixels()) {
    // The length of such data can't be worked out from the stride, so the header has to tell it.
    if (h.size == 0) return Refuse(u"Compressed BMP image size is zero");
    // The size grows to what the file has after the offset, if that is more. The comparison before
    // it keeps the subtraction from wrapping around.
    if (h.fileSize > h.offsetToBits) h.size = std::max<KSizeType>(h.size, h.fileSize - h.offsetToBits);
    return 0;
  }
  // The stride of version One comes from the file and may be too short for a row.
  if (h.stride * 8 < bitCount) return Refuse(u"BMP stride is less that row size");
  // Dividing the limit avoids the overflow that multiplying first could cause, and a height of 0
  // must not become the divisor.
  if (height > 0 && h.stride > K_UINT_MAX / height) return KErrorReportW(keOverflow);
  h.size = h.stride * height;
  return 0;
}

KResult GetColors(BmpHeader& h, const Fields& fields) {
  const auto resolution = [&](KSizeType offset) {
    const bool isSigned = h.version != BmpVersion::Two_OS_2;
    // Windows resolutions are signed, and those below 1 become 0. OS/2 ones are taken as they are.
    return isSigned && fields.At<KInt32>(offset) < 1 ? 0 : fields.At(offset);
  };
  h.horzResolution = resolution(24);
  h.vertResolution = resolution(28);
  h.colorsUsed = fields.At(32);
  h.colorsImportant = fields.At(36);
  if (h.bitsPerPixel < 16) {
    const KUInt32 maxLength = 1u << h.bitsPerPixel;
    // For pixels of fewer than 16 bits, 0 stands for a full palette: 16 colours at 4 bits, 256 at
    // 8. Deeper pixels keep the 0 and have no palette.
    if (h.colorsUsed == 0) h.colorsUsed = maxLength;
    if (h.colorsUsed > maxLength) return Refuse(u"BMP colors used is greater than maximal palette length");
  } else if (h.colorsUsed > 256) {
    return Refuse(u"BMP colors used is greater than 256");
  }
  if (h.colorsImportant > h.colorsUsed) return Refuse(u"BMP colors important is greater than colors used");
  return 0;
}

KResult GetOs2Fields(BmpHeader& h, const Fields& fields, KUInt32 width, KUInt32 height) {
  if (fields.At<KUInt16>(40) != 0) return Refuse(u"Invalid BMP resolution units value");
  h.os2Reserved = fields.At<KUInt16>(42);
  if (fields.At<KUInt16>(44) != 0) return Refuse(u"Invalid BMP recording value");
  h.halftoning = BmpHalftoning(fields.At<KUInt16>(46));
  if (!KEnumIsValid(h.halftoning)) return Refuse(u"Invalid BMP rendering value");
  h.halftoningSize1 = fields.At(48);
  h.halftoningSize2 = fields.At(52);
  if (h.halftoning == BmpHalftoning::ErrorDiffusion && h.halftoningSize1 > 100)
    return Refuse(u"Invalid BMP error dupling value");
  if (fields.At(56) != 0) return Refuse(u"Invalid BMP color encoding value");
  h.os2Identifier = fields.At(60);
  // In 32 rows, a y of 5 becomes 26. A spot at 0, 0 is left alone, as when none is given. If y is
  // beyond the height, the subtraction wraps around to a large number, which the check below
  // refuses.
  if (h.hotSpotX != 0 || h.hotSpotY != 0) h.hotSpotY = height - h.hotSpotY - 1;  // the rows are bottom-up
  if (h.hotSpotX >= width) return Refuse(u"Invalid BMP hot spot x value");
  if (h.hotSpotY >= height) return Refuse(u"Invalid BMP hot spot y value");
  return 0;
}

KResult ReadMasks(HKBinaryReader hReader, BmpHeader& h, Fields& fields) {
  const bool isGiven = h.compression == BmpCompression::BitFields;
  if (h.headerSize == 40 && isGiven)  // they follow the header, where a longer one has them
    K_TRY(KBinaryReaderReadBytes(hReader, fields.bytes + 40, 12, true, nullptr));
  // OS/2 headers use these same offsets for other fields, which GetOs2Fields has taken.
  if (h.version == BmpVersion::Two_OS_2) return 0;
  // After a header of 40 bytes the masks were put at the offsets where longer ones have them, so
  // the same reading serves both. Its alpha mask stays 0, since 12 bytes are three masks.
  h.redMask = fields.At(40);
  h.greenMask = fields.At(44);
  h.blueMask = fields.At(48);
  h.alphaMask = fields.At(52);
  // Without BitFields, whatever the header has in the place of the masks is overwritten at these
  // depths.
  if (!isGiven && (h.bitsPerPixel == 16 || h.bitsPerPixel == 32)) h.SetUsualMasks();
  BmpMasks masks;
  // The masks found are dropped; the call is made for its checks, so that a bad header fails on
  // reading.
  return h.GetMasks(&masks, true);
}

void GetColorSpace(BmpHeader& h, const Fields& fields) {
  h.colorSpace = ColorSpaceOf(fields.At(56), h.version);
  KInt32* const endpoints[] = {&h.redEndpointX,   &h.redEndpointY,   &h.redEndpointZ,
                               &h.greenEndpointX, &h.greenEndpointY, &h.greenEndpointZ,
                               &h.blueEndpointX,  &h.blueEndpointY,  &h.blueEndpointZ};
  // Nine numbers from offset 60 to 92, in the order of the array, right before the gammas at 96.
  for (KSizeType i = 0; i < std::size(endpoints); i++) *endpoints[i] = fields.At<KInt32>(60 + 4 * i);
  h.redGamma = fields.At(96);
  h.greenGamma = fields.At(100);
  h.blueGamma = fields.At(104);
  if (h.version != BmpVersion::Five) return;
  h.intent = BmpIntent(fields.At(108));
  // An unknown intent doesn't make the file unreadable, unlike an unknown halftoning.
  if (!KEnumIsValid(h.intent)) h.intent = BmpIntent::Unknown;
  h.profileData = fields.At(112);
  h.profileSize = fields.At(116);
  h.reserved = fields.At(120);
}

}  // namespace

KResult BmpHeader::ReadFile(HKBinaryReader hReader, KUInt32* pWidth, KUInt32* pHeight) {
  KUInt8 magic[2];
  K_TRY(KBinaryReaderReadBytes(hReader, magic, 2, true, nullptr));
  // Version One files begin with two zero bytes. Two stands for the others until ReadFields has
  // seen the header size.
  version = magic[0] == 0 && magic[1] == 0 ? BmpVersion::One : BmpVersion::Two;
  if (version == BmpVersion::Two) {
    if (magic[0] != 'B' || magic[1] != 'M') return Refuse(u"Invalid BMP file magic");
    Fields fields;
    // The magic is already read, so these offsets count from the byte after it.
    K_TRY(KBinaryReaderReadBytes(hReader, fields.bytes, 12, true, nullptr));
    fileSize = fields.At(0);
    hotSpotX = fields.At<KUInt16>(4);
    hotSpotY = fields.At<KUInt16>(6);
    offsetToBits = fields.At(8);
  }
  return ReadInformation(hReader, pWidth, pHeight);
}

// The version must be set before the call: One means a header without a size field, and otherwise
// the size replaces it. The order of the steps follows the stream as well: masks after a short
// header come before the palette.
KResult BmpHeader::ReadInformation(HKBinaryReader hReader, KUInt32* pWidth, KUInt32* pHeight) {
  Fields fields;
  K_TRY(ReadFields(hReader, *this, fields));
  K_TRY(GetSizes(*this, fields, pWidth, pHeight));
  if (planes != 1) return Refuse(u"BMP number of planes is not one");
  // The headers of versions One and Two end before offset 16, so the number is 0 there:
  // uncompressed.
  K_TRY(GetCompression(fields.At(16), version, bitsPerPixel, &compression));
  // GetDataSize needs this value for compressed data and replaces it for the rest.
  size = fields.At(20);
  K_TRY(GetDataSize(*this, *pWidth, *pHeight));
  K_TRY(GetColors(*this, fields));
  if (version == BmpVersion::Two_OS_2) K_TRY(GetOs2Fields(*this, fields, *pWidth, *pHeight));
  K_TRY(ReadMasks(hReader, *this, fields));
  if (version == BmpVersion::Four || version == BmpVersion::Five) GetColorSpace(*this, fields);
  if (version == BmpVersion::One || colorsUsed == 0) return 0;
  return KBinaryReaderReadNewBuffer(hReader, colorsUsed * PaletteEntrySize(), true, palette.Out());
}

// ---- What a header says of the pixels ----

bool BmpHeader::HasUsualMasks() const {
  BmpHeader usual;
  usual.bitsPerPixel = bitsPerPixel;
  usual.SetUsualMasks();
  return redMask == usual.redMask && greenMask == usual.greenMask && blueMask == usual.blueMask &&
         alphaMask == 0;
}

void BmpHeader::SetUsualMasks() {
  const bool isNarrow = bitsPerPixel == 16;
  // At 16 bits these are three masks of 5 bits, and the highest bit is unused. Other depths get 8
  // bits for each colour.
  redMask = isNarrow ? 0x7C00 : 0xFF0000;
  greenMask = isNarrow ? 0x3E0 : 0xFF00;
  blueMask = isNarrow ? 0x1F : 0xFF;
  alphaMask = 0;
}

KResult BmpHeader::GetMasks(BmpMasks* pMasks, bool isFile) const {
  const KUInt32 values[] = {redMask, greenMask, blueMask, alphaMask};
  if (bitsPerPixel == 16 && (redMask | greenMask | blueMask | alphaMask) > 0xFFFF)
    return isFile ? Refuse(u"BMP masks use more than two bytes")
                  : KErrorReportW(keArgument, u"Masks use more than two bytes");
  KUInt32 taken = 0;
  for (const KUInt32 value : values) {
    // A bit that an earlier mask has taken can't belong to a second one.
    if (taken & value) return Refuse(u"BMP masks overlap");
    taken |= value;
  }
  BmpMask* const masks[] = {&pMasks->red, &pMasks->green, &pMasks->blue, &pMasks->alpha};
  for (int i = 0; i < 4; i++) {
    const KInt32 width = std::popcount(values[i]), shift = std::countr_zero(values[i]);
    // Shifted down, a mask must be a plain run of ones: 0x3E0 has 5 ones above 5 zeros and gives
    // 0x1F, which fits, while 0x500 has 2 ones but gives 5 instead of 3. The sums are done in 64
    // bits because a mask may have all 32. An empty mask passes with width 0 and shift 32, so look
    // at the width before shifting by it.
    if (width > 0 && KUInt64(values[i]) >> shift != (KUInt64(1) << width) - 1)
      return isFile ? Refuse(u"BMP mask is not continious")
                    : KErrorReportW(keArgument, u"mask is not continious", u"mask");
    *masks[i] = {width, shift};
  }
  return 0;
}

KResult BmpHeader::GetPixelFormat(KPixelFormat* pValue) const {
  BmpMasks masks;
  K_TRY(GetMasks(&masks));
  switch (bitsPerPixel) {
    case 1:
      return KCopyOut(kpfRgb8UIndexed1, pValue);
    case 4:
      return KCopyOut(kpfRgb8UIndexed4, pValue);
    case 8:
      return KCopyOut(kpfRgb8UIndexed8, pValue);
    case 24:
      return KCopyOut(kpfRgb8U, pValue);
    case 16:
    case 32:
      break;
    default:
      // Reached with 0 bits, as JPEG or PNG data may have.
      return KErrorReportW(keNotImplemented);
  }
  // The widest colour decides between 8 and 16 bits a channel: masks of 10, 10, 10 and 2 bits give
  // kpfRgbA16U.
  const KInt32 width = std::max({masks.red.width, masks.green.width, masks.blue.width}),
               alphaWidth = masks.alpha.width;
  if (width > 16)
    return KErrorReportW(keNotSupported, u"More that 16 bits per mask are not supported in BMP");
  // An alpha mask wider than the chosen channel is left out: with colours of 5 bits, one of 12
  // bits gives kpfRgb8U.
  const bool hasAlpha = alphaWidth > 0 && alphaWidth <= (width <= 8 ? 8 : 16);
  return KCopyOut(width <= 8 ? (hasAlpha ? kpfRgbA8U : kpfRgb8U) : (hasAlpha ? kpfRgbA16U : kpfRgb16U),
                  pValue);
}
