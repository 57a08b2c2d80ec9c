#include "biometrics/faces/liveness/KLPassiveNet.h"

#include "biometrics/faces/points/KLFaceCrop.h"
#include "biometrics/faces/points/KLFaceNetwork.h"
#include "core/services/tasks/KTaskObject.h"
#include "core/services/tasks/KTaskProcessor.h"

namespace {

KResult JudgeCrop(HKTask hTask) {
  KRef<KImage> crop;
  KRef<KValue> result;
  KSingle score;
  K_TRY(KTaskGetObjectOf(hTask, crop.Out()));
  K_TRY(KLPassiveNetScore(crop, &score));
  K_TRY(KValueFrom(score, KAttributes::None, result.Out()));
  return KTaskSetObject(hTask, result);
}

KResult TakeResult(KLPassiveNetState& s) {
  const KRef<KAsyncOperation> job = std::exchange(s.job, {});
  KRef<KValue> result;
  KSingle score;
  K_TRY(KTaskGetResult(job, result.Out()));
  K_TRY(KValueTo(result, KAttributes::None, nullptr, &score));
  s.lastScore = score;
  return 0;
}

KResult StartJob(KLPassiveNetState& s, HKTaskProcessor hProcessor, HKImage hCrop) {
  KRef<KTask> task;
  K_TRY(KTaskCreateFor<KImage>(JudgeCrop, hCrop, task.Out()));
  return KTaskProcessorStartAsync(hProcessor, task, s.job.Out());
}

}  // namespace

KLPassiveNetState::~KLPassiveNetState() { (void)KLPassiveNetReset(this); }

KResult KLPassiveNetStep(KLPassiveNetState* pState, HKImage hImage, const KLPlace* arPoints,
                         std::optional<KSingle>* pScore) {
  K_NOT_NULL(pState);
  K_NOT_NULL(pScore);
  KLPassiveNetState& s = *pState;
  if (s.job) {
    KBoolean isCompleted;
    K_TRY(KAsyncOperationIsCompleted(s.job, &isCompleted));
    if (isCompleted) K_TRY(TakeResult(s));
  }
  if (!s.job) {
    KRef<KTaskProcessor> processor;
    KRef<KImage> crop;
    KInt32 threadCount = 0;
    K_TRY(KLLivenessCrop(hImage, arPoints, crop.Out()));
    if (s.isParallel) {
      K_TRY(KTaskProcessorGetDefault(processor.Out()));
      K_TRY(KTaskProcessorGetThreadCount(processor, &threadCount));
    }
    s.isParallel = threadCount > 0;
    if (s.isParallel) {
      K_TRY(StartJob(s, processor, crop));
    } else {
      KSingle score;
      K_TRY(KLPassiveNetScore(crop, &score));
      s.lastScore = score;
    }
  }
  *pScore = s.lastScore;
  return 0;
}

KResult KLPassiveNetReset(KLPassiveNetState* pState) {
  K_NOT_NULL(pState);
  pState->lastScore.reset();
  const KRef<KAsyncOperation> job = std::exchange(pState->job, {});
  return job ? KAsyncOperationCancel(job, false) : KResult(0);
}

KResult KLLivenessCrop(HKImage hImage, const KLPlace* arPoints, HKImage* phCrop) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(arPoints);
  constexpr KLCropShape shape{1.4f, 1.4f, 0.1f, true, 336, 336};
  return KLCropFace(hImage, KLFaceAxis(arPoints), shape, phCrop);
}

KResult KLPassiveNetScore(HKImage hCrop, KSingle* pScore) {
  K_NOT_NULL(pScore);
  constexpr KLNetworkInput input{
      3, {0, 1, 2}, {-123.675f, -116.28f, -103.53f}, {0.017124753f, 0.017507004f, 0.017429193f}};
  KRef<KBlob> answer;
  K_TRY(KLAskFaceNetwork(u"faces/detect-segments/liveness/passive", 0x100,
                         u"Required passive liveness model file is missing", hCrop, input, 0, answer.Out()));
  if (KBlobValues(answer).empty()) return KErrorReportW(keFailed);
  *pScore = KBlobValues(answer)[0];
  return 0;
}
