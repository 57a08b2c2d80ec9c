#include "biometrics/fingers/segmentation/KFSlapClassifiers.h"

#include <algorithm>

#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/fingers/segmentation/KFModel.h"
#include "knet/KBlobImages.h"
#include "media/image/KImageResample.h"

using Flags = KFSegmentationFlags;

namespace {

struct Classifier {
  const KWChar *id, *missing;
  KInt32 leastLength;
  Flags classes[3];
};
constexpr Classifier hands{
    u"fingers/detect-segments/slap",
    u"Slap classification model file is missing",
    512,
    {Flags::LeftFourFingersDetected, Flags::RightFourFingersDetected, Flags::ThumbsDetected}};
constexpr Classifier tips{u"fingers/detect-segments/tips",
                          u"Tips classification model file is missing",
                          256,
                          {Flags::NoFingersDetected, Flags::None, Flags::TipsDetected}};

KResult Classify(HKImage hImage, const Classifier& classifier, Flags* pFlags) {
  K_NOT_NULL(pFlags);
  KRef<KImage> paper;
  KRef<KNet> net;
  KRef<KBlob> input, output;
  K_TRY(KFSlapOnPaper(hImage, kfSlapResolution, classifier.leastLength, paper.Out()));
  K_TRY(KFLoadModel(classifier.id, 0x101, classifier.missing, net.Out(), KNetCreateFromReader));
  K_TRY(KImageToNetInput(paper, {}, 127.5f, 1, input.Out()));
  K_TRY(KNetGetActivations(net, input, -1, output.Out()));
  const std::span<const KSingle> scores = KBlobValues(output);
  KSizeType best = 0;  // also when no score is positive
  KSingle bestScore = 0;
  for (KSizeType i = 0; i < scores.size(); i++)
    if (scores[i] > bestScore) {
      best = i;
      bestScore = scores[i];
    }
  if (best < std::size(classifier.classes)) *pFlags = *pFlags | classifier.classes[best];
  return 0;
}

}  // namespace

KResult KFSlapOnPaper(HKImage hImage, KSingle resolution, KInt32 leastLength, HKImage* phPaper) {
  K_TRY(KFCheckResolution(hImage));
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height);
  const KInt32 blockLength = std::clamp(KInt32(hImage->vertResolution / (1.25f * resolution)), 1,
                                        std::max(1, std::min(width, height)));
  KRef<KImage> reduced, paper;
  K_TRY(KImageResample(hImage, 0, 0, width, height, width / blockLength, height / blockLength, kimAverage,
                       reduced.Out()));
  const auto scale = [=](KInt32 length, KSingle own) {
    return std::max(1, KInt32(KSingle(length) * resolution / own + 0.5f));
  };
  const KInt32 ownWidth = scale(width, hImage->horzResolution),
               ownHeight = scale(height, hImage->vertResolution),
               paperWidth = std::max(ownWidth, leastLength), paperHeight = std::max(ownHeight, leastLength);
  K_TRY(KImageCreate(kpfGrayscale8U, KUInt32(paperWidth), KUInt32(paperHeight), 0, 0, paper.Out()));
  for (KUInt32 y = 0; y < paper->height; y++) std::fill_n(paper->Row(y), paper->width, 255);
  K_TRY(KImageTwoImageOp(reduced, 0, 0, KInt32(reduced->width), KInt32(reduced->height), paper,
                         (paperWidth - ownWidth) / 2, (paperHeight - ownHeight) / 2, ownWidth, ownHeight,
                         KInterpolationMode::Bilinear));
  paper->horzResolution = paper->vertResolution = resolution;
  *phPaper = paper.Detach();
  return 0;
}

KResult KFSegmentClassifySlap(HKImage hImage, Flags* pFlags) { return Classify(hImage, hands, pFlags); }
KResult KFSegmentClassifyTips(HKImage hImage, Flags* pFlags) { return Classify(hImage, tips, pFlags); }
