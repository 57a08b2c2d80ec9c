// What tagged records say of their pictures, field by field: the layouts for their tables, and the rules that
// a new picture must pass.

#pragma once

#include "standards/ansinist/pictures/ANImageCompression.h"
#include "standards/ansinist/records/ANLayout.h"

K_ENUM(ANDeviceMonitoringMode, "ANDMM", Unspecified = 0, Controlled = 1, Assisted = 2, Observed = 3,
       Unattended = 4, Unknown = 255);

// HLL, VLL, SLC, HPS, VPS, CGA, CSP, BPX, SHPS, SVPS, COM and DMM.
extern const ANLayout anHorzLineLength, anVertLineLength, anScaleUnits, anHorzPixelScale, anVertPixelScale,
    anCompressionAlgorithm, anColorSpace, anBitsPerPixel, anScanHorzPixelScale, anScanVertPixelScale,
    anComment, anDeviceMonitoringMode;

struct ANPacking {  // the value of CGA
  ANImageCompressionAlgorithm algorithm = ANImageCompressionAlgorithm::Unspecified;
  KRef<KString> vendorName;
  bool operator==(const ANPacking&) const = default;
};
struct ANFingerScales {  // pixels of pictures of fingers
  KInt32 least, low, usual, latent;
};
extern const ANFingerScales anFingerScales[3];  // for no units, inches and centimetres

KInt32 ANNumberOf(const ANRecord& record, const ANLayout& layout);  // -1: none
bool ANIsLineLength(KInt32 value, KVersion version);
bool ANIsScaleUnits(KInt32 value, const ANContext& context);
KInt32 ANMostScale(KVersion version);
KVersion ANFirstVersionOf(ANImageCompressionAlgorithm algorithm, const ANContext& context, bool takesVendors);
bool ANIsColorSpace(ANImageColorSpace value, const ANContext& context);
bool ANIsDepth(KUInt8 value, const ANContext& context);
