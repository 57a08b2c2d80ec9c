/*
 * Implements the record object: its properties, its child records, and the ways to load, save and
 * copy it. Getters, setters and the table of properties come from one list, CBEFF_RECORD_FIELDS,
 * expanded with different macros. Reading and writing lead to CbeffReadRecord and
 * CbeffWriteRecord. A child has one owner at a time: Prepare tests whether it may join, Join and
 * Leave of the list change the membership, and CbeffInherit then fills the child's gaps from its
 * new owner.
 */
#include "standards/iso/containers/CbeffRecord.h"

#include "core/base/KFormat.h"
#include "core/services/lists/KCollection.h"
#include "core/services/streams/KMemoryStream.h"
#include "standards/iso/common/BdifObject.h"
#include "standards/iso/common/BdifQualityBlock.h"
#include "standards/iso/containers/CbeffBytes.h"

namespace {

constexpr KMember intervalFields[] = {
    KFieldOf<&CbeffTimeInterval::from>(u"from"),
    KFieldOf<&CbeffTimeInterval::to>(u"to"),
};

// Takes the record as well as the value, since the allowed types depend on its patron format;
// CBEFF_FIELD calls its check with both.
constexpr auto CheckType = [](HCbeffRecord hRecord, CbeffBiometricType value) {
  return CbeffCheckType(*hRecord, value);
};
constexpr auto CheckSubType = [](HCbeffRecord hRecord, CbeffBiometricSubType value) {
  return CbeffCheckSubType(*hRecord, value);
};
// Checks for CBEFF_OPTION get the pointer alone, and null asks to clear the value. This one allows
// that, while MustBeGiven refuses it.
KResult MayBeMissing(const void*) { return 0; }
KResult MustBeGiven(const void* pValue) {
  K_NOT_NULL(pValue);
  return 0;
}
// Null passes, so the quality can be cleared. A score is measured by the ANSI rules whatever the
// patron format is.
KResult CheckQuality(const KUInt8* pValue) {
  return !pValue || BdifIsQualityScoreValid(*pValue, BdifStandard::Ansi)
             ? KResult(0)
             : KErrorReportW(keFailed, u"Quality value is invalid");
}

// type_identity_t keeps value out of the deduction: V comes from the field alone, and value
// converts to it if need be.
template <class V>
KResult Set(HKObject hObject, V& field, const std::type_identity_t<V>& value, const KWChar* name) {
  return KSet(hObject, field, value, name);
}
// A buffer arrives as a bare handle and needs a KRef around it to match the field.
KResult Set(HKObject hObject, KRef<KBuffer>& field, HKBuffer value, const KWChar* name) {
  return KSet(hObject, field, KRef(value), name);
}

KResult Set(HKObject hObject, KRef<KString>& field, const KText& value, const KWChar* name) {
  return KSet(hObject, field, value, name);
}

#define CBEFF_GETTER(Name, Type, field, ...) \
  KResult CbeffRecordGet##Name(HCbeffRecord hRecord, Type* pValue) { K_GET(hRecord, field, pValue); }
// The check runs before the field is touched, so a refused value leaves the record as it was.
#define CBEFF_FIELD(Name, Type, Argument, field, check)                \
  CBEFF_GETTER(Name, Type, field)                                      \
  KResult CbeffRecordSet##Name(HCbeffRecord hRecord, Argument value) { \
    K_NOT_NULL(hRecord);                                               \
    K_TRY(check(hRecord, value));                                      \
    return Set(hRecord, hRecord->field, value, u"" #Name);             \
  }
// The getter gives a flag next to the value, because a missing value comes out as Type() and would
// look like a real 0. The setter takes a pointer, so that null can stand for no value.
#define CBEFF_OPTION(Name, Type, field, check)                                                      \
  KResult CbeffRecordGet##Name(HCbeffRecord hRecord, Type* pValue, KBoolean* pHasValue) {           \
    K_NOT_NULL(hRecord);                                                                            \
    K_NOT_NULL(pValue);                                                                             \
    K_NOT_NULL(pHasValue);                                                                          \
    *pHasValue = hRecord->field.has_value();                                                        \
    *pValue = hRecord->field.value_or(Type());                                                      \
    return 0;                                                                                       \
  }                                                                                                 \
  KResult CbeffRecordSet##Name(HCbeffRecord hRecord, const Type* pValue) {                          \
    K_NOT_NULL(hRecord);                                                                            \
    K_TRY(check(pValue));                                                                           \
    return Set(hRecord, hRecord->field, pValue ? std::optional(*pValue) : std::nullopt, u"" #Name); \
  }

