#include "media/sound/KSoundFormat.h"

#include "core/object/KType.h"
#include "tests/media/sound/Sounds.h"

TEST(KSoundFormatTest, CodesAreMadeAndWritten) {
  const struct {
    KUInt32 code;
    const char* text;
  } cases[] = {{0x411001, "Mono16S"},     {0x302002, "Stereo8U"},   {0x521001, "Mono32F"},
               {0x413000, "3Channel16S"}, {0x412001, "0x00412001"}, {0, "Undefined"}};
  for (const auto& [code, text] : cases) {
    KRef<KString> written;
    K_OK(KTypeValueToString(KTypeArgument(KSoundFormatTypeOf), &code, sizeof code, nullptr, written.Out()));
    EXPECT_EQ(KTestText(written), text);
    EXPECT_EQ(KSoundFormatIsValid(KSoundFormat(code)), code != 0 && text[0] != '0');
  }
  KSoundFormat format;
  using enum KChannelFormat;
  K_OK(KSoundFormatCreate(KSoundType::Stereo, 2, SignedInteger, 16, &format));
  EXPECT_EQ(format, ksfStereo16S);
  K_FAILS("-5 Operation is not implemented",
          KSoundFormatCreate(KSoundType::Undefined, 3, SignedInteger, 16, &format));
  K_FAILS("-6 Less than 8 bitsPerChannnel is not supported",
          KSoundFormatCreate(KSoundType::Mono, 1, UnsignedInteger, 4, &format));
  K_FAILS("-10 Mono soundType with channelCount different from one",
          KSoundFormatCreate(KSoundType::Mono, 2, SignedInteger, 16, &format));
  K_FAILS("-16 soundType is an invalid enum value (soundType)",
          KSoundFormatCreate(KSoundType(3), 2, SignedInteger, 16, &format));
  KSizeType size;
  K_OK(KSoundFormatGetSamplesSize(ksfStereo16S, 1000, &size));
  EXPECT_EQ(size, 4000u);
  constexpr KInt32 anHour = 3600 * 48000;
  K_OK(KSoundFormatGetSamplesSize(ksfStereo16S, anHour, &size));
  EXPECT_EQ(size, 4u * anHour);
  K_FAILS("-8 Overflow occurred", KSoundFormatGetSamplesSize(ksfStereo16S, K_INT_MAX, &size));
}

TEST(KSoundFormatTest, RangesHaveAnElementForEachChannel) {
  KRef<KArray> low, high, other;
  K_OK(KSoundFormatCreateMinValue(low.Out(), nullptr, ksfStereo32F));
  K_OK(KSoundFormatCreateMaxValue(high.Out(), nullptr, ksfStereo32F));
  KChannelRange ranges[2];
  K_OK(KChannelRangesFromArrays(low, high, ranges));
  EXPECT_EQ(ranges[0], (KChannelRange{-1, 1}));
  EXPECT_EQ(ranges[1], ranges[0]);
  K_OK(KSoundFormatCreateMinValue(other.Out(), low, ksfStereo16S));
  EXPECT_EQ(static_cast<KInt16*>(other->values)[1], -1);
  K_FAILS("-10 hSrcMaxValue length is not equal to soundFormat channel count (hSrcMaxValue)",
          KSoundFormatCreateMaxValue(other.Out(), high, ksfMono16S));
}
