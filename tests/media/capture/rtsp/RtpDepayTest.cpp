#include "media/capture/rtsp/RtpDepay.h"

#include "media/capture/rtsp/RtpH264Depay.h"
#include "tests/KTest.h"
#include "tests/media/capture/rtsp/RtpPackets.h"

namespace {

constexpr char parameterSets[] = "sprop-parameter-sets=Z0LAKNoB4AiflwEQAAADABAAAAMDIPGDKg==,aM4PyA==;x=1";
const std::string start = RtpBytes({0, 0, 0, 1});

KResult Process(HRtpDepay hDepay, const std::string& packet, std::string* pOutput, KSizeType room = 1000) {
  KSizeType length = 0, used = 0;
  K_TRY(RtpDepayProcess(hDepay, packet.data(), packet.size(), nullptr, 0, &length));  // takes nothing
  pOutput->resize(room);
  const KResult result =
      RtpDepayProcess(hDepay, packet.data(), packet.size(), pOutput->data(), pOutput->size(), &used);
  pOutput->resize(result < 0 ? 0 : used);
  if (result >= 0) EXPECT_EQ(used, length);
  return result;
}

std::string Sps(const std::string& hex) {
  std::string bytes;
  for (KSizeType i = 0; i < hex.size(); i += 2) bytes += char(std::stoi(hex.substr(i, 2), nullptr, 16));
  return bytes;
}

}  // namespace

TEST(RtpDepayTest, MakesAStreamOfUnitsThatBeginsWithTheConfiguration) {
  KRef<RtpDepay> depay;
  K_OK(RtpDepayCreate("H264", parameterSets, depay.Out()));
  EXPECT_EQ(depay->width, 1920);
  EXPECT_EQ(depay->height, 1080);
  std::string output;
  K_FAILS("-10 dstBufferSize is insufficient (dstBufferSize)", Process(depay, "\x41Picture", &output, 45));
  K_OK(Process(depay, "\x41Picture", &output));
  const std::string configuration = output.substr(0, output.size() - 12);
  EXPECT_EQ(configuration, start + Sps("6742c028da01e0089f97011000000300100000030320f1832a") + start +
                               RtpBytes({0x68, 0xCE, 0x0F, 0xC8}));
  const struct {
    std::string packet, output;
  } cases[] = {
      {"\x41Picture", start + "\x41Picture"},
      {RtpBytes({0x18, 0, 4, 'a', 'b', 'c', 'd', 0, 3, 'e', 'f', 'g'}), start + "abcd" + start + "efg"},
      {RtpBytes({0x18, 0, 1, 'a', 0, 9, 'e'}), start + "a"},  // cut
      {"\x7C\x85"
       "Pic",
       ""},
      {"\x7C\x05"
       "tu",
       ""},
      {"\x7C\x45"
       "re",
       start + "\x65Picture"},
      {"\x7C\xC5"
       "whole",
       start + "\x65whole"},
      {"", ""},
  };
  for (const auto& test : cases) {
    K_OK(Process(depay, test.packet, &output));
    EXPECT_EQ(output, test.output);
  }
}

TEST(RtpDepayTest, SaysWhatIsWrongWithAPacketAndGoesOn) {
  KRef<RtpDepay> depay;
  K_FAILS("-6 Stream format is currently not supported", RtpDepayCreate("H265", "", depay.Out()));
  K_FAILS("-1 sprop-parameter-sets not present", RtpDepayCreate("H264", "profile=1", depay.Out()));
  K_OK(RtpDepayCreate("H264", "sprop-parameter-sets=", depay.Out()));
  std::string output;
  K_FAILS("-1 Unsupported NAL unit type, skipping", Process(depay, "\x1D", &output));
  K_FAILS("-1 FU-A is too short", Process(depay, "\x7C", &output));
  K_FAILS("-1 Buffer is empty while receiving non start FU-A", Process(depay, "\x7C\x45z", &output));
  K_OK(Process(depay, "\x7C\x85z", &output));
  K_FAILS("-1 Buffer is not empty while receiving start FU-A", Process(depay, "\x7C\x85z", &output));
  K_FAILS("-1 Buffer is empty while receiving non start FU-A", Process(depay, "\x7C\x45z", &output));
  K_OK(Process(depay, "\x41z", &output));
  EXPECT_EQ(output, start + "\x41z");
}

TEST(RtpDepayTest, ReadsSizesAndSurvivesAnythingElse) {
  const struct {
    const char* hex;
    KInt32 width, height;
  } cases[] = {
      {"6742c028da01e0089f97011000000300100000030320f1832a", 1920, 1080},
      {"6764001eacb201407b6022000003000200000300641e2c5c90", 640, 480},
      {"67", 0, 0},
      {"6764", 0, 0},
      {"68ce0fc8", 0, 0},
      {"67640028000000000000000000", 0, 0},
  };
  for (const auto& test : cases) {
    const std::string unit = Sps(test.hex);
    KInt32 width = -1, height = -1;
    K_OK(RtpH264ParseSps(unit.data(), KInt32(unit.size()), &width, &height));
    if (test.width > 0 || unit.size() < 3) EXPECT_EQ(width, test.width) << test.hex;
    if (test.width > 0 || unit.size() < 3) EXPECT_EQ(height, test.height) << test.hex;
  }
  const std::string good = Sps(cases[1].hex);
  KUInt32 random = 1;
  for (int i = 0; i < 20000; i++) {
    std::string unit = good.substr(0, 2 + KSizeType(i) % good.size());
    for (int changes = 0; changes < 4; changes++) {
      random = random * 1664525 + 1013904223;
      unit[1 + (random >> 8) % (unit.size() - 1)] = char(random >> 24);
    }
    KInt32 width, height;
    K_OK(RtpH264ParseSps(unit.data(), KInt32(unit.size()), &width, &height));
    ASSERT_TRUE(width >= 0 && width <= 0xFFFF && height >= 0 && height <= 0xFFFF);
  }
}