// The dots swallow the rest of an entry, of which a row in the table needs just the name.
#define CBEFF_GETTER_ROW(Name, ...) KPropertyOf<CbeffRecordGet##Name>(u"" #Name),
#define CBEFF_ROW(Name, ...) KPropertyOf<CbeffRecordGet##Name, CbeffRecordSet##Name>(u"" #Name),

}  // namespace

// This expansion makes the functions, and properties below makes the rows from the same entries,
// so a new entry in the list gets both.
CBEFF_RECORD_FIELDS(CBEFF_GETTER, CBEFF_FIELD, CBEFF_OPTION)

static constexpr KMember properties[] = {
    CBEFF_RECORD_FIELDS(CBEFF_GETTER_ROW, CBEFF_ROW, CBEFF_ROW)  //
};
static constexpr KCollectionMember collections[] = {
    KCollectionOf<CbeffRecordGetRecordCount, CbeffRecordGetRecord, nullptr, nullptr,
                  KCollectionPut<CbeffRecordSetRecord, CbeffRecord, HCbeffRecord>,
                  KCollectionPut<CbeffRecordInsertRecord, CbeffRecord, HCbeffRecord>,
                  CbeffRecordRemoveRecordAt, CbeffRecordClearRecords>(u"Records"),
};
static constexpr KMethod constructors[] = {KMethodOf<CbeffRecordCreate>(u"CbeffRecordCreate")};
// Doubled braces stand for themselves, and each {V} takes three arguments: type, address and size.
static KResult IntervalText(const CbeffTimeInterval& value, HKString* phValue) {
  return KStringFormatW(phValue, u"{{from={V}, to={V}}}", KDateTimeTypeOf, &value.from, sizeof value.from,
                        KDateTimeTypeOf, &value.to, sizeof value.to);
}
K_ENUM_TYPE(CbeffBiometricType, .upperName = u"Cbeff_Biometric_Type")
K_ENUM_TYPE(CbeffBiometricSubType, .upperName = u"Cbeff_Biometric_Sub_Type")
K_ENUM_TYPE(CbeffIntegrityOptions, .upperName = u"Cbeff_Integrity_Options")
K_ENUM_TYPE(CbeffProcessedLevel, .upperName = u"Cbeff_Processed_Level")
K_ENUM_TYPE(CbeffPurpose, .upperName = u"Cbeff_Purpose")
K_STRUCT_TYPE(CbeffTimeInterval, .toString = KTextOf<IntervalText>, .fields = intervalFields)
K_OBJECT_TYPE(CbeffRecord, KExpandableObject, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = CbeffRecordTypeOf)

KResult CbeffRecordCreate(KUInt32 patronFormat, HCbeffRecord* phRecord) {
  K_NOT_NULL(phRecord);
  // A format without a row in patrons gets no record, and FindBrokenRule and Prepare count on that
  // when they use the row untested. The versions come from the row at once, so CbeffVersion is
  // present from the start.
  const CbeffPatron* const pPatron = CbeffFindPatron(patronFormat);
  if (!pPatron) return KErrorReportW(keNotSupported, u"The specified patron format is not supported");
  K_TRY(KCreate(phRecord));
  (*phRecord)->patronFormat = patronFormat;
  (*phRecord)->patronHeaderVersion = pPatron->patronHeaderVersion;
  (*phRecord)->cbeffVersion = pPatron->cbeffVersion;
  return 0;
}

KResult CbeffRecordIsPatronFormatSupported(KUInt32 patronFormat, KBoolean* pValue) {
  // Asks the same table as CbeffRecordCreate, so the answer is true for just those formats that it
  // supports.
  K_NOT_NULL(pValue);
  *pValue = CbeffFindPatron(patronFormat) != nullptr;
  return 0;
}

// ---- Reading and writing ----

