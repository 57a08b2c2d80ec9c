#include "biometrics/faces/enrolment/KleFaceQuality.h"

#include <algorithm>
#include <utility>

#include "biometrics/faces/points/KLFaceNetwork.h"
#include "biometrics/samples/KLAttributes.h"

namespace {

using Status = KBiometricStatus;

constexpr const KWChar *qualityId = u"faces/create-template/quality",
                       *missing = u"Required face image quality model file is missing";
constexpr KSingle middle = -127.5f, scale = 0.0078431f;

struct Defect {
  KUInt8 KLExtractionParams::*threshold;  // 0: it doesn't count
  Status status;
};
constexpr Defect defects[] = {
    // in the order of the network
    {&KLExtractionParams::qualityMaskThreshold, Status::MaskDetected},
    {&KLExtractionParams::qualityOcclusionThreshold, Status::Occlusion},
    {&KLExtractionParams::qualityPoseThreshold, Status::BadPose},
    {&KLExtractionParams::qualityNoiseThreshold, Status::TooNoisy},
    {&KLExtractionParams::qualityIlluminationThreshold, Status::BadLighting},
    {&KLExtractionParams::qualitySharpnessThreshold, Status::BadSharpness},
};
constexpr KInt32 defectCount = std::size(defects);
enum { Mask, Occlusion };

}  // namespace

KResult KleEstimateFaceQuality(HKImage hImageGn, KleFaceQuality* pQuality) {
  K_NOT_NULL(hImageGn);
  K_NOT_NULL(pQuality);
  constexpr Status reasons[] = {Status::BadSharpness, Status::TooNoisy, Status::BadLighting,
                                Status::Occlusion, Status::BadPose};
  constexpr KInt32 layers[] = {-2, -1};
  KRef<KBlob> answers[2];
  K_TRY(KLAskFaceNetwork(qualityId, 0, missing, hImageGn, KLGrayInput(middle, scale), layers, answers));
  const std::span scores = KBlobValues(answers[0]), classes = KBlobValues(answers[1]);
  if (scores.size() != 2 || classes.size() != 1 + std::size(reasons)) return KErrorReportW(keFailed);
  const std::span flaws = classes.subspan(1);  // before them stands that there is none
  *pQuality = {.quality = KLPercentOf((scores[1] - scores[0] + 8) / 12),
               .status = reasons[std::ranges::max_element(flaws) - flaws.begin()]};
  return 0;
}

KResult KleEstimateFaceQualityEx(HKImage hImage, const KLExtractionParams* pParams, KSingle maskLimit,
                                 KleFaceQuality* pQuality) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pParams);
  K_NOT_NULL(pQuality);
  KRef<KBlob> answer;
  K_TRY(KLAskFaceNetwork(qualityId, 0x200, missing, hImage, KLReversedColorInput(middle, scale), defectCount,
                         answer.Out()));
  const std::span probabilities = KBlobValues(answer);
  KleFaceQuality quality{.maskProbability = probabilities[Mask]};
  if (pParams->qualityMaskThreshold == 0 && probabilities[Mask] > maskLimit) probabilities[Occlusion] = 0;

  std::pair worst(-1, 0.f);
  for (KSizeType i = 0; i < defectCount; i++) {
    const auto& [threshold, status] = defects[i];
    const KSingle least = pParams->*threshold;
    if (least == 0) continue;
    const bool fails = pParams->useSeparateQualityChecks && least > (1 - probabilities[i]) * 100;
    const int severity = !fails ? 0 : status != Status::BadSharpness ? 1 : 2;
    if (const std::pair defect(severity, probabilities[i]); defect > worst) {
      worst = defect;
      quality.status = status;
    }
    if (fails) quality.isPassed = false;
  }
  quality.quality = KLPercentOf(1 - worst.second);
  *pQuality = quality;
  return 0;
}
