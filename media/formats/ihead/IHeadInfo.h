// What a NIST IHead file says of itself, and what one is written with.

#pragma once

#include "media/formats/ihead/IHeadHeader.h"
#include "media/image/KImage.h"

struct IHeadInfo final : KImageInfo {
  IHeadHeader header;

  KResult Clone(HKObject* phClone) override;
  KResult FillFromImage(HKImage hImage, KUInt32 flags) override;
};
using HIHeadInfo = IHeadInfo*;
K_DECLARE_TYPE(IHeadInfo);

KResult IHeadInfoSetId(HIHeadInfo hInfo, const KText& value);
KResult IHeadInfoSetDateCreated(HIHeadInfo hInfo, const KText& value);
KResult IHeadInfoSetParent(HIHeadInfo hInfo, const KText& value);
KResult IHeadInfoSetParentX(HIHeadInfo hInfo, KUInt32 value);
KResult IHeadInfoSetParentY(HIHeadInfo hInfo, KUInt32 value);

KResult IHeadCheckImage(HKImage hImage);  // whether an IHead file can hold it
