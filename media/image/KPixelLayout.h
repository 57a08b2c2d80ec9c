// Where the channels of a pixel lie, and between which values they run.
//
// Channels are numbered by their meaning: grey, or red, green and blue, then the extra one.

#pragma once

#include "media/image/KChannelRange.h"
#include "media/image/KPixelFormat.h"

struct KPixelLayout {
  KPixelFormat pixelFormat;  // of an indexed one: the layout of its palette's entries
  KInt32 colorCount = 0;     // channels without the extra one
  KInt32 places[K_MAX_CHANNEL_COUNT] = {};
  KChannelRange ranges[K_MAX_CHANNEL_COUNT] = {};

  KPixelLayout() = default;
  // With the format's own ranges. Reverse: blue stands first; alphaFirst: the extra channel does.
  KPixelLayout(KPixelFormat format, bool reverse, bool alphaFirst);

  KPixelType Type() const { return KPixelFormatGetPixelType(pixelFormat); }
  KExtraChannel Extra() const { return KSampleFormatGetExtraChannel(pixelFormat); }
  bool HasOwnRanges() const;

  // Where a channel of a row begins, and its step from pixel to pixel in values of the channel's width.
  template <class Byte>
  Byte* Channel(Byte* const* arpPlanes, KInt32 channel) const {
    return KSampleFormatIsSeparated(pixelFormat)
               ? arpPlanes[places[channel]]
               : arpPlanes[0] + places[channel] * KSampleFormatGetBytesPerChannel(pixelFormat);
  }
  KInt32 Step() const {
    return KSampleFormatIsSeparated(pixelFormat) ? 1 : KSampleFormatGetChannelCount(pixelFormat);
  }

  bool operator==(const KPixelLayout&) const = default;
};
