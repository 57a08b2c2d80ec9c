// Typed values of a record. They are read from its texts whenever they are asked for, and written back to
// them: the texts are the only truth.
//
//   K_AN_COLLECTION(ANType1Record, Charset, Charsets, ANCharset, charsetLayout)
//
// gives ANType1RecordGetCharsetCount, GetCharset, SetCharset, AddCharset, InsertCharset, RemoveCharsetAt and
// ClearCharsets.

#pragma once

#include "standards/ansinist/ANLayout.h"
#include "standards/ansinist/ANRecord.h"

class ANValues {
 public:
  ANValues(HANRecord h, const ANLayout& l) : hRecord(h), layout(l) {}

  KResult GetCount(KInt32* pValue);
  KResult Get(KInt32 index, void* pValue);
  KResult Set(KInt32 index, const void* pValue);
  KResult Insert(KInt32 index, const void* pValue);
  KResult Add(const void* pValue, KInt32* pIndex);
  KResult RemoveAt(KInt32 index);
  KResult Clear();

  // Of a field that has one value or none.
  KResult GetOnly(void* pValue, KBoolean* pHasValue);  // none: the value stays
  KResult SetOnly(const void* pValue);                 // NULL: none

 private:
  KResult Open();
  KResult Check(const void* pValue) const;
  KResult Join(HANSubField hSubField, KInt32 index);

  HANRecord hRecord;
  const ANLayout& layout;
  const ANFieldInfo* info = nullptr;
  HANField hField = nullptr;
  KInt32 count = 0;
};

#define K_DECLARE_AN_COLLECTION(Owner, Item, Items, Type)                                   \
  KResult Owner##Get##Item##Count(H##Owner hRecord, KInt32* pValue);                        \
  KResult Owner##Get##Item(H##Owner hRecord, KInt32 index, Type* pValue);                   \
  KResult Owner##Set##Item(H##Owner hRecord, KInt32 index, const Type* pValue);             \
  KResult Owner##Add##Item(H##Owner hRecord, const Type* pValue, KInt32* pIndex = nullptr); \
  KResult Owner##Insert##Item(H##Owner hRecord, KInt32 index, const Type* pValue);          \
  KResult Owner##Remove##Item##At(H##Owner hRecord, KInt32 index);                          \
  KResult Owner##Clear##Items(H##Owner hRecord)
#define K_AN_COLLECTION(Owner, Item, Items, Type, layout)                           \
  KResult Owner##Get##Item##Count(H##Owner hRecord, KInt32* pValue) {               \
    return ANValues(hRecord, layout).GetCount(pValue);                              \
  }                                                                                 \
  KResult Owner##Get##Item(H##Owner hRecord, KInt32 index, Type* pValue) {          \
    return ANValues(hRecord, layout).Get(index, pValue);                            \
  }                                                                                 \
  KResult Owner##Set##Item(H##Owner hRecord, KInt32 index, const Type* pValue) {    \
    return ANValues(hRecord, layout).Set(index, pValue);                            \
  }                                                                                 \
  KResult Owner##Add##Item(H##Owner hRecord, const Type* pValue, KInt32* pIndex) {  \
    return ANValues(hRecord, layout).Add(pValue, pIndex);                           \
  }                                                                                 \
  KResult Owner##Insert##Item(H##Owner hRecord, KInt32 index, const Type* pValue) { \
    return ANValues(hRecord, layout).Insert(index, pValue);                         \
  }                                                                                 \
  KResult Owner##Remove##Item##At(H##Owner hRecord, KInt32 index) {                 \
    return ANValues(hRecord, layout).RemoveAt(index);                               \
  }                                                                                 \
  KResult Owner##Clear##Items(H##Owner hRecord) { return ANValues(hRecord, layout).Clear(); }
#define K_AN_COLLECTION_OF(Owner, Item, Items)                                                 \
  KCollectionOf<Owner##Get##Item##Count, Owner##Get##Item, nullptr, nullptr, Owner##Set##Item, \
                Owner##Insert##Item, Owner##Remove##Item##At, Owner##Clear##Items>(u"" #Items)

// A plain value. `none` is what an absent field reads as; with `isOptional`, setting it removes the field.
template <class T>
KResult ANGetValue(HANRecord hRecord, const ANLayout& layout, const std::type_identity_t<T>& none,
                   T* pValue) {
  KBoolean hasValue;
  T value = none;
  K_TRY(ANValues(hRecord, layout).GetOnly(&value, &hasValue));
  K_NOT_NULL(pValue);
  *pValue = value;
  return 0;
}
template <class T>
KResult ANSetValue(HANRecord hRecord, const ANLayout& layout, const std::type_identity_t<T>& none,
                   bool isOptional, const T& value) {
  return ANValues(hRecord, layout).SetOnly(isOptional && value == none ? nullptr : &value);
}
KResult ANGetText(HANRecord hRecord, const ANLayout& layout, HKString* phValue);
KResult ANSetText(HANRecord hRecord, const ANLayout& layout, bool isOptional, const KText& value);
