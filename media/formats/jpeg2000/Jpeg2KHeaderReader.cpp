#include "media/formats/jpeg2000/Jpeg2KHeaderReader.h"

#include <lcms2.h>

#include <algorithm>
#include <bitset>

namespace {

using Boxes = Jpeg2KBoxReader;

KResult Refuse(const KWChar* message) { return KErrorReportW(keFormat, message); }

KResult ReadFileType(Boxes& boxes, Jpeg2KHeader& header) {
  KUInt32 type;
  K_TRY(boxes.Begin(&type));
  if (type != Jpeg2KBoxType("ftyp")) return Refuse(u"Expected JP2 FTYP box");
  K_TRY(boxes.Read(&header.brand, &header.minorVersion));
  while (boxes.Left() > 0) K_TRY(boxes.Read(&header.compatibilities.emplace_back()));
  if (std::ranges::count(header.compatibilities, Jpeg2KBoxType("jp2 ")) == 0)
    return KErrorReportW(keNotSupported, u"Incompatible version of JP2 file");
  return boxes.End();
}

KResult ReadImageHeader(Boxes& boxes, Jpeg2KHeader& header, KUInt32* pWidth, KUInt32* pHeight) {
  KUInt32 type;
  K_TRY(boxes.Begin(&type));
  if (type != Jpeg2KBoxType("ihdr")) return Refuse(u"Expected JP2 IHDR box");
  KUInt8 isUnknown;
  K_TRY(boxes.Read(pHeight, pWidth, &header.componentCount));
  if (header.componentCount < 1 || header.componentCount > 16384)
    return Refuse(u"JP2 IHDR.NC field value is out of range");
  K_TRY(boxes.Read(&header.bitsPerComponent));
  if (header.bitsPerComponent != Jpeg2KDepth::varies && !Jpeg2KDepth(header.bitsPerComponent).IsValid())
    return Refuse(u"JP2 IHDR.BPC field value is invalid");
  K_TRY(boxes.Read(&header.compressionType));
  if (header.compressionType != 7) return Refuse(u"JP2 IHDR.C field value is invalid");
  K_TRY(boxes.Read(&isUnknown));
  if (isUnknown > 1) return Refuse(u"JP2 IHDR.C Unk field values is invalid");
  header.unknownColorspace = isUnknown;
  K_TRY(boxes.Read(&header.intellectualProperty));
  if (header.intellectualProperty > 1) return Refuse(u"JP2 IHDR.IPR field value is invalid");
  return boxes.End();
}

// ---- The boxes of which there is one at most ----

bool AreValidDepths(const std::vector<KUInt8>& depths) {
  return std::ranges::all_of(depths, [](KUInt8 depth) { return Jpeg2KDepth(depth).IsValid(); });
}

KResult ReadDepths(Boxes& boxes, Jpeg2KHeader& header) {
  header.bitsPerComponents.resize(header.componentCount);
  K_TRY(boxes.ReadBytes(header.bitsPerComponents.data(), header.componentCount));
  return AreValidDepths(header.bitsPerComponents) ? KResult(0) : Refuse(u"One of JP2 BPC fields is invalid");
}

KResult ReadProfile(Boxes& boxes, Jpeg2KColorspace* pColorspace) {
  KRef<KBuffer> bytes;
  K_TRY(boxes.ReadRest(bytes.Out()));
  const cmsHPROFILE profile = cmsOpenProfileFromMem(bytes->ptr, cmsUInt32Number(bytes->size));
  if (!profile) return Refuse(u"Embedded JP2 ICC profile is invalid");
  const cmsColorSpaceSignature signature = cmsGetColorSpace(profile);
  cmsCloseProfile(profile);
  *pColorspace = signature == cmsSigGrayData  ? Jpeg2KColorspace::Grayscale
                 : signature == cmsSigRgbData ? Jpeg2KColorspace::sRGB
                                              : Jpeg2KColorspace::Unknown;
  return 0;
}

KResult ReadColorspace(Boxes& boxes, Jpeg2KHeader& header) {
  constexpr KUInt8 isEnumerated = 1, isProfile = 2;
  KUInt8 precedence, approximation;
  K_TRY(boxes.Read(&header.specificationMethod, &precedence, &approximation));
  if (header.specificationMethod == isProfile) return ReadProfile(boxes, &header.colorspace);
  if (header.specificationMethod != isEnumerated) {
    KRef<KBuffer> unknown;
    return boxes.ReadRest(unknown.Out());
  }
  KUInt32 colorspace;
  K_TRY(boxes.Read(&colorspace));
  header.colorspace = Jpeg2KColorspace(colorspace);
  return colorspace != 0 && KEnumIsValid(header.colorspace)
             ? KResult(0)
             : Refuse(u"JP2 COLR.EnumCS field value is out of range");
}

KResult ReadPaletteValue(Boxes& boxes, Jpeg2KDepth depth, KInt32* pValue) {
  KUInt8 bytes[4];
  const KUInt32 size = KUInt32(depth.Bits() + 7) / 8;
  if (size > sizeof bytes)
    return KErrorReportW(keNotSupported, u"More than 32 bits per palette entry are not supported in JP2");
  K_TRY(boxes.ReadBytes(bytes, size));
  KUInt32 value = 0;
  for (KUInt32 i = 0; i < size; i++) value = value << 8 | bytes[i];
  const KInt32 unused = 32 - depth.Bits();
  value <<= unused;
  *pValue = depth.IsSigned() ? KInt32(value) >> unused : KInt32(value >> unused);
  return 0;
}

KResult ReadPalette(Boxes& boxes, Jpeg2KHeader& header) {
  KUInt16 entryCount;
  KUInt8 columnCount;
  K_TRY(boxes.Read(&entryCount));
  if (entryCount < 1 || entryCount > 1024) return Refuse(u"JP2 PCLR.NE field value is out of range");
  K_TRY(boxes.Read(&columnCount));
  if (columnCount < 1) return Refuse(u"JP2 PCLR.NPC field value is out of range");
  header.paletteEntryCount = entryCount;
  header.paletteColumnBitDepths.resize(columnCount);
  K_TRY(boxes.ReadBytes(header.paletteColumnBitDepths.data(), columnCount));
  if (!AreValidDepths(header.paletteColumnBitDepths))
    return Refuse(u"One of JP2 PCLR.Bi fields contains invalid value");
  for (KInt32 i = 0; i < entryCount; i++)
    for (const KUInt8 depth : header.paletteColumnBitDepths)
      K_TRY(ReadPaletteValue(boxes, Jpeg2KDepth(depth), &header.paletteValues.emplace_back()));
  return 0;
}

KResult ReadMappings(Boxes& boxes, Jpeg2KHeader& header) {
  constexpr KUInt32 entrySize = 4;
  if (boxes.Left() < entrySize) return Refuse(u"JP2 CMAP box is empty");
  while (boxes.Left() >= entrySize) {
    Jpeg2KComponentMapping& mapping = header.componentMappings.emplace_back();
    KUInt8 type;
    K_TRY(boxes.Read(&mapping.index, &type, &mapping.paletteColumn));
    if (mapping.index >= header.componentCount)
      return Refuse(u"One of JP2 CMAP.CMPi field values is out of range");
    if (type > 1) return Refuse(u"One of JP2 CMAP.MTYPi fields contains invalid value");
    mapping.mapType = Jpeg2KComponentMapType(type);
    if (mapping.mapType == Jpeg2KComponentMapType::DirectUse && mapping.paletteColumn != 0)
      return Refuse(u"One of JP2 CMAP.PCOLi fields contains non-zero value");
  }
  return 0;
}

class DefinitionCheck {  // of one channel definition beside those before it
 public:
  KResult Add(const Jpeg2KChannelDefinition& definition) {
    const KUInt16 association = definition.association;
    const bool isWhole = association == Jpeg2KChannelDefinition::wholeImage,
               isNothing = association == Jpeg2KChannelDefinition::nothing;
    if (!KEnumIsValid(definition.type)) return Refuse(u"One of JP2 CDEF.TYPi fields contains invalid value");
    if (definition.type == Jpeg2KChannelType::Color && (isWhole || isNothing))
      return Refuse(
          u"One of JP2 CDEFi fields specifies color channel with association to whole image or no "
          u"association");
    if (definition.IsOpacity() && isNothing)
      return Refuse(u"One of JP2 CDEFi fields specifies opacity channel with no association");
    if (definition.type == Jpeg2KChannelType::Unspecified && !isNothing)
      return Refuse(u"One of JP2 CDEFi fields specifies unspecified channel with association");

    const KSizeType type = std::min(KSizeType(definition.type), std::size(seen) - 1);
    if (seen[type].test(association))
      return Refuse(u"Two of JP2 CDEFi fields specifies same channel type and association");
    seen[type].set(association);
    if (!definition.IsOpacity()) return 0;
    if (opacities.test(association) || opacities.test(Jpeg2KChannelDefinition::wholeImage) ||
        (isWhole && opacities.any()))
      return Refuse(u"Two of JP2 CDEFi fields specifies different opacity for the same association");
    opacities.set(association);
    return 0;
  }

