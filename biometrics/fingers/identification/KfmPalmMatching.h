// Palms: one set of up to 65535 minutiae each, which are compared like those of fingers.

#pragma once

#include "biometrics/fingers/identification/KfmMinutiaeMatching.h"

inline constexpr KInt32 kfmMaxPalmMinutiaCount = 65535;

struct KfmPalmMinutia {
  KUInt32 x : 14, y : 14, type : 2;
  KUInt8 g, curvature;  // 255: unknown
  KUInt8 quality;       // at most 100; the less, the fewer neighbours bear it out
  KUInt8 angle;
  KUInt8 distances[kfmSectorCount];  // to the nearest minutia of each sector; 0: none
  KUInt8 opposites[kfmSectorCount];  // in which that one sees it

  KfmPoint Point() const { return {KUInt16(x), KUInt16(y), KUInt8(type), angle}; }
};
static_assert(sizeof(KfmPalmMinutia) == 24);

struct KfmPalmRecord : KfmPrintHeader {  // as a gallery keeps it
  KFPosition position = KFPosition::UnknownPalm;
  KListOf<KfmPalmMinutia> minutiae;
};

struct KfmPalmData {  // prepared to be sought among many others: minutiae by their angle, a column for each
                      // field
  KUInt8 quality = 100;
  KFPosition position = KFPosition::UnknownPalm;
  bool separatesTypes = false;  // then bifurcations come after all others
  KInt32 firstOfAngle[2][257];
  KListOf<KInt32> originalIndex;
  KListOf<KfmPoint> points;
  KListOf<KUInt8> curvatures, gs;
  KListOf<KUInt8> distances, opposites;  // of all minutiae in the first sector, in the second one, ...
};

KResult KfmPalmRecordFromRecord(HKFRecord hRecord, KfmPalmRecord* pPalmRecord);
KResult KfmPalmDataPrepare(const KFPalmMatchingParams& params, const KfmPalmRecord& record,
                           KfmPalmData* pPalmData);

bool KfmArePalmsCompatible(KFPosition a, KFPosition b);  // parts of one palm, which may overlap

// The score is 0 to 20000; details may be NULL.
KResult KfmMatchPalm(KfmMatchingData& data, const KFPalmMatchingParams& params, const KfmPalmData& probe,
                     const KfmPalmRecord& gallery, KFMatchingDetails* pDetails, KInt32* pScore);
