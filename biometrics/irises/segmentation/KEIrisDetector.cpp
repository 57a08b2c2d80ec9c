#include "biometrics/irises/segmentation/KEIrisDetector.h"

#include <algorithm>

#include "biometrics/model/KTrainedModel.h"
#include "knet/KNet.h"

KResult KEIrisRunDetector(const KWChar* id, KUInt16 version, const KWChar* missing, HKImage hInput,
                          KLightMode mode, KInt32 leastCount, HKBlob* phOutput) {
  K_NOT_NULL(hInput);
  KRef<KNet> net;
  KRef<KBlob> input, output;
  K_TRY(KLoadModel(id, version, KNetCreateFromReader, missing, net.Out()));
  K_TRY(KBlobCreate({1, 1, KInt32(hInput->height), KInt32(hInput->width)}, input.Out()));
  K_TRY(KImageToStandardizedFloats(hInput, mode, input->data));
  K_TRY(KNetGetActivations(net, input, -1, output.Out()));
  if (output->shape.Count() < leastCount)
    return KErrorReportW(keFailed, u"The model gives other outputs than expected");
  *phOutput = output.Detach();
  return 0;
}

bool KEIrisBoxIsSound(const KRectF& box, HKImage hImage) {
  const KSingle most = 3 * KSingle(std::max(hImage->width, hImage->height));
  const auto isNear = [=](KSingle value) { return value >= -most && value <= most; };  // and is no NaN
  return box.width > 0 && box.height > 0 && isNear(box.width) && isNear(box.height) && isNear(box.x) &&
         isNear(box.y);
}
