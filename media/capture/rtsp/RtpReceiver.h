// Puts the packets of one stream together again (RTP, RFC 3550): H.264 to units (RFC 6184), JPEG to whole
// files (RFC 2435). A frame that lacks a packet is dropped.

#pragma once

#include <map>
#include <optional>
#include <span>

#include "media/capture/rtsp/RtpFrameQueue.h"
#include "media/capture/rtsp/RtspDescription.h"
#include "platform/DatagramPorts.h"

class RtpReceiver {
 public:
  explicit RtpReceiver(const RtspStream& s) : stream(s) {}
  ~RtpReceiver() {
    if (ports) platform::CloseDatagramPorts(ports);
  }
  RtpReceiver(const RtpReceiver&) = delete;
  RtpReceiver& operator=(const RtpReceiver&) = delete;

  platform::DatagramPorts* ports = nullptr;  // NULL: its packets come through the connection
  RtpFrameQueue frames;

  // On the thread that receives.
  void TakePacket(std::span<const KUInt8> packet);
  void TakeReport(std::span<const KUInt8> packet);  // the sender may say good-bye
  void TakeDatagrams();

 private:
  struct Payload {
    std::span<const KUInt8> data;
    KInt64 ticks;
    bool isLast;  // of a picture
  };

  void SkipMissing();
  void TakeEarly();
  void TakeInOrder(std::span<const KUInt8> packet);
  void TakeH264(const Payload& payload);
  void TakeJpeg(const Payload& payload);
  void BeginJpeg(const Payload& payload, KUInt32 restartInterval, std::span<const KUInt8>& data);
  void Begin(std::vector<KUInt8> start, KInt64 startTicks);
  void Append(std::span<const KUInt8> data);
  void Deliver();

  const RtspStream stream;
  std::vector<KUInt8> datagram;

  KInt64 nextNumber = -1;                       // of the packets; -1: none has come
  std::map<KInt64, std::vector<KUInt8>> early;  // that overtook others, by number
  KInt64 firstEarlyTime = 0;

  KUInt32 lastTimeStamp = 0;
  KInt64 ticks = 0;  // of the camera's clock since the first packet
  std::optional<KInt64> firstFrameTicks;

  bool isJoining = false;  // there is a frame that isn't whole yet
  std::vector<KUInt8> frame;
  KInt64 frameTicks = 0;
  KSizeType jpegOffset = 0;                          // where the frame's next data belong
  std::map<KUInt8, std::vector<KUInt8>> jpegTables;  // that the camera sent, by quality
};
using RtpReceiverPointer = std::shared_ptr<RtpReceiver>;
