#include "examples/verify/KPrintImage.h"

#include "core/object/KError.h"
#include "media/image/KImageFormat.h"
#include "media/image/KImageReader.h"
#include "media/image/KImages.h"

static constexpr KSingle usualResolution = 500;

KResult KPrintImageRead(const KText& fileName, HKImage* phImage) {
  KRef<KImageReader> reader;
  KRef<KImage> image, grey;
  K_TRY(KImageFormatCreateReaderFromFile(nullptr, fileName, 0, reader.Out()));
  if (reader) K_TRY(KImageReaderRead(reader, 0, nullptr, image.Out()));
  if (!image) return KErrorReportN(keFormat, u"The file holds no image in a known format", fileName);
  K_TRY(KImagesConvert(image, kpfGrayscale8U, nullptr, nullptr, grey.Out()));
  if (grey->resolutionIsAspectRatio || grey->horzResolution <= 0 || grey->vertResolution <= 0) {
    grey->resolutionIsAspectRatio = false;
    K_TRY(KImageSetHorzResolution(grey, usualResolution));
    K_TRY(KImageSetVertResolution(grey, usualResolution));
  }
  *phImage = grey.Detach();
  return 0;
}

KResult KPrintImageDraw(const KDrawnFinger& finger, KUInt64 impressionSeed, HKImage* phImage) {
  const KDrawnPrint print = KDrawPrint(finger, impressionSeed);
  KRef<KImage> image;
  K_TRY(KImageCreateFromData(kpfGrayscale8U, KDrawnPrint::width, KDrawnPrint::height, 0, KDrawnPrint::width,
                             print.pixels.data(), print.pixels.size(), 0, image.Out()));
  K_TRY(KImageSetHorzResolution(image, usualResolution));
  K_TRY(KImageSetVertResolution(image, usualResolution));
  *phImage = image.Detach();
  return 0;
}
