#include "core/services/models/KDataFile.h"

#include <algorithm>

#include "core/services/streams/KFileStream.h"
#include "core/services/streams/KMemoryStream.h"

namespace {

constexpr KUInt32 magic = 0x56437278;
constexpr KInt64 headerSize = 8;

constexpr KMember properties[] = {KPropertyOf<KDataFileGetFileName>(u"FileName")};
constexpr KCollectionMember collections[] = {
    KCollectionOf<KDataFileGetRecordCount, KDataFileGetRecord>(u"Records")};

KResult Load(KRef<KStream> stream, HKBuffer hBuffer, const KText& fileName, HKStream* phStream,
             HKDataFile* phDataFile) {
  K_TRY(KDataFileLoad(stream, hBuffer, fileName, phDataFile));
  if (phStream) *phStream = stream.Detach();
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KDataFile, KObject, .properties = properties, .collections = collections)

KResult KDataFile::Equals(HKObject hOther, KBoolean* pResult) {
  const auto* other = dynamic_cast<HKDataFile>(hOther);
  *pResult = other && fileName == other->fileName &&
             std::ranges::equal(records, other->records, [](HKDataRecord h, HKDataRecord hOtherRecord) {
               KBoolean isEqual;
               return h->Equals(hOtherRecord, &isEqual) >= 0 && isEqual;
             });
  return 0;
}

KResult KDataFileCreateFromFile(const KText& hFileName, HKStream* phStream, HKDataFile* phDataFile) {
  K_NOT_NULL(hFileName);
  K_NOT_NULL(phDataFile);
  KRef<KFileStream> stream;
  K_TRY(KFileStreamCreateWithAccess(hFileName, KFileMode::Open, KFileAccess::Read, stream.Out()));
  return Load(std::move(stream), nullptr, hFileName, phStream, phDataFile);
}

KResult KDataFileCreateFromBuffer(HKBuffer hBuffer, HKStream* phStream, HKDataFile* phDataFile) {
  K_NOT_NULL(hBuffer);
  K_NOT_NULL(phDataFile);
  KRef<KMemoryStream> stream;
  K_TRY(KMemoryStreamCreateFromBuffer(hBuffer, KFileAccess::Read, false, stream.Out()));
  return Load(std::move(stream), hBuffer, nullptr, phStream, phDataFile);
}

KResult KDataFileLoad(HKStream hStream, HKBuffer hBuffer, const KText& hFileName, HKDataFile* phDataFile) {
  K_NOT_NULL(hStream);
  K_NOT_NULL(phDataFile);
  KRef<KBinaryReader> reader;
  K_TRY(KBinaryReaderCreate(hStream, KByteOrder::LittleEndian, reader.Out()));
  KUInt32 start;
  K_TRY(KBinaryReaderReadUInt32(reader, &start));
  if (start != magic) return KErrorReportW(keFormat, u"The file does not start with expected field");
  KUInt16 recordCount, unused;
  K_TRY(KBinaryReaderReadUInt16(reader, &recordCount));
  K_TRY(KBinaryReaderReadUInt16(reader, &unused));

  KRef<KDataFile> file;
  K_TRY(KCreate(file.Out()));
  K_TRY(KStringGet(hFileName, file->fileName.Out()));
  KInt64 length = std::numeric_limits<KInt64>::max();
  if (hStream->canSeek) K_TRY(KStreamGetLength(hStream, &length));
  KInt64 offset = headerSize + KInt64(recordCount) * KDataRecordStoredSize;
  for (KInt32 i = 0; i < recordCount; i++) {
    KRef<KDataRecord> record;
    K_TRY(KDataRecordRead(reader, offset, record.Out()));
    offset += record->size;
    if (offset > length) return KErrorReportW(keFormat, u"A data record reaches beyond the end of the file");
    record->buffer = hBuffer;
    record->fileName = file->fileName;
    K_TRY(file->records.Add(record));
  }
  *phDataFile = file.Detach();
  return 0;
}

KResult KDataFileGetFileName(HKDataFile hDataFile, HKString* phValue) { K_GET(hDataFile, fileName, phValue); }

KResult KDataFileGetRecordCount(HKDataFile hDataFile, KInt32* pValue) {
  K_NOT_NULL(hDataFile);
  return KListGetCount(&hDataFile->records, pValue);
}

KResult KDataFileGetRecord(HKDataFile hDataFile, KInt32 index, HKDataRecord* phValue) {
  K_NOT_NULL(hDataFile);
  return KListGet(&hDataFile->records, index, KDataRecordTypeOf, phValue, sizeof *phValue);
}

KResult KDataFileGetRecords(HKDataFile hDataFile, HKDataRecord** parhRecords, KInt32* pCount) {
  K_NOT_NULL(hDataFile);
  return KObjectsToArray(hDataFile->records.Span(), parhRecords, pCount);
}
