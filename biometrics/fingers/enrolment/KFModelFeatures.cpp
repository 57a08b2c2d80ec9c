#include "biometrics/fingers/enrolment/KFModelFeatures.h"

#include <cmath>

#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/fingers/segmentation/KFModel.h"
#include "biometrics/model/KFRecordQuality.h"
#include "knet/KBlobImages.h"
#include "knet/KNetFeatures.h"

KResult KModelCreateFeatures(HKNet hNet, HKBlob hInput, HKBuffer* phFeatures) {
  constexpr KSizeType featureCount = 256;  // other blocks can't be stored or compared
  KRef<KBlob> output;
  K_TRY(KNetGetActivations(hNet, hInput, -1, output.Out()));
  const std::span<KSingle> values = KBlobValues(output);
  if (values.size() != featureCount)
    return KErrorReportW(keFailed, u"The model gives other outputs than expected");
  KSingle sum = 0;
  for (const KSingle value : values) sum += value * value;
  if (sum > 0)
    for (KSingle& value : values) value *= 1 / std::sqrt(sum);
  return KNetFeaturesQuantize(values, phFeatures);
}

KResult KComputeFingerModelFeatures(HKImage hImage, HKFRecord hRecord, const KWChar* szModelId,
                                    KUInt16 modelVersion) {
  K_NOT_NULL(hRecord);
  KRef<KNet> net;
  KRef<KImage> image;
  KRef<KBlob> input;
  KRef<KBuffer> features;
  K_TRY(KFLoadModel(szModelId, modelVersion, u"Fingers or palms model file is missing", net.Out()));
  K_TRY(KFImageAtResolution(hImage, 500, image.Out()));
  K_TRY(KImageToNetInput(image, {}, 255, 1, input.Out()));
  K_TRY(KModelCreateFeatures(net, input, features.Out()));
  K_TRY(KFRecordAddFeatureBlock(hRecord, modelVersion, modelVersion >> 8, KBufferBytes(features)));
  hRecord->hasFingerFeatures = !hRecord->IsPalm();
  hRecord->featuresVersion = modelVersion;
  return 0;
}
