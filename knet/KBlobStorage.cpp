#include "knet/KBlobStorage.h"

#include "core/services/streams/KMemoryStream.h"
#include "media/image/KHalf.h"

namespace {

enum : KInt32 { storedSingles, storedBins, storedHalves };
constexpr KInt32 fewBins = 16, manyBins = 256;  // of 4 and of 8 bits

KResult CheckBinCount(KInt32 count) {
  return count == fewBins || count == manyBins
             ? KResult(0)
             : KErrorReportW(keNotImplemented, u"Quantization into this number of bins is not implemented");
}

KSizeType IndexSize(KInt32 binCount, KSizeType valueCount) {  // two indexes of 4 bits share a byte
  return binCount == fewBins ? (valueCount + 1) / 2 : valueCount;
}

// Without an arena the tensor has a block of its own.
KResult CreateBlob(const KBlobShape& shape, KBlobArena* pArena, HKBlob* phBlob) {
  if (!pArena) return KBlobCreate(shape, phBlob);
  const KSizeType size = KSizeType(shape.Count()) * sizeof(KSingle);
  if (size > pArena->storage->size - pArena->used) return KErrorReportW(keFailed);
  KRef<KBlob> blob;
  K_TRY(KCreate(blob.Out()));
  blob->shape = shape;
  blob->storage = pArena->storage;
  blob->data = reinterpret_cast<KSingle*>(KBufferBytes(pArena->storage).data() + pArena->used);
  pArena->used += size;
  *phBlob = blob.Detach();
  return 0;
}

KResult HasBytes(HKBinaryReader hModel, KInt64 size) {  // from here on
  KInt64 length, position;
  K_TRY(KStreamGetLength(hModel->stream, &length));
  K_TRY(KBinaryReaderGetPosition(hModel, &position));
  return size <= length - position ? KResult(0) : KErrorReportW(keFormat);
}

KResult ReadSingles(HKBinaryReader hModel, KBlob& blob) {
  const std::span<KSingle> values = KBlobValues(&blob);
  K_TRY(HasBytes(hModel, KInt64(values.size_bytes())));
  return KBinaryReaderReadBytes(hModel, values.data(), values.size_bytes(), true, nullptr);
}

// The next bytes where they lie: the whole payload is in memory.
KResult ReadBuffer(HKBinaryReader hModel, KSizeType size, HKBuffer* phBuffer) {
  K_TRY(HasBytes(hModel, KInt64(size)));
  const auto hPayload = dynamic_cast<HKMemoryStream>(HKStream(hModel->stream));
  K_VALID(hPayload, hModel);
  K_TRY(KBufferCreateSubBuffer(hPayload->buffer, KSizeType(hPayload->position), size, phBuffer));
  return KStreamSeek(hPayload, KInt64(size), KSeekOrigin::Current);
}

KResult ReadHalves(HKBinaryReader hModel, KBlob& blob) {
  const std::span<KSingle> values = KBlobValues(&blob);
  KRef<KBuffer> halves;
  K_TRY(HasBytes(hModel, KInt64(values.size() * sizeof(KUInt16))));
  K_TRY(KBinaryReaderReadNewBuffer(hModel, values.size() * sizeof(KUInt16), true, halves.Out()));
  return KHalfToSingleArray(static_cast<const KUInt16*>(halves->ptr), values.data(), KInt32(values.size()));
}

KResult ReadBins(HKBinaryReader hModel, KBlob& blob) {
  const std::span<KSingle> values = KBlobValues(&blob);
  KInt32 binCount;
  K_TRY(KBinaryReaderReadInt32(hModel, &binCount));
  K_TRY(CheckBinCount(binCount));
  K_TRY(blob.bins.SetCount(binCount));
  for (KSingle& bin : blob.bins) K_TRY(KBinaryReaderReadSingle(hModel, &bin));
  KRef<KBuffer> buffer;
  K_TRY(ReadBuffer(hModel, IndexSize(binCount, values.size()), buffer.Out()));
  const KUInt8* pIndexes = KBufferBytes(buffer).data();
  const KSingle* pBins = blob.bins.begin();
  if (binCount == manyBins)
    std::transform(pIndexes, pIndexes + values.size(), values.data(), [=](KUInt8 i) { return pBins[i]; });
  else
    for (KSizeType i = 0; i < values.size(); i++)
      values[i] = pBins[pIndexes[i / 2] >> (i % 2 ? 0 : 4) & 0x0F];
  return 0;
}

KResult WriteIndexes(const KBlob& blob, HKBinaryWriter hWriter) {
  const std::span<const KSingle> values(blob.data, KSizeType(blob.shape.Count()));
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreate(IndexSize(blob.bins.count, values.size()), buffer.Out()));
  const std::span<KUInt8> indexes = KBufferBytes(buffer);
  std::ranges::fill(indexes, KUInt8(0));
  for (KSizeType i = 0; i < values.size(); i++) {
    const KSingle* pBin = std::ranges::find(blob.bins, values[i]);
    if (pBin == blob.bins.end()) return KErrorReportW(keFailed);
    const KInt32 index = KInt32(pBin - blob.bins.begin());
    if (blob.bins.count == manyBins)
      indexes[i] = KUInt8(index);
    else
      indexes[i / 2] |= KUInt8(i % 2 ? index : index << 4);
  }
  return KBinaryWriterWriteBuffer(hWriter, buffer);
}

}  // namespace

