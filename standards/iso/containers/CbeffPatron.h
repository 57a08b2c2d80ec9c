// What patron formats demand of a record and allow it, and who reads and writes them.

#pragma once

#include "standards/iso/common/BdifBytes.h"
#include "standards/iso/containers/CbeffRecord.h"

struct CbeffReader;

struct CbeffPatron {
  KUInt32 format;
  KUInt32 simple, complex;  // attributes that records with a block, and with others in them, must have
  KUInt8 patronHeaderVersion, cbeffVersion;
  bool holdsRecords, holdsSecurity, holdsData;
  bool allowsProtection;  // encryption and integrity
  KResult (*read)(CbeffReader& io, CbeffRecord& record);
  KResult (*write)(BdifWriter& io, const CbeffRecord& record);
};
const CbeffPatron* CbeffFindPatron(KUInt32 format);  // NULL: not supported

KResult CbeffReadIncitsA(CbeffReader& io, CbeffRecord& record);
KResult CbeffWriteIncitsA(BdifWriter& io, const CbeffRecord& record);
KResult CbeffReadIncitsB(CbeffReader& io, CbeffRecord& record);
KResult CbeffWriteIncitsB(BdifWriter& io, const CbeffRecord& record);
KResult CbeffReadPiv(CbeffReader& io, CbeffRecord& record);
KResult CbeffWritePiv(BdifWriter& io, const CbeffRecord& record);
KResult CbeffReadMinimal(CbeffReader& io, CbeffRecord& record);
KResult CbeffWriteMinimal(BdifWriter& io, const CbeffRecord& record);
KResult CbeffReadCompact(CbeffReader& io, CbeffRecord& record);
KResult CbeffWriteCompact(BdifWriter& io, const CbeffRecord& record);
KResult CbeffReadBinary(CbeffReader& io, CbeffRecord& record);
KResult CbeffWriteBinary(BdifWriter& io, const CbeffRecord& record);
KResult CbeffReadSmartCard(CbeffReader& io, CbeffRecord& record);
KResult CbeffWriteSmartCard(BdifWriter& io, const CbeffRecord& record);

// A record within another, in its own format.
KResult CbeffReadRecord(CbeffReader& io, CbeffRecord& record);
KResult CbeffReadChild(CbeffReader& io, KUInt32 patronFormat, CbeffRecord& owner);
KResult CbeffWriteRecord(BdifWriter& io, const CbeffRecord& record);

// ---- Rules ----

KResult CbeffCheckType(const CbeffRecord& record, CbeffBiometricType value);
KResult CbeffCheckSubType(const CbeffRecord& record, CbeffBiometricSubType value);
bool CbeffDoTypesFit(const CbeffRecord& record);
KResult CbeffCheckRecord(const CbeffRecord& record);
KResult CbeffCheckChildFormats(const CbeffRecord& record, KUInt32 patronFormat);
void CbeffInherit(CbeffRecord& record, const CbeffRecord& owner);  // and all that stand in the record

template <class T>
bool CbeffIsPresent(const T& value) {
  if constexpr (requires { value.has_value(); })
    return value.has_value();
  else
    return value != T();
}