KResult CbeffRecordCreateFromStream(HKStream hStream, KUInt32 patronFormat, KUInt32 flags,
                                    HCbeffRecord* phRecord) {
  K_NOT_NULL(hStream);
  K_NOT_NULL(phRecord);
  KRef<KBinaryReader> reader;
  KRef<CbeffRecord> record;
  K_TRY(KBinaryReaderCreate(hStream, KByteOrder::BigEndian, reader.Out()));
  K_TRY(CbeffRecordCreate(patronFormat, record.Out()));
  // The record stays in a KRef until it has been read, so a failure releases it and leaves
  // phRecord as it was.
  K_TRY(CbeffRecordRead(record, reader, flags));
  *phRecord = record.Detach();
  return 0;
}

KResult CbeffRecordCreateFromMemory(HKBuffer hBuffer, KUInt32 patronFormat, KUInt32 flags, KSizeType* pSize,
                                    HCbeffRecord* phRecord) {
  K_NOT_NULL(hBuffer);
  K_NOT_NULL(phRecord);
  if (hBuffer->size == 0)
    return KErrorReportW(keArgumentOutOfRange, u"The specified buffer does not contain data");
  KRef<KMemoryStream> stream;
  K_TRY(KMemoryStreamCreateFromBuffer(hBuffer, KFileAccess::Read, false, stream.Out()));
  const KResult result = CbeffRecordCreateFromStream(stream, patronFormat, flags, phRecord);
  // Set whether or not the reading succeeded, to the place that the stream has reached. The result
  // is kept aside until then.
  if (pSize) *pSize = KSizeType(stream->position);
  return result;
}

KResult CbeffRecordRead(HCbeffRecord hRecord, HKBinaryReader hReader, KUInt32 flags) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(hReader);
  CbeffReader io{hReader, flags};
  return CbeffReadRecord(io, *hRecord);
}

KResult CbeffRecordWrite(HCbeffRecord hRecord, HKBinaryWriter hWriter, KUInt32 flags) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(hWriter);
  KRef<KBuffer> buffer;
  // The record goes to a buffer first and is handed over whole, so an error midway leaves nothing
  // of it in the caller's writer.
  K_TRY(BdifWriteToBuffer(
      flags, [&](BdifWriter& io) { return CbeffWriteRecord(io, *hRecord); }, &buffer));
  return KBinaryWriterWriteBuffer(hWriter, buffer);
}

KResult CbeffRecordCheck(HCbeffRecord hRecord) {
  K_NOT_NULL(hRecord);
  return CbeffCheckRecord(*hRecord);
}

KResult CbeffRecord::Save(HKStream hStream, KUInt32 saveFlags) {
  KRef<KBinaryWriter> writer;
  // Must be the byte order that CbeffRecordCreateFromStream reads with.
  K_TRY(KBinaryWriterCreate(hStream, KByteOrder::BigEndian, writer.Out()));
  return CbeffRecordWrite(this, writer, saveFlags);
}

// ---- The object ----

KResult CbeffRecord::Close() {
  // The children leave before the base class closes, while the record is still intact.
  KResult result = records.Leave(0, records.count);
  KKeepFirst(result, KExpandableObject::Close());
  return result;
}

// Detach hands the caller a reference of its own; for a record that stands alone the result is
// null.
KResult CbeffRecord::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

KResult CbeffRecord::CopyFrom(HKObject hSrcObject) {
  auto* const source = dynamic_cast<HCbeffRecord>(hSrcObject);
  if (!source) return KExpandableObject::CopyFrom(hSrcObject);
  // Without this test CbeffRecordClearRecords below would empty the source too.
  if (source == this) return 0;
  K_TRY(KExpandableObjectGetAddedProperties(source, added.Out()));
  static_cast<CbeffAttributes&>(*this) = *source;
  // Buffers are cloned and not shared, so that a change to the bytes of one record doesn't show in
  // the other.
  for (const auto member : {&CbeffRecord::bdbBuffer, &CbeffRecord::challengeResponse, &CbeffRecord::bdbIndex,
                            &CbeffRecord::birIndex, &CbeffRecord::payload, &CbeffRecord::sbBuffer})
    K_TRY(BdifClone<KBuffer>(source->*member, &(this->*member)));
  K_TRY(CbeffRecordClearRecords(this));
  for (const KRef<CbeffRecord>& record : source->records) {
    KRef<CbeffRecord> copy;
    // The source's children belong to the source, and Prepare would refuse them here, so copies
    // are added. Adding runs CbeffInherit, and a copy can thus get values that its model lacks.
    K_TRY(BdifClone<CbeffRecord>(record, &copy));
    K_TRY(CbeffRecordAddRecord(this, copy));
  }
  return 0;
}

