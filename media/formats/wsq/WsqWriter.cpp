#include "media/formats/wsq/WsqWriter.h"

#include <algorithm>

#include "core/base/KFloatText.h"
#include "core/object/KType.h"
#include "media/formats/KResolution.h"
#include "media/formats/wsq/WsqCoding.h"
#include "media/formats/wsq/WsqQuantizer.h"
#include "media/image/KImageRows.h"

K_OBJECT_TYPE(WsqWriter, KImageWriter, .upperName = u"WSQ_Writer")

KResult WsqWriter::Begin(KUInt32) { return KBinaryWriterCreate(stream, KByteOrder::BigEndian, writer.Out()); }

KResult WsqWriter::PrepareFrame(HKImage hImage, HKImageInfo hInfo, KUInt32) {
  if (hInfo) K_TRY(WsqCheckInfo(*hInfo));
  return WsqCheckImage(hImage);
}

namespace {

struct Levels {  // the grey levels around 0, as the transform wants them
  KRef<KBuffer> plane;
  KDouble shift = 0, scale = 1;

  KResult Load(HKImage hImage);
  KDouble* First() const { return static_cast<KDouble*>(plane->ptr); }
};

KResult Levels::Load(HKImage hImage) {
  KInt32 count;
  K_TRY(WsqCountPixels(hImage->width, hImage->height, &count));
  K_TRY(KBufferCreate(count * sizeof(KDouble), plane.Out()));
  KImageRows rows;
  K_TRY(rows.Init(hImage, kpfGrayscale8U));
  K_TRY(rows.Start());
  KUInt64 sum = 0;
  KUInt8 least = 255, greatest = 0;
  KDouble* pLevel = First();
  for (KUInt32 y = 0; y < hImage->height; y++) {
    const KUInt8* pRow;
    K_TRY(rows.Next(&pRow));
    for (KUInt32 x = 0; x < hImage->width; x++) {
      sum += pRow[x];
      least = std::min(least, pRow[x]);
      greatest = std::max(greatest, pRow[x]);
      *pLevel++ = pRow[x];
    }
  }
  shift = KDouble(sum) / count;
  if (least < greatest) scale = std::max(greatest - shift, shift - least) / 128;
  for (KDouble& level : std::span(First(), count)) level = (level - shift) / scale;
  return 0;
}

KResult MakeComment(const KImage& image, const WsqInfo& info, HNistCom* phNistCom) {
  const KUInt32 resolution =
      image.resolutionIsAspectRatio ? 0 : KRoundResolution(image.horzResolution, 65535);
  const std::pair<const KWChar*, std::string> items[] = {
      {u"PIX_WIDTH", std::to_string(image.width)},
      {u"PIX_HEIGHT", std::to_string(image.height)},
      {u"PIX_DEPTH", "8"},
      {u"PPI", std::to_string(resolution > 0 ? resolution : 500)},
      {u"LOSSY", "1"},
      {u"COLORSPACE", "GRAY"},
      {u"COMPRESSION", "WSQ"},
  };
  KRef<NistCom> comment;
  K_TRY(NistComCreate(comment.Out()));
  for (const auto& [key, value] : items) K_TRY(NistComAddValueN(comment, key, value));
  KRef<KString> bitRate;
  K_TRY(KSingleToStringN(info.bitRate, u"F6", bitRate.Out()));
  K_TRY(NistComAddValueN(comment, u"WSQ_BITRATE", bitRate));
  for (const KNameStringPair& item : info.nistCom->items) {
    KRef<KString> own;
    K_TRY(NistComGetValueN(comment, item.key, own.Out()));
    if (!own) K_TRY(NistComAddItem(comment, &item));
  }
  *phNistCom = comment.Detach();
  return 0;
}

// A table of codes with the blocks that share it.
KResult WriteBlocks(HKBinaryWriter hWriter, KUInt8 tableId,
                    std::initializer_list<std::span<const KInt16>> blocks, bool hasTables, bool hasImage) {
  WsqFrequencies frequencies = {};
  for (const auto& block : blocks) WsqCountSymbols(block, frequencies);
  const KHuffmanTable table = KHuffmanTableFromFrequencies(frequencies);
  if (hasTables) K_TRY(WsqWriteHuffmanTable(hWriter, tableId, table));
  if (!hasImage) return 0;
  for (const auto& block : blocks) {
    K_TRY(WsqWriteBlock(hWriter, tableId));
    K_TRY(WsqWriteValues(hWriter->stream, table, block));
  }
  return 0;
}

}  // namespace

KResult WsqWriter::WriteFrame(HKImage hImage, HKImageInfo hInfo, KUInt32 frameFlags) {
  K_NOT_NULL(hInfo);
  const auto& info = *static_cast<HWsqInfo>(hInfo);
  const bool hasTables = !(frameFlags & kwsqOmitTables), hasImage = !(frameFlags & kwsqOmitImage);
  K_VALID(hasTables || hasImage, flags);

  KRef<NistCom> comment;
  if (hasTables && info.hasNistCom) K_TRY(MakeComment(*hImage, info, comment.Out()));
  Levels levels;
  K_TRY(levels.Load(hImage));
  KDouble* pPlane = levels.First();
  const WsqSubbands subbands(KInt32(hImage->width), KInt32(hImage->height));
  WsqAnalyze(subbands, WsqFilters::Usual(), pPlane);

  const WsqQuantization quantization = WsqChooseBins(subbands, pPlane, info.bitRate);
  const auto valueCount = [&](KInt32 firstSubband, KInt32 endSubband) {
    return WsqValueCount(subbands, quantization, firstSubband, endSubband);
  };
  const KSizeType counts[] = {valueCount(0, 19), valueCount(19, 52), valueCount(52, wsqCodedSubbandCount)};
  KListOf<KInt16> values;
  K_TRY(values.SetCount(KInt32(counts[0] + counts[1] + counts[2])));
  WsqQuantize(subbands, quantization, pPlane, values.begin());

  K_TRY(WsqWriteMarker(writer, wmStartOfImage));
  if (hasTables) {
    if (comment) K_TRY(WsqWriteComment(writer, comment));
    K_TRY(WsqWriteFilters(writer, WsqFilters::Usual()));
    K_TRY(WsqWriteQuantization(writer, quantization));
  }
  if (hasImage) K_TRY(WsqWriteFrame(writer, *hImage, levels.shift, levels.scale));
  const std::span<const KInt16> all = values.Span();
  K_TRY(WriteBlocks(writer, 0, {all.first(counts[0])}, hasTables, hasImage));
  K_TRY(
      WriteBlocks(writer, 1, {all.subspan(counts[0], counts[1]), all.last(counts[2])}, hasTables, hasImage));
  return WsqWriteMarker(writer, wmEndOfImage);
}
