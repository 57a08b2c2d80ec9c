// What a WebP file says of itself, and what one is written with.

#pragma once

#include "media/image/KImage.h"

K_ENUM(WebPInfoPreset, "WEBPP", Default = 0, Picture = 1, Photo = 2, Drawing = 3, Icon = 4, Text = 5);

struct WebPInfo final : KImageInfo {
  KBoolean isLossless = true;
  KSingle quality = 75;  // 0 to 100
  KInt32 method = 4;     // 0 to 6: the more, the slower and smaller
  WebPInfoPreset preset = WebPInfoPreset::Default;

  KResult FillFromImage(HKImage hImage, KUInt32 flags) override;
};
using HWebPInfo = WebPInfo*;
K_DECLARE_TYPE(WebPInfo);

KResult WebPInfoGetIsLossless(HWebPInfo hInfo, KBoolean* pValue);
KResult WebPInfoSetIsLossless(HWebPInfo hInfo, KBoolean value);
KResult WebPInfoGetQuality(HWebPInfo hInfo, KSingle* pValue);
KResult WebPInfoSetQuality(HWebPInfo hInfo, KSingle value);
KResult WebPInfoGetMethod(HWebPInfo hInfo, KInt32* pValue);
KResult WebPInfoSetMethod(HWebPInfo hInfo, KInt32 value);
KResult WebPInfoGetPreset(HWebPInfo hInfo, WebPInfoPreset* pValue);
KResult WebPInfoSetPreset(HWebPInfo hInfo, WebPInfoPreset value);  // none for icons and text

KResult WebPCheckInfo(const WebPInfo& info);
KResult WebPCheckImage(HKImage hImage);  // whether a WebP file can hold it
