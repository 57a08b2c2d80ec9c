#include "standards/iso/irises/IirEdition.h"

#include "biometrics/model/KBiometricTypes.h"
#include "core/object/KType.h"

K_ENUM_TYPE(IirCaptureDeviceTechnology, .upperName = u"IIR_Capture_Device_Technology")
K_ENUM_TYPE(IirImageFormat, .upperName = u"IIR_Image_Format")
K_ENUM_TYPE(IirImageKind, .upperName = u"IIR_Image_Kind")
K_ENUM_TYPE(IirPreviousCompression, .upperName = u"IIR_Previous_Compression")
K_ENUM_TYPE(IirImageTransformation, .upperName = u"IIR_Image_Transformation")
K_ENUM_TYPE(IirIrisBoundary, .upperName = u"IIR_Iris_Boundary")
K_ENUM_TYPE(IirIrisOcclusionFilling, .upperName = u"IIR_Iris_Occlusion_Filling")
K_ENUM_TYPE(IirIrisOcclusions, .upperName = u"IIR_Iris_Occlusions")

static constexpr BdifCode imageFormats[] = {
    // in 1.0, and in 2.0
    {2, {2, 2}},    {4, {4, -1}},   {6, {6, -1}},   {8, {8, -1}},   {10, {10, -1}},
    {12, {12, -1}}, {14, {14, 10}}, {16, {16, -1}}, {18, {-1, 14}},
};

KResult IirCheckEdition(BdifStandard standard, KVersion version) {
  K_VALID_ENUM(standard);
  K_VALID(version == iir10 || version == iir20, version);
  if (standard == BdifStandard::Ansi && version == iir20)
    return KErrorReportW(keArgument, u"Specified standard and version values are incompatible");
  return 0;
}

BdifCodeTable IirImageFormats(KVersion version) { return {imageFormats, version == iir20}; }

bool IirIsQualityValid(BdifStandard standard, KUInt8 value) {
  if (standard == BdifStandard::Iso) return value <= 100;
  return (value >= 26 && value <= 100) || value == kbqUnknown;
}
