#include "media/formats/ihead/IHeadWriter.h"

#include <cstring>

#include "core/object/KType.h"
#include "media/formats/KResolution.h"
#include "media/formats/ihead/IHeadInfo.h"
#include "media/image/KImageRows.h"

K_OBJECT_TYPE(IHeadWriter, KImageWriter)

KResult IHeadWriter::Begin(KUInt32) { return 0; }

// An image's own info may come from a file with compressed pixels. That is no wish to have them so again.
static IHeadHeader HeaderOf(const IHeadWriter& writer, HKImageInfo hInfo) {
  IHeadHeader header = static_cast<HIHeadInfo>(hInfo)->header;
  if (!writer.isInfoGiven) header.compression = IHeadCompression::Uncompressed;
  return header;
}

KResult IHeadWriter::PrepareFrame(HKImage hImage, HKImageInfo hInfo, KUInt32) {
  K_NOT_NULL(hInfo);
  KPixelFormat pixelFormat;
  K_TRY(HeaderOf(*this, hInfo).GetPixelFormat(false, &pixelFormat));
  return IHeadCheckImage(hImage);
}

KResult IHeadWriter::WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32) {
  K_NOT_NULL(hInfo);
  IHeadHeader header = HeaderOf(*this, hInfo);
  header.width = hImage->width;
  header.height = hImage->height;
  header.density =
      hImage->resolutionIsAspectRatio ? 0 : KRoundResolution(hImage->horzResolution, IHeadHeader::maxNumber);
  header.compressedDataLength = 0;
  KPixelFormat pixelFormat;
  K_TRY(header.GetPixelFormat(false, &pixelFormat));
  KImageRows rows;
  K_TRY(rows.Init(hImage, pixelFormat));
  K_TRY(rows.Start());
  KSizeType storedSize;
  K_TRY(KPixelFormatGetRowSize(pixelFormat, header.width, header.alignment / 8, &storedSize));
  KRef<KBuffer> storedRow;
  K_TRY(KBufferCreate(storedSize, storedRow.Out()));
  std::memset(storedRow->ptr, 0, storedSize);

  K_TRY(header.Write(stream));
  for (KUInt32 y = 0; y < hImage->height; y++) {
    const KUInt8* pRow;
    K_TRY(rows.Next(&pRow));
    std::memcpy(storedRow->ptr, pRow, rows.size);
    K_TRY(stream->Write(storedRow->ptr, storedSize));
  }
  return 0;
}
