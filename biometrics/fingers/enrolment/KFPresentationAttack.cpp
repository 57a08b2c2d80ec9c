#include "biometrics/fingers/enrolment/KFPresentationAttack.h"

#include <algorithm>

#include "biometrics/fingers/enrolment/KFModel.h"
#include "core/services/models/KDataFileManager.h"
#include "knet/KBlobImages.h"
#include "media/image/KImageCopy.h"

namespace {

constexpr KInt32 windowLength = 512;

// The middle of the image, from its top: white surrounds what is smaller.
KResult MakeWindow(HKImage hImage, HKImage* phWindow) {
  KRef<KImage> window;
  K_TRY(KImageCreate(kpfGrayscale8U, windowLength, windowLength, windowLength, 0, window.Out()));
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height),
               left = (width - windowLength) / 2, top = (height - windowLength) / 2;
  if (left < 0 || top < 0) std::fill_n(window->Row(0), windowLength * windowLength, 255);
  const KInt32 srcLeft = std::max(0, left), dstLeft = std::max(0, -left), dstTop = std::max(0, -top);
  K_TRY(KImageCopyRect(
      hImage, KUInt32(srcLeft), 0, KUInt32(std::min(width - srcLeft, windowLength - dstLeft)),
      KUInt32(std::min(height, windowLength - dstTop)), window, KUInt32(dstLeft), KUInt32(dstTop)));
  *phWindow = window.Detach();
  return 0;
}

}  // namespace

KResult KFingerDetectPresentationAttack(HKImage hImage, KUInt8* pConfidence) {
  constexpr KInt32 leastResolution = 250;
  constexpr KUInt32 smallestSide = 32;
  K_NOT_NULL(pConfidence);
  K_TRY(KFCheckPrintImage(hImage, leastResolution));
  KRef<KImage> image, window;
  K_TRY(KFImageAtResolution(hImage, 500, image.Out()));
  if (std::max(image->width, image->height) < smallestSide)
    return KErrorReportW(keArgument, u"The specified hImage is too small");
  K_TRY(MakeWindow(image, window.Out()));
  KRef<KNet> net;
  K_TRY(KDataFileManagerLoadRecordW(u"fingers/detect-segments/pad", 0x100, KNetCreateFromReader, K_MODULE,
                                    net.Out()));
  if (!net)
    return KErrorReportW(keFileNotFound, u"Fingers presentation attack detection model file is missing");
  KRef<KBlob> input, output;
  K_TRY(KImageToNetInput(window, {}, 255, 0, input.Out()));
  K_TRY(KNetGetActivations(net, input, -1, output.Out()));
  const std::span<KSingle> values = KBlobValues(output);
  if (values.size() != 1 || !(values[0] == values[0])) return KErrorReportW(keFailed);
  *pConfidence = KUInt8(std::clamp(values[0], 0.f, 1.f) * 100 + 0.5f);
  return 0;
}
