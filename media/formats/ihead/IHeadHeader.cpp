/*
 * Reads and writes the header of a NIST IHead file and tells what pixels it describes. Describe
 * names the fields in file order for both directions: with Reader it fills them from characters,
 * with Writer it puts them there. Both move on by the full width of a place, so the calls in
 * Describe alone decide where a field lies. GetPixelFormat then refuses layouts that aren't
 * supported and makes a grayscale format for the others.
 */
#include "media/formats/ihead/IHeadHeader.h"

#include <charconv>
#include <optional>

#include "core/base/KIntegerText.h"
#include "core/object/KType.h"

K_ENUM_TYPE(IHeadCompression, .upperName = u"I|HeadCompression")

namespace {

// The places in Describe must add up to fileSize: 13 numbers of 8 make 104, texts of 80, 26 and 80
// make 186, and 6 flags bring the sum to 296. Neither Reader nor Writer checks that it stays
// inside.
constexpr KSizeType fileSize = 296, numberSize = 8, longestText = 80;

// The places, in their order in the file. A number without a default must be there.
template <class Header>
KResult Describe(auto& io, Header& header) {
  K_TRY(io.Number(header.headerSize));
  K_TRY(io.Text(header.id, longestText));
  K_TRY(io.Text(header.dateCreated, 26));
  K_TRY(io.Number(header.width));
  K_TRY(io.Number(header.height));
  K_TRY(io.Number(header.depth));
  K_TRY(io.Number(header.density, 0));
  K_TRY(io.Number(header.compression, 0));
  K_TRY(io.Number(header.compressedDataLength, 0));
  K_TRY(io.Number(header.alignment, 8));
  K_TRY(io.Number(header.unitSize, 8));
  K_TRY(io.Flag(header.isReverseBitOrder));
  K_TRY(io.Flag(header.byteOrder));
  K_TRY(io.Number(header.pixelOffset, 0));
  // The default needs the depth, so that must be read before: 8 bits give 255. From 32 bits on,
  // the shift would be undefined.
  K_TRY(io.Number(header.whitePixel, header.depth < 32 ? (1u << header.depth) - 1 : K_UINT_MAX));
  K_TRY(io.Flag(header.isSigned));
  K_TRY(io.Flag(header.isColumnMajor));
  K_TRY(io.Flag(header.isBottomToTop));
  K_TRY(io.Flag(header.isRightToLeft));
  K_TRY(io.Text(header.parent, longestText));
  K_TRY(io.Number(header.parentX, 0));
  return io.Number(header.parentY, 0);
}

class Reader {
 public:
  explicit Reader(std::string_view characters) : rest(characters) {}

  template <class T>
  KResult Number(T& value, std::optional<KUInt32> defaultValue = {}) {
    const std::string_view text = Take(numberSize);
    // A place counts as empty when its first character is 0, whatever follows.
    if (text.empty()) {
      if (!defaultValue) return KErrorReportW(keFormat, u"No short value found in IHead file");
      value = T(*defaultValue);
      return 0;
    }
    KUInt32 number;
    KBoolean isNumber;
    K_TRY(KUInt32TryParseA(text.data(), KInt32(text.size()), nullptr, &number, &isNumber));
    if (!isNumber) return KErrorReportW(keFormat, u"Invalid short value in IHead file");
    value = T(number);
    return 0;
  }

  template <class T>
  KResult Flag(T& value) {
    const std::string_view text = Take(1);
    if (!text.empty() && text != "0" && text != "1")
      return KErrorReportW(keFormat, u"Invalid boolean value in IHead file");
    value = T(text == "1");
    return 0;
  }

  KResult Text(KRef<KString>& value, KSizeType size) {
    return KStringCreate(KToWide(Take(size)), value.Out());
  }

 private:
  std::string_view Take(KSizeType size) {  // without the zeros that fill up the place
    const std::string_view place = rest.substr(0, size);
    rest.remove_prefix(size);
    // A text may fill its place without a zero; find then gives npos and all of it is kept.
    return place.substr(0, place.find('\0'));
  }

