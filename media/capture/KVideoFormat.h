// The format of a stream of pictures.

#pragma once

#include "core/object/KRational.h"
#include "media/capture/KMediaFormat.h"

K_ENUM(KVideoInterlaceMode, "KVIM", Unknown = 0, Interlaced = 1, Progressive = 2);

struct KVideoFormat final : KMediaFormat {
  KUInt32 width = 0, height = 0;
  KSSizeType stride = 0;  // bytes from row to row as the source tells them; 0: it doesn't
  KURational frameRate;   // a second
  KVideoInterlaceMode interlaceMode = KVideoInterlaceMode::Unknown;
  KURational pixelAspectRatio;

  KVideoFormat() { mediaType = KMediaType::Video; }
  KResult CopyFrom(HKObject hSrcObject) override;
  KResult IsCompatibleWith(HKMediaFormat hOtherFormat, bool exact, KBoolean* pResult) override;
  KResult ToString(HKString hFormat, HKString* phValue) override;  // NV12, 640x480p, 30 fps, 1:1
};
using HKVideoFormat = KVideoFormat*;
K_DECLARE_TYPE(KVideoFormat);

KResult KVideoFormatCreate(HKVideoFormat* phVideoFormat);
KResult KVideoFormatGetWidth(HKVideoFormat hVideoFormat, KUInt32* pValue);
KResult KVideoFormatSetWidth(HKVideoFormat hVideoFormat, KUInt32 value);
KResult KVideoFormatGetHeight(HKVideoFormat hVideoFormat, KUInt32* pValue);
KResult KVideoFormatSetHeight(HKVideoFormat hVideoFormat, KUInt32 value);
KResult KVideoFormatGetStride(HKVideoFormat hVideoFormat, KSSizeType* pValue);
KResult KVideoFormatSetStride(HKVideoFormat hVideoFormat, KSSizeType value);
KResult KVideoFormatGetFrameRate(HKVideoFormat hVideoFormat, KURational* pValue);
KResult KVideoFormatSetFrameRate(HKVideoFormat hVideoFormat, const KURational* pValue);
KResult KVideoFormatGetInterlaceMode(HKVideoFormat hVideoFormat, KVideoInterlaceMode* pValue);
KResult KVideoFormatSetInterlaceMode(HKVideoFormat hVideoFormat, KVideoInterlaceMode value);
KResult KVideoFormatGetPixelAspectRatio(HKVideoFormat hVideoFormat, KURational* pValue);
KResult KVideoFormatSetPixelAspectRatio(HKVideoFormat hVideoFormat, const KURational* pValue);
