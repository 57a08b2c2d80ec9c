#include "knet/KLayer.h"

#include <charconv>

#include "core/services/streams/KMemoryStream.h"

// Each kind is a type of the source file that implements it.
using Getter = KResult(HKType* phType);
Getter KLayerBatchNormTypeOf, KLayerChannelShuffleTypeOf, KLayerClipTypeOf, KLayerConcatTypeOf,
    KLayerConvolutionTypeOf, KLayerDeconvolutionTypeOf, KLayerElementWiseTypeOf, KLayerFlattenTypeOf,
    KLayerInnerProductTypeOf, KLayerInputTypeOf, KLayerPoolingTypeOf, KLayerPReLUTypeOf, KLayerReLUTypeOf,
    KLayerScaleTypeOf, KLayerSigmoidTypeOf, KLayerSliceTypeOf, KLayerSoftmaxTypeOf, KLayerTanHTypeOf,
    KLayerReshaperTypeOf;

namespace {

struct Kind {
  KLayerType type;
  KTypeOfProc typeOf;
};
constexpr Kind kinds[] = {
    {KLayerType::BatchNorm, KLayerBatchNormTypeOf},
    {KLayerType::ChannelShuffle, KLayerChannelShuffleTypeOf},
    {KLayerType::Clip, KLayerClipTypeOf},
    {KLayerType::Concat, KLayerConcatTypeOf},
    {KLayerType::Convolution, KLayerConvolutionTypeOf},
    {KLayerType::Deconvolution, KLayerDeconvolutionTypeOf},
    {KLayerType::ElementWise, KLayerElementWiseTypeOf},
    {KLayerType::Flatten, KLayerFlattenTypeOf},
    {KLayerType::InnerProduct, KLayerInnerProductTypeOf},
    {KLayerType::Input, KLayerInputTypeOf},
    {KLayerType::Pooling, KLayerPoolingTypeOf},
    {KLayerType::PReLU, KLayerPReLUTypeOf},
    {KLayerType::ReLU, KLayerReLUTypeOf},
    {KLayerType::Scale, KLayerScaleTypeOf},
    {KLayerType::Sigmoid, KLayerSigmoidTypeOf},
    {KLayerType::Slice, KLayerSliceTypeOf},
    {KLayerType::Softmax, KLayerSoftmaxTypeOf},
    {KLayerType::TanH, KLayerTanHTypeOf},
    {kltReshaper, KLayerReshaperTypeOf},
};

KResult CreateLayer(KLayerType type, HKLayer* phLayer) {
  const Kind* kind = std::ranges::find(kinds, type, &Kind::type);
  if (kind == std::end(kinds)) return KErrorReportW(keFormat, u"Unknown layer encountered");
  return KCreateAs(kind->typeOf, phLayer);
}

// Their size, which counts itself, may be more than the kind knows of.
KResult LoadFields(HKBinaryReader hModel, KLayer& layer) {
  KInt64 start, end;
  KInt32 size;
  K_TRY(KBinaryReaderGetPosition(hModel, &start));
  K_TRY(KBinaryReaderReadInt32(hModel, &size));
  KLayerFields fields(hModel);
  K_TRY(layer.Transfer(fields));
  K_TRY(KBinaryReaderGetPosition(hModel, &end));
  return end <= start + size ? KBinaryReaderSetPosition(hModel, start + size) : KErrorReportW(keFormat);
}

constexpr KMember properties[] = {KPropertyOf<KLayerGetType>(u"Type")};

}  // namespace

K_ENUM_TYPE(KLayerType)
K_OBJECT_TYPE(KLayer, KObject, .properties = properties)

KResult KLayer::CheckFingerNet() const { return KErrorReportW(keFailed, u"unknown layer - unknown shape"); }

