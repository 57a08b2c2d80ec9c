#include "media/formats/jpeg/JpegLosslessDecoder.h"

#include <algorithm>

#include "media/formats/jpeg/JpegMarker.h"

namespace {

KResult Refuse(const KWChar* message) { return KErrorReportW(keFormat, message); }

KUInt32 NumberAt(std::span<const KUInt8> data, KSizeType offset) {
  return data[offset] << 8 | data[offset + 1];
}

// Leaves the stream behind the next marker. Where it ends without one, so does the image.
KResult Finish(KBitReader& bits, KUInt8* pMarker) {
  const KResult result = bits.NextMarker(pMarker);
  if (result != keEndOfStream) {
    K_TRY(result);
    return bits.Finish();
  }
  KErrorSuppressed(result);
  *pMarker = jmEndOfImage;
  return 0;
}

KResult FindMarker(HKStream hStream, KUInt8* pMarker) {
  KBitReader bits(hStream, true);
  return Finish(bits, pMarker);
}

void ShiftLeft(HKImage hImage, KSizeType channel, KSizeType channelCount, KInt32 shift) {
  for (KUInt32 y = 0; y < hImage->height; y++)
    for (KSizeType i = channel; i < hImage->width * channelCount; i += channelCount)
      hImage->Row(y)[i] <<= shift;
}

}  // namespace

KResult JpegLosslessDecoder::Open(HKStream hStream, const jpeg_decompress_struct& jpeg) {
  const auto copy = [](const JHUFF_TBL* pTable, KHuffmanTable& table) {
    if (!pTable) return;
    std::copy_n(pTable->bits + 1, table.counts.size(), table.counts.begin());
    std::copy_n(pTable->huffval, table.symbols.size(), table.symbols.begin());
  };
  for (KSizeType i = 0; i < maxTableCount; i++) {
    copy(jpeg.dc_huff_tbl_ptrs[i], tables[0][i]);
    copy(jpeg.ac_huff_tbl_ptrs[i], tables[1][i]);
  }
  restartInterval = jpeg.restart_interval;
  return KBinaryReaderCreate(hStream, KByteOrder::BigEndian, reader.Out());
}

KResult JpegLosslessDecoder::ReadSegment() {
  KUInt16 length;
  K_TRY(KBinaryReaderReadUInt16(reader, &length));
  if (length < sizeof length) return Refuse(u"Invalid JPEG segment length");
  return KBinaryReaderReadNewBuffer(reader, length - sizeof length, true, segment.Out());
}

KResult JpegLosslessDecoder::ReadFrame(HJpegInfo hInfo) {
  K_TRY(ReadSegment());
  const auto data = KBufferBytes(segment);
  constexpr KSizeType headerSize = 6, componentSize = 3;
  if (data.size() <= headerSize || data.size() != headerSize + data[5] * componentSize)
    return Refuse(u"Invalid JPEG frame header");
  hInfo->height = NumberAt(data, 1);
  hInfo->width = NumberAt(data, 3);
  if (hInfo->width == 0 || hInfo->height == 0) return Refuse(u"Invalid JPEG frame header");
  if (data[0] != 8) return KErrorReportW(keNotSupported, u"Not supported precision of a lossless JPEG file");

  components.clear();
  for (KSizeType i = headerSize; i < data.size(); i += componentSize) {
    constexpr KUInt8 fullSize = 0x11;
    if (data[5] > 1 && data[i + 1] != fullSize)
      return KErrorReportW(keNotSupported, u"Not supported sampling of a lossless JPEG file");
    components.push_back({data[i]});
  }
  hInfo->isLossless = true;
  hInfo->numberOfComponents = data[5];
  hInfo->colorSpace = data[5] == 1   ? JpegColorSpace::Grayscale
                      : data[5] == 3 ? JpegColorSpace::RGB
                                     : JpegColorSpace::Unknown;
  return 0;
}

KResult JpegLosslessDecoder::ReadPixels(HKImage hImage) {
  KUInt8 marker;
  K_TRY(FindMarker(reader->stream, &marker));
  while (marker != jmEndOfImage) {
    K_TRY(ReadSegment());
    if (marker == jmStartOfScan) {
      K_TRY(ReadScan(hImage, &marker));
      continue;
    }
    if (marker == jmHuffmanTables) K_TRY(ReadHuffmanTables());
    if (marker == jmRestartInterval) K_TRY(ReadRestartInterval());
    K_TRY(FindMarker(reader->stream, &marker));
  }
  for (KSizeType i = 0; i < components.size(); i++) {
    if (!components[i].isRead) return Refuse(u"A component of the JPEG file is missing");
    if (components[i].shift > 0) ShiftLeft(hImage, i, components.size(), components[i].shift);
  }
  return 0;
}

