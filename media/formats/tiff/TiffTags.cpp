#include "media/formats/tiff/TiffTags.h"

#include "core/object/KType.h"

K_ENUM_TYPE(TiffCompression, .upperName = u"TIFF_Compression")
K_ENUM_TYPE(TiffDataOrganization, .upperName = u"TIFF_Data_Organization")
K_ENUM_TYPE(TiffExtraSampleType, .upperName = u"TIFF_Extra_Sample_Type")
K_ENUM_TYPE(TiffFillOrder, .upperName = u"TIFF_Fill_Order")
K_ENUM_TYPE(TiffOrientation, .upperName = u"TIFF_Orientation")
K_ENUM_TYPE(TiffPhotometricInterpretation, .upperName = u"TIFF_Photometric_Interpretation")
K_ENUM_TYPE(TiffPlanarConfiguration, .upperName = u"TIFF_Planar_Configuration")
K_ENUM_TYPE(TiffPredictor, .upperName = u"TIFF_Predictor")
K_ENUM_TYPE(TiffSampleFormat, .upperName = u"TIFF_Sample_Format")
K_ENUM_TYPE(TiffSubfileType, .upperName = u"TIFF_Subfile_Type")
K_ENUM_TYPE(TiffThresholding, .upperName = u"TIFF_Thresholding")

static constexpr KMember sampleFields[] = {KFieldOf<&TiffSampleInfo::bitCount>(u"BitCount"),
                                           KFieldOf<&TiffSampleInfo::format>(u"Format"),
                                           KFieldOf<&TiffSampleInfo::extraType>(u"ExtraType")};
static constexpr KMember partFields[] = {KFieldOf<&TiffDataPartInfo::offset>(u"Offset"),
                                         KFieldOf<&TiffDataPartInfo::byteCount>(u"ByteCount")};

K_STRUCT_TYPE(TiffSampleInfo, .upperName = u"TIFF_Sample_Info", .fields = sampleFields)
K_STRUCT_TYPE(TiffDataPartInfo, .upperName = u"TIFF_Data_Part_Info", .fields = partFields)

template <class T>
static KResult SetArray(std::span<const T> values, KRef<KArray>& array, KInt32& count) {
  count = KInt32(values.size());
  return KValueCreateArray(KTypeLink<T>::typeOf, values.data(), values.size_bytes(), count, KAttributes::None,
                           array.Out());
}

KResult TiffTags::SetSamples(std::span<const TiffSampleInfo> samples) {
  return SetArray(samples, sampleInfos, samplesPerPixel);
}

KResult TiffTags::SetDataParts(std::span<const TiffDataPartInfo> parts) {
  return SetArray(parts, dataPartInfos, dataPartCount);
}
