/*
 * Reads and writes records in four ISO layouts. The larger ones are described once, as templates
 * that take a CbeffReader or a BdifWriter, so the order of their calls is the order of the bytes
 * in both directions. CbeffMasked hands such a layout its mask, and optional fields go through it
 * with their own bits. BinaryBytes serves both binary formats and leaves child records to
 * ReadChildren or WriteChildren. CompactBytes covers the compact header, after which its callers
 * handle the data block. Dates are text in the binary formats and BCD in the compact one.
 */
#include <algorithm>

#include "core/services/streams/KMemoryStream.h"
#include "standards/iso/containers/CbeffBytes.h"

// The formats of ISO/IEC SC 37: minimal, compact, and two binary ones that differ in the width of their mask.

namespace {

// ---- Dates in characters: 20261231T235958, as far as they are needed ----

constexpr KSizeType lengths[] = {8, 11, 13, 15};

// Gives the full 15 characters, which callers shorten by LengthOf. The century is a number of its
// own: 2026 comes from n[0] = 20 and n[1] = 26.
std::string TextOf(const CbeffDateParts& parts) {
  const KInt32* const n = parts.numbers;
  char text[64];
  std::snprintf(text, sizeof text, "%02d%02d%02d%02dT%02d%02d%02d", n[0], n[1], n[2], n[3], n[4], n[5], n[6]);
  return text;
}
// The last part of the time that isn't zero decides how much is needed. 14:30:00 has n[6] = 0 and
// n[5] = 30 and gives 13, as in 20261231T1430; midnight gives 8 and drops the T too.
KSizeType LengthOf(const CbeffDateParts& parts) {
  const KInt32* const n = parts.numbers;
  return lengths[n[6] ? 3 : n[5] ? 2 : n[4] ? 1 : 0];
}

// Takes pairs of digits from fixed places until the text ends, and parts left out stay zero. With
// 11 characters the hour is still read, as 9 + 2 fits, but not the minute, as 11 + 2 doesn't.
// Place 8, that of the T, is jumped over.
KResult ParseDate(std::string_view text, KDateTime* pDate) {
  constexpr KSizeType places[] = {0, 2, 4, 6, 9, 11, 13};
  if (text.find_first_not_of("0123456789T") != text.npos)
    return KErrorReportW(keArgumentFormat, u"Saved date contains non-digit chars");
  CbeffDateParts parts = {};
  for (KSizeType i = 0; i < std::size(places); i++) {
    if (places[i] + 2 > text.size()) break;
    const char tens = text[places[i]], ones = text[places[i] + 1];
    // The first test lets a T through wherever it stands. Within a pair it has to be caught here,
    // or it would count as a digit of value 36.
    if (tens == 'T' || ones == 'T') return KErrorReportW(keArgumentFormat, u"Error converting date");
    parts.numbers[i] = 10 * (tens - '0') + ones - '0';
  }
  return CbeffDateFromParts(parts, pDate);
}

struct TextDate {
  static KResult Read(CbeffReader& io, KSizeType length, KDateTime* pDate) {
    KRef<KBuffer> data;
    K_TRY(io.Data(length, data));
    const auto bytes = KBufferBytes(data);
    return ParseDate({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, pDate);
  }
  // Writes the first part of the full text, so length must not exceed 15.
  static KResult Put(BdifWriter& io, const CbeffDateParts& parts, KSizeType length) {
    const std::string text = TextOf(parts);
    return io.Bytes({reinterpret_cast<const KUInt8*>(text.data()), length});
  }

  KResult operator()(CbeffReader& io, std::optional<KDateTime>& value) const {
    KUInt8 length;
    K_TRY(io(length));
    return Read(io, length, &value.emplace());
  }
  // Uses value without a test, so it must be called only for a date that is present.
  KResult operator()(BdifWriter& io, const std::optional<KDateTime>& value) const {
    CbeffDateParts parts;
    K_TRY(CbeffDateToParts(*value, &parts));
    K_TRY(io(BdifIn<1>(LengthOf(parts))));
    return Put(io, parts, LengthOf(parts));
  }
  // The length byte counts both dates but not the separator: two dates of 8 characters give 16,
  // and 17 bytes follow.
  KResult operator()(CbeffReader& io, std::optional<CbeffTimeInterval>& value) const {
    KUInt8 length, separator;  // the length of both, which are equally long
    K_TRY(io(length));
    K_TRY(Read(io, length / 2, &value.emplace().from));
    K_TRY(io(separator));
    return Read(io, length / 2, &value->to);
  }
  KResult operator()(BdifWriter& io, const std::optional<CbeffTimeInterval>& value) const {
    CbeffDateParts from, to;
    K_TRY(CbeffDateToParts(value->from, &from));
    K_TRY(CbeffDateToParts(value->to, &to));
    // The longer date sets the length for both, since a reader halves the sum. From midnight to
    // 12:30 takes 13 characters each, and the midnight is written out as T0000.
    const KSizeType length = std::max(LengthOf(from), LengthOf(to));
    K_TRY(io(BdifIn<1>(2 * length)));
    K_TRY(Put(io, from, length));
    K_TRY(io(KUInt8('/')));
    return Put(io, to, length);
  }
};

// ---- The binary formats ----

KResult FieldBytes(auto& io, auto& record, CbeffMask& mask) {
  const bool isLong = record.patronFormat == CBEFF_ISO_LONG_BINARY;
  const auto field = [&](KUInt32 bit, KUInt32 longBit, auto& value, auto how) {
    return mask(io, isLong ? longBit : bit, value, how);
  };
  constexpr TextDate date;
  constexpr CbeffBlockIn<KUInt16> block;
  K_TRY(field(0x800000, 0x80000000, record.bdbFormat, CbeffNumber));
  K_TRY(field(0x400000, 0x40000000, record.encryption, CbeffNumber));
  // Integrity has no bit in the mask, so it is there in each record, between two fields that have
  // one.
  K_TRY(io(record.integrity));
  K_TRY(field(0x200000, 0x20000000, record.biometricType, CbeffTypesIn3));
  K_TRY(field(0x100000, 0x10000000, record.biometricSubType, CbeffNumber));
  K_TRY(field(0x080000, 0x08000000, record.challengeResponse, block));
  K_TRY(field(0x040000, 0x04000000, record.bdbCreationDate, date));
  K_TRY(field(0x020000, 0x02000000, record.bdbIndex, block));
  K_TRY(field(0x010000, 0x01000000, record.processedLevel, CbeffLevelCode));
  K_TRY(field(0x008000, 0x00800000, record.product, CbeffNumber));
  K_TRY(field(0, 0x00400000, record.captureDevice, CbeffNumber));
  K_TRY(field(0, 0x00200000, record.featureExtractionAlgorithm, CbeffNumber));
  K_TRY(field(0, 0x00100000, record.comparisonAlgorithm, CbeffNumber));
  K_TRY(field(0, 0x00080000, record.qualityAlgorithm, CbeffNumber));
  K_TRY(field(0, 0x00040000, record.compressionAlgorithm, CbeffNumber));
  K_TRY(field(0x004000, 0x00020000, record.purpose, CbeffNumber));
  K_TRY(field(0x002000, 0x00010000, record.quality, CbeffNumber));
  K_TRY(field(0x001000, 0x00008000, record.bdbValidityPeriod, date));
  K_TRY(field(0x000800, 0x00004000, record.birCreationDate, date));
  K_TRY(field(0x000400, 0x00002000, record.creator, block));
  K_TRY(field(0x000200, 0x00001000, record.birIndex, block));
  K_TRY(field(0x000100, 0x00000800, record.payload, block));
  K_TRY(field(0x000080, 0x00000400, record.birValidityPeriod, date));
  return field(0x000040, 0x00000200, record.sbFormat, CbeffNumber);
}

// Must run after the data block has been read, because the block decides which count is allowed: 0
// with a block, at least 1 without.
KResult ReadChildren(CbeffReader& io, CbeffRecord& record) {
  KUInt8 count;
  K_TRY(io(count));
  if (record.bdbBuffer)
    return count == 0
               ? KResult(0)
               : KErrorReportW(keFailed, u"The specified CbeffRecord contains both BDB and subRecords");
  if (count == 0)
    return KErrorReportW(keArgumentFormat, record.patronFormat == CBEFF_ISO_BINARY
                                               ? u"CbeffRecord does not have BDB and subRecords"
                                               : u"CbeffRecord doesn't have BDB and subRecords");
  for (; count > 0; count--) {
    KUInt32 format, length;
    KRef<KBuffer> data;
    KRef<KMemoryStream> stream;
    KRef<KBinaryReader> reader;
    K_TRY(io(format, length));
    K_TRY(io.Data(length, data));
    // The child gets a stream over its own bytes. A format that reads to the end of its input,
    // such as the minimal one, thus stops at the end of the child and not at that of the owner.
    K_TRY(KMemoryStreamCreateFromBuffer(data, KFileAccess::Read, false, stream.Out()));
    K_TRY(KBinaryReaderCreate(stream, KByteOrder::BigEndian, reader.Out()));
    CbeffReader part{reader, io.flags, io.level};
    K_TRY(CbeffReadChild(part, format, record));
  }
  return 0;
}
KResult WriteChildren(BdifWriter& io, const CbeffRecord& record) {
  K_TRY(io(BdifIn<1>(record.records.count)));
  for (const KRef<CbeffRecord>& child : record.records) {
    K_TRY(io(child->patronFormat));
    // The length must leave out its own four bytes, because ReadChildren takes exactly that many
    // bytes after it.
    K_TRY(io.Part(KUInt32(), -4, nullptr, [&](BdifWriter& to) { return CbeffWriteRecord(to, *child); }));
  }
  return 0;
}

// The caller passes the childrenBytes that fits the direction of io. The count of children has no
// bit and stands between the data block and the security block even when it is 0.
KResult BinaryBytes(auto& io, auto& record, auto childrenBytes) {
  constexpr CbeffBlockIn<KUInt32> block;
  const bool isLong = record.patronFormat == CBEFF_ISO_LONG_BINARY;
  const auto fields = [&](CbeffMask& mask) {
    K_TRY(FieldBytes(io, record, mask));
    K_TRY(mask(io, isLong ? 0x00000100 : 0x000020, record.bdbBuffer, block));
    K_TRY(childrenBytes(io, record));
    // sbFormat is the last field of FieldBytes, so on reading it is known by the time the security
    // block comes.
    return mask(io, isLong ? 0x00000080 : 0x000010, record.sbBuffer, [&](auto& to, auto& value) {
      if (!record.sbFormat)
        return KErrorReportW(
            keFailed,
            isLong ? u"CbeffRecord has a security block (Sb) but does not have SB format owner and type"
                   : u"CbeffRecord have security block (Sb) and does not have SB format owner and type");
      return block(to, value);
    });
  };
  K_TRY(CbeffHeaderVersion(io, record.patronHeaderVersion));
  K_TRY(CbeffOwnVersion(io, record.cbeffVersion));
  return isLong ? CbeffMasked<4>(io, fields) : CbeffMasked<3>(io, fields);
}

// ---- The compact format ----

KResult CompactBytes(auto& io, auto& record, auto& dataLength) {
  constexpr CbeffDateIn moment{{.isBcd = true}}, day{{.isBcd = true, .hasTime = false}};
  return CbeffMasked<2>(io, [&](CbeffMask& field) {
    K_TRY(io(record.bdbFormat));
    K_TRY(field(io, 0x8000, record.biometricType, CbeffTypesIn3));
    K_TRY(field(io, 0x4000, record.biometricSubType, CbeffNumber));
    K_TRY(field(io, 0x2000, record.bdbCreationDate, moment));
    K_TRY(field(io, 0x1000, record.processedLevel, CbeffLevelCode));
    K_TRY(field(io, 0x0800, record.product, CbeffNumber));
    K_TRY(field(io, 0x0400, record.purpose, CbeffNumber));
    K_TRY(field(io, 0x0200, record.quality, CbeffNumber));
    K_TRY(field(io, 0x0100, record.bdbValidityPeriod, day));
    K_TRY(field(io, 0x0080, record.birCreationDate, moment));
    K_TRY(field(io, 0x0040, record.birValidityPeriod, day));
    K_TRY(field.Always(io, 0x0020, record.patronHeaderVersion, CbeffHeaderVersion));
    K_TRY(field.Always(io, 0x0010, record.cbeffVersion, CbeffOwnVersion));
    constexpr KUInt8 noRecords = 0;
    // The layout has a bit for children though the format holds none. If a reader finds it set, a
    // count byte follows and has to be 0.
    K_TRY(field(io, 0x0008, noRecords, [](auto& to, auto&) {
      KUInt8 count = 0;
      K_TRY(to(count));
      return CbeffRequire(to, count == 0, keFailed,
                          u"The specified patron format can not contain child records");
    }));
    return field(io, 0x0004, dataLength, CbeffNumber);
  });
}

}  // namespace

// The block has no length here and takes the rest of the input, so nothing else can follow it in
// the same stream.
KResult CbeffReadMinimal(CbeffReader& io, CbeffRecord& record) {
  K_TRY(io(record.bdbFormat));
  return io.Rest(record.bdbBuffer);
}
KResult CbeffWriteMinimal(BdifWriter& io, const CbeffRecord& record) {
  K_TRY(io(record.bdbFormat));
  return io.Data(0, record.bdbBuffer);
}

KResult CbeffReadCompact(CbeffReader& io, CbeffRecord& record) {
  std::optional<KUInt32> dataLength;
  K_TRY(CompactBytes(io, record, dataLength));
  return dataLength ? io.Data(*dataLength, record.bdbBuffer) : io.Rest(record.bdbBuffer);
}
KResult CbeffWriteCompact(BdifWriter& io, const CbeffRecord& record) {
  // The optional has a value even for an empty block, namely 0; the empty optional is left to the
  // reader.
  const std::optional<KUInt32> dataLength = KUInt32(KBufferBytes(record.bdbBuffer).size());
  K_TRY(CompactBytes(io, record, dataLength));
  return io.Data(0, record.bdbBuffer);
}

KResult CbeffReadBinary(CbeffReader& io, CbeffRecord& record) {
  return BinaryBytes(io, record, ReadChildren);
}
KResult CbeffWriteBinary(BdifWriter& io, const CbeffRecord& record) {
  return BinaryBytes(io, record, WriteChildren);
}
