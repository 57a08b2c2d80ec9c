#include "media/formats/tiff/TiffDirectory.h"

#include <algorithm>

#include "core/object/KError.h"
#include "core/object/KKeyValuePair.h"
#include "core/object/KType.h"
#include "core/services/lists/KList.h"
#include "media/formats/KOrientation.h"
#include "media/formats/tiff/TiffEntry.h"

namespace {

struct Directory {
  TiffInfo& info;
  TiffTags& tags;
  bool isForPixels;
  KUInt64 room = 0;  // for values, however often the entries lead to the same ones
  bool hasNewSubfileType = false;

  KResult Check(bool isValid, const std::u16string& message) const {
    return isValid || !isForPixels ? KResult(0) : KErrorReportN(keFormat, message);
  }
};

// ---- What is done with the values of a tag; without any, the array is NULL ----

template <class V>
KResult GetValue(HKArray hValues, KInt32 index, V* pValue) {
  return KArrayGetValue(hValues, index, KTypeLink<V>::typeOf, KAttributes::None, nullptr, pValue, sizeof(V));
}

KResult GetNumbers(HKArray hValues, KListOf<KUInt32>& numbers) {
  if (!hValues) return 0;
  K_TRY(numbers.SetCount(hValues->valuesLength));
  return KValueToArrayOf(hValues, KAttributes::None, nullptr, numbers.begin(), numbers.count);
}

template <class V>
V& FieldOf(Directory& directory, V TiffTags::*field) {
  return directory.tags.*field;
}
template <class V>
V& FieldOf(Directory& directory, V KImageInfo::*field) {
  return directory.info.*field;
}

template <auto field>
KResult Take(Directory& directory, HKArray hValues) {  // the first value, or all where the field has room
  if (!hValues) return 0;
  auto& value = FieldOf(directory, field);
  using V = std::remove_reference_t<decltype(value)>;
  if constexpr (std::is_same_v<V, KRef<KArray>>) {
    value = hValues;
    return 0;
  } else if constexpr (std::is_enum_v<V>) {  // some values have no name
    KInt32 number;
    K_TRY(GetValue(hValues, 0, &number));
    value = V(number);
    return 0;
  } else {
    return GetValue(hValues, 0, &value);
  }
}

KResult TakeNewSubfileType(Directory& directory, HKArray hValues) {
  directory.hasNewSubfileType = true;
  return Take<&TiffTags::subfileType>(directory, hValues);
}

KResult TakeSubfileType(Directory& directory, HKArray hValues) {
  constexpr TiffSubfileType types[] = {TiffSubfileType::None, TiffSubfileType::ReducedResolution,
                                       TiffSubfileType::Page};  // numbered from 1
  if (!hValues || directory.hasNewSubfileType) return 0;
  KInt32 number;
  K_TRY(GetValue(hValues, 0, &number));
  if (number >= 1 && number <= 3) directory.tags.subfileType = types[number - 1];
  return 0;
}

KResult TakeOrientation(Directory& directory, HKArray hValues) {
  K_TRY(Take<&TiffTags::orientation>(directory, hValues));
  directory.info.transform = KTransformOfOrientation(KUInt32(directory.tags.orientation));
  return 0;
}

KResult TakePageNumber(Directory& directory, HKArray hValues) {
  if (!hValues || hValues->valuesLength < 2) return 0;
  K_TRY(GetValue(hValues, 0, &directory.tags.pageNumber));
  return GetValue(hValues, 1, &directory.tags.numberOfPages);
}

// ---- Samples ----

KResult TakeBitsPerSample(Directory& directory, HKArray hValues) {
  KListOf<KUInt32> bitCounts;
  KListOf<TiffSampleInfo> samples;
  K_TRY(GetNumbers(hValues, bitCounts));
  for (const KUInt32 bitCount : bitCounts) K_TRY(samples.Add({.bitCount = bitCount}));
  K_TRY(directory.tags.SetSamples(samples.Span()));
  K_TRY(directory.Check(samples.count > 0, u"Invalid TIFF BitsPerSample count"));
  return directory.Check(std::ranges::count(bitCounts, 0u) == 0, u"Invalid TIFF BitsPerSample value");
}

KResult CheckSamplesPerPixel(Directory& directory, HKArray hValues) {
  if (!hValues) return 0;
  KUInt32 count;
  K_TRY(GetValue(hValues, 0, &count));
  return directory.Check(count == directory.tags.Samples().size(),
                         u"SamplesPerPixel value does not match SampleCount");
}

KResult TakeExtraSamples(Directory& directory, HKArray hValues) {
  KListOf<KUInt32> types;
  K_TRY(GetNumbers(hValues, types));
  directory.tags.extraSamples = types.count;
  const auto samples = directory.tags.Samples();
  if (KSizeType(types.count) > samples.size())
    return directory.Check(false, u"Invalid TIFF ExtraSamples value");
  for (KInt32 i = 0; i < types.count; i++)
    samples[samples.size() - types.count + i].extraType = TiffExtraSampleType(types[i]);
  return 0;
}

KResult TakeSampleFormat(Directory& directory, HKArray hValues) {
  KListOf<KUInt32> formats;
  K_TRY(GetNumbers(hValues, formats));
  const auto samples = directory.tags.Samples();
  for (KSizeType i = 0; i < samples.size() && i < KSizeType(formats.count); i++)
    samples[i].format = TiffSampleFormat(formats[i]);
  return directory.Check(KSizeType(formats.count) == samples.size(),
                         u"TIFF SampleFormat count is not equal to sample count");
}

// ---- Strips and tiles ----

std::u16string NameOf(TiffDataOrganization organization, const std::u16string& what) {
  return (organization == TiffDataOrganization::Strips ? u"Strip" : u"Tile") + what;
}

template <TiffDataOrganization organization>
KResult TakeOffsets(Directory& directory, HKArray hValues) {
  KListOf<KUInt32> offsets;
  KListOf<TiffDataPartInfo> parts;
  K_TRY(GetNumbers(hValues, offsets));
  for (const KUInt32 offset : offsets) K_TRY(parts.Add({.offset = offset}));
  K_TRY(directory.tags.SetDataParts(parts.Span()));
  directory.tags.dataOrganization = organization;
  const std::u16string name = NameOf(organization, u"Offsets");
  K_TRY(directory.Check(parts.count > 0, u"Invalid TIFF " + name + u" count"));
  return directory.Check(std::ranges::count(offsets, 0u) == 0, u"Invalid TIFF " + name + u" value");
}

template <TiffDataOrganization organization>
KResult TakeByteCounts(Directory& directory, HKArray hValues) {
  KListOf<KUInt32> byteCounts;
  K_TRY(GetNumbers(hValues, byteCounts));
  const auto parts = directory.tags.DataParts();
  const std::u16string name = NameOf(organization, u"ByteCounts"), offsets = NameOf(organization, u"Offsets");
  K_TRY(directory.Check(!parts.empty() && directory.tags.dataOrganization == organization,
                        u"TIFF " + name + u" without " + offsets));
  K_TRY(directory.Check(KSizeType(byteCounts.count) == parts.size(),
                        u"TIFF " + name + u" count is not equal " + offsets + u" count"));
  for (KSizeType i = 0; i < parts.size() && i < KSizeType(byteCounts.count); i++)
    parts[i].byteCount = byteCounts[i];
  return directory.Check(std::ranges::count(byteCounts, 0u) == 0, u"Invalid TIFF " + name + u" value");
}

// ---- The tags that are known ----

struct Tag {
  KUInt16 number;
  KResult (*take)(Directory& directory, HKArray hValues);
  bool isText = false;
  bool (*isValid)(const TiffInfo& info) = nullptr;  // afterwards
  const KWChar* refusal = nullptr;
};

constexpr bool IsTileSize(KUInt32 value) { return value != 0 && value % 16 == 0; }

constexpr Tag knownTags[] = {
    {254, TakeNewSubfileType},
    {255, TakeSubfileType},
    {256, Take<&KImageInfo::width>, false, [](const TiffInfo& info) { return info.width != 0; },
     u"Invalid TIFF image width"},
    {257, Take<&KImageInfo::height>, false, [](const TiffInfo& info) { return info.height != 0; },
     u"Invalid TIFF image length"},
    {258, TakeBitsPerSample},
    {259, Take<&TiffTags::compression>},
    {262, Take<&TiffTags::photometricInterpretation>},
    {263, Take<&TiffTags::thresholding>},
    {264, Take<&TiffTags::cellWidth>},
    {265, Take<&TiffTags::cellHeight>},
    {266, Take<&TiffTags::fillOrder>},
    {269, Take<&TiffTags::documentName>, true},
    {270, Take<&TiffTags::imageDescription>, true},
    {271, Take<&TiffTags::make>, true},
    {272, Take<&TiffTags::model>, true},
    {273, TakeOffsets<TiffDataOrganization::Strips>},
    {274, TakeOrientation, false, [](const TiffInfo& info) { return KUInt32(info.tags.orientation) < 9; },
     u"Invalid TIFF Orientation value"},
    {277, CheckSamplesPerPixel},
    {278, Take<&TiffTags::rowsPerStrip>, false,
     [](const TiffInfo& info) { return info.tags.rowsPerStrip != 0; }, u"Invalid TIFF RowsPerStrip value"},
    {279, TakeByteCounts<TiffDataOrganization::Strips>},
    {282, Take<&TiffTags::xResolution>},
    {283, Take<&TiffTags::yResolution>},
    {284, Take<&TiffTags::planarConfiguration>},
    {285, Take<&TiffTags::pageName>, true},
    {286, Take<&TiffTags::xPosition>},
    {287, Take<&TiffTags::yPosition>},
    {292, Take<&TiffTags::t4Options>},
    {293, Take<&TiffTags::t6Options>},
    {296, Take<&TiffTags::resolutionUnit>},
    {297, TakePageNumber},
    {305, Take<&TiffTags::software>, true},
    {306, Take<&TiffTags::dateTime>, true},
    {315, Take<&TiffTags::artist>, true},
    {316, Take<&TiffTags::hostComputer>, true},
    {317, Take<&TiffTags::predictor>},
    {320, Take<&TiffTags::colorMap>},
    {322, Take<&TiffTags::tileWidth>, false,
     [](const TiffInfo& info) { return IsTileSize(info.tags.tileWidth); }, u"Invalid TIFF TileWidth value"},
    {323, Take<&TiffTags::tileHeight>, false,
     [](const TiffInfo& info) { return IsTileSize(info.tags.tileHeight); }, u"Invalid TIFF TileLength value"},
    {324, TakeOffsets<TiffDataOrganization::Tiles>},
    {325, TakeByteCounts<TiffDataOrganization::Tiles>},
    {338, TakeExtraSamples},
    {339, TakeSampleFormat},
    {340, Take<&TiffTags::sMinSampleValue>},
    {341, Take<&TiffTags::sMaxSampleValue>},
    {33432, Take<&TiffTags::copyright>, true},
};

KResult ReadValues(HTiffReader hReader, bool isText, Directory& directory, KRef<KArray>& values) {
  K_TRY(TiffReadEntryValue(hReader, isText, values.Out()));
  const KUInt64 size = values ? values->valuesSize : 0;
  if (size > directory.room) return KErrorReportW(keFormat);
  directory.room -= size;
  return 0;
}

KResult ReadKnownTag(HTiffReader hReader, const Tag& tag, Directory& directory) {
  KRef<KArray> values;
  K_TRY(ReadValues(hReader, tag.isText, directory, values));
  K_TRY(tag.take(directory, values));
  return tag.isValid ? directory.Check(tag.isValid(directory.info), tag.refusal) : KResult(0);
}

KResult ReadUnknownTag(HTiffReader hReader, KUInt16 number, Directory& directory,
                       KListOf<KKeyValuePair>& unknownTags) {
  KRef<KArray> values;
  KKeyValuePair pair;
  K_TRY(ReadValues(hReader, false, directory, values));
  K_TRY(KValueFromUInt16(number, KAttributes::None, pair.key.Out()));
  pair.value = values;
  return unknownTags.Add(pair);
}

}  // namespace

