#include <cstdlib>

#include "core/services/system/KPath.h"
#include "knet/KNet.h"

namespace {

constexpr KInt32 formatVersion = 6;

// A tensor of 4-bit indexes becomes eight times as large in memory; nothing grows more.
constexpr KInt64 maxGrowth = 8;

struct Header {
  KUInt32 blobsOffset, weightsSize;
};

KResult ReadHeader(HKBinaryReader hModel, KUInt32 size, Header* pHeader) {
  KUInt8 magic[4];  // the last byte is the version
  KSizeType read;
  K_TRY(KBinaryReaderReadBytes(hModel, magic, sizeof magic, false, &read));
  if (read < sizeof magic || std::memcmp(magic, "KN ", 3) != 0) return KErrorReportW(keFormat);
  if (magic[3] != formatVersion) return KErrorReportW(keFormat, u"Incompatible model version");
  KUInt32 modelSize;
  K_TRY(KBinaryReaderReadUInt32(hModel, &modelSize));
  K_TRY(KBinaryReaderReadUInt32(hModel, &pHeader->blobsOffset));
  K_TRY(KBinaryReaderReadUInt32(hModel, &pHeader->weightsSize));
  if (modelSize != size || pHeader->blobsOffset > size || pHeader->weightsSize > maxGrowth * size)
    return KErrorReportW(keFormat);
  KInt64 length;
  K_TRY(KStreamGetLength(hModel->stream, &length));
  return length == size ? KResult(0) : KErrorReportW(keEndOfStream);  // cut: no memory for the weights
}

KResult ReadBlobShapes(HKBinaryReader hModel, KNet& net) {
  constexpr KSizeType leastSize = 2 * sizeof(KInt32);  // here, and where a layer names it
  KInt32 count;
  K_TRY(KModelReadCount(hModel, leastSize, &count));
  K_TRY(net.blobs.SetCount(count));
  for (KBlobShape& shape : net.blobs) K_TRY(KBlobShapeRead(hModel, &shape));
  return 0;
}

KResult ReadLinks(HKBinaryReader hModel, KInt32 blobCount, KLayerLinks<KInt32>* pLinks) {
  KInt32 count, place;
  K_TRY(KModelReadCount(hModel, sizeof place, &count));
  K_ARGUMENT_AS(count <= pLinks->maxCount, u"hNet", keArgumentOutOfRange, "is out of range");
  for (; count > 0; count--) {
    K_TRY(KBinaryReaderReadInt32(hModel, &place));
    if (place < 0 || place >= blobCount)
      return KErrorReportW(keFormat, u"A layer names a blob that is not there");
    pLinks->Add(place);
  }
  return 0;
}

KResult ReadLayers(HKBinaryReader hModel, KBlobArena* pArena, KNet& net) {
  constexpr KSizeType leastSize = 6 * sizeof(KInt32);  // with one top
  KInt32 count;
  K_TRY(KModelReadCount(hModel, leastSize, &count));
  for (; count > 0; count--) {
    KNetLayer layer;
    K_TRY(KLayerLoad(hModel, pArena, layer.layer.Out()));
    K_TRY(ReadLinks(hModel, net.blobs.count, &layer.bottoms));
    K_TRY(ReadLinks(hModel, net.blobs.count, &layer.tops));
    if (layer.tops.count == 0) return KErrorReportW(keFormat, u"A layer has no output");
    K_TRY(net.layers.Add(layer));
  }
  return 0;
}

KResult Read(HKBinaryReader hModel, KUInt32 size, KNet& net) {
  Header header;
  K_TRY(ReadHeader(hModel, size, &header));
  KBlobArena arena;
  K_TRY(KBufferCreate(header.weightsSize, arena.storage.Out()));
  K_TRY(KBinaryReaderSetPosition(hModel, header.blobsOffset));
  K_TRY(ReadBlobShapes(hModel, net));
  K_TRY(ReadLayers(hModel, &arena, net));
  return arena.used == header.weightsSize ? KResult(0) : KErrorReportW(keArgumentFormat);
}

KResult ChooseBackend(KNetBackend* pBackend) {
  KRef<KString> text;
  K_TRY(KEnvironmentGetVariable(u"DROVANE_KNET_BACKEND", text.Out()));
  if (text) {
    const long value = std::strtol(std::string(KStringViewA(text)).c_str(), nullptr, 10);
    if (value >= 0 && value <= KInt32(KNetBackend::MNN)) *pBackend = KNetBackend(value);
  }
  return *pBackend == KNetBackend::Blas || *pBackend == KNetBackend::FingerNet ? KResult(0)
                                                                               : KErrorReportW(keArgument);
}

}  // namespace

KResult KNetCreateFromReaderEx(HKBinaryReader hReader, KUInt32 size, KNetBackend backend, HKNet* phNet) {
  K_NOT_NULL(hReader);
  K_NOT_NULL(phNet);
  KRef<KNet> net;
  K_TRY(KCreate(net.Out()));
  K_TRY(ChooseBackend(&backend));
  net->backend = backend;
  KRef<KBinaryReader> model;
  K_TRY(KModelOpen(hReader, size, model.Out()));
  K_TRY(Read(model, size, *net));
  *phNet = net.Detach();
  return 0;
}

KResult KNetLoadRawWeights(HKBinaryReader hReader, KUInt32 size, HKBuffer* phBuffer) {
  constexpr KUInt32 expectedSize = (2048 + 1) * sizeof(KSingle);
  return size == expectedSize ? KBinaryReaderReadNewBuffer(hReader, size, true, phBuffer)
                              : KErrorReportW(keFormat);
}
