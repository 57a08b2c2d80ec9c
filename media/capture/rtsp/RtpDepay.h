// Depayloaders turn what a network camera sends into what decoders take, and learn the size of the pictures.
//
// A length query (no buffer) takes nothing: the same packet is given again with a buffer.

#pragma once

#include <span>
#include <vector>

#include "core/object/KObject.h"

struct RtpDepay : KObject {
  KInt32 width = 0, height = 0;  // 0: not known yet

  virtual KResult Process(std::span<const KUInt8> packet, std::span<KUInt8> destination,
                          KSizeType* pUsed) = 0;
  virtual const KWChar* CodecName() const = 0;
};
using HRtpDepay = RtpDepay*;
K_DECLARE_TYPE(RtpDepay);

KResult RtpDepayCreate(const KText& decoder, const KText& params, HRtpDepay* phDepay);
KResult RtpDepayProcess(HRtpDepay hDepay, const void* pPacket, KSizeType packetSize, void* pDstBuffer,
                        KSizeType dstBufferSize, KSizeType* pDstBufferUsed);
KResult RtpDepayGetSize(HRtpDepay hDepay, KInt32* pWidth, KInt32* pHeight);
KResult RtpDepayGetCodecName(HRtpDepay hDepay, HKString* phName);

// A value among "name=value;name=value". Parameters without the name leave the text as it is.
KResult RtpGetFormatParameter(const KText& params, const KAChar* szParamName, HKString* phParam,
                              KBoolean* pResult);

// Puts the pieces one after the other. Without a destination it only tells their length.
KResult RtpDeliver(std::span<const std::span<const KUInt8>> pieces, std::span<KUInt8> destination,
                   KSizeType* pUsed);
