#include "media/capture/rtsp/RtspDescription.h"

#include <gtest/gtest.h>

TEST(RtspDescriptionTest, FindsWhereRequestsGo) {
  const struct {
    const char *base, *session, *stream, *sessionUrl, *streamUrl;
  } cases[] = {
      {"rtsp://a/door/", "*", "track1", "rtsp://a/door/", "rtsp://a/door/track1"},
      {"rtsp://a/door", "", "track1", "rtsp://a/door", "rtsp://a/door/track1"},
      {"rtsp://a/door", "rtsp://a/all", "rtsp://a/one", "rtsp://a/all", "rtsp://a/one"},
  };
  for (const auto& test : cases) {
    const std::string text = std::string("a=control:") + test.session +
                             "\nm=audio 0 RTP/AVP 0\na=control:sound\nm=video "
                             "0 RTP/AVP 26\na=control:" +
                             test.stream;
    const RtspDescription description = RtspReadDescription(text, test.base);
    EXPECT_EQ(description.url, test.sessionUrl);
    ASSERT_EQ(description.streams.size(), 1);
    EXPECT_EQ(description.streams[0].url, test.streamUrl);
    EXPECT_EQ(description.streams[0].codecName, "JPEG");
  }
}

TEST(RtspDescriptionTest, KeepsTheUsualClockWhereTheCamerasCannotBe) {
  for (const char* rate : {"0", "2147483648", "99999999999", "x", ""}) {
    const std::string text = std::string("m=video 0 RTP/AVP 96\na=rtpmap:96 H264/") + rate;
    EXPECT_EQ(RtspReadDescription(text, "").streams.at(0).clockRate, 90000) << rate;
  }
}