KResult CbeffRecord::Clone(HKObject* phClone) {
  KRef<CbeffRecord> clone;
  // The clone needs a format to be created at all; CopyFrom brings the rest.
  K_TRY(CbeffRecordCreate(patronFormat, clone.Out()));
  K_TRY(clone->CopyFrom(this));
  *phClone = clone.Detach();
  return 0;
}

// ---- Records within the record ----

static KResult Prepare(HCbeffRecord hRecord, HCbeffRecord hChild) {
  // Holds the tests that setting and inserting share. A child whose owner is this very record gets
  // past the test of owners, while one that stands in another record has to be removed there
  // first.
  K_NOT_NULL(hChild);
  const CbeffPatron* const pPatron = CbeffFindPatron(hRecord->patronFormat);
  if (!pPatron->holdsRecords)
    return KErrorReportW(keArgument, u"CbeffRecord patron format cannot have child BIR");
  const KRef<KObject> owner = hChild->owner.Get();
  if (owner && owner != hRecord)
    return KErrorReportW(keInvalidOperation, u"The CbeffRecord is already a child in some other CbeffRecord");
  return hRecord->records.Prepare(hRecord, hChild);
}

KResult CbeffRecordGetRecordCount(HCbeffRecord hRecord, KInt32* pValue) {
  K_NOT_NULL(hRecord);
  return KListGetCount(&hRecord->records, pValue);
}
KResult CbeffRecordGetRecord(HCbeffRecord hRecord, KInt32 index, HCbeffRecord* phRecord) {
  K_NOT_NULL(hRecord);
  return KCollectionGetObject(hRecord->records, index, phRecord);
}
KResult CbeffRecordGetRecords(HCbeffRecord hRecord, HCbeffRecord** parhRecords, KInt32* pCount) {
  K_NOT_NULL(hRecord);
  return KObjectsToArray(hRecord->records.Span(), parhRecords, pCount);
}

KResult CbeffRecordSetRecord(HCbeffRecord hRecord, KInt32 index, HCbeffRecord hChild) {
  K_NOT_NULL(hRecord);
  K_TRY(Prepare(hRecord, hChild));
  K_INDEX(index, hRecord->records.count);
  // A child put where it already stands stays there, without leaving and joining again.
  if (hRecord->records[index] == hChild) return 0;
  // The tests come before this line, so a child that they refuse doesn't cost the record the one
  // at index. Leaving comes before joining, so that the new child takes the free place and the
  // count stays the same.
  K_TRY(hRecord->records.Leave(index, 1));
  K_TRY(hRecord->records.Join(hRecord, index, hChild));
  CbeffInherit(*hChild, *hRecord);
  return 0;
}

KResult CbeffRecordInsertRecord(HCbeffRecord hRecord, KInt32 index, HCbeffRecord hChild) {
  K_NOT_NULL(hRecord);
  K_TRY(Prepare(hRecord, hChild));
  // Unlike the index of an existing child, this one may equal count, which appends;
  // CbeffRecordAddRecord relies on that.
  K_IN_RANGE(index, 0, hRecord->records.count);
  K_TRY(hRecord->records.Join(hRecord, index, hChild));
  // Comes after Join, when the child belongs to the record. The setters above make no such call
  // when a value of the record changes later.
  CbeffInherit(*hChild, *hRecord);
  return 0;
}

KResult CbeffRecordAddRecord(HCbeffRecord hRecord, HCbeffRecord hChild, KInt32* pIndex) {
  K_NOT_NULL(hRecord);
  // Taken before the child joins, since count is one higher afterwards and would point past it.
  const KInt32 index = hRecord->records.count;
  K_TRY(CbeffRecordInsertRecord(hRecord, index, hChild));
  if (pIndex) *pIndex = index;
  return 0;
}

KResult CbeffRecordRemoveRecordAt(HCbeffRecord hRecord, KInt32 index) {
  K_NOT_NULL(hRecord);
  K_INDEX(index, hRecord->records.count);
  // Values that the child took over through CbeffInherit are not taken back here.
  return hRecord->records.Leave(index, 1);
}

KResult CbeffRecordClearRecords(HCbeffRecord hRecord) {
  K_NOT_NULL(hRecord);
  return hRecord->records.Leave(0, hRecord->records.count);
}
