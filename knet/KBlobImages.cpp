#include "knet/KBlobImages.h"

#include <algorithm>

#include "core/services/models/KDataFileManager.h"
#include "knet/KBlobStorage.h"
#include "media/image/KImageResample.h"
#include "media/image/KImages.h"

namespace {

template <KInt32 channelCount>
void FillPlane(const KImage& image, KInt32 channel, KSingle add, KSingle scale, KSingle* pValue) {
  for (KUInt32 y = 0; y < image.height; y++) {
    const KUInt8* pRow = image.Row(y) + channel;
    for (KUInt32 x = 0; x < image.width; x++) *pValue++ = (KSingle(pRow[x * channelCount]) + add) * scale;
  }
}

KResult CreateFor(const KImage& image, KInt32 channelCount, HKBlob* phBlob) {
  if (image.width > K_INT_MAX || image.height > K_INT_MAX) return KErrorReportW(keOverflow);
  return KBlobCreate({1, channelCount, KInt32(image.height), KInt32(image.width)}, phBlob);
}

}  // namespace

KResult KBlobFromImages(HKImage hImage, KInt32 channelCount, const KInt32* arChannelOrder,
                        const KSingle* arChannelAdd, const KSingle* arChannelScale, HKBlob* phBlob) {
  K_VALID(channelCount == 1 || channelCount == 3, channelCount);
  if (channelCount == 3) K_NOT_NULL(arChannelOrder);
  K_NOT_NULL(arChannelAdd);
  K_NOT_NULL(arChannelScale);
  K_NOT_NULL(phBlob);
  void* pPixels;
  K_TRY(KImageGetPixels(hImage, &pPixels));  // there must be one plane
  K_VALID(hImage->pixelFormat == (channelCount == 1 ? kpfGrayscale8U : kpfRgb8U), hImage);
  KRef<KBlob> blob;
  K_TRY(CreateFor(*hImage, channelCount, blob.Out()));
  const KInt32 planeSize = blob->shape.Count(2);
  for (KInt32 channel = 0; channel < channelCount; channel++) {
    const KInt32 plane = channelCount == 1 ? 0 : arChannelOrder[channel];
    K_ARGUMENT(plane >= 0 && plane < channelCount, arChannelOrder, keArgumentOutOfRange, "is out of range");
    (channelCount == 1 ? FillPlane<1> : FillPlane<3>)(*hImage, channel, arChannelAdd[channel],
                                                      arChannelScale[channel],
                                                      blob->data + KSSizeType(plane) * planeSize);
  }
  *phBlob = blob.Detach();
  return 0;
}

KResult KImageToNetInput(HKImage hImage, const KNetPadding& padding, KSingle scale, KSingle offset,
                         HKBlob* phBlob) {
  void* pPixels;
  K_TRY(KImageGetPixels(hImage, &pPixels));  // there must be one plane
  K_VALID(hImage->pixelFormat == kpfGrayscale8U, hImage);
  K_VALID(std::min({padding.left, padding.top, padding.right, padding.bottom}) >= 0, padding);
  K_NOT_NULL(phBlob);
  const KInt64 width = KInt64(padding.left) + hImage->width + padding.right,
               height = KInt64(padding.top) + hImage->height + padding.bottom;
  if (std::max(width, height) > K_INT_MAX) return KErrorReportW(keOverflow);
  KRef<KBlob> blob;
  K_TRY(KBlobCreate({1, 1, KInt32(height), KInt32(width)}, blob.Out()));
  KSingle* pValue = std::fill_n(blob->data, padding.top * width, padding.value);
  for (KUInt32 y = 0; y < hImage->height; y++) {
    const KUInt8* pRow = hImage->Row(y);
    pValue = std::fill_n(pValue, padding.left, padding.value);
    for (KUInt32 x = 0; x < hImage->width; x++) *pValue++ = KSingle(pRow[x]) / scale - offset;
    pValue = std::fill_n(pValue, padding.right, padding.value);
  }
  std::fill_n(pValue, padding.bottom * width, padding.value);
  *phBlob = blob.Detach();
  return 0;
}

KResult KBlobFromImageWithChannel(HKImage hImage, KInt32 width, KInt32 height, const KText& szChannelId,
                                  KUInt16 channelVersion, HKBlob* phBlob) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(phBlob);
  KRef<KImage> converted, resized;
  K_TRY(KImagesConvert(hImage, kpfRgb8U, nullptr, nullptr, converted.Out()));
  K_TRY(KImageResizeRgb(converted, 0, 0, KInt32(converted->width), KInt32(converted->height), width, height,
                        KInterpolationMode::Bilinear, resized.Out()));
  KRef<KBlob> channel, blob;
  K_TRY(KDataFileManagerLoadRecordW(szChannelId, channelVersion, KBlobLoadProc, K_MODULE, channel.Out()));
  if (!channel) return KErrorReportW(keArgument, u"Additional channel blob is missing");
  constexpr KInt32 colors = 3;
  K_TRY(CreateFor(*resized, colors + 1, blob.Out()));
  const KInt32 planeSize = blob->shape.Count(2);
  if (channel->shape.Count() != planeSize) return KErrorReportW(keFailed, u"Wrong channel size in the mask");
  for (KInt32 color = 0; color < colors; color++)
    FillPlane<colors>(*resized, color, 0, 1 / 255.f, blob->data + KSSizeType(color) * planeSize);
  std::ranges::copy(KBlobValues(channel), blob->data + KSSizeType(colors) * planeSize);
  *phBlob = blob.Detach();
  return 0;
}