  std::string_view rest;
};

class Writer {
 public:
  explicit Writer(char* pCharacters) : p(pCharacters) {}  // all of them are 0

  template <class T>
  KResult Number(const T& value, KUInt32 = 0) {
    const KUInt32 number = KUInt32(value);
    // Seven digits at most leave the eighth character 0. The default is ignored here, so a number
    // is written even where a reader could do without it.
    if (number > IHeadHeader::maxNumber)
      return KErrorReportW(keArgumentOutOfRange,
                           u"Value pValue points to is greater then maximal IHead short value", u"pValue");
    std::to_chars(p, p + numberSize, number);
    p += numberSize;
    return 0;
  }

  template <class T>
  KResult Flag(const T& value) {
    *p++ = KInt32(value) ? '1' : '0';
    return 0;
  }

  KResult Text(const KRef<KString>& value, KSizeType size) {
    const std::u16string_view text = KStringViewW(value);
    // 80 characters or more fail, whichever place is meant. A shorter text is cut to its place: a
    // date of 30 characters keeps the first 26.
    if (text.size() >= longestText)
      return KErrorReportW(keArgument, u"hValue length is greater then maximal IHead buffer size", u"hValue");
    KInt32 used;
    KSizeType written;
    K_TRY(KEncodingGetBytesW(KEncoding::Ascii, text.data(), KInt32(std::min(text.size(), size)), kefLast,
                             &used, p, size, &written));
    p += size;
    return 0;
  }

 private:
  char* p;
};

}  // namespace

KResult IHeadHeader::Read(HKBinaryReader hReader) {
  char characters[fileSize];
  K_TRY(KBinaryReaderReadBytes(hReader, characters, sizeof characters, true, nullptr));
  Reader reader({characters, sizeof characters});
  K_TRY(Describe(reader, *this));
  // GetPixelFormat would let 0 pass for uncompressed pixels, though not for compressed ones, and
  // divided by 8 it would fill rows up to 0 bytes.
  if (alignment == 0) alignment = 8;
  return 0;
}

KResult IHeadHeader::Write(HKStream hStream) const {
  char characters[fileSize] = {};
  Writer writer(characters);
  K_TRY(Describe(writer, *this));
  return hStream->Write(characters, sizeof characters);
}

KResult IHeadHeader::GetPixelFormat(bool isReading, KPixelFormat* pValue) const {
  const bool isPacked = compression != IHeadCompression::Uncompressed;
  // The first wrong condition gives the message, so the order matters when there are several.
  // Lossless JPEG passes for reading only, and units other than 8 bits pass at depth 8.
  const struct {
    bool isWrong;
    const KWChar* message;
  } checks[] = {
      {depth != 1 && depth != 2 && depth != 4 && depth != 8, u"Not supported depth in IHead file"},
      {isPacked && !(isReading && compression == IHeadCompression::JpegLossless),
       u"Not supported compression in IHead file"},
      {alignment % 8 != 0, u"Bit-level alignment is not supported in IHead file"},
      {isPacked && alignment != 8,
       u"Non-byte alignment is not supported for compressed images in IHead file"},
      {unitSize != 8 && depth != 8, u"Units other than byte are not supported in IHead file"},
      {isReverseBitOrder, u"Reverse byte order is not supported in IHead file"},
      {isColumnMajor, u"Column-major order is not supported in IHead file"},
      {isBottomToTop, u"Bottom-to-top order is not supported in IHead file"},
      {isRightToLeft, u"Right-to-left order is not supported in IHead file"},
  };
  if (headerSize != 288) return KErrorReportW(keFormat, u"IHead file header size is invalid");
  for (const auto& check : checks)
    if (check.isWrong) return KErrorReportW(keNotSupported, check.message);
  return KPixelFormatCreate(KPixelType::Grayscale, KExtraChannel::None, 1,
                            isSigned ? KChannelFormat::SignedInteger : KChannelFormat::UnsignedInteger,
                            KInt32(depth), 0, false, pValue);
}
