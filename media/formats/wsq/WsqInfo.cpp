/*
 * Gives WSQ settings and tables their public face: the properties, the registration of the format,
 * the getters and setters, and the limits on image size. Arrays leave in two ways, as an array
 * object through GetArray or into the caller's memory through CopyTo, and both draw on the same
 * small functions that pick a member. Init has to run before an info is used or copied, since it
 * creates the nistCom that the rest relies on.
 */
#include "media/formats/wsq/WsqInfo.h"

#include "core/object/KArray.h"
#include "core/object/KType.h"
#include "media/formats/wsq/WsqReader.h"
#include "media/formats/wsq/WsqWriter.h"

// This and the next three return views into info and copy nothing. They hold only while info lives
// and, for binIndex, while the list is not changed.
static std::span<const KRect> SubbandsOf(const WsqInfo& info) { return info.subbands; }
static std::span<const KDouble> QBinOf(const WsqInfo& info) { return info.tables.quantization.binWidths; }
static std::span<const KDouble> ZBinOf(const WsqInfo& info) { return info.tables.quantization.zeroBinWidths; }
static std::span<const KInt16> BinIndexOf(const WsqInfo& info) { return info.binIndex.Span(); }

// The member is chosen by a template argument, so each property gets a function of its own with
// the plain signature of a getter.
template <auto valuesOf>
static KResult GetArray(HWsqInfo hInfo, HKArray* phValue) {
  K_NOT_NULL(hInfo);
  const auto values = valuesOf(*hInfo);
  using V = typename decltype(values)::value_type;
  return KValueCreateArray(KTypeLink<V>::typeOf, values.data(), values.size_bytes(), KInt32(values.size()),
                           KAttributes::None, phValue);
}

// V comes from the caller's array, and the span must convert to it: a getter whose element type
// does not fit the member fails to compile.
template <auto valuesOf, class V>
static KResult CopyTo(HWsqInfo hInfo, V* arValues, KInt32 valuesLength) {
  K_NOT_NULL(hInfo);
  const std::span<const V> values = valuesOf(*hInfo);
  return KMemoryCopyValuesTo(sizeof(V), nullptr, values.data(), KInt32(values.size()), arValues,
                             valuesLength);
}

// Table n has the bit 1 << n, so DHT[7] is 0x80. These numbers must stay in step with the flags in
// definedFields.
static constexpr KNamedValue fieldNames[] = {
    {u"DHT[0]", kwsqHuffmanTable0},
    {u"DHT[1]", 0x2},
    {u"DHT[2]", 0x4},
    {u"DHT[3]", 0x8},
    {u"DHT[4]", 0x10},
    {u"DHT[5]", 0x20},
    {u"DHT[6]", 0x40},
    {u"DHT[7]", 0x80},
    {u"DQT", kwsqQuantization},
    {u"DTT_LOW", kwsqLowFilter},
    {u"DTT_HIGH", kwsqHighFilter},
    {u"NIST_COM", kwsqNistCom},
};

// Only the bit rate and HasNISTCom have setters; the rest is there to be read. The two defaults
// repeat the initial values of the members in WsqInfo and have to change with them.
static constexpr KMember properties[] = {
    KFieldOf<&WsqInfo::definedFields>(u"DefinedFields").ReadOnly().Standard(fieldNames),
    KFieldOf<&WsqInfo::restartInterval>(u"RestartInterval").ReadOnly(),
    KFieldOf<&WsqInfo::blackCalibrationValue>(u"BlackCalibrationValue").ReadOnly(),
    KFieldOf<&WsqInfo::whiteCalibrationValue>(u"WhiteCalibrationValue").ReadOnly(),
    KFieldOf<&WsqInfo::mShift>(u"MShift").ReadOnly(),
    KFieldOf<&WsqInfo::rScale>(u"RScale").ReadOnly(),
    KFieldOf<&WsqInfo::encoderAlgorithm>(u"EncoderAlgorithm").ReadOnly(),
    KPropertyOf<KWsqInfoGetImplementationNumber>(u"ImplementationNumber"),
    KPropertyOf<KWsqInfoGetBitRate, KWsqInfoSetBitRate>(u"BitRate").Default(0.75),
    KPropertyOf<KWsqInfoGetHasNISTCom, KWsqInfoSetHasNISTCom>(u"HasNISTCom").Default(true),
    KPropertyOf<KWsqInfoGetNISTCom>(u"NISTCom"),
    KPropertyOf<GetArray<SubbandsOf>>(u"Subbands"),
    KPropertyOf<GetArray<QBinOf>>(u"QBin"),
    KPropertyOf<GetArray<ZBinOf>>(u"ZBin"),
    KPropertyOf<GetArray<BinIndexOf>>(u"BinIndex"),
};

K_OBJECT_TYPE(WsqInfo, KImageInfo, .upperName = u"WSQ_Info", .properties = properties)

KResult KImageFormatCreateWsq(HKImageFormat* phImageFormat) {
  // The marker for the start of an image, with which a WSQ file begins.
  static constexpr KImageSignature signatures[] = {{.bytes = "\xFF\xA0"}};
  return KImageFormatCreate(
      {
          .infoTypeOf = WsqInfoTypeOf,
          .readerTypeOf = WsqReaderTypeOf,
          .writerTypeOf = WsqWriterTypeOf,
          .name = u"WSQ",
          .defaultFileExtension = u"wsq",
          .defaultInternetMediaType = u"application/octet-stream",
          .fileFilter = u"*.wsq",
          .signatures = signatures,
      },
      phImageFormat);
}

