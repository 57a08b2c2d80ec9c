/*
 * Puts RTP packets back in order and joins their payloads to frames, which go into a queue for the
 * reader. Packets come from datagram ports or straight from the caller; those that are too early
 * wait in a map by number until the gap closes or is given up. In order, each one passes through
 * the time stamp and header handling to the H.264 or JPEG part, which begins, appends to and
 * delivers one shared frame. Any gap or mismatch clears the joining flag, and what follows is
 * ignored until a new frame begins.
 */
#include "media/capture/rtsp/RtpReceiver.h"

#include <algorithm>

#include "media/capture/rtsp/RtpH264Depay.h"
#include "media/capture/rtsp/RtpJpegHeader.h"
#include "platform/System.h"

namespace {

constexpr KSizeType longestFrame = 16 << 20;
constexpr KUInt8 endOfImage[] = {0xFF, 0xD9};  // of JPEG

KUInt32 ReadBigEndian(std::span<const KUInt8> data, KSizeType offset, KSizeType size) {
  KUInt32 value = 0;
  for (const KUInt8 byte : data.subspan(offset, size)) value = value << 8 | byte;
  return value;
}

// Whole seconds and the rest are converted apart, so that the product of ticks and ticks per
// second doesn't overflow early. At a clock rate of 90000, 135000 ticks are 1 second and a rest of
// 45000, so 1.5 seconds.
KTimeSpan ToTime(KInt64 ticks, KInt64 clockRate) {  // wraps with clocks that no camera has
  const KInt64 seconds = ticks / clockRate, rest = ticks % clockRate;
  return KInt64(KUInt64(seconds) * KTicksPerSecond + KUInt64(rest * KTicksPerSecond / clockRate));
}

}  // namespace

void RtpReceiver::TakeDatagrams() {
  datagram.resize(0x10000);
  for (int index : {0, 1}) {
    KSizeType size;
    // The limit lets the reports have their turn, and the caller go on, even when packets never
    // stop coming.
    for (int mostAtOnce = 1000; mostAtOnce > 0; mostAtOnce--) {
      if (platform::ReceiveDatagram(ports, index, datagram.data(), datagram.size(), &size) != 0) break;
      const std::span packet(datagram.data(), size);
      index == 0 ? TakePacket(packet) : TakeReport(packet);
    }
  }
}

void RtpReceiver::TakeReport(std::span<const KUInt8> packet) {
  constexpr KUInt8 goodBye = 203;
  while (packet.size() >= 4) {
    if (packet[1] == goodBye) {
      while (!early.empty()) SkipMissing();
      return frames.End(keEndOfStream);
    }
    // Several reports may share a datagram; each tells its length in words of 4 bytes, without its
    // first word.
    packet = packet.subspan(std::min<KSizeType>(packet.size(), 4 + 4 * ReadBigEndian(packet, 2, 2)));
  }
}

void RtpReceiver::TakePacket(std::span<const KUInt8> packet) {
  constexpr KInt64 longestWait = 100'000'000;  // nanoseconds, for packets that others overtook
  constexpr KSizeType mostEarly = 64;
  constexpr int mostLate = 100;  // a camera that goes farther back counts anew
  const bool isOurs = packet.size() >= 12 && packet[0] >> 6 == 2 && (packet[1] & 0x7F) == stream.payloadType;
  if (!isOurs) return;
  const KUInt32 number = ReadBigEndian(packet, 2, 2);
  // Numbers have 16 bits and wrap, while the expected one counts on. If 65535 is expected and 1
  // comes, the difference taken as 16 bits is 2, so the packet is kept as 65537.
  const int distance = nextNumber < 0 ? 0 : KInt16(number - KUInt32(nextNumber));
  // Duplicates and packets whose gap was already given up end here.
  if (distance < 0 && distance >= -mostLate) return;
  if (nextNumber < 0) nextNumber = number;
  if (distance < 0) {
    isJoining = false;
    early.clear();
    nextNumber = number;
  }
  if (distance <= 0) {
    nextNumber++;
    TakeInOrder(packet);
    return TakeEarly();
  }
  if (early.empty()) firstEarlyTime = platform::MonotonicTime();
  // A second packet with the same number changes nothing.
  early.try_emplace(nextNumber + distance, packet.begin(), packet.end());
  if (early.size() > mostEarly || platform::MonotonicTime() - firstEarlyTime > longestWait) SkipMissing();
}

// Gives up the gap before the first waiting packet, and with it the frame being joined. There must
// be a waiting packet.
void RtpReceiver::SkipMissing() {
  isJoining = false;
  nextNumber = early.begin()->first;
  TakeEarly();
}

void RtpReceiver::TakeEarly() {
  while (!early.empty() && early.begin()->first == nextNumber) {
    nextNumber++;
    TakeInOrder(early.begin()->second);
    early.erase(early.begin());
    // The next gap gets its full time to close.
    firstEarlyTime = platform::MonotonicTime();
  }
}

