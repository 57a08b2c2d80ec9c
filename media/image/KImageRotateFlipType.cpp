#include "media/image/KImageRotateFlipType.h"

#include "core/object/KType.h"

K_ENUM_TYPE(KImageRotateFlipType_Alternative)
K_ENUM_TYPE(KImageRotateFlipType, .enumAlternativeOf = KImageRotateFlipType_AlternativeTypeOf)

KResult KImageRotateFlipTypeCreate(KImageRotateFlipType rotate, KImageRotateFlipType flip,
                                   KImageRotateFlipType* pValue) {
  constexpr auto isPart = [](KImageRotateFlipType value, KImageRotateFlipType bits) {
    return (value & ~bits) == KImageRotateFlipType::None;
  };
  K_ARGUMENT(isPart(rotate, KImageRotateFlipType::Rotate270), rotate, keArgumentEnum,
             "is an invalid enum value");
  K_ARGUMENT(isPart(flip, KImageRotateFlipType::FlipXY), flip, keArgumentEnum, "is an invalid enum value");
  K_NOT_NULL(pValue);
  *pValue = rotate | flip;
  return 0;
}
