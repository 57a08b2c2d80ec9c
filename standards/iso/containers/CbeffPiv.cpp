/*
 * Reads and writes a record as a header of fixed size, followed by the data block and the security
 * block. HeaderBytes describes the header once for both directions and works on the record
 * together with a Header, which has the values that need converting. CbeffReadPiv fills the Header
 * first and derives the record's values from it. CbeffWritePiv goes the other way and makes its
 * checks on the record before it writes the first byte.
 */
#include <algorithm>

#include "standards/iso/containers/CbeffBytes.h"

// The header of NIST SP 800-76, as identity cards of the PIV programme have it: 88 bytes.

namespace {

constexpr KUInt16 incits = 0x001B;
// Both values stand for a signed record, which is why reading sets integrity without a further
// test.
constexpr KUInt8 isSigned = 0x0D, isSignedAndEncrypted = 0x0F;

struct Header {  // what the record holds in another form
  KUInt8 security = 0;
  KUInt32 dataLength = 0;
  KUInt32 securityLength = 0;
  KUInt32 typeCode = 0;
  KUInt8 dataType = 0;
  // The zeros matter for writing: what PutInto leaves free, and reserved as a whole, go out as
  // they are here.
  KUInt8 creator[18] = {}, fascn[25] = {}, reserved[4] = {};
};

KResult ArrayBytes(auto& io, auto& bytes) {
  for (KUInt8& byte : bytes) K_TRY(io(byte));
  return 0;
}

// Without the dates the fields take 1 + 1 + 4 + 2 + 4 + 3 + 1 + 1 + 18 + 25 + 4 = 64 bytes, which
// leaves 24 for the three dates, 8 each.
KResult HeaderBytes(auto& io, auto& record, Header& header) {
  constexpr CbeffDateIn date{{.isBcd = false, .hasEnd = true}};
  K_TRY(CbeffHeaderVersion(io, record.patronHeaderVersion));
  K_TRY(io(header.security));
  K_TRY(CbeffRequire(io, header.security == isSigned || header.security == isSignedAndEncrypted, keFailed,
                     u"The value of security options field is not acceptable"));
  K_TRY(io(header.dataLength, BdifIn<2>(header.securityLength), record.bdbFormat));
  K_TRY(date(io, record.bdbCreationDate));
  K_TRY(date(io, record.bdbValidityPeriod));
  auto quality = CbeffOption(record.quality);
  K_TRY(io(BdifIn<3>(header.typeCode), header.dataType, BdifSwap<254, 255>(quality)));
  K_TRY(ArrayBytes(io, header.creator));
  K_TRY(CbeffRequire(io, header.creator[17] == 0, keFailed,
                     u"The remaining 18's byte of creator field should be null terminator (zero)"));
  K_TRY(ArrayBytes(io, header.fascn));
  return ArrayBytes(io, header.reserved);
}

// Blocks of INCITS formats have their level in the high bits, and only the one that is theirs.
KInt32 LevelOf(KUInt32 bdbFormat) {  // 0: the byte is the level itself
  if (BdifFormatIdGetOwner(bdbFormat) != incits) return 0;
  const KUInt16 type = BdifFormatIdGetType(bdbFormat);
  return type == 0x0201 ? 4 : type == 0x0401 || type == 0x0501 ? 1 : 0;
}
// An expected level of 0 means that the format prescribes none, so the given one is accepted.
KResult RequireLevel(const CbeffRecord& record, KInt32 level) {
  const KInt32 expected = LevelOf(record.bdbFormat);
  return expected == 0 || level == expected
             ? KResult(0)
             : KErrorReportW(keFailed,
                             u"CbeffRecord NIST PIV patron format biometric data type value is invalid");
}

// Holds the type in bdbFormat against the first three letters of the block: one that begins with
// FMR needs 0x0201. Other beginnings pass, as do blocks shorter than three bytes, which can't
// equal a name. bdbBuffer must not be null.
KResult CheckBlock(const CbeffRecord& record) {
  constexpr struct {
    std::string_view identifier;
    KUInt16 type;
    const KWChar* message;
  } kinds[] = {
      {"FIR", 0x0401, u"For finger image, format type should be 0x0401"},
      {"FMR", 0x0201, u"For finger minutiae, format type should be 0x0201"},
      {"FAC", 0x0501, u"For face image, format type should be 0x0501"},
  };
  if (record.integrityOptions != CbeffIntegrityOptions::Signed)
    return KErrorReportW(keFailed, u"In NIST patron format PIV the BDB must be digitally signed");
  // Compares the whole mask, so a record with several types isn't held to the INCITS owner.
  const bool isOfIncits =
      record.biometricType == CbeffBiometricType::Finger || record.biometricType == CbeffBiometricType::Face;
  if (isOfIncits && BdifFormatIdGetOwner(record.bdbFormat) != incits)
    return KErrorReportW(keFailed,
                         u"For fingerprint and facial records the Format Owner shall be the INCITS Technical "
                         u"Committee M1 (0x001B)");
  for (const auto& kind : kinds)
    if (std::ranges::equal(
            KBufferBytes(record.bdbBuffer).first(std::min<KSizeType>(record.bdbBuffer->size, 3)),
            kind.identifier) &&
        BdifFormatIdGetType(record.bdbFormat) != kind.type)
      return KErrorReportW(keFailed, kind.message);
  return 0;
}

// Refuses bytes that are too many instead of cutting them off.
KResult PutInto(std::span<KUInt8> place, std::span<const KUInt8> bytes) {
  if (bytes.size() > place.size()) return KErrorReportW(keOverflow);
  std::ranges::copy(bytes, place.begin());
  return 0;
}

}  // namespace

