#include "biometrics/fingers/enrolment/KFWindowModel.h"

#include <algorithm>
#include <cmath>

#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/fingers/segmentation/KFModel.h"
#include "knet/KBlobImages.h"
#include "media/image/KImageCopy.h"

// The middle of the image, from its top: white surrounds what is smaller.
static KResult MakeWindow(HKImage hImage, KInt32 length, HKImage* phWindow) {
  KRef<KImage> window;
  K_TRY(KImageCreate(kpfGrayscale8U, KUInt32(length), KUInt32(length), KSizeType(length), 0, window.Out()));
  const KInt32 width = KInt32(hImage->width), height = KInt32(hImage->height), left = (width - length) / 2,
               top = (height - length) / 2;
  if (left < 0 || top < 0) std::fill_n(window->Row(0), length * length, 255);
  const KInt32 srcLeft = std::max(0, left), dstLeft = std::max(0, -left), dstTop = std::max(0, -top);
  K_TRY(KImageCopyRect(hImage, KUInt32(srcLeft), 0, KUInt32(std::min(width - srcLeft, length - dstLeft)),
                       KUInt32(std::min(height, length - dstTop)), window, KUInt32(dstLeft),
                       KUInt32(dstTop)));
  *phWindow = window.Detach();
  return 0;
}

KResult KFRunWindowModel(const KFWindowModel& model, HKImage hImage, HKBlob* phOutput) {
  constexpr KUInt32 smallestSide = 32;
  KRef<KImage> image, window;
  KRef<KNet> net;
  KRef<KBlob> input, output;
  K_TRY(KFCheckPrintImage(hImage, kfLeastScannerResolution));
  K_TRY(KFImageAtResolution(hImage, model.resolution, image.Out()));
  if (std::max(image->width, image->height) < smallestSide)
    return KErrorReportW(keArgument, u"The specified hImage is too small");
  K_TRY(MakeWindow(image, model.length, window.Out()));
  K_TRY(KFLoadModel(model.id, model.version, model.missing, net.Out(), KNetCreateFromReader, keFileNotFound));
  K_TRY(KImageToNetInput(window, {}, 255, 0, input.Out()));
  K_TRY(KNetGetActivations(net, input, -1, output.Out()));
  const std::span<KSingle> values = KBlobValues(output);
  const auto isNumber = [](KSingle value) { return !std::isnan(value); };
  if (values.size() != model.outputCount || !std::ranges::all_of(values, isNumber))
    return KErrorReportW(keFailed);
  *phOutput = output.Detach();
  return 0;
}
