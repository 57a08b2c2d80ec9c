// A network's opinion of whether a face is a living one, by a single image.

#pragma once

#include <optional>

#include "biometrics/faces/points/KLTrackingParams.h"
#include "core/services/tasks/KAsyncOperation.h"

// For a stream, which doesn't wait for it: the next image is judged when the one before has been.
struct KLPassiveNetState {
  bool isParallel = true;
  std::optional<KSingle> lastScore;  // none: no image has been judged yet
  KRef<KAsyncOperation> job;

  KLPassiveNetState() = default;
  KLPassiveNetState(const KLPassiveNetState&) = delete;
  KLPassiveNetState& operator=(const KLPassiveNetState&) = delete;
  ~KLPassiveNetState();
};

KResult KLPassiveNetStep(KLPassiveNetState* pState, HKImage hImage, const KLPlace* arPoints,
                         std::optional<KSingle>* pScore);
KResult KLPassiveNetReset(KLPassiveNetState* pState);  // what has been seen so far counts no more

// The part of an image that the network judges, by the 68 points of the face.
KResult KLLivenessCrop(HKImage hImage, const KLPlace* arPoints, HKImage* phCrop);
KResult KLPassiveNetScore(HKImage hCrop, KSingle* pScore);