KResult KLayerLoad(HKBinaryReader hModel, KBlobArena* pArena, HKLayer* phLayer) {
  KInt32 type, blobCount;
  K_TRY(KBinaryReaderReadInt32(hModel, &type));
  KRef<KLayer> layer;
  K_TRY(CreateLayer(KLayerType(type), layer.Out()));
  K_TRY(LoadFields(hModel, *layer));
  constexpr KSizeType leastBlobSize = 2 * sizeof(KInt32);
  K_TRY(KModelReadCount(hModel, leastBlobSize, &blobCount));
  for (; blobCount > 0; blobCount--) {
    KRef<KBlob> blob;
    K_TRY(KBlobRead(hModel, pArena, blob.Out()));
    K_TRY(layer->blobs.Add(blob));
  }
  layer->Prepare();
  *phLayer = layer.Detach();
  return 0;
}

KResult KLayerSave(HKLayer hLayer, HKBinaryWriter hWriter) {
  K_NOT_NULL(hLayer);
  K_NOT_NULL(hWriter);
  KRef<KMemoryStream> stream;
  KRef<KBinaryWriter> writer;
  K_TRY(KMemoryStreamCreate(stream.Out()));
  K_TRY(KBinaryWriterCreate(stream, KByteOrder::LittleEndian, writer.Out()));
  KLayerFields fields(writer);
  K_TRY(hLayer->Transfer(fields));
  K_TRY(KBinaryWriterWriteInt32(hWriter, KInt32(hLayer->layerType)));
  K_TRY(KBinaryWriterWriteInt32(hWriter, KInt32(sizeof(KInt32) + KSizeType(stream->length))));
  K_TRY(KBinaryWriterWriteBytes(hWriter, stream->buffer->ptr, KSizeType(stream->length)));
  K_TRY(KBinaryWriterWriteInt32(hWriter, hLayer->blobs.count));
  for (const KRef<KBlob>& blob : hLayer->blobs) K_TRY(KBlobWrite(blob, hWriter));
  return 0;
}

KResult KLayerGetType(HKLayer hLayer, KLayerType* pValue) { K_GET(hLayer, layerType, pValue); }

KResult KLayerCheckCounts(const KLayerRun& run, KInt32 minBottoms, KInt32 maxBottoms, KInt32 minTops,
                          KInt32 maxTops) {
  const KInt32 bottomCount = run.bottoms.count, topCount = run.tops.count;
  K_VALID(bottomCount >= minBottoms && bottomCount <= maxBottoms, bottomCount);
  K_VALID(topCount >= minTops && topCount <= maxTops, topCount);
  return 0;
}

KResult KLayerCheckBlob(const KLayer& layer, KInt32 index, const KBlobShape& shape) {
  K_TRY(KBlobShapeCheck(shape));
  return index < layer.blobs.count && layer.blobs[index]->shape.Count() == shape.Count()
             ? KResult(0)
             : KErrorReportW(keFormat, u"A trained tensor has another size than its layer needs");
}

KResult KLayerShapeImages(KLayerRun& run, KInt32 channels, KInt64 height, KInt64 width) {
  if (height < 1 || width < 1) return KErrorReportW(keArgument, u"The input is too small for the network");
  if (height > K_INT_MAX || width > K_INT_MAX) return KErrorReportW(keOverflow);
  run.tops[0]->shape = {run.bottoms[0]->shape[0], channels, KInt32(height), KInt32(width)};
  return 0;
}

KResult KLayerGetAxis(const KBlobShape& shape, KInt32 axis, KInt32* pAxis) {
  *pAxis = axis < 0 ? axis + shape.dimensionCount : axis;
  return *pAxis >= 0 && *pAxis < shape.dimensionCount ? KResult(0) : KErrorReportW(keFailed);
}

std::string KLayerNumberText(KSingle value) {
  constexpr int longest = 23;  // characters, whatever the number
  char text[64];
  return {text, std::min(std::to_chars(text, std::end(text), value, std::chars_format::fixed, 6).ptr,
                         text + longest)};
}
