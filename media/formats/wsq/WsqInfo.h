// What a WSQ file says of itself, and what one is written with. The tables stay: a file that has only tables
// can be read before those that have only pixels.

#pragma once

#include "media/formats/KHuffmanTable.h"
#include "media/formats/NistCom.h"
#include "media/formats/wsq/WsqWavelet.h"
#include "media/image/KImage.h"

enum : KUInt32 {  // for reading
  kwsqTablesOnly = 0x10000,
  kwsqKeepBinIndex = 0x40000,     // and the subbands
  kwsqAllowTruncated = 0x100000,  // what is missing of the pixels stays grey
};
enum : KUInt32 {  // for writing
  kwsqOmitTables = 0x10000,
  kwsqOmitImage = 0x20000,
};

enum : KUInt32 {            // what has been read
  kwsqHuffmanTable0 = 0x1,  // the next bit for the next table
  kwsqQuantization = 0x200,
  kwsqLowFilter = 0x400,
  kwsqHighFilter = 0x800,
  kwsqNistCom = 0x1000,
};

constexpr KSingle wsqUsualBitRate = 0.75f;
constexpr KUInt16 wsqImplementationNumber = 10158;  // by which other programs know the encoder

struct WsqQuantization {
  KDouble binCenter = 0;
  // Of each subband; 0: all of it is zero, and the file leaves it out.
  std::array<KDouble, wsqSubbandCount> binWidths = {}, zeroBinWidths = {};
};

struct WsqTables {
  WsqFilters filters;
  WsqQuantization quantization;
  std::array<KHuffmanTable, 8> huffmanTables;
};

struct WsqInfo final : KImageInfo {
  KUInt32 definedFields = 0;
  KUInt16 restartInterval = 0;  // in values of the quantiser; 0: none
  KUInt8 blackCalibrationValue = 0, whiteCalibrationValue = 0;
  KDouble mShift = 0, rScale = 0;  // from transformed values back to grey levels
  KUInt8 encoderAlgorithm = 0;
  KUInt16 implementationNumber = wsqImplementationNumber;
  KSingle bitRate = wsqUsualBitRate;  // bits for each pixel
  KBoolean hasNistCom = true;
  KRef<NistCom> nistCom;  // never NULL
  WsqTables tables;
  std::array<KRect, wsqSubbandCount> subbands = {};
  KListOf<KInt16> binIndex;  // what the quantiser made of the pixels

  KResult Init() override;
  KResult CopyFrom(HKObject hSrcObject) override;
  KResult FillFromImage(HKImage hImage, KUInt32 flags) override;
};
using HWsqInfo = WsqInfo*;
K_DECLARE_TYPE(WsqInfo);

KResult KWsqInfoGetBitRate(HWsqInfo hInfo, KSingle* pValue);
KResult KWsqInfoSetBitRate(HWsqInfo hInfo, KSingle value);  // up to 8
KResult KWsqInfoGetImplementationNumber(HWsqInfo hInfo, KUInt16* pValue);
KResult KWsqInfoGetHasNISTCom(HWsqInfo hInfo, KBoolean* pValue);
KResult KWsqInfoSetHasNISTCom(HWsqInfo hInfo, KBoolean value);
KResult KWsqInfoGetNISTCom(HWsqInfo hInfo, HNistCom* phValue);

// Without an array, how many there are.
KResult KWsqInfoGetSubbands(HWsqInfo hInfo, KRect* arValues, KInt32 valuesLength);
KResult KWsqInfoGetQBin(HWsqInfo hInfo, KDouble* arValues, KInt32 valuesLength);
KResult KWsqInfoGetZBin(HWsqInfo hInfo, KDouble* arValues, KInt32 valuesLength);
KResult KWsqInfoGetBinIndex(HWsqInfo hInfo, KInt16* arValues, KInt32 valuesLength);

KResult WsqCheckInfo(const KImageInfo& info);  // whether a WSQ file can be so large; 0 is not known yet
KResult WsqCheckImage(HKImage hImage);         // whether one can hold it