KResult CbeffReadPiv(CbeffReader& io, CbeffRecord& record) {
  Header header;
  K_TRY(HeaderBytes(io, record, header));
  record.encryption = header.security == isSignedAndEncrypted;
  record.integrity = true;
  record.integrityOptions = CbeffIntegrityOptions::Signed;
  K_TRY(CbeffTypeFromCode(header.typeCode, &record.biometricType));
  // For INCITS type 0x0201 the level is 4 and the byte 0x80, which is 4 << 5. Shifting back drops
  // the five low bits; for other formats the byte is taken whole.
  const KInt32 level = LevelOf(record.bdbFormat) ? header.dataType >> 5 : header.dataType;
  K_TRY(RequireLevel(record, level));
  record.processedLevel = CbeffProcessedLevel(level);
  K_TRY(CbeffTextOf(header.creator, &record.creator));
  KRef<KBuffer> fascn;
  K_TRY(BdifReader(header.fascn, sizeof header.fascn, 0).Data(sizeof header.fascn, fascn));
  // AttributesOf and CbeffWritePiv look for the property under this name.
  K_TRY(KObjectSetProperty(&record, u"Fascn", HKBuffer(fascn)));
  K_TRY(io.Data(header.dataLength, record.bdbBuffer));
  return io.Data(header.securityLength, record.sbBuffer);
}

KResult CbeffWritePiv(BdifWriter& io, const CbeffRecord& record) {
  const KInt32 level = KInt32(record.processedLevel);
  Header header;
  KRef<KBuffer> fascn;
  K_TRY(CheckBlock(record));
  K_TRY(RequireLevel(record, level));
  K_TRY(CbeffTypeToCode(record.biometricType, &header.typeCode));
  K_TRY(CbeffGetAdded(record, u"Fascn", &fascn));
  K_TRY(PutInto(header.fascn, KBufferBytes(fascn)));
  // The limit of 17 keeps the last byte at the zero that HeaderBytes asks for; a creator of 18
  // bytes gives keOverflow.
  K_TRY(PutInto(std::span(header.creator).first(17), CbeffBytesOf(record.creator)));
  header.security = record.encryption ? isSignedAndEncrypted : isSigned;
  header.dataLength = KUInt32(KBufferBytes(record.bdbBuffer).size());
  header.securityLength = KUInt32(KBufferBytes(record.sbBuffer).size());
  header.dataType = KUInt8(LevelOf(record.bdbFormat) ? level << 5 : level);
  K_TRY(HeaderBytes(io, record, header));
  K_TRY(io.Data(0, record.bdbBuffer));
  return io.Data(0, record.sbBuffer);
}
