// JPEG: each packet is a whole file.

#pragma once

#include "media/capture/rtsp/RtpDepay.h"

// Keeps nothing of a packet but the size of its picture, so a length query and the call with a
// buffer give the same bytes.
struct RtpJpegDepay final : RtpDepay {
  KResult Process(std::span<const KUInt8> packet, std::span<KUInt8> destination, KSizeType* pUsed) override;
  const KWChar* CodecName() const override { return u"JPEG"; }
};
using HRtpJpegDepay = RtpJpegDepay*;
K_DECLARE_TYPE(RtpJpegDepay);

KResult RtpJpegDepayCreate(const KText& params, HRtpJpegDepay* phRtpJpegDepay);
