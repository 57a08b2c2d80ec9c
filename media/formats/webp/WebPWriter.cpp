/*
 * Writes an image as a WebP file with its resolution in an EXIF chunk. WriteFrame brings the
 * pixels to 8-bit RGB or RGBA, has Encode compress them into memory, joins the result and the EXIF
 * data in a mux, and sends the assembled file to the stream. The small structs tie libwebp's
 * buffers to scopes, since K_TRY may leave at many points.
 */
#include "media/formats/webp/WebPWriter.h"

#include <memory>

#include "core/object/KType.h"
#include "media/formats/KExif.h"
#include "media/formats/webp/WebPInfo.h"
#include "media/formats/webp/WebPStatus.h"
#include "media/image/KImageCopy.h"

K_OBJECT_TYPE(WebPWriter, KImageWriter)

KResult WebPWriter::Begin(KUInt32) { return 0; }

KResult WebPWriter::PrepareFrame(HKImage hImage, HKImageInfo hInfo, KUInt32) {
  K_TRY(WebPCheckInfo(*static_cast<HWebPInfo>(hInfo)));
  return WebPCheckImage(hImage);
}

namespace {

struct Picture : WebPPicture {
  // Zeroed before WebPPictureInit, because the destructor also runs when that call fails and must
  // then find null pointers.
  Picture() : WebPPicture() {}
  ~Picture() { WebPPictureFree(this); }
};

struct Memory : WebPMemoryWriter {
  Memory() { WebPMemoryWriterInit(this); }
  ~Memory() { WebPMemoryWriterClear(this); }
};

struct Data : WebPData {
  Data() { WebPDataInit(this); }
  ~Data() { WebPDataClear(this); }
};

WebPImageHint HintOf(WebPInfoPreset preset) {
  static constexpr WebPImageHint hints[] = {WEBP_HINT_DEFAULT, WEBP_HINT_PICTURE, WEBP_HINT_PHOTO,
                                            WEBP_HINT_GRAPH,   WEBP_HINT_GRAPH,   WEBP_HINT_GRAPH};
  return KEnumIsValid(preset) ? hints[KInt32(preset)] : WEBP_HINT_DEFAULT;
}

KResult Configure(const WebPInfo& info, WebPConfig* pConfig) {
  // The preset fills the whole config, so it comes first; later it would overwrite the settings
  // below.
  K_TRY(WebPCheck(WebPConfigPreset(pConfig, WebPPreset(info.preset), info.quality) != 0, "WebPConfigPreset"));
  pConfig->quality = info.quality;
  pConfig->lossless = info.isLossless;
  pConfig->exact = info.isLossless;  // keeps the colours of transparent pixels
  pConfig->method = info.method;
  pConfig->image_hint = HintOf(info.preset);
  return WebPCheck(WebPValidateConfig(pConfig) != 0, "WebPValidateConfig");
}

// The importers allocate by width and height, which therefore have to be set before. Anything but
// kpfRgb8U is read as four bytes a pixel, which relies on the conversion in WriteFrame.
KResult Import(const KImage& image, WebPPicture* pPicture) {
  pPicture->width = int(image.width);
  pPicture->height = int(image.height);
  const int stride = int(image.stride);
  return image.pixelFormat == kpfRgb8U
             ? WebPCheck(WebPPictureImportRGB(pPicture, image.Row(0), stride) != 0, "WebPPictureImportRGB")
             : WebPCheck(WebPPictureImportRGBA(pPicture, image.Row(0), stride) != 0, "WebPPictureImportRGBA");
}

KResult Encode(const KImage& image, const WebPInfo& info, WebPMemoryWriter* pMemory) {
  WebPConfig config;
  K_TRY(Configure(info, &config));
  Picture picture;
  K_TRY(WebPCheck(WebPPictureInit(&picture) != 0, "WebPPictureInit"));
  // Must precede Import, which makes ARGB or YUV samples depending on this flag; lossless coding
  // works on ARGB.
  picture.use_argb = info.isLossless;
  K_TRY(Import(image, &picture));
  picture.writer = WebPMemoryWrite;
  picture.custom_ptr = pMemory;
  const bool isDone = WebPEncode(&config, &picture);
  // The error code says why encoding failed, so it is looked at before the bare flag.
  K_TRY(WebPCheck(picture.error_code, "WebPEncode"));
  return WebPCheck(isDone, "WebPEncode");
}

}  // namespace

KResult WebPWriter::WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32) {
  K_NOT_NULL(hInfo);
  const bool hasExtraChannel = KSampleFormatGetExtraChannel(hImage->pixelFormat) != KExtraChannel::None;
  const KPixelFormat pixelFormat = hasExtraChannel ? kpfRgbA8U : kpfRgb8U;
  // Starts as the given image, and is replaced only if the format differs.
  KRef<KImage> image(hImage);
  if (hImage->pixelFormat != pixelFormat)
    K_TRY(KImageCreateFromImage(pixelFormat, 0, hImage, 0, image.Out()));
  Memory memory;
  K_TRY(Encode(*image, *static_cast<HWebPInfo>(hInfo), &memory));

  const std::unique_ptr<WebPMux, decltype(&WebPMuxDelete)> mux(WebPMuxNew(), WebPMuxDelete);
  // Borrows the buffer of memory. The mux is told not to copy it or the EXIF data, so both must
  // live until WebPMuxAssemble has built the file.
  const WebPData bitstream = {memory.mem, memory.size};
  K_TRY(WebPCheck(WebPMuxSetImage(mux.get(), &bitstream, false), "WebPMuxSetImage"));
  // An aspect ratio is no density, so zeros are passed in its place.
  const std::string exif = hImage->resolutionIsAspectRatio
                               ? KExifWrite(0, 0)
                               : KExifWrite(hImage->horzResolution, hImage->vertResolution);
  const WebPData chunk = {reinterpret_cast<const KUInt8*>(exif.data()), exif.size()};
  K_TRY(WebPCheck(WebPMuxSetChunk(mux.get(), "EXIF", &chunk, false), "WebPMuxSetChunk"));
  Data file;
  K_TRY(WebPCheck(WebPMuxAssemble(mux.get(), &file), "WebPMuxAssemble"));
  K_TRY(stream->Write(file.bytes, file.size));
  return stream->Flush();
}
