#include "biometrics/model/KLStoredRecord.h"

#include <algorithm>

#include "biometrics/model/KFBytes.h"

namespace {

constexpr KSizeType minBlockSize = 9;
constexpr KInt32 maxSubRecordCount = 25;  // the rest is stepped over

struct Version {  // each header has what those before it have
  KSizeType headerSize;
  const KWChar* tooShort;
};
constexpr Version versions[] = {
    {KLStoredRecord::minHeaderSize, u"KLRecord stored header size is less than minimal possible value"},
    {16, u"KLRecord stored header size is less than needed for V3.1"},
    {18, u"KLRecord stored header size is less than needed for V3.2"},
    {20, u"KLRecord stored header size is less than needed for V3.3"},
    {30, u"KLRecord stored header size is less than needed for V3.4"},
    {32, u"KLRecord stored header size is less than needed for V3.5"},
};

struct BlockForm {
  KAChar letters[3];
  KSizeType headerSize, countPlace;  // no place: there is one element
  KUInt64 elementSize;               // in half bytes
};
constexpr BlockForm blockForms[KLStoredBlock::Other] = {
    {"NN", 14, 10, 8}, {"CN", 14, 10, 1}, {"BB", 9, 0, 32}, {"FP", 13, 9, 14}};

}  // namespace

KResult KLStoredRecord::TakeBlock(KLStoredBlock* pBlock) {
  if (rest.size() < minBlockSize) return KErrorReportW(keEndOfStream);
  const KUInt8* const p = rest.data();
  const KSizeType blockSize = KFBytesAt<KUInt32>(p + 4), headerSize = p[8];
  if (blockSize < minBlockSize) return KErrorReportW(keFormat);
  if (blockSize > rest.size()) return KErrorReportW(keEndOfStream);
  rest = rest.subspan(blockSize);
  blockCount--;
  const BlockForm* const pForm = std::ranges::find_if(
      blockForms, [&](const BlockForm& form) { return std::memcmp(form.letters, p, 2) == 0; });
  *pBlock = {.content = KLStoredBlock::Content(pForm - blockForms)};
  if (pBlock->content == KLStoredBlock::Other) return 0;

  if (headerSize < pForm->headerSize || headerSize > blockSize) return KErrorReportW(keFormat);
  const KUInt32 count = pForm->countPlace ? KFBytesAt<KUInt32>(p + pForm->countPlace) : 1;
  if (count > K_INT_MAX || count * pForm->elementSize / 2 > blockSize - headerSize)
    return KErrorReportW(keFormat);
  pBlock->count = KInt32(count);
  pBlock->data = p + headerSize;
  if (!pBlock->HasFeatures()) return 0;

  pBlock->formatVersion = KFBytesAt<KUInt16>(p + 2);
  pBlock->modelMajor = p[9];
  (pBlock->content == KLStoredBlock::Compact ? isCompact : isPlain) = true;
  return isCompact && (isPlain || templateSize > 0)
             ? KErrorReportW(keFormat, u"Inconsistent compact record format biometric data.")
             : KResult(0);
}

KResult KLStoredRecordOpen(const void* pBuffer, KSizeType bufferSize, KLStoredRecord* pRecord) {
  K_NOT_NULL(pBuffer);
  const KUInt8* const p = static_cast<const KUInt8*>(pBuffer);
  if (bufferSize < 3) return KErrorReportW(keEndOfStream);
  if (std::memcmp(p, "KLR", 3) != 0) return KErrorReportW(keFormat, u"Invalid KLRecord signature");
  if (bufferSize < KLStoredRecord::minHeaderSize) return KErrorReportW(keEndOfStream);
  if (p[3] >> 4 != KLStoredRecord::majorVersion)
    return KErrorReportW(keFormat, u"Incompatible KLRecord major version");
  const KSizeType minor = std::min<KSizeType>(p[3] & 15, std::size(versions) - 1);
  const KSizeType size = KFBytesAt<KUInt32>(p + 4), headerSize = p[8];
  if (headerSize < versions[minor].headerSize)
    return KErrorReportW(keFormat, std::ranges::find_if(versions, [&](const Version& version) {
                                     return headerSize < version.headerSize;
                                   })->tooShort);
  if (size < headerSize) return KErrorReportW(keFormat);
  if (size > bufferSize) return KErrorReportW(keEndOfStream);

  KLStoredRecord& record = *pRecord;
  record = {.size = size, .quality = 100};
  if (minor == 0) {
    record.templateSize = KFBytesAt<KUInt32>(p + 9);
    record.subRecordCount = p[13];
    record.formatByte = p[14];
  } else {
    record.quality = minor < 4 ? KUInt8((p[9] * 200 + 255) / 510) : p[9];  // was of 255 once
    record.subRecordCount = p[10];
    record.formatByte = p[11];
    record.templateSize = KFBytesAt<KUInt32>(p + 12);
  }
  if (minor >= 2) record.cbeffProductType = KFBytesAt<KUInt16>(p + 16);
  if (minor >= 3) record.eyeDistance = KFBytesAt<KUInt16>(p + 18);
  if (minor >= 5) record.blockCount = p[30];
  if (record.subRecordCount == 0) record.templateSize = 0;

  const KUInt64 subRecordsSize = KUInt64(record.subRecordCount) * record.templateSize;
  if (subRecordsSize > size - headerSize) return KErrorReportW(keEndOfStream);
  record.subRecords = p + headerSize;
  record.rest = {record.subRecords + subRecordsSize, p + size};
  if (minor >= 1) record.subRecordCount = std::min(record.subRecordCount, maxSubRecordCount);
  return 0;
}
