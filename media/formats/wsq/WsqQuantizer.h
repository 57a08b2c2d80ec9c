// From the transformed image to whole numbers, subband after subband, and back.

#pragma once

#include "media/formats/wsq/WsqInfo.h"

// Bins with which the coded image takes about so many bits for each pixel.
WsqQuantization WsqChooseBins(const WsqSubbands& subbands, const KDouble* pPlane, KDouble bitRate);

KSizeType WsqValueCount(const WsqSubbands& subbands, const WsqQuantization& quantization, KInt32 first,
                        KInt32 end);
void WsqQuantize(const WsqSubbands& subbands, const WsqQuantization& quantization, const KDouble* pPlane,
                 KInt16* pValues);
void WsqDequantize(const WsqSubbands& subbands, const WsqQuantization& quantization, const KInt16* pValues,
                   KDouble* pPlane);
