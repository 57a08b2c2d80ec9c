#include "media/capture/rtsp/RtpReceiver.h"

#include "media/formats/jpeg/JpegInfo.h"
#include "media/image/KImageFormat.h"
#include "media/image/KImageReader.h"
#include "media/image/KImageWriter.h"
#include "tests/KTest.h"
#include "tests/media/capture/rtsp/RtpPackets.h"

namespace {

struct Frames {
  std::vector<std::string> texts;
  std::vector<KInt64> milliseconds;
};

Frames Receive(const RtspStream& stream, const std::vector<std::string>& packets) {
  RtpReceiver receiver(stream);
  for (const std::string& packet : packets)
    receiver.TakePacket({reinterpret_cast<const KUInt8*>(packet.data()), packet.size()});
  receiver.frames.End(keEndOfStream);
  Frames frames;
  for (RtpFramePointer frame; receiver.frames.Take(0, &frame) >= 0;) {
    frames.texts.emplace_back(frame->data.begin(), frame->data.end());
    frames.milliseconds.push_back(frame->startTime.ticks / KTicksPerMillisecond);
  }
  return frames;
}

const RtspStream h264{.codecName = "H264", .payloadType = 96};
const RtspStream jpeg{.codecName = "JPEG", .payloadType = 26};

}  // namespace

TEST(RtpReceiverTest, PutsUnitsTogetherInTheirOrder) {
  RtpPacketMaker camera{96};
  std::vector<std::string> packets;
  for (const char* payload : {"\x41"
                              "one",
                              "\x7C\x85tw",
                              "\x7C\x05"
                              "o and ",
                              "\x7C\x45three",
                              "\x41"
                              "four"})
    packets.push_back(camera.Make(payload, payload[0] == '\x41' || payload[1] == '\x45'));
  packets.push_back(camera.Make(RtpBytes({0x18, 0, 2, 'a', 'b', 0, 1, 'c'})));
  const std::vector<std::string> expected = {
      "\x41"
      "one",
      "\x65two and three",
      "\x41"
      "four",
      "ab", "c"};
  Frames frames = Receive(h264, packets);
  EXPECT_EQ(frames.texts, expected);
  EXPECT_EQ(frames.milliseconds, (std::vector<KInt64>{0, 40, 80, 120, 120}));
  std::swap(packets[2], packets[3]);  // one overtakes the other
  packets.push_back(packets[4]);      // and one comes twice
  EXPECT_EQ(Receive(h264, packets).texts, expected);
}

TEST(RtpReceiverTest, DropsOnlyTheFrameThatLacksAPacket) {
  RtpPacketMaker camera{96};
  std::vector<std::string> packets;
  for (const char* payload : {"\x7C\x85"
                              "a",
                              "\x7C\x05"
                              "b",
                              "\x7C\x45"
                              "c"})
    packets.push_back(camera.Make(payload));
  packets.erase(packets.begin() + 1);
  for (int i = 0; i < 100; i++) packets.push_back(camera.Make("\x41picture"));
  EXPECT_EQ(Receive(h264, packets).texts, std::vector<std::string>(100, "\x41picture"));
}

TEST(RtpReceiverTest, GivesWholeJpegFilesWithThePicturesOfTheOriginal) {
  KRef<KImage> image;
  K_OK(KImageCreate(kpfRgb8U, 64, 48, 0, 0, image.Out()));
  for (KUInt32 i = 0; i < 64 * 3 * 48; i++) image->Row(i / 192)[i % 192] = KUInt8(i * i >> 9);
  KRef<KImageFormat> format;
  K_OK(KImageFormatGetJpeg(format.Out()));
  for (const int quality : {20, 80}) {
    KRef<KImageInfo> info;
    K_OK(KImageFormatCreateInfo(format, image, 0, info.Out()));
    K_OK(JpegInfoSetQuality(static_cast<HJpegInfo>(HKImageInfo(info)), quality));
    KRef<KBuffer> file;
    K_OK(KImageSaveToMemory(image, format, info, 0, file.Out()));
    const std::string original(static_cast<const char*>(file->ptr), file->size);
    const KSizeType scan = original.find("\xFF\xDA") + 14;
    RtpPacketMaker camera{26};
    std::vector<std::string> packets;
    constexpr KSizeType most = 500;
    for (KSizeType at = scan; at < original.size(); at += most) {
      const int offset = int(at - scan);
      packets.push_back(
          camera.Make(RtpBytes({0, 0, offset >> 8, offset, 1, quality, 8, 6}) + original.substr(at, most),
                      at + most >= original.size()));
    }
    ASSERT_GT(packets.size(), 1);
    const Frames frames = Receive(jpeg, packets);
    ASSERT_EQ(frames.texts.size(), 1);
    const auto read = [&](const std::string& bytes) {
      KRef<KImage> picture;
      EXPECT_GE(KImageCreateFromMemory(bytes.data(), bytes.size(), format, 0, nullptr, picture.Out()), 0);
      return picture ? std::string(reinterpret_cast<char*>(picture->Row(0)), 192 * 48) : "";
    };
    EXPECT_TRUE(read(original) == read(frames.texts[0])) << quality;
    packets.erase(packets.begin());
    EXPECT_TRUE(Receive(jpeg, packets).texts.empty());
  }
}

TEST(RtpReceiverTest, SurvivesAnything) {
  for (const RtspStream& stream : {h264, jpeg}) {
    RtpReceiver receiver(stream);
    KUInt32 random = 7;
    for (int i = 0; i < 50000; i++) {
      std::string packet = RtpPacketMaker{stream.payloadType, KUInt32(i / 2)}.Make(std::string(40, 0));
      packet.resize(KSizeType(i) % packet.size());
      for (KSizeType at = 0; at < packet.size(); at += 3) {
        random = random * 1664525 + 1013904223;
        if (at < 1 || at > 2) packet[at] = char(random >> 24);
      }
      if (!packet.empty()) packet[0] = char((packet[0] & 0x3F) | 0x80);
      const std::span bytes(reinterpret_cast<const KUInt8*>(packet.data()), packet.size());
      receiver.TakePacket(bytes);
      receiver.TakeReport(bytes);
    }
  }
}
