#include "media/formats/tiff/TiffInfo.h"

#include "core/object/KType.h"
#include "media/formats/KHeaderField.h"
#include "media/formats/tiff/TiffReader.h"

template <auto field>
static constexpr KMember FieldOf(const KWChar* name) {
  return KHeaderFieldOf<&TiffInfo::tags, field>(name);
}

static constexpr KMember properties[] = {
    FieldOf<&TiffTags::byteOrder>(u"ByteOrder"),
    FieldOf<&TiffTags::subfileType>(u"SubfileType"),
    FieldOf<&TiffTags::sampleInfos>(u"SampleInfos"),
    FieldOf<&TiffTags::samplesPerPixel>(u"SamplesPerPixel"),
    FieldOf<&TiffTags::extraSamples>(u"ExtraSamples"),
    FieldOf<&TiffTags::compression>(u"Compression"),
    FieldOf<&TiffTags::photometricInterpretation>(u"PhotometricInterpretation"),
    FieldOf<&TiffTags::thresholding>(u"Thresholding"),
    FieldOf<&TiffTags::cellWidth>(u"CellWidth"),
    FieldOf<&TiffTags::cellHeight>(u"CellHeight"),
    FieldOf<&TiffTags::fillOrder>(u"FillOrder"),
    FieldOf<&TiffTags::documentName>(u"DocumentName"),
    FieldOf<&TiffTags::imageDescription>(u"ImageDescription"),
    FieldOf<&TiffTags::make>(u"Make"),
    FieldOf<&TiffTags::model>(u"Model"),
    FieldOf<&TiffTags::dataOrganization>(u"DataOrganization"),
    FieldOf<&TiffTags::dataPartInfos>(u"DataPartInfos"),
    FieldOf<&TiffTags::dataPartCount>(u"DataPartCount"),
    FieldOf<&TiffTags::orientation>(u"Orientation"),
    FieldOf<&TiffTags::rowsPerStrip>(u"RowsPerStrip"),
    FieldOf<&TiffTags::xResolution>(u"XResolution"),
    FieldOf<&TiffTags::yResolution>(u"YResolution"),
    FieldOf<&TiffTags::planarConfiguration>(u"PlanarConfiguration"),
    FieldOf<&TiffTags::pageName>(u"PageName"),
    FieldOf<&TiffTags::xPosition>(u"XPosition"),
    FieldOf<&TiffTags::yPosition>(u"YPosition"),
    FieldOf<&TiffTags::t4Options>(u"T4Options"),
    FieldOf<&TiffTags::t6Options>(u"T6Options"),
    FieldOf<&TiffTags::resolutionUnit>(u"ResolutionUnit"),
    FieldOf<&TiffTags::pageNumber>(u"PageNumber"),
    FieldOf<&TiffTags::numberOfPages>(u"NumberOfPages"),
    FieldOf<&TiffTags::software>(u"Software"),
    FieldOf<&TiffTags::dateTime>(u"DateTime"),
    FieldOf<&TiffTags::artist>(u"Artist"),
    FieldOf<&TiffTags::hostComputer>(u"HostComputer"),
    FieldOf<&TiffTags::predictor>(u"Predictor"),
    FieldOf<&TiffTags::colorMap>(u"ColorMap"),
    FieldOf<&TiffTags::tileWidth>(u"TileWidth"),
    FieldOf<&TiffTags::tileHeight>(u"TileHeight"),
    FieldOf<&TiffTags::tilesHorz>(u"TilesHorz"),
    FieldOf<&TiffTags::tilesVert>(u"TilesVert"),
    FieldOf<&TiffTags::sMinSampleValue>(u"SMinSampleValue"),
    FieldOf<&TiffTags::sMaxSampleValue>(u"SMaxSampleValue"),
    FieldOf<&TiffTags::copyright>(u"Copyright"),
    FieldOf<&TiffTags::unknownTags>(u"UnknownTags"),
};

K_OBJECT_TYPE(TiffInfo, KImageInfo, .upperName = u"TIFF_Info", .properties = properties)

KResult KImageFormatCreateTiff(HKImageFormat* phImageFormat) {
  using namespace std::string_view_literals;
  static constexpr KImageSignature signatures[] = {{.bytes = "II\x2A\0"sv}, {.bytes = "MM\0\x2A"sv}};
  return KImageFormatCreate(
      {
          .infoTypeOf = TiffInfoTypeOf,
          .readerTypeOf = TiffReaderTypeOf,
          .name = u"TIFF",
          .defaultFileExtension = u"tif",
          .defaultInternetMediaType = u"image/tiff",
          .fileFilter = u"*.tif;*.tiff",
          .internetMediaType = u"image/tiff;image/tif;image/x-tiff;image/x-tif;"
                               u"application/tiff;application/tif;application/x-tiff;application/x-tif",
          .signatures = signatures,
          .hasManyImages = true,
      },
      phImageFormat);
}

KResult TiffInfo::Init() {
  const TiffSampleInfo sample;
  return tags.SetSamples({&sample, 1});
}

KResult TiffInfo::Clone(HKObject* phClone) {
  K_TRY(KImageInfo::Clone(phClone));
  static_cast<HTiffInfo>(*phClone)->tags = tags;
  return 0;
}
