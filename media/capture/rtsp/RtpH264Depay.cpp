/*
 * Turns RTP packets with H.264 into units behind start codes, and reads the size of the pictures
 * from sequence parameter sets. Creation decodes the parameter sets of the session description
 * into the configuration, which goes out before the first unit delivered. Each packet then holds
 * one unit, several, or a fragment; fragments gather until the last one completes their unit, so
 * packets must come in order. What is stored changes hands only when there is a destination, so
 * that a length query can be followed by the same packet.
 */
#include "media/capture/rtsp/RtpH264Depay.h"

#include <algorithm>
#include <iterator>

#include "core/object/KError.h"
#include "core/object/KType.h"

namespace {

constexpr KUInt8 startCode[] = {0, 0, 0, 1};
constexpr KSizeType longestUnit = 16 << 20;

class BitReader {  // gives zeros past the end, and tells
 public:
  explicit BitReader(std::vector<KUInt8> d) : data(std::move(d)) {}

  bool IsAtEnd() const { return position >= data.size() * 8; }
  bool IsPastEnd() const { return isPastEnd; }
  KUInt32 Bits(int count) {
    KUInt32 value = 0;
    for (; count > 0; count--) value = value << 1 | Bit();
    return value;
  }
  // Counts the zeros before the first 1, then reads as many bits again. For 00101 that is two
  // zeros and the bits 01, so 4 - 1 + 1 = 4. Codes with more than 31 zeros give 0, which keeps the
  // shift and the count of bits in range.
  KInt64 Unsigned() {  // Exp-Golomb codes
    int zeros = 0;
    while (!isPastEnd && Bit() == 0) zeros++;
    return zeros > 31 ? 0 : (KInt64(1) << zeros) - 1 + Bits(zeros);
  }
  // Maps 1, 2, 3, 4 to 1, -1, 2, -2.
  KInt64 Signed() {
    const KInt64 value = Unsigned();
    return value % 2 != 0 ? (value + 1) / 2 : -(value / 2);
  }

 private:
  KUInt32 Bit() {
    isPastEnd |= IsAtEnd();
    if (isPastEnd) return 0;
    const KUInt32 bit = data[position / 8] >> (7 - position % 8) & 1;
    position++;
    return bit;
  }

