#include "core/services/models/KDataRecord.h"

#include <algorithm>
#include <tuple>

#include "core/services/streams/KCrcCalculatingStream.h"
#include "core/services/streams/KStreamWrapper.h"
#include "core/services/system/KStopwatch.h"

namespace {

constexpr KUInt32 hasCrc32C = 0x1;  // of the flags
constexpr KSizeType maxLoadedObjects = 2;

auto Key(const KDataRecord& record) { return std::tuple(KStringViewW(record.id), -record.version); }
auto SortKey(const KDataRecord& record) {
  return std::tuple_cat(Key(record), std::tuple(-record.revision, KStringViewW(record.fileName)));
}

KResult LoadPayload(const KDataRecord& record, HKStream hStream, KDataLoadProc pLoadProc, void* pParam,
                    HKObject* phObject) {
  const bool isCrc32C = record.flags & hasCrc32C;
  KRef<KStreamWrapper> payload;
  K_TRY(KStreamWrapperCreate(hStream, record.size, payload.Out()));
  KRef<CrcCalculatingStream> checked;
  K_TRY(KCrcCalculatingStreamCreate(payload, checked.Out(), isCrc32C ? khtCrc32C : khtCrc32));
  KRef<KBinaryReader> reader;
  K_TRY(KBinaryReaderCreate(checked, KByteOrder::LittleEndian, reader.Out()));

  KRef<KObject> object;
  K_TRY(pLoadProc(reader, record.size, pParam, object.Out()));
  KUInt32 crc;
  K_TRY(KCrcCalculatingStreamGetResult(checked, &crc));
  if (crc != (isCrc32C ? record.crc32C : record.crc32))
    return KErrorReportW(keFormat, u"File data is probably corrupt");
  *phObject = object.Detach();
  return 0;
}

auto FindLoaded(KDataRecord& record, KDataLoadProc pLoadProc, void* pParam) {
  return std::ranges::find_if(record.loadedObjects, [=](const KDataRecord::LoadedObject& loaded) {
    return loaded.loadProc == pLoadProc && loaded.param == pParam;
  });
}

KResult CheckRecords(const HKDataRecord* arhRecords, KInt32 recordCount) {
  if (recordCount > 0) K_NOT_NULL(arhRecords);
  K_ARGUMENT(recordCount >= 0, recordCount, keArgumentOutOfRange, "is out of range");
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KDataRecord, KObject)

KResult KDataRecord::Equals(HKObject hOther, KBoolean* pResult) {
  const auto* other = dynamic_cast<HKDataRecord>(hOther);
  const auto identity = [](const KDataRecord& record) {
    return std::tuple(KStringViewW(record.id), record.crc32, record.size, record.version, record.revision);
  };
  *pResult = other && identity(*this) == identity(*other);
  return 0;
}

KResult KDataRecordCreate(HKDataRecord* phValue) { return KCreate(phValue); }

KResult KDataRecordRead(HKBinaryReader hReader, KInt64 payloadOffset, HKDataRecord* phRecord) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(phRecord);
  KRef<KDataRecord> record;
  K_TRY(KDataRecordCreate(record.Out()));
  KAChar id[120];
  K_TRY(KBinaryReaderReadBytes(hReader, id, sizeof id, true, nullptr));
  if (id[sizeof id - 1] != 0) return KErrorReportW(keFormat, u"The id of a data record does not end");
  K_TRY(KEncodingGetString(KEncoding::Ascii, id, std::string_view(id).size(), record->id.Out()));
  K_TRY(KBinaryReaderReadUInt32(hReader, &record->crc32C));
  K_TRY(KBinaryReaderReadUInt32(hReader, &record->flags));
  K_TRY(KBinaryReaderReadUInt32(hReader, &record->size));
  K_TRY(KBinaryReaderReadUInt32(hReader, &record->crc32));
  K_TRY(KBinaryReaderReadUInt16(hReader, &record->version));
  K_TRY(KBinaryReaderReadUInt16(hReader, &record->revision));
  record->payloadOffset = payloadOffset;
  *phRecord = record.Detach();
  return 0;
}

KResult KDataRecordGetId(HKDataRecord hRecord, HKString* phValue) { K_GET(hRecord, id, phValue); }
KResult KDataRecordGetSize(HKDataRecord hRecord, KUInt32* pValue) { K_GET(hRecord, size, pValue); }
KResult KDataRecordGetBuffer(HKDataRecord hRecord, HKBuffer* phBuffer) { K_GET(hRecord, buffer, phBuffer); }
KResult KDataRecordGetFileName(HKDataRecord hRecord, HKString* phValue) { K_GET(hRecord, fileName, phValue); }

