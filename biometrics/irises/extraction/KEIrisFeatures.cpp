#include "biometrics/irises/extraction/KEIrisFeatures.h"

#include "biometrics/fingers/enrolment/KFModelFeatures.h"
#include "biometrics/fingers/segmentation/KFModel.h"

KResult KEIrisAddFeatureBlock(const KUInt16* arSamples, KInt32 width, KInt32 height, HKERecord hRecord,
                              const KWChar* szId, KUInt16 version) {
  K_NOT_NULL(arSamples);
  K_NOT_NULL(hRecord);
  KRef<KNet> net;
  KRef<KBlob> input;
  KRef<KBuffer> features;
  K_TRY(KFLoadModel(szId, version, u"Iris model file is missing", net.Out()));
  K_TRY(KBlobCreate({1, 1, height, width}, input.Out()));
  std::ranges::transform(arSamples, arSamples + KSizeType(width) * KSizeType(height), input->data,
                         [](KUInt16 sample) { return KSingle(sample) / 65536; });
  K_TRY(KModelCreateFeatures(net, input, features.Out()));
  return hRecord->AddExtension(version, KUInt8(version >> 8), KBufferBytes(features));
}