  std::vector<KUInt8> data;
  KSizeType position = 0;
  bool isPastEnd = false;
};

// An encoder puts a 3 after two zeros so that no start code appears inside a unit: 00 00 03 01
// stands for 00 00 01. The bit positions are only right once these are gone. The unit must have at
// least one byte.
std::vector<KUInt8> WithoutEmulationPrevention(std::span<const KUInt8> unit) {  // and its first byte
  std::vector<KUInt8> data;
  int zeros = 0;
  for (const KUInt8 byte : unit.subspan(1)) {
    const bool isInserted = zeros >= 2 && byte == 3;
    if (!isInserted) data.push_back(byte);
    zeros = byte == 0 ? zeros + 1 : 0;
  }
  return data;
}

// The values are differences to the one before. A next value of 0 means that the rest repeats the
// last one, so no more codes follow and reading on would take bits of other fields.
void SkipScalingList(BitReader& bits, int size) {
  KInt64 last = 8, next = 8;
  for (int i = 0; i < size && next != 0; i++) {
    next = (last + bits.Signed() + 256) % 256;
    if (next != 0) last = next;
  }
}

KInt64 ReadChromaFormat(BitReader& bits, KUInt32 profile, bool* pHasSeparatePlanes) {
  constexpr KUInt32 profilesWithChroma[] = {100, 110, 122, 244, 44, 83, 86};
  // Other profiles don't send these fields; 1 stands for colours with half the columns and half
  // the rows.
  if (std::ranges::find(profilesWithChroma, profile) == std::end(profilesWithChroma)) return 1;
  const KInt64 chromaFormat = bits.Unsigned();
  if (chromaFormat == 3) *pHasSeparatePlanes = bits.Bits(1);
  bits.Unsigned();  // depths
  bits.Unsigned();
  bits.Bits(1);
  if (bits.Bits(1))
    for (int i = 0; i < (chromaFormat == 3 ? 12 : 8); i++)
      if (bits.Bits(1)) SkipScalingList(bits, i < 6 ? 16 : 64);
  return chromaFormat;
}

void SkipPictureOrder(BitReader& bits) {
  const KInt64 type = bits.Unsigned();
  if (type == 0) bits.Unsigned();
  if (type != 1) return;
  bits.Bits(1);
  bits.Signed();
  bits.Signed();
  // The count comes from the stream and may be huge, so the loop also stops at the end of the
  // data.
  for (KInt64 count = bits.Unsigned(); count > 0 && !bits.IsAtEnd(); count--) bits.Unsigned();
}

struct Size {
  KInt64 width, height;
};

// The fields have no fixed places, so each must be read, even if its value isn't needed, to reach
// the next. For 1920 x 1080, 120 columns and 68 rows of 16 give 1920 x 1088; a bottom crop of 4 in
// units of 2 rows takes off the other 8.
Size ReadSize(BitReader& bits) {
  const KUInt32 profile = bits.Bits(8);
  bits.Bits(16);
  bits.Unsigned();
  bool hasSeparatePlanes = false;
  const KInt64 chromaFormat = ReadChromaFormat(bits, profile, &hasSeparatePlanes);
  // Larger values would index past the tables of crop units below.
  if (chromaFormat > 3) return {};
  bits.Unsigned();
  SkipPictureOrder(bits);
  bits.Unsigned();
  bits.Bits(1);
  const KInt64 columns = bits.Unsigned() + 1, rows = bits.Unsigned() + 1;
  const bool hasFramesOnly = bits.Bits(1);
  if (!hasFramesOnly) bits.Bits(1);
  bits.Bits(1);
  // Without the promise of whole frames only, the rows are counted for one field, half of a frame,
  // so heights and vertical crops count twice.
  const int fields = hasFramesOnly ? 1 : 2;
  Size size{columns * 16, rows * 16 * fields};
  if (bits.Bits(1)) {
    constexpr int unitWidths[] = {1, 2, 2, 1}, unitHeights[] = {1, 2, 1, 1};  // by chroma format
    const KInt64 chroma = hasSeparatePlanes ? 0 : chromaFormat;
    const KInt64 left = bits.Unsigned(), right = bits.Unsigned();
    const KInt64 top = bits.Unsigned(), bottom = bits.Unsigned();
    size.width -= unitWidths[chroma] * (left + right);
    size.height -= unitHeights[chroma] * fields * (top + bottom);
  }
  // Past the end all bits were zeros, so a size from a truncated set would mean nothing.
  return bits.IsPastEnd() ? Size{} : size;
}

// Collects 6 bits for each character and gives out a byte once 8 are there. "Z0" is 25 and 52,
// together 12 bits: the first byte is 67 in hexadecimal and 4 bits wait. Older bits needn't be
// cleared, since the cast to a byte drops them.
void AppendBase64(std::string_view text, std::vector<KUInt8>& bytes) {  // other characters are skipped
  constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  KUInt32 value = 0;
  int bitCount = 0;
  for (const char character : text) {
    const KSizeType digit = alphabet.find(character);
    if (digit == alphabet.npos) continue;
    value = value << 6 | KUInt32(digit);
    bitCount += 6;
    if (bitCount < 8) continue;
    bitCount -= 8;
    bytes.push_back(KUInt8(value >> bitCount));
  }
}

// The sets are separated by commas; each gets its own start code, as units from packets do.
std::vector<KUInt8> ReadConfiguration(std::string_view parameterSets) {
  std::vector<KUInt8> configuration;
  while (!parameterSets.empty()) {
    const KSizeType length = std::min(parameterSets.find(','), parameterSets.size());
    configuration.insert(configuration.end(), std::begin(startCode), std::end(startCode));
    AppendBase64(parameterSets.substr(0, length), configuration);
    parameterSets.remove_prefix(std::min(length + 1, parameterSets.size()));
  }
  return configuration;
}

using Pieces = std::vector<std::span<const KUInt8>>;

void AddUnit(std::span<const KUInt8> unit, Pieces& pieces) {
  pieces.emplace_back(startCode);
  pieces.push_back(unit);
}

}  // namespace

K_OBJECT_TYPE(RtpH264Depay, RtpDepay, .upperName = u"RTP_H264_Depay")

KResult RtpH264ParseSps(const void* pNalu, KInt32 naluLength, KInt32* pWidth, KInt32* pHeight) {
  K_NOT_NULL(pNalu);
  K_ARGUMENT(naluLength >= 1, naluLength, keArgumentOutOfRange, "is less than one");
  K_NOT_NULL(pWidth);
  K_NOT_NULL(pHeight);
  *pWidth = *pHeight = 0;
  const std::span unit(static_cast<const KUInt8*>(pNalu), KSizeType(naluLength));
  // The low five bits of a unit's first byte are its type.
  if ((unit[0] & 0x1F) != rhuSequenceParameters) return 0;
  BitReader bits(WithoutEmulationPrevention(unit));
  const Size size = ReadSize(bits);
  constexpr KInt64 largest = 0xFFFF;
  if (size.width < 1 || size.width > largest || size.height < 1 || size.height > largest) return 0;
  *pWidth = KInt32(size.width);
  *pHeight = KInt32(size.height);
  return 0;
}

