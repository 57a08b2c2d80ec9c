#include "media/image/KImageInfo.h"

#include "core/object/KType.h"
#include "media/image/KImage.h"

static constexpr KMember properties[] = {
    KPropertyOf<KImageInfoGetFormat>(u"Format"),
    KPropertyOf<KImageInfoGetWidth>(u"Width"),
    KPropertyOf<KImageInfoGetHeight>(u"Height"),
    KPropertyOf<KImageInfoGetTransform, KImageInfoSetTransform>(u"Transform"),
};

K_ENUM_TYPE(KImageCompressionAlgorithm)
K_OBJECT_TYPE(KImageInfo, KExpandableObject, .properties = properties)

KResult KImageInfo::FillFromImage(HKImage hImage, KUInt32) {
  width = hImage->width;
  height = hImage->height;
  transform = hImage->info->transform;
  return 0;
}

KResult KImageInfo::Clone(HKObject* phClone) {
  K_TRY(KExpandableObject::Clone(phClone));
  auto* clone = static_cast<HKImageInfo>(*phClone);
  clone->format = format;
  clone->width = width;
  clone->height = height;
  return 0;
}

KResult KImageInfoCreateForFormat(HKImageFormat hImageFormat, HKImageInfo* phInfo) {
  K_NOT_NULL(hImageFormat);
  K_NOT_NULL(phInfo);
  K_TRY(KCreateAs(hImageFormat->declaration.infoTypeOf, phInfo));
  (*phInfo)->format = hImageFormat;
  return 0;
}

KResult KImageInfoGetFormat(HKImageInfo hInfo, HKImageFormat* phValue) { K_GET(hInfo, format, phValue); }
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
