// Images as the input of networks: a plane of floats for each channel.

#pragma once

#include "knet/KBlob.h"
#include "media/image/KImage.h"

// [1, channels, height, width] of an 8-bit grey image or a 24-bit RGB one. Each value is (byte + add) *
// scale, and channel k comes to lie in plane order[k]; the order of a grey image may be NULL.
KResult KBlobFromImages(HKImage hImage, KInt32 channelCount, const KInt32* arChannelOrder,
                        const KSingle* arChannelAdd, const KSingle* arChannelScale, HKBlob* phBlob);

struct KNetPadding {  // around an image
  KInt32 left = 0, top = 0, right = 0, bottom = 0;
  KSingle value = 0;
};
// [1, 1, height, width] of an 8-bit grey image with its padding. Each value is byte / scale - offset.
KResult KImageToNetInput(HKImage hImage, const KNetPadding& padding, KSingle scale, KSingle offset,
                         HKBlob* phBlob);

// The image in its colours, from 0 to 1, and in the size of a fourth channel, which a data file has.
KResult KBlobFromImageWithChannel(HKImage hImage, KInt32 width, KInt32 height, const KText& szChannelId,
                                  KUInt16 channelVersion, HKBlob* phBlob);
inline constexpr auto& KBlobFromImageWithMaskChannel = KBlobFromImageWithChannel;