KResult TiffReadDirectory(HTiffReader hReader, KUInt32 flags, KBoolean isForPixels, HTiffInfo hInfo) {
  const HKBinaryReader hEntries = hReader->reader;
  Directory directory{*hInfo, hInfo->tags, isForPixels};
  KInt64 length;
  K_TRY(KStreamGetLength(hReader->stream, &length));
  directory.room = KUInt64(length) * sizeof(HKString);  // each byte may be an empty text
  directory.tags.byteOrder = hEntries->byteOrder;
  const TiffSampleInfo usualSample{.bitCount = 1};
  K_TRY(directory.tags.SetSamples({&usualSample, 1}));
  KListOf<KKeyValuePair> unknownTags;
  KUInt16 count;
  K_TRY(KBinaryReaderReadUInt16(hEntries, &count));
  for (; count > 0; count--) {
    KUInt16 number;
    K_TRY(KBinaryReaderReadUInt16(hEntries, &number));
    const Tag* const pTag = std::ranges::find(knownTags, number, &Tag::number);
    if (pTag != std::end(knownTags))
      K_TRY(ReadKnownTag(hReader, *pTag, directory));
    else if (flags & tiffUnknownTags)
      K_TRY(ReadUnknownTag(hReader, number, directory, unknownTags));
    else
      K_TRY(KBinaryReaderSeek(hEntries, 10, KSeekOrigin::Current));
  }
  if (unknownTags.count == 0) return 0;
  return KValueCreateArray(KKeyValuePairTypeOf, unknownTags.begin(),
                           sizeof(KKeyValuePair) * unknownTags.count, unknownTags.count, KAttributes::None,
                           directory.tags.unknownTags.Out());
}