KResult JpegLosslessDecoder::ReadHuffmanTables() {
  auto data = KBufferBytes(segment);
  constexpr KSizeType headerSize = 1 + KHuffmanTable::maxLength;
  while (!data.empty()) {
    const KSizeType tableClass = data[0] >> 4, index = data[0] & 0x0F;
    KHuffmanTable table;
    if (tableClass >= std::size(tables) || index >= maxTableCount || data.size() < headerSize)
      return Refuse(u"Invalid JPEG Huffman table");
    std::copy_n(&data[1], table.counts.size(), table.counts.begin());
    const KSizeType symbolCount = table.SymbolCount();
    if (symbolCount > table.symbols.size() || symbolCount > data.size() - headerSize)
      return Refuse(u"Invalid JPEG Huffman table");
    std::copy_n(data.begin() + headerSize, symbolCount, table.symbols.begin());
    tables[tableClass][index] = table;
    data = data.subspan(headerSize + symbolCount);
  }
  return 0;
}

KResult JpegLosslessDecoder::ReadRestartInterval() {
  const auto data = KBufferBytes(segment);
  if (data.size() != 2) return Refuse(u"Invalid JPEG restart interval");
  restartInterval = NumberAt(data, 0);
  return 0;
}

KResult JpegLosslessDecoder::ReadScanHeader(HKImage hImage, Scan* pScan) {
  const auto data = KBufferBytes(segment);
  const KSizeType count = data.empty() ? 0 : data[0];
  if (count == 0 || data.size() != 1 + 2 * count + 3) return Refuse(u"Invalid JPEG scan header");
  const KSizeType predictor = data[1 + 2 * count];
  const KInt32 shift = data.back() & 0x0F;
  if (predictor < 1 || predictor > std::size(kPixelPredictors) || shift > 7)
    return Refuse(u"Invalid JPEG scan header");
  pScan->prediction = {.predictor = kPixelPredictors[predictor - 1],
                       .step = KSSizeType(components.size()),
                       .stride = KSSizeType(hImage->stride),
                       .firstValue = 128 >> shift};

  pScan->decoders.reserve(count);  // the channels point at them
  for (KSizeType i = 0; i < count; i++) {
    const auto component = std::ranges::find(components, data[1 + 2 * i], &Component::id);
    const KSizeType index = data[2 + 2 * i] >> 4;
    if (component == components.end() || index >= maxTableCount) return Refuse(u"Invalid JPEG scan header");
    component->isRead = true;
    component->shift = shift;
    const bool isMisnamed = tables[0][index].SymbolCount() == 0;
    pScan->channels.push_back({&pScan->decoders.emplace_back(tables[isMisnamed][index]),
                               hImage->Row(0) + (component - components.begin())});
  }
  return 0;
}

KResult JpegLosslessDecoder::ReadScan(HKImage hImage, KUInt8* pNextMarker) {
  Scan scan;
  K_TRY(ReadScanHeader(hImage, &scan));
  const KUInt32 width = hImage->width, height = hImage->height;
  if (restartInterval % width > 0)
    return KErrorReportW(keNotSupported, u"Not supported restart interval of a lossless JPEG file");
  const KUInt32 rowCount = restartInterval > 0 ? restartInterval / width : height;
  KBitReader bits(reader->stream, true);
  for (KUInt32 y = 0; y < height; y += rowCount) {
    if (y > 0) {
      K_TRY(bits.NextMarker(pNextMarker));
      if (*pNextMarker != jmFirstRestart + (y / rowCount - 1) % 8)
        return Refuse(u"Invalid JPEG restart marker");
    }
    K_TRY(KReadPredictedPixels(bits, scan.prediction, scan.channels, width, std::min(rowCount, height - y)));
    for (KPredictedChannel& channel : scan.channels) channel.pFirstPixel += rowCount * hImage->stride;
  }
  return Finish(bits, pNextMarker);
}
