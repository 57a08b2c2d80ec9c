#include "media/formats/jpeg2000/Jpeg2KLayout.h"

#include <algorithm>
#include <bit>
#include <bitset>

#include "core/object/KType.h"

K_ENUM_TYPE(Jpeg2KProfile, .upperName = u"JPEG_2K_Profile")

namespace {

using Channels = std::vector<Jpeg2KComponentMapping>;

KResult Refuse(const KWChar* message) { return KErrorReportW(keNotSupported, message); }

// Opacity must be the same for all colours, for that is what images have.
KResult CheckOpacities(const Jpeg2KHeader& header, const Jpeg2KChannelDefinition& first) {
  std::bitset<65536> associations;
  bool isMixed = false, isOther = false;
  for (const Jpeg2KChannelDefinition& definition : header.channelDefinitions) {
    if (!definition.IsOpacity()) continue;
    associations.set(definition.association);
    isMixed = isMixed || definition.type != first.type;
    isOther = isOther || definition.index != first.index;
  }
  if (associations.test(Jpeg2KChannelDefinition::wholeImage)) return 0;
  if (isMixed) return Refuse(u"Mixed use of opacity and premultiplied opacity channels not supported in JP2");
  if (isOther)
    return Refuse(u"Use of different opacity channel for different colors is not supported in JP2");
  if (KInt32(associations.count()) < header.GetDefinedColorCount())
    return Refuse(u"Opacity information is not specified for all colors in JP2");
  return 0;
}

KResult OrderByDefinitions(const Jpeg2KHeader& header, KPixelType pixelType, Channels* pChannels,
                           KExtraChannel* pExtraChannel) {
  const Channels stored = std::move(*pChannels);
  const auto& definitions = header.channelDefinitions;
  pChannels->assign(header.GetDefinedColorCount(), {});
  for (const Jpeg2KChannelDefinition& definition : definitions)
    if (definition.type == Jpeg2KChannelType::Color)
      (*pChannels)[definition.association - 1] = stored[definition.index];

  const auto opacity = std::ranges::find_if(definitions, &Jpeg2KChannelDefinition::IsOpacity);
  if (opacity == definitions.end()) return 0;
  if (pixelType == KPixelType::Undefined)
    return Refuse(u"Opacity channels are not supported with unspecified color space in JP2");
  K_TRY(CheckOpacities(header, *opacity));
  const bool isPlain = std::ranges::find(definitions, Jpeg2KChannelType::Opacity,
                                         &Jpeg2KChannelDefinition::type) != definitions.end();
  *pExtraChannel = isPlain ? KExtraChannel::Alpha : KExtraChannel::PAlpha;
  pChannels->push_back(stored[opacity->index]);
  return 0;
}

struct Depth {  // that holds the values of all channels
  KInt32 bits = 0;
  bool isSigned = false;
};

Depth FindDepth(const Jpeg2KHeader& header, const Channels& channels) {
  Depth depth;
  bool isUnsigned = false;
  for (const Jpeg2KComponentMapping& channel : channels) {
    const Jpeg2KDepth own = header.GetDepth(channel);
    depth.bits = std::max(depth.bits, own.Bits());
    (own.IsSigned() ? depth.isSigned : isUnsigned) = true;
  }
  depth.bits += depth.isSigned && isUnsigned;
  return depth;
}

bool AreIndices(const Jpeg2KHeader& header, const Channels& channels) {
  return std::ranges::all_of(channels, [&](const Jpeg2KComponentMapping& channel) {
    return channel.mapType == Jpeg2KComponentMapType::PaletteMapping && channel.index == channels[0].index &&
           header.GetComponentDepth(channel.index).Bits() <= 8;
  });
}

}  // namespace

KResult Jpeg2KLayout::Init(const Jpeg2KHeader& header, Jpeg2KProfile profile, KUInt32 flags) {
  KPixelType pixelType = Jpeg2KPixelTypeOf(header.colorspace);
  if (pixelType == KPixelType::Undefined && !(flags & kjpeg2kAllowUnknownColorspace))
    return Refuse(u"Unknown pixel type not supported");
  KExtraChannel extraChannel = KExtraChannel::None;
  channels = header.GetChannels();
  if (!header.channelDefinitions.empty())
    K_TRY(OrderByDefinitions(header, pixelType, &channels, &extraChannel));
  else if (pixelType != KPixelType::Undefined && channels.size() == Jpeg2KColorCountOf(pixelType) + 1)
    extraChannel = KExtraChannel::Alpha;

  Depth depth = FindDepth(header, channels);
  KInt32 bitsPerIndex = 0;
  switch (profile) {
    case Jpeg2KProfile::None:
      if (pixelType == KPixelType::Rgb && AreIndices(header, channels)) bitsPerIndex = 8;
      break;
    case Jpeg2KProfile::Fingerprint_1000_PPI:
    case Jpeg2KProfile::FingerprintLossless:
      pixelType = KPixelType::Grayscale;
      channels.resize(1);
      extraChannel = KExtraChannel::None;
      depth = {8, false};
      break;
    case Jpeg2KProfile::FaceLossy:
    case Jpeg2KProfile::FaceLossless:
      if (extraChannel != KExtraChannel::None) channels.pop_back();
      extraChannel = KExtraChannel::None;
      depth = {depth.bits <= 8 ? 8 : 16, false};
      break;
    default:
      return KErrorReportW(keNotImplemented);
  }
  const KInt32 channelCount = KInt32(channels.size()), bits = KInt32(std::bit_ceil(KUInt32(depth.bits)));
  return KPixelFormatCreate(pixelType, extraChannel, channelCount,
                            depth.isSigned ? KChannelFormat::SignedInteger : KChannelFormat::UnsignedInteger,
                            std::max(bits, 8), bitsPerIndex, channelCount > 1 && bitsPerIndex == 0,
                            &pixelFormat);
}
