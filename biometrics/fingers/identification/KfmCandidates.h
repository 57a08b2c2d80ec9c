// Which minutiae have like surroundings: for each minutia of two sub-records the two that are most like it on
// the other side. Nearly all the time of an identification is spent here.

#pragma once

#include "biometrics/fingers/identification/KfmSymmetricNeighbors.h"

inline constexpr KInt32 kfmUnknownRotation = 256;

struct KfmCandidates {  // of a minutia: the likeness above 16 bits for the index; 0: none
  KInt32 first = 0, second = 0;

  void Offer(KInt32 candidate) {
    second = std::max(second, std::min(first, candidate));
    first = std::max(first, candidate);
  }
};
constexpr KInt32 KfmCandidate(KInt32 likeness, KInt32 index) { return likeness << 16 | index; }
constexpr KInt32 KfmLikenessOf(KInt32 candidate) { return candidate >> 16; }
constexpr KInt32 KfmIndexOf(KInt32 candidate) { return candidate & 0xFFFF; }

struct KfmSearchRules {
  KInt32 distanceTolerance, angleTolerance;  // of neighbours
  KInt32 minimum;                            // that the neighbours' likeness must exceed
  KInt32 curvatureTolerance, gTolerance;
  KInt32 gScale = 100;         // of the gallery side, in percent
  bool usesCurvatures = true;  // and G
  bool usesRidgeCounts = true;
  bool predictsScale = false;            // distances may differ by any factor, types may not
  KInt32 rotation = kfmUnknownRotation;  // of the gallery side onto the probe side
  KInt32 maximalRotation = 128;          // when it isn't known; 0 and from 128 on: any
};

// Both arrays are empty before, and have an element for each minutia. Every variant gives the same.
using KfmFindCandidatesProc = void (*)(const KfmTurboSubRecord& probe, const KfmGallerySubRecord& gallery,
                                       const KfmSearchRules& rules, KfmCandidates* arProbe,
                                       KfmCandidates* arGallery);
void KfmFindCandidates(const KfmTurboSubRecord& probe, const KfmGallerySubRecord& gallery,
                       const KfmSearchRules& rules, KfmCandidates* arProbe, KfmCandidates* arGallery);

// With vectors of the processor, the widest first. They leave rules that few use to the plain one.
std::span<const KfmFindCandidatesProc> KfmFindCandidatesVariants();
bool KfmCanUseVectors(const KfmSearchRules& rules);

struct KfmSurroundings {  // how the neighbours of two minutiae agree
  KInt32 likeness = 0, presentCount = 0, agreeingCount = 0;
  KInt32 likenessWithRidges = 0;  // of the primary ones between which as many ridges lie
  KUInt32 agreeing = 0;           // bit k: those in slot k
};
KfmSurroundings KfmCompareSurroundings(const KfmTurboSubRecord& probe, KInt32 p,
                                       const KfmGallerySubRecord& gallery, KInt32 g,
                                       const KfmSearchRules& rules);

struct KfmAngleWindow {  // the probe minutiae that a gallery minutia is held against: one range or two
  struct Range {
    KInt32 begin, end;
  } ranges[2];

  KfmAngleWindow(const KfmTurboSubRecord& probe, KUInt8 angle, const KfmSearchRules& rules);
};
