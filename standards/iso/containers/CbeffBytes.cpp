#include "standards/iso/containers/CbeffBytes.h"

#include <bit>

// ---- Records ----

KResult CbeffReadRecord(CbeffReader& io, CbeffRecord& record) {
  const CbeffPatron* const pPatron = CbeffFindPatron(record.patronFormat);
  if (!pPatron) return KErrorReportW(keNotSupported, u"Patron format is not supported");
  K_TRY(pPatron->read(io, record));
  // What was read must pass the setters.
  K_TRY(CbeffRecordSetBiometricType(&record, record.biometricType));
  K_TRY(CbeffRecordSetBiometricSubType(&record, record.biometricSubType));
  return record.quality ? CbeffRecordSetQuality(&record, &*record.quality) : KResult(0);
}

KResult CbeffReadChild(CbeffReader& io, KUInt32 patronFormat, CbeffRecord& owner) {
  if (io.level + 1 >= bdifMaxLevels) return KErrorReportW(keFormat, u"Objects are nested too deep");
  KRef<CbeffRecord> child;
  K_TRY(CbeffRecordCreate(patronFormat, child.Out()));
  io.level++;
  K_TRY(CbeffReadRecord(io, *child));
  io.level--;
  return CbeffRecordAddRecord(&owner, child);
}

KResult CbeffWriteRecord(BdifWriter& io, const CbeffRecord& record) {
  const CbeffPatron* const pPatron = CbeffFindPatron(record.patronFormat);
  K_TRY(CbeffCheckRecord(record));
  return pPatron->write(io, record);
}

// ---- Texts ----

KResult CbeffTextOf(std::span<const KUInt8> bytes, KRef<KString>* pText) {
  const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  return KStringCreate(text.substr(0, text.find('\0')), pText->Out());
}

std::span<const KUInt8> CbeffBytesOf(const KRef<KString>& text) {
  const std::string_view view = KStringViewA(text);
  return {reinterpret_cast<const KUInt8*>(view.data()), view.size()};
}

// ---- Dates ----

KResult CbeffDateToParts(KDateTime date, CbeffDateParts* pParts) {
  KInt32 year;
  KInt32* const n = pParts->numbers;
  K_TRY(KDateTimeGetParts(date, &year, nullptr, &n[2], &n[3], nullptr, &n[4], &n[5], &n[6], nullptr));
  n[0] = year / 100;
  n[1] = year % 100;
  return 0;
}

KResult CbeffDateFromParts(const CbeffDateParts& parts, KDateTime* pDate) {
  const auto [century, year, month, day, hour, minute, second] = parts.numbers;
  return KDateTimeFromParts(100 * century + year, month, day, hour, minute, second, 0, pDate);
}

// ---- Biometric types ----

namespace {

constexpr struct {
  KUInt32 code, type;
} otherCodes[] = {
    {0x2000, 0x20000}, {0x10000, 0x1000000}, {0x20000, 0x2000000}, {0x40000, 0x2000}, {0x80000, 0x10000},
};
constexpr KUInt32 sameCodes = 0xDFFF, unnamedTypes = 0xC0000000;

}  // namespace

KResult CbeffTypeFromCode(KUInt32 code, CbeffBiometricType* pType) {
  KUInt32 type = code & sameCodes, known = sameCodes;
  for (const auto& other : otherCodes) {
    known |= other.code;
    if (code & other.code) type |= other.type;
  }
  const bool isMultiple = code & 1;
  if (code & ~known || (!isMultiple && std::popcount(code) > 1))
    return KErrorReportW(keArgumentFormat,
                         isMultiple ? u"CbeffRecord multi-biometric type value is invalid for CBEFF v1.1"
                                    : u"CbeffRecord v1.1 not multi-biometric type value is invalid");
  *pType = CbeffBiometricType(KInt32(type));
  return 0;
}

KResult CbeffTypeToCode(CbeffBiometricType value, KUInt32* pCode) {
  const KUInt32 type = KUInt32(value);
  const bool isMultiple = type & 1;
  if (isMultiple && type & unnamedTypes)
    return KErrorReportW(keArgumentFormat,
                         u"CbeffRecord multi-biometric type value is invalid for CBEFF v1.1");
  if (!isMultiple && std::popcount(type) > 1)
    return KErrorReportW(keArgumentFormat,
                         u"CbeffRecord not multi-biometric type value is invalid for CBEFF v1.1");
  *pCode = type & sameCodes;
  for (const auto& other : otherCodes)
    if (type & other.type) *pCode |= other.code;
  return 0;
}
