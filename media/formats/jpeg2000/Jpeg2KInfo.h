// What a JPEG 2000 file says of itself, and what one is written with.

#pragma once

#include "media/formats/jpeg2000/Jpeg2KLayout.h"
#include "media/image/KImage.h"

struct Jpeg2KInfo final : KImageInfo {
  Jpeg2KHeader header;
  Jpeg2KProfile profile = Jpeg2KProfile::None;
  KSingle ratio = 10;  // of the pixels' size to the file's; without a profile only. Up to 1: lossless

  KResult CopyFrom(HKObject hSrcObject) override;
  KResult FillFromImage(HKImage hImage, KUInt32 flags) override;
};
using HJpeg2KInfo = Jpeg2KInfo*;
K_DECLARE_TYPE(Jpeg2KInfo);

KResult KJpeg2KInfoGetProfile(HJpeg2KInfo hInfo, Jpeg2KProfile* pValue);
KResult KJpeg2KInfoSetProfile(HJpeg2KInfo hInfo, Jpeg2KProfile value);
KResult KJpeg2KInfoGetRatio(HJpeg2KInfo hInfo, KSingle* pValue);
KResult KJpeg2KInfoSetRatio(HJpeg2KInfo hInfo, KSingle value);  // and no profile

KResult Jpeg2KCheckImage(HKImage hImage, Jpeg2KProfile profile);  // whether a file can hold it
