#include "media/formats/jpeg2000/Jpeg2KHeader.h"

#include "core/object/KType.h"
#include "media/formats/jpeg2000/Jpeg2KBoxes.h"

static constexpr KMember mappingFields[] = {
    KFieldOf<&Jpeg2KComponentMapping::index>(u"Index"),
    KFieldOf<&Jpeg2KComponentMapping::mapType>(u"MapType"),
    KFieldOf<&Jpeg2KComponentMapping::paletteColumn>(u"PaletteColumn"),
};
static constexpr KMember definitionFields[] = {
    KFieldOf<&Jpeg2KChannelDefinition::index>(u"Index"),
    KFieldOf<&Jpeg2KChannelDefinition::type>(u"Type"),
    KFieldOf<&Jpeg2KChannelDefinition::association>(u"Association"),
};

K_ENUM_TYPE(Jpeg2KColorspace, .upperName = u"JPEG_2K_Colorspace")
K_ENUM_TYPE(Jpeg2KComponentMapType, .upperName = u"JPEG_2K_Component_Map_Type")
K_ENUM_TYPE(Jpeg2KChannelType, .upperName = u"JPEG_2K_Channel_Type")
K_STRUCT_TYPE(Jpeg2KComponentMapping, .upperName = u"JPEG_2K_Component_Mapping", .fields = mappingFields)
K_STRUCT_TYPE(Jpeg2KChannelDefinition, .upperName = u"JPEG_2K_Channel_Definition", .fields = definitionFields)

KResult Jpeg2KHeader::FillFromPixelFormat(KPixelFormat pixelFormat) {
  const KPixelType pixelType = KPixelFormatGetPixelType(pixelFormat);
  if (pixelType == KPixelType::Undefined) return KErrorReportW(keNotSupported);
  *this = {};
  brand = Jpeg2KBoxType("jp2 ");
  specificationMethod = 1;
  colorspace = pixelType == KPixelType::Rgb ? Jpeg2KColorspace::sRGB : Jpeg2KColorspace::Grayscale;

  const KInt32 channelCount = KSampleFormatGetChannelCount(pixelFormat);
  const bool isSigned = KSampleFormatGetChannelFormat(pixelFormat) == KChannelFormat::SignedInteger;
  const Jpeg2KDepth depth(KSampleFormatGetBitsPerChannel(pixelFormat), isSigned);
  if (KSampleFormatIsIndexed(pixelFormat)) {
    componentCount = 1;
    bitsPerComponent = Jpeg2KDepth(8, false).code;
    paletteColumnBitDepths.assign(channelCount, depth.code);
    for (KInt32 i = 0; i < channelCount; i++)
      componentMappings.push_back({0, Jpeg2KComponentMapType::PaletteMapping, KUInt8(i)});
  } else {
    componentCount = KUInt16(channelCount);
    bitsPerComponent = depth.code;
  }

  const KExtraChannel extraChannel = KSampleFormatGetExtraChannel(pixelFormat);
  if (extraChannel == KExtraChannel::None) return 0;
  const KUInt16 colorCount = KUInt16(channelCount - 1);
  const Jpeg2KChannelType opacity = extraChannel == KExtraChannel::Alpha
                                        ? Jpeg2KChannelType::Opacity
                                        : Jpeg2KChannelType::PremultipliedOpacity;
  for (KUInt16 i = 0; i < colorCount; i++)
    channelDefinitions.push_back({i, Jpeg2KChannelType::Color, KUInt16(i + 1)});
  for (KUInt16 i = 0; i < colorCount; i++)
    channelDefinitions.push_back({colorCount, opacity, KUInt16(i + 1)});
  return 0;
}

Jpeg2KDepth Jpeg2KHeader::GetDepth(const Jpeg2KComponentMapping& channel) const {
  return channel.mapType == Jpeg2KComponentMapType::PaletteMapping
             ? Jpeg2KDepth(paletteColumnBitDepths[channel.paletteColumn])
             : GetComponentDepth(channel.index);
}

std::vector<Jpeg2KComponentMapping> Jpeg2KHeader::GetChannels() const {
  if (!componentMappings.empty()) return componentMappings;
  std::vector<Jpeg2KComponentMapping> channels(componentCount);
  for (KUInt16 i = 0; i < componentCount; i++) channels[i].index = i;
  return channels;
}

KInt32 Jpeg2KHeader::GetDefinedColorCount() const {
  KInt32 count = 0;
  for (const Jpeg2KChannelDefinition& definition : channelDefinitions)
    if (definition.association != Jpeg2KChannelDefinition::nothing)
      count = std::max<KInt32>(count, definition.association);
  return count;
}