  KResult CheckColors(KInt32 colorCount) const {
    if (colorCount == 0) return Refuse(u"JP2 CDEFi fields do not specify accosiation for any color");
    return KInt32(seen[0].count()) < colorCount
               ? Refuse(u"JP2 CDEFi fields do not specify accosiations for all colors")
               : KResult(0);
  }

 private:
  std::bitset<65536> seen[4], opacities;  // the associations of each type, and of both kinds of opacity
};

KResult ReadDefinitions(Boxes& boxes, Jpeg2KHeader& header) {
  KUInt16 count;
  K_TRY(boxes.Read(&count));
  if (count == 0) return Refuse(u"JP2 CDEF.N value is invalid");
  DefinitionCheck check;
  for (KInt32 i = 0; i < count; i++) {
    Jpeg2KChannelDefinition& definition = header.channelDefinitions.emplace_back();
    KUInt16 type;
    K_TRY(boxes.Read(&definition.index, &type, &definition.association));
    definition.type = Jpeg2KChannelType(type);
    K_TRY(check.Add(definition));
  }
  return check.CheckColors(header.GetDefinedColorCount());
}

KResult ReadResolutions(Boxes& boxes, Jpeg2KHeader& header) {
  struct {
    KUInt32 type;
    Jpeg2KResolution* pResolution;
    const KWChar* repeated;
    bool isRead = false;
  } known[] = {
      {Jpeg2KBoxType("resc"), &header.captureResolution,
       u"More than one Capture Resolution box inside a JP2 Resolution box"},
      {Jpeg2KBoxType("resd"), &header.displayResolution,
       u"More than one Default Display Resolution box inside a JP2 Resolution box"},
  };
  if (boxes.Left() == 0)
    return Refuse(
        u"Neither Capture Resolution nor Default Display Resolution box found inside JP2 Resolution box");
  while (boxes.Left() > 0) {
    KUInt32 type;
    K_TRY(boxes.Begin(&type));
    const auto box =
        std::ranges::find_if(known, [=](const auto& candidate) { return candidate.type == type; });
    if (box == std::end(known)) return Refuse(u"Expected JP2 RESC or RESD box");
    if (std::exchange(box->isRead, true)) return Refuse(box->repeated);
    Jpeg2KResolution& r = *box->pResolution;
    K_TRY(boxes.Read(&r.vertNumerator, &r.vertDenominator, &r.horzNumerator, &r.horzDenominator,
                     &r.vertExponent, &r.horzExponent));
    K_TRY(boxes.End());
  }
  return 0;
}

struct SubBox {
  KUInt32 type;
  KResult (*read)(Boxes& boxes, Jpeg2KHeader& header);
  const KWChar* repeated;  // NULL: only the first one counts
};
constexpr SubBox subBoxes[] = {
    {Jpeg2KBoxType("colr"), ReadColorspace, nullptr},
    {Jpeg2KBoxType("bpcc"), ReadDepths, u"More than one Bits Per Component box inside a JP2 Header box"},
    {Jpeg2KBoxType("pclr"), ReadPalette, u"More than one Palette box inside a JP2 Header box"},
    {Jpeg2KBoxType("cmap"), ReadMappings, u"More than one Component Mapping box inside a JP2 Header box"},
    {Jpeg2KBoxType("cdef"), ReadDefinitions, u"More than one Channel Definition box inside a JP2 Header box"},
    {Jpeg2KBoxType("res "), ReadResolutions, u"More than one Resolution box inside a JP2 Header box"},
};

KResult ReadSubBoxes(Boxes& boxes, Jpeg2KHeader& header) {
  bool areRead[std::size(subBoxes)] = {};
  while (boxes.Left() > 0) {
    KUInt32 type;
    K_TRY(boxes.Begin(&type));
    const SubBox* pBox = std::ranges::find(subBoxes, type, &SubBox::type);
    const bool isKnown = pBox != std::end(subBoxes);
    const bool isRepeated = isKnown && std::exchange(areRead[pBox - subBoxes], true);
    if (isRepeated && pBox->repeated) return Refuse(pBox->repeated);
    if (!isKnown || isRepeated) {
      K_TRY(boxes.Skip());
      continue;
    }
    K_TRY(pBox->read(boxes, header));
    K_TRY(boxes.End());
  }
  if (!areRead[0]) return Refuse(u"JP2 Color specification box not found inside a JP2 Header box");
  return 0;
}

// ---- What the boxes say together ----

KResult CheckMappings(const Jpeg2KHeader& header) {
  if (header.paletteEntryCount > 0 && header.componentMappings.empty())
    return Refuse(
        u"As the JP2 Header box contains a Palette box, it must also contain a Component Mapping box");
  for (const Jpeg2KComponentMapping& mapping : header.componentMappings) {
    if (mapping.mapType == Jpeg2KComponentMapType::DirectUse) continue;
    if (header.paletteEntryCount == 0) return Refuse(u"JP2 CMAP.MTYPi uses palette but it is not present");
    if (mapping.paletteColumn >= header.paletteColumnBitDepths.size())
      return Refuse(u"One of JP2 CMAP.PCOLi field values is out of range");
    if (header.GetComponentDepth(mapping.index).IsSigned())
      return Refuse(u"One of JP2 CMAP field specifies palette mapping channel from signed component");
  }
  return 0;
}

KResult CheckChannels(const Jpeg2KHeader& header) {
  const auto channels = header.GetChannels();
  KSizeType colorCount = channels.size();
  for (const Jpeg2KChannelDefinition& definition : header.channelDefinitions) {
    if (definition.index >= channels.size())
      return Refuse(u"One of JP2 CDEF.CNi field values is out of range");
    if (definition.IsOpacity() && header.GetDepth(channels[definition.index]).IsSigned())
      return Refuse(u"One of JP2 CDEFi field specifies opacity channel with signed component");
  }
  const KPixelType pixelType = Jpeg2KPixelTypeOf(header.colorspace);
  if (pixelType == KPixelType::Undefined) return 0;
  const KSizeType expected = Jpeg2KColorCountOf(pixelType);
  const bool isDefined = !header.channelDefinitions.empty();
  if (isDefined) colorCount = header.GetDefinedColorCount();
  return colorCount == expected || (!isDefined && colorCount == expected + 1)
             ? KResult(0)
             : KErrorReportW(
                   keNotSupported,
                   u"JP2 Header box specifies color channels for not the same number of channels than "
                   u"it is in the color space");
}

KResult CheckTogether(const Jpeg2KHeader& header) {
  const bool mustVary = header.bitsPerComponent == Jpeg2KDepth::varies;
  if (mustVary && header.bitsPerComponents.empty())
    return Refuse(u"JP2 Bits Per Component box not found inside a JP2 Header box");
  if (!mustVary && !header.bitsPerComponents.empty())
    return Refuse(u"Unexpected JP2 Bits Per Component box found inside a JP2 Header box");
  K_TRY(CheckMappings(header));
  return CheckChannels(header);
}

}  // namespace

KResult Jpeg2KReadHeader(Jpeg2KBoxReader& boxes, Jpeg2KHeader* pHeader, KUInt32* pWidth, KUInt32* pHeight) {
  K_TRY(ReadFileType(boxes, *pHeader));
  for (;;) {
    KUInt32 type;
    K_TRY(boxes.Begin(&type));
    if (type == Jpeg2KBoxType("jp2c")) return Refuse(u"Expected JP2 JP2H box");
    if (type == Jpeg2KBoxType("jp2h")) break;
    K_TRY(boxes.Skip());
  }
  K_TRY(ReadImageHeader(boxes, *pHeader, pWidth, pHeight));
  K_TRY(ReadSubBoxes(boxes, *pHeader));
  K_TRY(CheckTogether(*pHeader));
  return boxes.End();
}
