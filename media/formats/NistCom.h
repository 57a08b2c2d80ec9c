// The comment that compressed fingerprint images carry: a key and a value on each line, such as "PPI 500".
// The first line is "NIST_COM" with the number of lines, which follows what is added and removed.

#pragma once

#include "core/object/KNameStringPair.h"
#include "core/services/lists/KList.h"

struct KBuffer;

struct NistCom final : KObject {
  KListOf<KNameStringPair> items;

  KResult Init() override;
  KResult Clone(HKObject* phClone) override;
  KResult Save(KStream* hStream, KUInt32 saveFlags) override;
};
using HNistCom = NistCom*;
K_DECLARE_TYPE(NistCom);

KResult NistComCreate(HNistCom* phNistCom);
KResult NistComCreateFromStream(KStream* hStream, KUInt32 flags, HNistCom* phNistCom);
KResult NistComCreateFromMemory(KBuffer* hBuffer, KUInt32 flags, KSizeType* pSize, HNistCom* phNistCom);

KResult NistComGetItemCount(HNistCom hNistCom, KInt32* pValue);  // with the first line
KResult NistComGetItem(HNistCom hNistCom, KInt32 index, KNameStringPair* pValue);
KResult NistComGetItemKey(HNistCom hNistCom, KInt32 index, HKString* phValue);
KResult NistComGetItemValue(HNistCom hNistCom, KInt32 index, HKString* phValue);

// Keys and values are ASCII without white space; a value may be empty.
KResult NistComAddItem(HNistCom hNistCom, const KNameStringPair* pValue);
KResult NistComRemoveItemAt(HNistCom hNistCom, KInt32 index);
KResult NistComClearItems(HNistCom hNistCom);  // the first line stays

// By key, of which the first one counts. Without a match a value is NULL.
KResult NistComGetValueN(HNistCom hNistCom, const KText& key, HKString* phValue);
KResult NistComSetValueN(HNistCom hNistCom, const KText& key, const KText& value);
KResult NistComAddValueN(HNistCom hNistCom, const KText& key, const KText& value);  // even where there is one
inline constexpr auto& NistComGetValueW = NistComGetValueN;
inline constexpr auto& NistComAddValueW = NistComAddValueN;
inline constexpr auto& NistComAddValueKeyW = NistComAddValueN;
