#include "biometrics/samples/KIris.h"

namespace {

constexpr KMethod constructors[] = {KMethodOf<KIrisCreate>(u"KIrisCreate")};
constexpr KMember properties[] = {
    KPropertyOf<KIrisGetImage, KIrisSetImage>(u"Image"),
    KPropertyOf<KIrisGetImageType, KIrisSetImageType>(u"ImageType"),
    KPropertyOf<KIrisGetPosition, KIrisSetPosition>(u"Position"),
};
constexpr KCollectionMember collections[] = {K_SAMPLE_OBJECTS_OF(KIris)};

KResult LabelObjects(HKIris hIris) {
  constexpr KEPosition eyes[] = {KEPosition::Right, KEPosition::Left};
  const bool areBoth = KEPositionIsBoth(hIris->position);
  KListOf<KRef<KBiometricAttributes>> objects;
  K_TRY(KBiometricCopyObjects(hIris, &objects));
  for (KInt32 i = 0; i < objects.count && (!areBoth || i < 2); i++)
    K_TRY(KEAttributesSetPositionInternal(KEAttributesOf(objects[i]), areBoth ? eyes[i] : hIris->position));
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KIris, KBiometric, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = KSubjectTypeOf)
K_SAMPLE_OBJECTS(KIris, hIris, KEAttributes)

KResult KIris::DropContent() { return KIrisSetImage(this, nullptr); }

KResult KIrisCreate(HKIris* phIris) {
  K_NOT_NULL(phIris);
  return KCreate(phIris);
}

KResult KIrisGetImage(HKIris hIris, HKImage* phValue) { K_GET(hIris, image, phValue); }
KResult KIrisGetImageType(HKIris hIris, KEImageType* pValue) { K_GET(hIris, imageType, pValue); }
KResult KIrisGetPosition(HKIris hIris, KEPosition* pValue) { K_GET(hIris, position, pValue); }

KResult KIrisSetImage(HKIris hIris, HKImage hImage) {
  K_NOT_NULL(hIris);
  return KBiometricSetContent(hIris, hIris->image, hImage, u"Image");
}

KResult KIrisSetImageType(HKIris hIris, KEImageType value) {
  K_NOT_NULL(hIris);
  K_VALID_ENUM(value);
  return KSet(hIris, hIris->imageType, value, u"ImageType");
}

KResult KIrisSetPosition(HKIris hIris, KEPosition value) {
  K_NOT_NULL(hIris);
  K_VALID_ENUM(value);
  if (value == hIris->position) return 0;
  const bool isKept = KEPositionIsBoth(value) == KEPositionIsBoth(hIris->position);
  KResult result = KSet(hIris, hIris->position, value, u"Position");
  if (!hIris->isUpdating) KKeepFirst(result, isKept ? LabelObjects(hIris) : hIris->ClearDerivedData());
  return result;
}