KResult KWsqInfoGetBitRate(HWsqInfo hInfo, KSingle* pValue) { K_GET(hInfo, bitRate, pValue); }
KResult KWsqInfoGetImplementationNumber(HWsqInfo hInfo, KUInt16* pValue) {
  K_GET(hInfo, implementationNumber, pValue);
}
KResult KWsqInfoGetHasNISTCom(HWsqInfo hInfo, KBoolean* pValue) { K_GET(hInfo, hasNistCom, pValue); }
KResult KWsqInfoGetNISTCom(HWsqInfo hInfo, HNistCom* phValue) { K_GET(hInfo, nistCom, phValue); }

KResult KWsqInfoSetBitRate(HWsqInfo hInfo, KSingle value) {
  K_NOT_NULL(hInfo);
  // 0 is refused and 8 is allowed. NaN is refused too, as it fails both comparisons.
  K_ARGUMENT(value > 0 && value <= 8, value, keArgumentOutOfRange, "is out of range");
  return KSet(hInfo, hInfo->bitRate, value, u"BitRate");
}
KResult KWsqInfoSetHasNISTCom(HWsqInfo hInfo, KBoolean value) {
  K_NOT_NULL(hInfo);
  return KSet(hInfo, hInfo->hasNistCom, value, u"HasNISTCom");
}

KResult KWsqInfoGetSubbands(HWsqInfo hInfo, KRect* arValues, KInt32 valuesLength) {
  return CopyTo<SubbandsOf>(hInfo, arValues, valuesLength);
}
KResult KWsqInfoGetQBin(HWsqInfo hInfo, KDouble* arValues, KInt32 valuesLength) {
  return CopyTo<QBinOf>(hInfo, arValues, valuesLength);
}
KResult KWsqInfoGetZBin(HWsqInfo hInfo, KDouble* arValues, KInt32 valuesLength) {
  return CopyTo<ZBinOf>(hInfo, arValues, valuesLength);
}
KResult KWsqInfoGetBinIndex(HWsqInfo hInfo, KInt16* arValues, KInt32 valuesLength) {
  return CopyTo<BinIndexOf>(hInfo, arValues, valuesLength);
}

// Keeps the promise that nistCom is never NULL; CopyFrom clones it without a check.
KResult WsqInfo::Init() { return NistComCreate(nistCom.Out()); }

KResult WsqInfo::CopyFrom(HKObject hSrcObject) {
  K_TRY(KImageInfo::CopyFrom(hSrcObject));
  const auto hWsqInfo = dynamic_cast<HWsqInfo>(hSrcObject);
  // An info of another format gives NULL here and passes on only what the base class copies.
  // Copying from itself ends here as well.
  if (!hWsqInfo || hWsqInfo == this) return 0;
  HKObject hNistCom;
  // Cloned rather than shared, so that later changes to the comments of one info do not show in
  // the other. If cloning fails, the old nistCom stays in place.
  K_TRY(KObjectClone(hWsqInfo->nistCom, &hNistCom));
  *nistCom.Out() = static_cast<HNistCom>(hNistCom);
  tables = hWsqInfo->tables;
  subbands = hWsqInfo->subbands;
  // The tables and subbands above are plain assignments; this copy can fail, and then they have
  // already been replaced.
  return binIndex.CopyFrom(hWsqInfo->binIndex);
}

// The base class fills in its part first, so that part is already changed when the image turns out
// not to fit.
KResult WsqInfo::FillFromImage(HKImage hImage, KUInt32 flags) {
  K_TRY(KImageInfo::FillFromImage(hImage, flags));
  return WsqCheckImage(hImage);
}

static constexpr KUInt32 leastSize = 96, greatestSize = 65535;

KResult WsqCheckInfo(const KImageInfo& info) {
  // 0 passes because the size may still be unknown: 95 is refused, 96 and 0 are not. The upper
  // limit is checked only for images, in WsqCheckImage.
  const auto isTooSmall = [](KUInt32 size) { return size > 0 && size < leastSize; };
  return isTooSmall(info.width) || isTooSmall(info.height)
             ? KErrorReportW(keNotSupported, u"One of WSQ image dimensions is too small")
             : KResult(0);
}

KResult WsqCheckImage(HKImage hImage) {
  if (KPixelFormatGetPixelType(hImage->pixelFormat) == KPixelType::Undefined)
    return KErrorReportW(keNotSupported, u"WSQ format does not support images with undefined pixel type");
  if (hImage->width > greatestSize || hImage->height > greatestSize)
    return KErrorReportW(keNotSupported,
                         u"WSQ format does not support images with dimensions greater than 65535");
  // Unlike in WsqCheckInfo, 0 is too small here, as an image at hand has a known size. The code is
  // keArgument, whereas too large an image gives keNotSupported.
  if (hImage->width < leastSize || hImage->height < leastSize)
    return KErrorReportW(keArgument, u"One of image dimensions is too small for WSQ format");
  return 0;
}
