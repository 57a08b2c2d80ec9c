// The pulse of a living person, as a camera sees it: skin changes its colour a little with each beat, all
// over the face at once and whatever the head does.

#pragma once

#include <array>
#include <optional>

#include "biometrics/faces/liveness/KLSignalWindow.h"
#include "biometrics/faces/points/KLTrackingParams.h"

struct KLPulseLivenessState {
  static constexpr KInt32 gridSize = 6;

  struct Ratio {  // what one value does that another, in a slowly changing proportion to it, doesn't
    KSingle proportion = 0;
    bool hasBegun = false;

    KSingle Step(KSingle value, KSingle other);
  };
  struct FastPart {
    KSingle slow = 0;
    bool hasBegun = false;

    KSingle Step(KSingle value);
  };
  struct Patch {  // of the normalised face
    Ratio ratio;
    KLSignalWindow window;
    KSingle score = 0;
  };

  std::array<KSingle, 3> colorScales = {};  // which bring the first mean colour to 100; 0: not known yet
  Ratio headX, headY, skin;
  FastPart green, blue;
  KLSignalWindow headXWindow, headYWindow, skinWindow, greenWindow, blueWindow;
  Patch patches[gridSize][gridSize];
  KSingle agreeing = 0, disagreeing = 0;  // how much of the patches beats with the whole skin, and against it
  std::optional<KSingle> score;           // none: the first samples are still to come
};

struct KLPulseFrame {
  HKImage hImage = nullptr, hNormalizedFace = nullptr;  // in colours
  KRect face;
  KLPlace center;
  KSingle seconds = 0;  // since the frame before
};

// Takes some four seconds until the score says much: 0 to 1.
KResult KLPulseLivenessStep(KLPulseLivenessState* pState, const KLPulseFrame& frame,
                            std::optional<KSingle>* pScore);
