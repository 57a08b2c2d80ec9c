// Frames of sound in another format, with other channels and other ranges of values. Rates never change.

#pragma once

#include "core/object/KBuffer.h"
#include "media/sound/KSoundFormat.h"

struct KSoundFormatConversion final : KObject {
  static constexpr KInt32 blockLength = 1024;  // frames at a time

  struct Side {
    KSoundFormat soundFormat;
    KRef<KArray> minValue, maxValue;
    KChannelRange ranges[K_MAX_CHANNEL_COUNT];
  };
  Side dst, src;
  bool copyOnly = false;
  double channels[2][blockLength];

  KResult ConvertBlock(KUInt8* pDst, const KUInt8* pSrc, KInt32 count);
};
using HKSoundFormatConversion = KSoundFormatConversion*;
K_DECLARE_TYPE(KSoundFormatConversion);

// Without ends of a range, those of the format.
KResult KSoundFormatConversionCreate(KSoundFormat dstSoundFormat, HKArray hDstMinValue, HKArray hDstMaxValue,
                                     KSoundFormat srcSoundFormat, HKArray hSrcMinValue, HKArray hSrcMaxValue,
                                     HKSoundFormatConversion* phConversion);
KResult KSoundFormatConversionConvert(HKSoundFormatConversion hConversion, void* pDstBlock,
                                      KSizeType dstBlockSize, KInt32 dstSampleCount, const void* pSrcBlock,
                                      KSizeType srcBlockSize, KInt32 srcSampleCount, KSizeType* pDstBlockUsed,
                                      KSizeType* pSrcBlockUsed, KInt32* pSamplesConverted);

KResult KSoundConvertSamples(KSoundFormat srcSoundFormat, KInt32 srcSampleRate, HKArray hSrcMinValue,
                             HKArray hSrcMaxValue, KInt32 srcSampleCount, const void* pSrcSamples,
                             KSizeType srcSamplesSize, KInt32 srcSampleIndex, KSoundFormat dstSoundFormat,
                             KInt32 dstSampleRate, HKArray hDstMinValue, HKArray hDstMaxValue,
                             KInt32 dstSampleCount, void* pDstSamples, KSizeType dstSamplesSize,
                             KInt32 dstSampleIndex, KInt32 sampleCount, KUInt32 flags);
KResult KSoundConvertSampleBuffers(KSoundFormat srcSoundFormat, KInt32 srcSampleRate, HKArray hSrcMinValue,
                                   HKArray hSrcMaxValue, KInt32 srcSampleCount, HKBuffer hSrcSamples,
                                   KInt32 srcSampleIndex, KSoundFormat dstSoundFormat, KInt32 dstSampleRate,
                                   HKArray hDstMinValue, HKArray hDstMaxValue, KInt32 dstSampleCount,
                                   HKBuffer hDstSamples, KInt32 dstSampleIndex, KInt32 sampleCount,
                                   KUInt32 flags);
