// The quantiser's values as symbols of a Huffman code: runs of zeros, small values, and escapes for the rest.

#pragma once

#include "media/formats/wsq/WsqSegments.h"

// Reads all blocks up to the end of the image. The values that they leave out stay as they are.
KResult WsqReadValues(HKBinaryReader hReader, HWsqInfo hInfo, std::span<KInt16> values);

using WsqFrequencies = std::array<KUInt32, KHuffmanTable::maxSymbolCount>;
void WsqCountSymbols(std::span<const KInt16> values, WsqFrequencies& frequencies);
KResult WsqWriteValues(HKStream hStream, const KHuffmanTable& table, std::span<const KInt16> values);
