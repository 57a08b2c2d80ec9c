#include "standards/iso/cards/SimpleTlv.h"

static constexpr KMember properties[] = {
    KPropertyOf<SimpleTlvGetTag>(u"Tag"),
    KPropertyOf<SimpleTlvGetLength>(u"Length"),
    KPropertyOf<SimpleTlvGetUseThreeByteLengthAlways, SimpleTlvSetUseThreeByteLengthAlways>(
        u"UseThreeByteLengthAlways"),
    KPropertyOf<SimpleTlvGetValue, SimpleTlvSetValue>(u"Value"),
};
static constexpr KMethod constructors[] = {KMethodOf<SimpleTlvCreate>(u"SimpleTlvCreate")};
K_OBJECT_TYPE(SimpleTlv, KObject, .upperName = u"Simple_TLV", .constructors = constructors,
              .properties = properties)

KResult SimpleTlvCreate(SimpleTag tag, KUInt32, HSimpleTlv* phSimpleTlv) {
  K_VALID(SimpleTagIsValid(tag), tag);
  K_NOT_NULL(phSimpleTlv);
  K_TRY(KCreate(phSimpleTlv));
  (*phSimpleTlv)->tag = tag;
  return 0;
}

KResult SimpleTlvGetTag(HSimpleTlv hSimpleTlv, SimpleTag* pValue) { K_GET(hSimpleTlv, tag, pValue); }
KResult SimpleTlvGetLength(HSimpleTlv hSimpleTlv, KSizeType* pValue) {
  K_NOT_NULL(hSimpleTlv);
  return KBufferGetSize(hSimpleTlv->value, pValue);
}
KResult SimpleTlvGetUseThreeByteLengthAlways(HSimpleTlv hSimpleTlv, KBoolean* pValue) {
  K_GET(hSimpleTlv, useThreeByteLengthAlways, pValue);
}
KResult SimpleTlvSetUseThreeByteLengthAlways(HSimpleTlv hSimpleTlv, KBoolean value) {
  K_NOT_NULL(hSimpleTlv);
  return KSet(hSimpleTlv, hSimpleTlv->useThreeByteLengthAlways, value, u"UseThreeByteLengthAlways");
}
KResult SimpleTlvGetValue(HSimpleTlv hSimpleTlv, HKBuffer* pValue) { K_GET(hSimpleTlv, value, pValue); }
KResult SimpleTlvSetValue(HSimpleTlv hSimpleTlv, HKBuffer hValue) {
  K_NOT_NULL(hSimpleTlv);
  K_NOT_NULL(hValue);
  K_ARGUMENT(hValue->size <= 0xFFFF, hValue, keArgument, "size is greater than maximal allowed value");
  return KSet(hSimpleTlv, hSimpleTlv->value, KRef(hValue), u"Value");
}

KResult SimpleTlv::Write(BdifWriter& io) const {
  constexpr KUInt8 longLength = 0xFF;
  KSizeType length;
  K_TRY(KBufferGetSize(value, &length));
  K_TRY(io(tag.value));
  if (useThreeByteLengthAlways || length >= longLength)
    K_TRY(io(longLength, BdifIn<2>(length)));
  else
    K_TRY(io(BdifIn<1>(length)));
  return io.Data(length, value);
}

KResult SimpleTlv::Clone(HKObject* phClone) {
  KRef<SimpleTlv> clone;
  K_TRY(SimpleTlvCreate(tag, 0, clone.Out()));
  clone->useThreeByteLengthAlways = useThreeByteLengthAlways;
  K_TRY(BdifClone<KBuffer>(value, &clone->value));
  *phClone = clone.Detach();
  return 0;
}
