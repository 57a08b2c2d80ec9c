#include "media/image/KImageInfo.h"

#include "core/object/KType.h"

static constexpr KMember properties[] = {
    KPropertyOf<KImageInfoGetWidth>(u"Width"),
    KPropertyOf<KImageInfoGetHeight>(u"Height"),
    KPropertyOf<KImageInfoGetTransform, KImageInfoSetTransform>(u"Transform"),
};

K_OBJECT_TYPE(KImageInfo, KObject, .properties = properties)

KResult KImageInfoGetWidth(HKImageInfo hInfo, KUInt32* pValue) { K_GET(hInfo, width, pValue); }
KResult KImageInfoGetHeight(HKImageInfo hInfo, KUInt32* pValue) { K_GET(hInfo, height, pValue); }
KResult KImageInfoGetTransform(HKImageInfo hInfo, KImageRotateFlipType* pValue) {
  K_GET(hInfo, transform, pValue);
}

KResult KImageInfoSetTransform(HKImageInfo hInfo, KImageRotateFlipType value) {
  K_NOT_NULL(hInfo);
  K_VALID_ENUM(value);
  return KSet(hInfo, hInfo->transform, value, u"Transform");
}
