// The segments of a WSQ file: a byte FF, a marker and, for most, a length and what it is the length of.

#pragma once

#include "core/services/streams/KBinaryReader.h"
#include "core/services/streams/KBinaryWriter.h"
#include "media/formats/wsq/WsqInfo.h"

enum WsqMarker : KUInt8 {
  wmStartOfImage = 0xA0,
  wmEndOfImage = 0xA1,
  wmStartOfFrame = 0xA2,
  wmStartOfBlock = 0xA3,
  wmTransform = 0xA4,
  wmQuantization = 0xA5,
  wmHuffmanTables = 0xA6,
  wmRestartInterval = 0xA7,
  wmComment = 0xA8,
  wmFirstRestart = 0xB0,
  wmLastRestart = 0xB7,
};

KResult WsqCheckMarker(KUInt8 code);
KResult WsqReadMarker(HKBinaryReader hReader, KUInt8* pMarker);

// Reads tables from the marker on that was read before, up to the first marker of something else.
KResult WsqReadTables(HKBinaryReader hReader, HWsqInfo hInfo, KUInt8* pMarker);
KResult WsqReadFrame(HKBinaryReader hReader, HWsqInfo hInfo);
KResult WsqReadBlock(HKBinaryReader hReader, const WsqInfo& info, const KHuffmanTable** ppTable);

KResult WsqWriteMarker(HKBinaryWriter hWriter, WsqMarker marker);
KResult WsqWriteComment(HKBinaryWriter hWriter, HNistCom hNistCom);
KResult WsqWriteFilters(HKBinaryWriter hWriter, const WsqFilters& filters);
KResult WsqWriteQuantization(HKBinaryWriter hWriter, const WsqQuantization& quantization);
KResult WsqWriteHuffmanTable(HKBinaryWriter hWriter, KUInt8 id, const KHuffmanTable& table);
KResult WsqWriteFrame(HKBinaryWriter hWriter, const KImage& image, KDouble shift, KDouble scale);
KResult WsqWriteBlock(HKBinaryWriter hWriter, KUInt8 tableId);
