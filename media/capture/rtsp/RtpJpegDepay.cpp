/*
 * Passes each packet on unchanged, as it is already a whole JPEG file, and learns the size of the
 * pictures from the first one it can open.
 */
#include "media/capture/rtsp/RtpJpegDepay.h"

#include "core/object/KType.h"
#include "media/image/KImage.h"
#include "media/image/KImageFormat.h"
#include "media/image/KImageReader.h"

K_OBJECT_TYPE(RtpJpegDepay, RtpDepay, .upperName = u"RTP_JPEG_Depay")

KResult RtpJpegDepayCreate(const KText&, HRtpJpegDepay* phRtpJpegDepay) {
  K_NOT_NULL(phRtpJpegDepay);
  return KCreate(phRtpJpegDepay);
}

KResult RtpJpegDepay::Process(std::span<const KUInt8> packet, std::span<KUInt8> destination,
                              KSizeType* pUsed) {
  K_TRY(RtpDeliver(std::span(&packet, 1), destination, pUsed));
  // Once the size is known, later packets are only copied and no longer opened as images.
  if (width > 0 && height > 0) return 0;
  KRef<KImageFormat> format;
  K_TRY(KImageFormatGetJpeg(format.Out()));
  KRef<KImage> image;
  K_TRY(KImageCreateFromMemory(packet.data(), packet.size(), format, 0, nullptr, image.Out()));
  width = KInt32(image->width);
  height = KInt32(image->height);
  return 0;
}