KResult KDataRecordSetId(HKDataRecord hRecord, const KText& value) {
  K_NOT_NULL(hRecord);
  return KStringGet(value, hRecord->id.Out());
}

KResult KDataRecordSetVersion(HKDataRecord hRecord, KUInt16 value) {
  K_NOT_NULL(hRecord);
  hRecord->version = value;
  return 0;
}

KResult KDataRecordSetBuffer(HKDataRecord hRecord, HKBuffer hBuffer) {
  K_NOT_NULL(hRecord);
  hRecord->buffer = hBuffer;
  return 0;
}

KResult KDataRecordSetFileName(HKDataRecord hRecord, const KText& value) {
  K_NOT_NULL(hRecord);
  return KStringGet(value, hRecord->fileName.Out());
}

KResult KDataRecordLoad(HKDataRecord hRecord, HKStream hStream, KDataLoadProc pLoadProc, void* pParam,
                        KModuleOfProc pModuleOf, HKObject* phObject) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(hStream);
  K_NOT_NULL(pLoadProc);
  if (phObject) *phObject = nullptr;
  if (hRecord->loadedObjects.size() >= maxLoadedObjects)
    return KErrorReportW(keInvalidOperation, u"Reached limit of loaded records");

  K_TRY(KStreamSetPosition(hStream, hRecord->payloadOffset));
  KRef<KStopwatch> stopwatch;
  K_TRY(KStopwatchStartNew(stopwatch.Out()));
  KRef<KObject> object;
  K_TRY(LoadPayload(*hRecord, hStream, pLoadProc, pParam, object.Out()));
  KInt64 ticks;
  K_TRY(KStopwatchGetElapsedTicks(stopwatch, &ticks));
  hRecord->loadTime = std::max<KInt64>(ticks, 1);
  if (!object) return 0;

  HKModule hModule = nullptr;
  if (pModuleOf) {
    K_TRY(pModuleOf(&hModule));
    if (!hModule) return KErrorReportW(keNullReference);
  }
  hRecord->loadedObjects.push_back({pLoadProc, pParam, hModule, object});
  if (phObject) *phObject = object.Detach();
  return 0;
}

KResult KDataRecordGetLoadedObject(HKDataRecord hRecord, KDataLoadProc pLoadProc, void* pParam,
                                   HKObject* phObject) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pLoadProc);
  K_NOT_NULL(phObject);
  *phObject = nullptr;
  const auto loaded = FindLoaded(*hRecord, pLoadProc, pParam);
  return loaded == hRecord->loadedObjects.end() ? KResult(0) : KCopyOut(loaded->object, phObject);
}

KResult KDataRecordRemoveLoadedObject(HKDataRecord hRecord, HKModule hModule) {
  K_NOT_NULL(hRecord);
  if (hModule)
    std::erase_if(hRecord->loadedObjects, [=](const auto& loaded) { return loaded.module == hModule; });
  return 0;
}

KResult KDataRecordsSort(HKDataRecord* arhRecords, KInt32 recordCount) {
  K_TRY(CheckRecords(arhRecords, recordCount));
  std::sort(arhRecords, arhRecords + recordCount,
            [](const HKDataRecord& a, const HKDataRecord& b) { return SortKey(*a) < SortKey(*b); });
  return 0;
}

KResult KDataRecordsFind(const HKDataRecord* arhRecords, KInt32 recordCount, HKDataRecord hRecord,
                         KInt32* pMatchIndex) {
  K_TRY(CheckRecords(arhRecords, recordCount));
  K_NOT_NULL(hRecord);
  K_NOT_NULL(pMatchIndex);
  *pMatchIndex = -1;
  const std::span records(arhRecords, KSizeType(recordCount));
  const auto first =
      std::ranges::lower_bound(records, Key(*hRecord), {}, [](HKDataRecord h) { return Key(*h); });
  if (first == records.end() || Key(**first) != Key(*hRecord)) return 0;
  const auto next =
      std::find_if(first, records.end(), [&](HKDataRecord h) { return SortKey(*h) != SortKey(**first); });
  *pMatchIndex = KInt32(next - records.begin()) - 1;
  return 0;
}
