#include "media/capture/KAudioFormat.h"

#include "core/base/KFormat.h"

namespace {

constexpr KNamedValue subtypes[] = {
    {u"Unknown", 0},
    {u"PCM", kasPcm},
    {u"Float", kasFloat},
    {u"DTS", 8},
    {u"DRM", 9},
    {u"MSP1", 10},
    {u"MPEG", 0x50},
    {u"MP3", 0x55},
    {u"Dolby AC3 S/PDIF", 0x92},
    {u"Raw AAC1", 0xFF},
    {u"WMAudioV8", 0x161},
    {u"WMAudioV9", 0x162},
    {u"WMAudio Lossless", 0x163},
    {u"WMA S/PDIF", 0x164},
    {u"ADTS", 0x1600},
    {u"AAC", 0x1610},
};

constexpr KMethod constructors[] = {KMethodOf<KAudioFormatCreate>(u"Create")};
constexpr KMember properties[] = {
    KPropertyOf<KMediaFormatGetMediaSubtype, KMediaFormatSetMediaSubtype>(u"MediaSubtype").Standard(subtypes),
    KPropertyOf<KAudioFormatGetChannelCount, KAudioFormatSetChannelCount>(u"ChannelCount"),
    KPropertyOf<KAudioFormatGetSampleRate, KAudioFormatSetSampleRate>(u"SampleRate"),
    KPropertyOf<KAudioFormatGetBitsPerChannel, KAudioFormatSetBitsPerChannel>(u"BitsPerChannel"),
};

std::array<KUInt32, 4> FieldsOf(const KAudioFormat& format) {
  return {format.mediaSubtype, KUInt32(format.channelCount), KUInt32(format.sampleRate),
          KUInt32(format.bitsPerChannel)};
}

}  // namespace

K_OBJECT_TYPE(KAudioFormat, KMediaFormat, .constructors = constructors, .properties = properties)

KResult KAudioFormat::IsCompatibleWith(HKMediaFormat hOtherAudioFormat, bool exact, KBoolean* pResult) {
  K_NOT_NULL(hOtherAudioFormat);
  const auto* other = dynamic_cast<HKAudioFormat>(hOtherAudioFormat);
  *pResult = other && KMediaFieldsMatch(FieldsOf(*this), FieldsOf(*other), exact);
  return 0;
}

KResult KAudioFormat::ToString(HKString, HKString* phValue) {
  KRef<KString> subtype;
  K_TRY(SubtypeToString(subtypes, subtype.Out()));
  return KStringFormatW(phValue, u"{NS}, {I} channel, {I} bit, {I} Hz", subtype, channelCount, bitsPerChannel,
                        sampleRate);
}

KResult KAudioFormatCreate(HKAudioFormat* phAudioFormat) {
  K_NOT_NULL(phAudioFormat);
  return KCreate(phAudioFormat);
}

KResult KAudioFormatGetChannelCount(HKAudioFormat hAudioFormat, KInt32* pValue) {
  K_GET(hAudioFormat, channelCount, pValue);
}
KResult KAudioFormatGetSampleRate(HKAudioFormat hAudioFormat, KInt32* pValue) {
  K_GET(hAudioFormat, sampleRate, pValue);
}
KResult KAudioFormatGetBitsPerChannel(HKAudioFormat hAudioFormat, KInt32* pValue) {
  K_GET(hAudioFormat, bitsPerChannel, pValue);
}

KResult KAudioFormatSetChannelCount(HKAudioFormat hAudioFormat, KInt32 value) {
  K_NOT_NULL(hAudioFormat);
  K_NOT_NEGATIVE(value);
  K_IN_RANGE(value, 0, 0xFFFF);
  return KSet(hAudioFormat, hAudioFormat->channelCount, value, u"ChannelCount");
}
KResult KAudioFormatSetSampleRate(HKAudioFormat hAudioFormat, KInt32 value) {
  K_NOT_NULL(hAudioFormat);
  K_NOT_NEGATIVE(value);
  return KSet(hAudioFormat, hAudioFormat->sampleRate, value, u"SampleRate");
}
KResult KAudioFormatSetBitsPerChannel(HKAudioFormat hAudioFormat, KInt32 value) {
  K_NOT_NULL(hAudioFormat);
  K_NOT_NEGATIVE(value);
  K_IN_RANGE(value, 0, 0xFFFF);
  return KSet(hAudioFormat, hAudioFormat->bitsPerChannel, value, u"BitsPerChannel");
}
