#include "standards/iso/BdifImageCoding.h"

#include "media/formats/jpeg/JpegInfo.h"
#include "media/formats/jpeg2000/Jpeg2KInfo.h"
#include "media/image/KImageReader.h"
#include "media/image/KImageRotateFlip.h"
#include "media/image/KImageWriter.h"

KResult BdifImageEncode(HKImage hImage, const BdifImageCoding& coding, HKBuffer* phData) {
  KRef<KImageFormat> format;
  KRef<KImageInfo> info;
  K_TRY(coding.getFormat(format.Out()));
  K_TRY(KImageFormatCreateInfo(format, hImage, 0, info.Out()));
  if (coding.jpegQuality > 0) K_TRY(JpegInfoSetQuality(static_cast<HJpegInfo>(&*info), coding.jpegQuality));
  if (coding.jpeg2KProfile != Jpeg2KProfile::None)
    K_TRY(KJpeg2KInfoSetProfile(static_cast<HJpeg2KInfo>(&*info), coding.jpeg2KProfile));
  return KImageSaveToMemory(hImage, format, info, 0, phData);
}

KResult BdifImageDecode(HKBuffer hData, const BdifImageCoding& coding, KUInt32 flags, HKImage* phImage) {
  KRef<KImageFormat> format;
  K_TRY(coding.getFormat(format.Out()));
  const auto bytes = KBufferBytes(hData);
  return KImageCreateFromMemory(bytes.data(), bytes.size(), format, flags, nullptr, phImage);
}

KResult BdifImageGetUpright(HKImage hImage, HKImage* phUpright) {
  const KImageRotateFlipType transform = KImageRotateFlipTypeReduce(hImage->info->transform);
  if (transform != KImageRotateFlipType::None) return KImageRotateFlip(hImage, transform, phUpright);
  *phUpright = KRef<KImage>(hImage).Detach();
  return 0;
}
