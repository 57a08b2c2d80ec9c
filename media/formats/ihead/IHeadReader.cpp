/*
 * Reads the header of an IHead file and, if asked, its image. ReadFrame fills the info, lets
 * GetPixelFormat refuse what isn't supported and then chooses by the compression: ReadRows takes
 * rows as they are stored, ReadPredicted undoes Huffman codes and prediction. The pixel data
 * follow the header in the same reader, so the header must be read first. Both functions rely on
 * ReadFrame having refused a width or height of 0.
 */
#include "media/formats/ihead/IHeadReader.h"

#include "core/object/KType.h"
#include "core/services/streams/KMemoryStream.h"
#include "media/formats/KPredictedPixels.h"
#include "media/formats/ihead/IHeadInfo.h"

K_OBJECT_TYPE(IHeadReader, KImageReader)

namespace {

KResult ReadRows(HKBinaryReader hReader, const IHeadHeader& header, KPixelFormat pixelFormat,
                 HKImage* phImage) {
  KSizeType rowSize, storedSize;
  K_TRY(KPixelFormatGetRowSize(pixelFormat, header.width, 1, &rowSize));
  K_TRY(KPixelFormatGetRowSize(pixelFormat, header.width, header.alignment / 8, &storedSize));
  const KSizeType rowsBefore = header.height - 1;
  // Asked by division, since the product itself could overflow.
  if (storedSize > K_MAX_BLOCK_SIZE / header.height) return KErrorReportW(keOverflow);
  KRef<KBuffer> data;
  K_TRY(KBinaryReaderReadNewBuffer(hReader, storedSize * header.height, false, data.Out()));
  // The last row needn't be filled up: 3 rows of 10 bytes, filled up to 12, need 2 * 12 + 10 = 34.
  // A file with 30 bytes is taken as rows of 10 instead.
  if (data->size < rowsBefore * storedSize + rowSize)
    storedSize = rowSize;  // some files only claim to fill them up
  if (data->size < rowsBefore * storedSize + rowSize) return KErrorReportW(keEndOfStream);
  return KImageCreateFromData(pixelFormat, header.width, header.height, 0, storedSize, data->ptr, data->size,
                              0, phImage);
}

// The predictors are those of JPEG files, but for two, which halve each neighbour by itself.
KPixelPredictor FindPredictor(KSizeType number) {
  // Halving each by itself rounds differently: with left 10, above 4 and aboveLeft 3 this gives 10
  // + 2 - 1 = 11, while half the difference would give 10.
  constexpr auto halfAbove = [](KInt32 left, KInt32 above, KInt32 aboveLeft) {
    return left + above / 2 - aboveLeft / 2;
  };
  constexpr auto halfLeft = [](KInt32 left, KInt32 above, KInt32 aboveLeft) {
    return left / 2 + above - aboveLeft / 2;
  };
  if (number == 5) return halfAbove;
  if (number == 6) return halfLeft;
  return number >= 1 && number <= std::size(kPixelPredictors) ? kPixelPredictors[number - 1] : nullptr;
}

// How long the table is, how many codes there are of 1 to 10 bits, their symbols, the predictor, the codes.
KResult ReadPredicted(std::span<KUInt8> data, const IHeadHeader& header, KPixelFormat pixelFormat,
                      HKImage* phImage) {
  // The table size counts neither itself nor the predictor: 19 means 10 counts and room for 9
  // symbols, with the predictor at 20 and the codes from 21.
  constexpr KSizeType lengthCount = 10;
  const KSizeType tableSize = data.empty() ? 0 : data[0];
  if (tableSize < lengthCount || data.size() < tableSize + 2) return KErrorReportW(keFormat);
  KHuffmanTable table;
  std::copy_n(&data[1], lengthCount, table.counts.begin());
  // The counts come from the file, so their sum is checked before that many symbols are copied.
  if (KSizeType(table.SymbolCount()) > tableSize - lengthCount) return KErrorReportW(keFormat);
  std::copy_n(&data[1 + lengthCount], table.SymbolCount(), table.symbols.begin());
  const KPixelPredictor predictor = FindPredictor(data[tableSize + 1]);
  if (!predictor) return KErrorReportW(keArgument);
  data = data.subspan(tableSize + 2);
  // A pixel takes one bit at least. Asked before the image is made, this keeps a short file from
  // claiming memory for a huge one.
  if (KUInt64(header.width) * header.height > data.size() * 8) return KErrorReportW(keFormat);

  KRef<KImage> image;
  K_TRY(KImageCreateUnwritten(pixelFormat, header.width, header.height, 0, image.Out()));
  KRef<KMemoryStream> stream;
  K_TRY(KMemoryStreamCreateFromMemory(data.data(), data.size(), KFileAccess::Read, false, stream.Out()));
  KBitReader bits(stream, false);
  const KHuffmanDecoder decoder(table);
  const KPredictedChannel channel = {&decoder, image->Row(0)};
  const KPixelPrediction prediction = {
      .predictor = predictor, .step = 1, .stride = KSSizeType(image->stride)};
  K_TRY(KReadPredictedPixels(bits, prediction, {&channel, 1}, header.width, header.height));
  *phImage = image.Detach();
  return 0;
}

}  // namespace

KResult IHeadReader::ReadFrame(KUInt32, HKImageInfo hInfo, HKImage* phImage, KBoolean* pRead) {
  K_NOT_NULL(hInfo);
  IHeadHeader& header = static_cast<HIHeadInfo>(hInfo)->header;
  KRef<KBinaryReader> reader;
  K_TRY(KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out()));
  K_TRY(header.Read(reader));
  hInfo->width = header.width;
  hInfo->height = header.height;
  *pRead = true;
  // Returning before GetPixelFormat gives the info even of a file whose pixels aren't supported.
  if (!phImage) return 0;

  KPixelFormat pixelFormat;
  K_TRY(header.GetPixelFormat(true, &pixelFormat));
  if (header.width == 0 || header.height == 0) return KErrorReportW(keFormat);
  KRef<KImage> image;
  if (header.compression == IHeadCompression::Uncompressed) {
    K_TRY(ReadRows(reader, header, pixelFormat, image.Out()));
  } else {
    // GetPixelFormat also accepts 1, 2 and 4 bits, but ReadPredicted goes on by a whole step of 1
    // for each pixel.
    if (header.depth != 8) return KErrorReportW(keNotSupported, u"Not supported depth in IHead file");
    KRef<KBuffer> data;
    K_TRY(KBinaryReaderReadNewBuffer(reader, header.compressedDataLength, false, data.Out()));
    K_TRY(ReadPredicted(KBufferBytes(data), header, pixelFormat, image.Out()));
  }
  image->horzResolution = image->vertResolution = KSingle(header.density);
  *phImage = image.Detach();
  return 0;
}
