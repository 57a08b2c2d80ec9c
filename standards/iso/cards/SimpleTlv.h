// SIMPLE-TLV data objects of smart cards: a tag of one byte, a length and a value. They are written only.

#pragma once

#include "standards/iso/cards/BerTag.h"
#include "standards/iso/common/BdifObject.h"

struct SimpleTlv final : BdifObject {
  SimpleTag tag;
  KBoolean useThreeByteLengthAlways = false;
  KRef<KBuffer> value;  // NULL until it is set

  KResult Write(BdifWriter& io) const override;
  KResult Clone(HKObject* phClone) override;
};
using HSimpleTlv = SimpleTlv*;
K_DECLARE_TYPE(SimpleTlv);

KResult SimpleTlvCreate(SimpleTag tag, KUInt32 flags, HSimpleTlv* phSimpleTlv);
KResult SimpleTlvGetTag(HSimpleTlv hSimpleTlv, SimpleTag* pValue);
KResult SimpleTlvGetLength(HSimpleTlv hSimpleTlv, KSizeType* pValue);
KResult SimpleTlvGetUseThreeByteLengthAlways(HSimpleTlv hSimpleTlv, KBoolean* pValue);
KResult SimpleTlvSetUseThreeByteLengthAlways(HSimpleTlv hSimpleTlv, KBoolean value);
KResult SimpleTlvGetValue(HSimpleTlv hSimpleTlv, HKBuffer* pValue);
KResult SimpleTlvSetValue(HSimpleTlv hSimpleTlv, HKBuffer hValue);
