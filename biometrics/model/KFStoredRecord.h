// What the versions of stored records have in common.

#pragma once

#include "biometrics/model/KFBytes.h"
#include "biometrics/model/KFRecordStorage.h"

constexpr KFMinutiaFormat KFMinutiaFormatWithout(KFMinutiaFormat format, KUInt32 flags) {
  if (flags & KFR_SKIP_QUALITIES) format = format & ~KFMinutiaFormat::HasQuality;
  if (flags & KFR_SKIP_CURVATURES) format = format & ~KFMinutiaFormat::HasCurvature;
  if (flags & KFR_SKIP_GS) format = format & ~KFMinutiaFormat::HasG;
  return format;
}

struct KFSaving {  // a record on its way to bytes: up to date, with what the flags leave of it
  KFRecord& record;
  KUInt32 major, flags;
  KFMinutiaFormat format;
  KFRidgeCountsType ridgeCountsType;
  KListOf<KUInt8> blockMap;  // packed; empty when it is not saved

  bool SavesPoints() const { return !(flags & KFR_SKIP_SINGULAR_POINTS); }
};

struct KFLoading {  // into a record that was reset
  KFRecord& record;
  std::span<const KUInt8> data;
  KUInt32 flags;
  KUInt8 minor;
};

struct KFRecordVersion {
  KResult (*checkSize)(std::span<const KUInt8> data, KUInt8 minor);  // whether the header can be there
  KResult (*load)(KFLoading& loading, KSizeType* pSize);
  KResult (*getSize)(const KFSaving& saving, KInt64* pSize);
  KResult (*save)(const KFSaving& saving, KInt64 size, KFByteWriter& out);
};
extern const KFRecordVersion kfRecordVersion1, kfRecordVersion2, kfRecordVersion3;

// ---- Versions 2 and 3 ----

inline constexpr KUInt8 kfRecordMagic[] = {'K', 'F', 'R'};

KResult KFStoredPointsCheck(const KFSaving& saving);  // before saving
KResult KFStoredMinutiaeCheck(const KFSubRecord& subRecord);

// Position, size and resolution are known by then.
void KFStoredFormatLoad(KFLoading& loading, KUInt8 major, KUInt8 minutiaFormat);
void KFStoredRidgeCountsTypeLoad(KFLoading& loading, KUInt8 ridgeCountsType);

// `loadHeader` finds out where the minutiae are; they are decoded at once, or on demand.
using KFLoadSubRecordHeader = KResult (*)(KFLoading& loading, KInt32 index, KFByteReader& in);
KResult KFStoredMainSubRecordLoad(KFLoading& loading, KFByteReader& in, KFLoadSubRecordHeader loadHeader);
KResult KFStoredExtraSubRecordsLoad(KFLoading& loading, KFByteReader& in, KFLoadSubRecordHeader loadHeader);

// Fill the minutiae; false when one is invalid.
bool KFMinutiaeDecodeV2(const KFStoredFormat& format, KFSubRecord& subRecord);
bool KFMinutiaeDecodeV3(const KFStoredFormat& format, KFSubRecord& subRecord);
