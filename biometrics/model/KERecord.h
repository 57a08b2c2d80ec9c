// What an eye leaves: the code of its iris, and how it was seen.

#pragma once

#include "biometrics/model/KBiometricTypes.h"
#include "biometrics/model/KERecordBlock.h"
#include "biometrics/model/KETypes.h"
#include "core/object/KBuffer.h"
#include "core/object/KRect.h"

inline constexpr KUInt32 KER_RELOADABLE = 0x04000000;  // of a record: another one may be read into it
// For reading: the code stays in the caller's buffer, which outlives its use.
inline constexpr KUInt32 KER_SHARES_BUFFER = 0x08000000;
inline constexpr KUInt32 KER_MIRRORED = 0x20000000;  // for reading: as the eye in the mirror
inline constexpr KUInt32 kerKeptFlags = KER_RELOADABLE | KER_SHARES_BUFFER;

inline constexpr KUInt16 kerMatchingSupplement = 0x0100;  // type of the extension that is compared too
inline constexpr KSizeType kerMatchingSupplementSize = 128;

// Two closed curves round one centre. The radius at an angle t is the first value, and for each harmonic k
// the value 16 + k times cos kt minus the value k times sin kt.
struct KEIrisBoundaryCurves {
  static constexpr KInt32 harmonicCount = 16, coefficientCount = 1 + 2 * harmonicCount;

  KBoolean isPresent = false;
  KSingle x = 0, y = 0;
  KSingle inner[coefficientCount] = {}, outer[coefficientCount] = {};

  bool operator==(const KEIrisBoundaryCurves&) const = default;
};

struct KERecordExtension {
  KUInt16 type = 0;
  KUInt8 format = 0;
  KRef<KBuffer> data;
};

struct KERecord final : KObject {
  static constexpr KInt32 maxBlockCount = 4;

  KUInt16 width = 0, height = 0;  // of the image
  KUInt16 cbeffProductType = 0;
  KUInt8 quality = kbqUnknown;
  KEPosition position = KEPosition::Unknown;
  KInt32 blockCount = 0;
  KERecordBlock blocks[maxBlockCount];
  KListOf<KERecordExtension> extensions;
  KBoolean hasMatchingSupplement = false;
  KUInt8 matchingSupplement[kerMatchingSupplementSize] = {};

  // Where the iris was found. None of it is saved.
  KBoolean hasInnerBoundary = false, hasOuterBoundary = false;
  KRect innerBoundary, outerBoundary;
  KEIrisBoundaryCurves curves;

  KResult AddBlock(KERecordBlock block);
  KResult AddExtension(KUInt16 type, KUInt8 format, std::span<const KUInt8> data);

  KResult Clone(HKObject* phClone) override;
  KResult GetSize(KUInt32 saveFlags, KSizeType* pSize) override;
  KResult SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) override;
};
using HKERecord = KERecord*;
K_DECLARE_TYPE(KERecord);

KResult KERecordCreate(KUInt16 width, KUInt16 height, KUInt32 flags, HKERecord* phRecord);
KResult KERecordClone(HKERecord hObject, HKERecord* phClonedObject);

KResult KERecordGetWidth(HKERecord hRecord, KUInt16* pValue);
KResult KERecordGetHeight(HKERecord hRecord, KUInt16* pValue);
KResult KERecordGetPosition(HKERecord hRecord, KEPosition* pValue);
KResult KERecordSetPosition(HKERecord hRecord, KEPosition value);
KResult KERecordGetQuality(HKERecord hRecord, KUInt8* pValue);
KResult KERecordSetQuality(HKERecord hRecord, KUInt8 value);
KResult KERecordGetCbeffProductType(HKERecord hRecord, KUInt16* pValue);
KResult KERecordSetCbeffProductType(HKERecord hRecord, KUInt16 value);

KResult KEIrisCodeMirror(HKERecord hRecord);
