#include "standards/ansinist/pictures/ANBinaryRecord.h"

#include <algorithm>
#include <vector>

#include "core/base/KIntegerText.h"

static constexpr KInt64 commonSize = 5;  // of LEN and IDC

static constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};
K_OBJECT_TYPE(ANBinaryRecord, ANRecord, .constructors = constructors)
K_OBJECT_TYPE(ANType7Record, ANBinaryRecord, .constructors = constructors)

const ANHeadLayout& ANBinaryRecord::Layout() const {
  static constexpr ANHeadLayout none;
  return none;
}

KResult ANBinaryRecord::Init() {
  size = commonSize + Layout().size;
  return head.SetCount(Layout().size);
}
KResult ANBinaryRecord::CopyContent(const ANRecord& source) {
  const KInt32 oldCount = head.count;
  K_TRY(head.CopyFrom(static_cast<const ANBinaryRecord&>(source).head));
  size += head.count - oldCount;
  return 0;
}

KResult ANBinaryRecord::Resize(KInt32 growth) {
  K_TRY(ANRecordBeginUpdate(this));
  size += growth;
  return ANRecordEndUpdate(this);
}

// ---- The head and its fields ----

static const ANHeadValue& Find(std::span<const ANHeadValue> values, KInt32 fieldNumber) {
  return *std::ranges::find(values, fieldNumber, &ANHeadValue::fieldNumber);
}

KInt32 ANBinaryRecord::Value(KInt32 fieldNumber) const {
  const ANHeadValue& place = ::Find(Layout().values, fieldNumber);
  KInt32 value = 0;
  for (KInt32 i = 0; i < place.size; i++) value = value << 8 | head[place.offset + i];
  return value;
}
void ANBinaryRecord::StoreValue(KInt32 fieldNumber, KInt32 value) {
  const ANHeadValue& place = ::Find(Layout().values, fieldNumber);
  for (KInt32 i = place.size; i-- > 0; value >>= 8) head[place.offset + i] = KUInt8(value);
}

KResult ANBinaryRecord::SetValue(KInt32 fieldNumber, KInt32 value) {
  const HANField hField = Find(fieldNumber);
  if (hField && value == Value(fieldNumber)) return 0;
  KRef<KString> text;
  K_TRY(KInt32ToStringN(value, nullptr, text.Out()));
  K_TRY(hField ? ANSubFieldSetItemCore(hField->subFields[0], 0, text)
               : ANRecordAddField(this, fieldNumber, text));
  StoreValue(fieldNumber, value);
  return 0;
}

KResult ANBinaryRecord::PutField(KInt32 number, std::span<const KUInt8> values) {
  KRef<ANField> field;
  for (const KUInt8 value : values) {
    KRef<KString> text, header;
    KRef<ANSubField> subField;
    K_TRY(KInt32ToStringN(value, nullptr, text.Out()));
    if (field) {
      K_TRY(ANSubFieldCreate(text, subField.Out()));
      K_TRY(ANFieldInsertSubFieldCore(field, field->subFields.count, subField));
    } else {
      K_TRY(ANRecordFormatHeader(this, number, header.Out()));
      K_TRY(ANFieldCreate(number, header, text, field.Out()));
    }
  }
  KInt32 oldIndex;
  K_TRY(KListEnsureFree(&fields, 1));
  K_TRY(ANRecordGetFieldIndexByNumber(this, number, &oldIndex));
  if (oldIndex >= 0) K_TRY(ANRecordRemoveFieldInternal(this, oldIndex));
  if (!field) return 0;
  const auto isBefore = [number](const KRef<ANField>& other) { return other->number < number; };
  return ANRecordJoinField(this, KInt32(std::ranges::count_if(fields, isBefore)), field);
}

KResult ANBinaryRecord::MakeFields() {
  for (const ANHeadValue& place : Layout().values) {
    KRef<KString> text;
    K_TRY(KInt32ToStringN(Value(place.fieldNumber), nullptr, text.Out()));
    K_TRY(ANRecordAddField(this, place.fieldNumber, text));
  }
  return 0;
}