KResult KModelOpen(HKBinaryReader hReader, KUInt32 payloadSize, HKBinaryReader* phModel) {
  K_NOT_NULL(hReader);
  KRef<KBuffer> payload;
  K_TRY(KBinaryReaderReadNewBuffer(hReader, payloadSize, false, payload.Out()));
  KRef<KMemoryStream> stream;
  K_TRY(KMemoryStreamCreateFromBuffer(payload, KFileAccess::Read, false, stream.Out()));
  return KBinaryReaderCreate(stream, KByteOrder::LittleEndian, phModel);
}

KResult KModelReadCount(HKBinaryReader hModel, KSizeType itemSize, KInt32* pCount) {
  K_TRY(KBinaryReaderReadInt32(hModel, pCount));
  return *pCount < 0 ? KErrorReportW(keFormat) : HasBytes(hModel, KInt64(itemSize) * *pCount);
}

KResult KBlobShapeRead(HKBinaryReader hModel, KBlobShape* pShape) {
  K_TRY(KModelReadCount(hModel, sizeof(KInt32), &pShape->dimensionCount));
  if (pShape->dimensionCount <= KBlobShape::maxDimensions)
    for (KInt32& dimension : *pShape) K_TRY(KBinaryReaderReadInt32(hModel, &dimension));
  return KBlobShapeCheck(*pShape);
}

KResult KBlobRead(HKBinaryReader hModel, KBlobArena* pArena, HKBlob* phBlob) {
  KBlobShape shape;
  KInt32 kind;
  K_TRY(KBlobShapeRead(hModel, &shape));
  K_TRY(KBinaryReaderReadInt32(hModel, &kind));
  if (kind < storedSingles || kind > storedHalves) return KErrorReportW(keNotImplemented);
  K_TRY(HasBytes(hModel, KInt64(IndexSize(fewBins, KSizeType(shape.Count())))));  // at the least
  KRef<KBlob> blob;
  K_TRY(CreateBlob(shape, pArena, blob.Out()));
  constexpr KResult (*read[])(HKBinaryReader hModel, KBlob & blob) = {ReadSingles, ReadBins, ReadHalves};
  K_TRY(read[kind](hModel, *blob));
  *phBlob = blob.Detach();
  return 0;
}

KResult KBlobWrite(HKBlob hBlob, HKBinaryWriter hWriter) {
  K_NOT_NULL(hBlob);
  K_NOT_NULL(hWriter);
  K_TRY(KBinaryWriterWriteInt32(hWriter, hBlob->shape.dimensionCount));
  for (const KInt32 dimension : hBlob->shape) K_TRY(KBinaryWriterWriteInt32(hWriter, dimension));
  const std::span<KSingle> values = KBlobValues(hBlob), bins = hBlob->bins.Span();
  if (bins.empty()) {
    K_TRY(KBinaryWriterWriteInt32(hWriter, storedSingles));
    return KBinaryWriterWriteBytes(hWriter, values.data(), values.size_bytes());
  }
  K_TRY(CheckBinCount(hBlob->bins.count));
  K_TRY(KBinaryWriterWriteInt32(hWriter, storedBins));
  K_TRY(KBinaryWriterWriteInt32(hWriter, hBlob->bins.count));
  K_TRY(KBinaryWriterWriteBytes(hWriter, bins.data(), bins.size_bytes()));
  return WriteIndexes(*hBlob, hWriter);
}

KResult KBlobLoadProc(HKBinaryReader hReader, KUInt32 payloadSize, HKBlob* phBlob) {
  KRef<KBinaryReader> model;
  K_TRY(KModelOpen(hReader, payloadSize, model.Out()));
  return KBlobRead(model, nullptr, phBlob);
}
