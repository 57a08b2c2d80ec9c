#include "biometrics/samples/KFace.h"

static constexpr KMethod constructors[] = {KMethodOf<KFaceCreate>(u"KFaceCreate")};
static constexpr KMember properties[] = {
    KPropertyOf<KFaceGetImage, KFaceSetImage>(u"Image"),
    KPropertyOf<KFaceGetIsTokenImage, KFaceSetIsTokenImage>(u"IsTokenImage"),
};
static constexpr KCollectionMember collections[] = {K_SAMPLE_OBJECTS_OF(KFace)};

K_OBJECT_TYPE(KFace, KBiometric, .constructors = constructors, .properties = properties,
              .collections = collections, .ownerTypeOf = KSubjectTypeOf)
K_SAMPLE_OBJECTS(KFace, hFace, KLAttributes)

KResult KFace::DropContent() { return KFaceSetImage(this, nullptr); }

KResult KFaceCreate(HKFace* phFace) {
  K_NOT_NULL(phFace);
  return KCreate(phFace);
}

KResult KFaceGetImage(HKFace hFace, HKImage* phValue) { K_GET(hFace, image, phValue); }
KResult KFaceGetIsTokenImage(HKFace hFace, KBoolean* pValue) { K_GET(hFace, isTokenImage, pValue); }

KResult KFaceSetImage(HKFace hFace, HKImage hImage) {
  K_NOT_NULL(hFace);
  const bool isAnother = hFace->image.Get() != hImage;
  KResult result = KBiometricSetContent(hFace, hFace->image, hImage, u"Image");
  if (isAnother && !hFace->isUpdating) KKeepFirst(result, KFaceSetIsTokenImage(hFace, false));
  return result;
}

KResult KFaceSetIsTokenImage(HKFace hFace, KBoolean value) {
  K_NOT_NULL(hFace);
  return KSet(hFace, hFace->isTokenImage, value, u"IsTokenImage");
}
