// Records that aren't tagged: Types 3 to 8. A head of plain numbers follows their IDC, then come the data.
//
// The head is the truth. At level Standard fields mirror it: they are made when a record is read, and the
// setters keep them up.

#pragma once

#include "standards/ansinist/records/ANCheck.h"
#include "standards/ansinist/records/ANRecord.h"

struct ANHeadValue {  // a number of the head, and the field that mirrors it
  KInt32 fieldNumber, offset, size;
};
struct ANHeadLayout {
  KInt32 size = 0;
  std::span<const ANHeadValue> values = {};
  const KWChar* tooShort = nullptr;  // what is said of a record that ends within it
};

struct ANBinaryRecord : ANRecord {
  KListOf<KUInt8> head;

  KInt32 Value(KInt32 fieldNumber) const;
  KResult SetValue(KInt32 fieldNumber, KInt32 value);
  KResult AddField(KInt32 fieldNumber) { return SetValue(fieldNumber, Value(fieldNumber)); }  // if need be
  bool HasImageData() const { return !KBufferBytes(data).empty(); }

  KResult Init() override;
  KResult CopyContent(const ANRecord& source) override;
  KResult CheckConsistency(const ANCheck& check) override;
  KResult ReadBytes(HKBuffer hBytes, KUInt32 readFlags);  // of a file, behind the IDC
  KResult ReadTexts(HKBuffer hData, KUInt32 readFlags);   // of fields, which XML has in place of a head
  KResult GetWithFields(HANRecord* phRecord);             // itself, or at level Minimal a copy

 protected:
  virtual const ANHeadLayout& Layout() const;
  virtual KSizeType GetHeadSize(std::span<const KUInt8>) const { return KSizeType(Layout().size); }
  virtual KResult Mend() { return 0; }  // after lenient reading
  virtual KResult MakeFields();
  virtual KResult TakeFields();  // the other way round
  virtual KResult CheckData(const ANCheck&) { return 0; }

  KResult Resize(KInt32 growth);  // after the head has grown
  void StoreValue(KInt32 fieldNumber, KInt32 value);
  KResult PutField(KInt32 number, std::span<const KUInt8> values);  // a subfield each; none: no field
};
using HANBinaryRecord = ANBinaryRecord*;
K_DECLARE_TYPE(ANBinaryRecord);

template <class T>
KResult ANBinaryRecordGetValue(HANBinaryRecord hRecord, KInt32 fieldNumber, T* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(pValue);
  *pValue = T(hRecord->Value(fieldNumber));
  return 0;
}

struct ANType7Record final : ANBinaryRecord {  // a picture as its users have agreed on it
 protected:
  KResult CheckData(const ANCheck& check) override;
};
using HANType7Record = ANType7Record*;
K_DECLARE_TYPE(ANType7Record);
