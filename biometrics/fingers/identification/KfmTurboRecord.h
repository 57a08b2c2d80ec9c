// Fingerprint records as plain arrays, ready to be compared: converted once, matched many times.

#pragma once

#include <array>

#include "biometrics/fingers/identification/KFMatchingParams.h"
#include "biometrics/model/KFRecord.h"

inline constexpr KInt32 kfmMaxMinutiaCount = 255;  // of a sub-record
inline constexpr KInt32 kfmSectorCount = 8;        // around a minutia, counted from its own direction
inline constexpr KInt32 kfmNeighborCount = 2 * kfmSectorCount;  // in slots: the primary ones come first
inline constexpr KUInt8 kfmNoNeighbor = 255;

struct KfmCompactMinutia {
  KUInt32 x : 11, y : 11, type : 2, angle : 8;
  KUInt8 g, curvature;    // 255: unknown
  KUInt8 linkCounts;      // what is stored of its neighbours, where they are compressed:
  KUInt8 symmetricLinks;  // see KfmSymmetricNeighbors.h
};
static_assert(sizeof(KfmCompactMinutia) == 8);

struct KfmTurboMinutia : KfmCompactMinutia {
  KUInt8 primary[kfmSectorCount];      // the nearest minutia of each sector
  KUInt8 secondary[kfmSectorCount];    // the next one, which points another way
  KUInt8 ridgeCounts[kfmSectorCount];  // to the primary ones; 0: unknown

  KUInt8 Neighbor(KInt32 slot) const {
    return slot < kfmSectorCount ? primary[slot] : secondary[slot - kfmSectorCount];
  }
};
static_assert(sizeof(KfmTurboMinutia) == 32);

struct KfmPrintHeader {  // what is known of any print beside its minutiae
  static constexpr KInt32 featuresSize = 128;

  KUInt8 quality = 100;                                                   // at most 100
  KUInt16 width = 0, height = 0, horzResolution = 0, vertResolution = 0;  // as the record has them
  bool hasFeatures = false;
  KUInt8 features[featuresSize];  // values of 4 bits; byte i has value i and, above it, value i + 128

  KResult Load(const KFRecord& record, KUInt16 featuresVersion);
};

struct KfmTurboHeader : KfmPrintHeader {
  static constexpr KInt32 positionCount = 14;

  KUInt8 position = 0;            // or 11 to 13: one of the right hand's fingers, of the left hand's, a thumb
  KUInt16 positionMask = 0xFFFF;  // bit p: it may be a print of position p
  KUInt16 productType = 0;
  bool hasInverted = false;  // one extra sub-record, or all
  bool hasAll = false;       // five extra sub-records
  bool isSynthetic = false;  // they were made from the main one
  bool isIso = false;        // neither curvatures nor G nor ridge counts
  struct SubRecord {
    KUInt8 count = 0;
    KUInt8 quality = 255;
  } subRecords[KFRecord::subRecordCount];

  KInt32 MinutiaCount(KInt32 subRecordCount = KFRecord::subRecordCount) const {  // of the first ones
    KInt32 count = 0;
    for (KInt32 i = 0; i < subRecordCount; i++) count += subRecords[i].count;
    return count;
  }
};

struct KfmTurboRecord : KfmTurboHeader {
  static constexpr KInt32 maxMinutiaQuality = 100;

  KListOf<KfmTurboMinutia> minutiae;  // of all sub-records, in their order
  // How many minutiae of each sub-record have each quality.
  std::array<std::array<KUInt8, maxMinutiaQuality + 1>, KFRecord::subRecordCount> qualityCounts = {};

  std::span<KfmTurboMinutia> Minutiae(KInt32 subRecord) const {
    return minutiae.Span().subspan(KSizeType(MinutiaCount(subRecord)), subRecords[subRecord].count);
  }
};

struct KfmConversion {
  bool isIso = false;           // whatever the record has
  bool isExpanded = false;      // a record without extra sub-records gets synthetic ones
  bool keepsNeighbors = false;  // as the record has them: one in each sector
};

// Converts the header of a record at once, and a sub-record when it is asked for: a comparison needs few.
class KfmTurboConverter {
 public:
  explicit KfmTurboConverter(const KFMatchingParams& p) : params(p) {}  // they must live as long
  KResult Start(HKFRecord hRecord, KfmConversion c);
  std::span<KfmTurboMinutia> Convert(KInt32 subRecord);

  const KFMatchingParams& params;
  KfmTurboRecord turbo;  // the minutiae that nobody asked for are zero

 private:
  KfmConversion conversion;
  KRef<KFRecord> record;
  bool areConverted[KFRecord::subRecordCount] = {};
};

KResult KfmTurboRecordFromRecord(const KFMatchingParams& params, HKFRecord pRecord, KfmConversion conversion,
                                 KfmTurboRecord* pTurboRecord);

// Finds both neighbours of each sector. The ridge count to a primary neighbour stays if it was one before.
void KfmComputeSectorNeighbors(std::span<KfmTurboMinutia> minutiae);

// How the main sub-record might look in the variants of the image that the extra ones come from.
KResult KfmCreateSyntheticRecord(HKFRecord hRecord, bool isCompact, HKFRecord* phRecord);
