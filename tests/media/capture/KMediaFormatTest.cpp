#include "core/object/KProperty.h"
#include "media/capture/KAudioFormat.h"
#include "media/capture/KVideoFormat.h"
#include "tests/KTest.h"

namespace {

std::string TextOf(HKObject hObject) {
  KRef<KString> text;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectToStringN(hObject, nullptr, text.Out()));
  return KTestText(text);
}

KRef<KVideoFormat> VideoOf(KUInt32 subtype, KUInt32 width, KUInt32 height, KURational frameRate = {}) {
  KRef<KVideoFormat> format;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KVideoFormatCreate(format.Out()));
  EXPECT_PRED_FORMAT1(KTestSucceeded, KMediaFormatSetMediaSubtype(format, subtype));
  EXPECT_PRED_FORMAT1(KTestSucceeded, KVideoFormatSetWidth(format, width));
  EXPECT_PRED_FORMAT1(KTestSucceeded, KVideoFormatSetHeight(format, height));
  EXPECT_PRED_FORMAT1(KTestSucceeded, KVideoFormatSetFrameRate(format, &frameRate));
  return format;
}

bool AreCompatible(HKMediaFormat hFormat, HKMediaFormat hOtherFormat, bool exact) {
  KBoolean result;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KMediaFormatIsCompatibleWith(hFormat, hOtherFormat, exact, &result));
  return result;
}

}  // namespace

TEST(KMediaFormatTest, NamesWhatItDescribes) {
  const KRef<KVideoFormat> video = VideoOf(0x32595559, 640, 480, {30000, 1001});
  EXPECT_EQ(TextOf(video), "YUY2, 640x480, 30000/1001 fps, 0:0");
  K_OK(KVideoFormatSetInterlaceMode(video, KVideoInterlaceMode::Progressive));
  const KURational square{1, 1}, thirty{30, 1};
  K_OK(KVideoFormatSetPixelAspectRatio(video, &square));
  K_OK(KVideoFormatSetFrameRate(video, &thirty));
  EXPECT_EQ(TextOf(video), "YUY2, 640x480p, 30 fps, 1:1");
  EXPECT_EQ(TextOf(VideoOf(20, 0, 0)).substr(0, 6), "RGB24,");
  EXPECT_EQ(TextOf(VideoOf(0x12345, 0, 0)).substr(0, 9), "00012345,");
  EXPECT_EQ(TextOf(VideoOf(0x30313276, 0, 0)).substr(0, 5), "v210,");

  KRef<KAudioFormat> audio;
  K_OK(KAudioFormatCreate(audio.Out()));
  K_OK(KMediaFormatSetMediaSubtype(audio, kasPcm));
  K_OK(KAudioFormatSetChannelCount(audio, 2));
  K_OK(KAudioFormatSetBitsPerChannel(audio, 16));
  K_OK(KAudioFormatSetSampleRate(audio, 44100));
  EXPECT_EQ(TextOf(audio), "PCM, 2 channel, 16 bit, 44100 Hz");
  KInt32 hash;
  K_OK(KObjectGetHashCode(audio, &hash));
  EXPECT_EQ(hash, 0x10001);
}

TEST(KMediaFormatTest, TakesZeroForAnythingUnlessItMustBeExact) {
  const KRef<KVideoFormat> any = VideoOf(20, 0, 0), small = VideoOf(20, 640, 480),
                           large = VideoOf(20, 800, 480);
  EXPECT_TRUE(AreCompatible(any, small, false));
  EXPECT_FALSE(AreCompatible(any, small, true));
  EXPECT_FALSE(AreCompatible(large, small, false));
  EXPECT_FALSE(KMeansTheSame(any, small));

  K_OK(KVideoFormatSetStride(small, -1920));
  KRef<KObject> clone;
  K_OK(KObjectClone(small, clone.Out()));
  EXPECT_TRUE(KMeansTheSame(small, clone));
  EXPECT_EQ(static_cast<HKVideoFormat>(HKObject(clone))->stride, -1920);

  KRef<KAudioFormat> audio;
  K_OK(KAudioFormatCreate(audio.Out()));
  EXPECT_FALSE(AreCompatible(any, audio, false));
  EXPECT_FALSE(KMeansTheSame(any, audio));
  KBoolean result = true;
  K_FAILS("-11 hOtherAudioFormat is NULL (hOtherAudioFormat)",
          KMediaFormatIsCompatibleWith(audio, nullptr, true, &result));
  EXPECT_FALSE(result);
}

TEST(KMediaFormatTest, RefusesHalfAFraction) {
  const KRef<KVideoFormat> video = VideoOf(20, 640, 480, {25, 1});
  const KURational half{30, 0}, none{};
  K_FAILS("-10 Value pValue points to is invalid (pValue)", KVideoFormatSetFrameRate(video, &half));
  EXPECT_EQ(video->frameRate, (KURational{25, 1}));
  K_OK(KVideoFormatSetFrameRate(video, &none));
  K_FAILS("-16 value is an invalid enum value (value)", KMediaFormatSetMediaType(video, KMediaType(3)));
}