KResult RtpH264DepayCreate(const KText& params, HRtpH264Depay* phRtpH264Depay) {
  K_NOT_NULL(phRtpH264Depay);
  KRef<RtpH264Depay> depay;
  K_TRY(KCreate(depay.Out()));
  KRef<KString> parameterSets;
  KBoolean isThere;
  K_TRY(RtpGetFormatParameter(params, "sprop-parameter-sets", parameterSets.Out(), &isThere));
  if (!isThere) return KErrorReportW(keFailed, u"sprop-parameter-sets not present");
  depay->configuration = ReadConfiguration(KStringViewA(parameterSets));
  const KSizeType length = depay->configuration.size();
  // Only the first set is looked at, and it needs at least one byte after its start code. If it
  // isn't a sequence parameter set, the size stays 0 and is learned from the packets.
  if (length > std::size(startCode))
    K_TRY(RtpH264ParseSps(depay->configuration.data() + std::size(startCode),
                          KInt32(length - std::size(startCode)), &depay->width, &depay->height));
  *phRtpH264Depay = depay.Detach();
  return 0;
}

KResult RtpH264Depay::Process(std::span<const KUInt8> packet, std::span<KUInt8> destination,
                              KSizeType* pUsed) {
  if (packet.empty()) return 0;
  const int unitType = packet[0] & 0x1F;
  // Once the configuration has been delivered this piece is empty and adds nothing.
  Pieces pieces{configuration};
  std::vector<KUInt8> unitStart;
  if (unitType >= 1 && unitType <= rhuLastSingle) {
    // Only while the size isn't known: later sets are passed on but don't change it.
    if (unitType == rhuSequenceParameters && (width == 0 || height == 0) && packet.size() > 4)
      K_TRY(RtpH264ParseSps(packet.data(), KInt32(std::min(packet.size(), longestUnit)), &width, &height));
    AddUnit(packet, pieces);
  } else if (unitType == rhuSeveral) {
    RtpH264ForEachUnit(packet, [&](std::span<const KUInt8> unit) { AddUnit(unit, pieces); });
  } else if (unitType == rhuFragment) {
    if (packet.size() < 2) return KErrorReportW(keFailed, u"FU-A is too short");
    const RtpH264Fragment fragment(packet);
    if (fragment.isFirst && !fragments.empty()) {
      fragments.clear();
      return KErrorReportW(keFailed, u"Buffer is not empty while receiving start FU-A");
    }
    if (!fragment.isFirst && fragments.empty())
      return KErrorReportW(keFailed, u"Buffer is empty while receiving non start FU-A");
    // Bounds what a stream whose last fragment never comes can make this gather.
    if (fragments.size() + packet.size() > longestUnit) {
      fragments.clear();
      return KErrorReportW(keOverflow);
    }
    if (fragment.isFirst) {
      unitStart.assign(std::begin(startCode), std::end(startCode));
      // The unit's own first byte isn't sent with fragments and is put together from two: 7C 85
      // gives 65.
      unitStart.push_back(fragment.unitHeader);
    }
    if (!fragment.isLast) {
      // A length query must not store the fragment, or it would be there twice when the packet is
      // given again. The length stays 0 because no unit is complete.
      if (!destination.data()) return 0;
      fragments.insert(fragments.end(), unitStart.begin(), unitStart.end());
      fragments.insert(fragments.end(), fragment.data.begin(), fragment.data.end());
      return 0;
    }
    // The last fragment's data go straight from the packet to the destination behind what was
    // gathered.
    pieces.emplace_back(fragment.isFirst ? unitStart : fragments);
    pieces.push_back(fragment.data);
  } else {
    return KErrorReportW(keFailed, u"Unsupported NAL unit type, skipping");
  }
  K_TRY(RtpDeliver(pieces, destination, pUsed));
  // After a length query, or a buffer that was too small, the configuration and the fragments
  // remain for the next try.
  if (!destination.data()) return 0;
  configuration.clear();
  if (unitType == rhuFragment) fragments.clear();
  return 0;
}
