// H.264 as a stream of units that begin with 00 00 00 01 each. What the session description told of the
// pictures goes before the first one.

#pragma once

#include "media/capture/rtsp/RtpDepay.h"

enum : KUInt8 {  // types of units; 1 to 23 stand for themselves
  rhuSequenceParameters = 7,
  rhuLastSingle = 23,
  rhuSeveral = 24,   // STAP-A: whole units, each after its length
  rhuFragment = 28,  // FU-A
};

struct RtpH264Depay final : RtpDepay {
  std::vector<KUInt8> configuration;  // not delivered yet
  std::vector<KUInt8> fragments;      // of a unit that isn't whole yet

  KResult Process(std::span<const KUInt8> packet, std::span<KUInt8> destination, KSizeType* pUsed) override;
  const KWChar* CodecName() const override { return u"H264"; }
};
using HRtpH264Depay = RtpH264Depay*;
K_DECLARE_TYPE(RtpH264Depay);

KResult RtpH264DepayCreate(const KText& params, HRtpH264Depay* phRtpH264Depay);

// The size that a sequence parameter set tells; 0 for other units, and for sizes that can't be.
KResult RtpH264ParseSps(const void* pNalu, KInt32 naluLength, KInt32* pWidth, KInt32* pHeight);

// A fragment has two bytes before its data: together they tell the unit's first byte.
struct RtpH264Fragment {
  explicit RtpH264Fragment(std::span<const KUInt8> packet)  // of 2 bytes or more
      : isFirst(packet[1] & 0x80),
        isLast(packet[1] & 0x40),
        unitHeader(KUInt8((packet[0] & 0xE0) | (packet[1] & 0x1F))),
        data(packet.subspan(2)) {}

  bool isFirst, isLast;
  KUInt8 unitHeader;
  std::span<const KUInt8> data;
};

template <class Use>
void RtpH264ForEachUnit(std::span<const KUInt8> packet, Use use) {  // of those of a packet with several
  for (packet = packet.subspan(1); packet.size() > 2;) {
    const KSizeType size = KSizeType(packet[0] << 8 | packet[1]);
    packet = packet.subspan(2);
    if (size > packet.size()) return;
    use(packet.first(size));
    packet = packet.subspan(size);
  }
}