KResult ANBinaryRecord::TakeFields() {
  for (const ANHeadValue& place : Layout().values) {
    KInt32 value;
    const HANField hField = Find(place.fieldNumber);
    if (hField && ANReadNumber(KStringViewA(hField->Items()[0]), &value))
      StoreValue(place.fieldNumber, value);
  }
  return 0;
}

// ---- Reading ----

KResult ANBinaryRecord::ReadBytes(HKBuffer hBytes, KUInt32 readFlags) {
  const auto bytes = KBufferBytes(hBytes);
  if (bytes.size() < KSizeType(Layout().size))
    return ANRecordReport(this, readFlags, {anLengthField, -1, bctStructure, bctFatal, keFormat},
                          Layout().tooShort);
  if (commonSize + KInt64(bytes.size()) > K_INT_MAX) return KErrorReportW(keOverflow);
  const KSizeType headSize = GetHeadSize(bytes);
  K_TRY(head.Clear());
  K_TRY(head.AddRange(bytes.first(headSize)));
  K_TRY(KBufferCreateSubBuffer(hBytes, headSize, bytes.size() - headSize, data.Out()));
  size = commonSize + KInt64(bytes.size());
  K_TRY(ANRecordAddField(this, anDataField, nullptr));
  if (validationLevel != ANValidationLevel::Standard) return 0;
  if (readFlags & AN_NON_STRICT_READ) K_TRY(Mend());
  return MakeFields();
}

static KResult Join(const ANBinaryRecord& record, HKBuffer hData, HKBuffer* phBytes) {
  const auto head = record.head.Span(), data = KBufferBytes(hData);
  K_TRY(KBufferCreate(head.size() + data.size(), phBytes));
  std::ranges::copy(data, std::ranges::copy(head, KBufferBytes(*phBytes).begin()).out);
  return 0;
}
KResult ANBinaryRecord::ReadTexts(HKBuffer hData, KUInt32 readFlags) {
  std::vector<KInt32> missing;
  for (const ANHeadValue& place : Layout().values)
    if (!Find(place.fieldNumber)) missing.push_back(place.fieldNumber);
  KRef<KBuffer> bytes;
  K_TRY(TakeFields());
  K_TRY(fields.Leave(2, fields.count - 2));
  K_TRY(Join(*this, hData, bytes.Out()));
  K_TRY(ReadBytes(bytes, readFlags));
  for (const KInt32 number : missing) {  // the check will tell
    KInt32 index;
    K_TRY(ANRecordGetFieldIndexByNumber(this, number, &index));
    if (index >= 0) K_TRY(ANRecordRemoveFieldInternal(this, index));
  }
  return 0;
}
KResult ANBinaryRecord::GetWithFields(HANRecord* phRecord) {
  if (validationLevel == ANValidationLevel::Standard || Layout().values.empty())
    return KCopyOut(KRef<ANRecord>(this), phRecord);
  KRef<ANRecord> copy;
  KRef<KBuffer> bytes;
  K_TRY(ANRecordCreateCore(recordType, version, -1, ANValidationLevel::Standard, false, 0, copy.Out()));
  K_TRY(Join(*this, data, bytes.Out()));
  K_TRY(static_cast<HANBinaryRecord>(&*copy)->ReadBytes(bytes, 0));
  *phRecord = copy.Detach();
  return 0;
}

KResult ANBinaryRecord::CheckConsistency(const ANCheck& check) {
  const bool isEmpty = !data && head.count == Layout().size;
  if (isEmpty && version >= an50 && !recordType->CanLackData(version))
    return check.Report(anDataField, -1,
                        Find(anDataField)
                            ? u"Mandatory DAT value not found in binary record in the ANSI/NIST template"
                            : u"Mandatory DAT field not found in binary record in the ANSI/NIST template",
                        bctValue, keArgumentFormat);
  return CheckData(check);
}
KResult ANType7Record::CheckData(const ANCheck& check) {
  return HasImageData() || version > an40
             ? KResult(0)
             : check.Report(anDataField, -1, u"DAT field DOES NOT contain image data in a Type-7 record",
                            bctValue, keArgumentFormat);
}
