#include "media/capture/directshow/DSMediaType.h"

#include <cmath>

#include "core/object/KError.h"
#include "media/capture/KAudioFormat.h"

namespace {

KInt64 TimePerFrame(const KVideoFormat& format) {  // 0: not known
  const auto [numerator, denominator] = format.frameRate;
  return numerator == 0 ? 0 : (KInt64(denominator) * KTicksPerSecond + numerator / 2) / numerator;
}

bool IsSameSound(const KAudioFormat& offered, const KAudioFormat& wanted) {
  return offered.mediaSubtype == kasPcm && offered.channelCount == wanted.channelCount &&
         offered.sampleRate == wanted.sampleRate && offered.bitsPerChannel == wanted.bitsPerChannel;
}

bool IsSamePicture(const KVideoFormat& offered, const KVideoFormat& wanted) {
  return (wanted.mediaSubtype == 0 || offered.mediaSubtype == wanted.mediaSubtype) &&
         offered.width == wanted.width && offered.height == wanted.height;
}

constexpr KInt64 unlike = INT64_MAX;

KInt64 Distance(HKMediaFormat hOffered, HKMediaFormat hWanted) {
  if (hOffered->mediaType != hWanted->mediaType) return unlike;
  if (hOffered->mediaType == KMediaType::Audio)
    return IsSameSound(*static_cast<HKAudioFormat>(hOffered), *static_cast<HKAudioFormat>(hWanted)) ? 0
                                                                                                    : unlike;
  const auto &offered = *static_cast<HKVideoFormat>(hOffered), &wanted = *static_cast<HKVideoFormat>(hWanted);
  if (!IsSamePicture(offered, wanted)) return unlike;
  const KInt64 wantedTime = TimePerFrame(wanted);
  return wantedTime == 0 ? 0 : std::abs(TimePerFrame(offered) - wantedTime);
}

}  // namespace

KResult DSFrameRateFromTime(KTimeSpan referenceTime, KURational* pFrameRate) {
  K_NOT_NULL(pFrameRate);
  K_ARGUMENT(referenceTime >= 0 && referenceTime.ticks <= UINT32_MAX, referenceTime, keArgumentOutOfRange,
             "is out of range");
  *pFrameRate = {};
  if (referenceTime == 0) return 0;
  const double framesPerSecond = double(KTicksPerSecond) / double(referenceTime.ticks);
  double leastError = HUGE_VAL;
  for (KUInt32 denominator = 1; denominator < 10; denominator++) {
    const auto numerator = KUInt32(denominator * framesPerSecond + 0.5);
    const double error = std::abs(double(numerator) / denominator - framesPerSecond);
    if (leastError <= error + std::numeric_limits<double>::epsilon()) continue;
    leastError = error;
    *pFrameRate = {numerator, denominator};
  }
  return 0;
}

KResult DSMediaTypeToFormat(KRef<KMediaFormat>* pFormat) {
  K_NOT_NULL(pFormat);
  KRef<KMediaFormat> copy;
  K_TRY(KMediaFormatCopy(*pFormat, copy.Out()));
  if (auto* video = dynamic_cast<HKVideoFormat>(HKMediaFormat(copy)))
    if (const KInt64 time = TimePerFrame(*video); time <= UINT32_MAX)  // some films have a picture an hour
      K_TRY(DSFrameRateFromTime(time, &video->frameRate));
  *pFormat = std::move(copy);
  return 0;
}

KResult DSGraphMediaTypeFromFormat(std::span<const KRef<KMediaFormat>> offered, HKMediaFormat hMediaFormat,
                                   KInt32* pIndex) {
  K_NOT_NULL(hMediaFormat);
  K_NOT_NULL(pIndex);
  *pIndex = -1;
  KInt64 least = unlike;
  for (KSizeType i = 0; i < offered.size(); i++)
    if (const KInt64 distance = Distance(offered[i], hMediaFormat); distance < least) {
      least = distance;
      *pIndex = KInt32(i);
    }
  K_ARGUMENT(*pIndex >= 0, hMediaFormat, keArgument, "is incompatible");
  return 0;
}