void RtpReceiver::TakeInOrder(std::span<const KUInt8> packet) {
  const KUInt32 timeStamp = ReadBigEndian(packet, 4, 4);
  // The signed difference survives the wrap of the 32-bit time stamp: from FFFFFF00 to 00000100 it
  // adds 512. Stamps that step back subtract.
  if (lastTimeStamp != timeStamp) ticks += KInt32(timeStamp - lastTimeStamp);
  lastTimeStamp = timeStamp;
  // The payload begins after 12 fixed bytes, 4 for each contributing source and an optional
  // extension; with padding, the last byte tells how many bytes to take off the end.
  KSizeType begin = 12 + 4 * (packet[0] & 0x0F), end = packet.size();
  if (packet[0] & 0x10 && begin + 4 <= end) begin += 4 + 4 * ReadBigEndian(packet, begin + 2, 2);
  if (packet[0] & 0x20) end -= std::min<KSizeType>(end, packet.back());
  if (begin >= end) return;
  const Payload payload{packet.subspan(begin, end - begin), ticks, (packet[1] & 0x80) != 0};
  stream.codecName == "JPEG" ? TakeJpeg(payload) : TakeH264(payload);
}

// Each unit becomes a frame of its own, without a start code. Fragments whose first one was lost
// have no effect, as nothing is being joined.
void RtpReceiver::TakeH264(const Payload& payload) {
  const auto takeUnit = [&](std::span<const KUInt8> unit) {
    Begin({unit.begin(), unit.end()}, payload.ticks);
    Deliver();
  };
  const int unitType = payload.data[0] & 0x1F;
  if (unitType >= 1 && unitType <= rhuLastSingle) {
    takeUnit(payload.data);
  } else if (unitType == rhuSeveral) {
    RtpH264ForEachUnit(payload.data, takeUnit);
  } else if (unitType == rhuFragment && payload.data.size() > 2) {
    const RtpH264Fragment fragment(payload.data);
    if (fragment.isFirst) Begin({fragment.unitHeader}, payload.ticks);
    Append(fragment.data);
    if (fragment.isLast) Deliver();
  }
}

void RtpReceiver::TakeJpeg(const Payload& payload) {
  constexpr KSizeType headerSize = 8, restartHeaderSize = 4;
  std::span<const KUInt8> data = payload.data;
  const bool hasRestarts = data.size() >= headerSize && data[4] >= 64 && data[4] < 128;
  if (data.size() < headerSize + hasRestarts * restartHeaderSize) return;
  const KSizeType offset = ReadBigEndian(data, 1, 3);
  const KUInt32 restartInterval = hasRestarts ? ReadBigEndian(data, headerSize, 2) : 0;
  data = data.subspan(headerSize + hasRestarts * restartHeaderSize);
  if (offset == 0) BeginJpeg(payload, restartInterval, data);
  // Data that don't continue where the last ended show that a piece is missing.
  if (offset != jpegOffset) isJoining = false;
  jpegOffset += data.size();
  Append(data);
  if (!payload.isLast) return;
  if (frame.size() >= 2 && (frame.end()[-2] != 0xFF || frame.back() != 0xD9)) Append(endOfImage);
  Deliver();
}

// The tables of the first packet stand between its headers and its data.
void RtpReceiver::BeginJpeg(const Payload& payload, KUInt32 restartInterval, std::span<const KUInt8>& data) {
  const std::span<const KUInt8> header = payload.data;
  const KUInt8 type = header[4] < 128 ? header[4] % 64 : header[4], quality = header[5];
  // Cleared first, so that each early return below leaves the picture's data ignored.
  isJoining = false;
  jpegOffset = 0;
  std::span<const KUInt8> tables;
  if (quality >= 128) {
    constexpr KSizeType headerSize = 4, mostBytes = 128;
    if (data.size() < headerSize) return;
    const bool hasWideNumbers = data[1] != 0;
    const KSizeType size = ReadBigEndian(data, 2, 2);
    data = data.subspan(headerSize);
    if (size > data.size() || hasWideNumbers) return;
    const auto sent = data.first(std::min(size, mostBytes));
    // A size of 0 means that the tables sent earlier for this quality still hold.
    if (size > 0) jpegTables[quality].assign(sent.begin(), sent.end());
    data = data.subspan(size);
    tables = jpegTables[quality];
  }
  // Sizes are sent in units of 8 pixels: 80 stands for 640.
  const KUInt32 width = header[6] > 0 ? header[6] * 8u : stream.width;  // 0: too large to be told here
  const KUInt32 height = header[7] > 0 ? header[7] * 8u : stream.height;
  std::vector<KUInt8> start = RtpJpegWriteHeader({type, quality, width, height, restartInterval, tables});
  if (!start.empty()) Begin(std::move(start), payload.ticks);
}

void RtpReceiver::Begin(std::vector<KUInt8> start, KInt64 startTicks) {
  frame = std::move(start);
  frameTicks = startTicks;
  isJoining = true;
}

void RtpReceiver::Append(std::span<const KUInt8> data) {
  // Drops a frame that grows too long instead of cutting it.
  if (frame.size() + data.size() > longestFrame) isJoining = false;
  if (isJoining) frame.insert(frame.end(), data.begin(), data.end());
}

void RtpReceiver::Deliver() {
  if (!isJoining) return;
  isJoining = false;
  // Times count from the first frame delivered, so that one gets 0 whatever the camera's clock
  // shows.
  if (!firstFrameTicks) firstFrameTicks = frameTicks;
  frames.Put({std::move(frame), ToTime(frameTicks - *firstFrameTicks, stream.clockRate)});
  frame.clear();
}
