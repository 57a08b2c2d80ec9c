/*
 * Makes a template from the image of a face sample and records the outcome in the attributes and
 * in the sample. It works on the sample's first object or, without one, on new attributes. When
 * the eyes aren't known yet, FindFace first looks for the face and its feature points;
 * MakeTemplate then extracts the template and stores it in the attributes.
 */
#include "biometrics/faces/KLPhoto.h"

#include "biometrics/faces/KLFaceDetection.h"
#include "biometrics/faces/KLFeaturePointDetection.h"
#include "biometrics/faces/KLIcaoCheck.h"

namespace {

using Status = KBiometricStatus;

// A box with a size says where the face should be and is verified there; else the whole image is
// searched and the first face of the list is taken. Finding none is no error: the result is 0 and
// *pIsFound is false.
KResult FindFace(HKImage hImage, const KLParams& params, HKLAttributes hAttributes, bool* pIsFound) {
  const KRect& given = hAttributes->boundingRect;
  KListOf<KDetectedFace> faces;
  if (given.width == 0 || given.height == 0) {
    K_TRY(KleDetectFaces(hImage, &params.detection, &faces));
  } else {
    KDetectedFace face;
    KBoolean isFace = false;
    K_TRY(KleVerifyFaceRect(hImage, &params.detection, &given, &face, &isFace));
    if (isFace) K_TRY(faces.Add(face));
  }
  *pIsFound = faces.count > 0;
  if (!*pIsFound) return 0;
  K_TRY(KleSetAttributesFromDetectedFace(hAttributes, &faces[0],
                                         params.extraction.faceMaskConfidenceThreshold, true, false));
  return KLDetectFeaturePoints(&params.featurePoints, hAttributes, nullptr);
}

KResult MakeTemplate(HKFace hFace, const KLParams& params, HKLAttributes hAttributes, Status* pStatus) {
  const KUpdating updating(hAttributes);
  KRef<KLTemplate> faceTemplate;
  K_TRY(KLExtractWithIcaoCheck(hFace, hAttributes, &params.icao, &params.extraction, pStatus,
                               faceTemplate.Out()));
  return KLAttributesSetTemplateInternal(hAttributes, faceTemplate);
}

}  // namespace

KResult KLCreateTemplateFromPhoto(HKFace hFace, const KLParams* pParams, KBiometricStatus* pStatus) {
  K_NOT_NULL(hFace);
  K_NOT_NULL(pParams);
  K_NOT_NULL(pStatus);
  const KRef<KImage> image(hFace->image.Get());
  if (!image) return KErrorReportW(keInvalidOperation, u"The face has no image");
  KListOf<KRef<KBiometricAttributes>> objects;
  KRef<KLAttributes> attributes;
  K_TRY(KBiometricCopyObjects(hFace, &objects));
  const bool isNew = objects.count == 0;
  if (isNew) {
    K_TRY(KLAttributesCreate(attributes.Out()));
  } else {
    attributes = static_cast<HKLAttributes>(HKBiometricAttributes(objects[0]));
  }
  K_TRY(KLAttributesSetOriginalImage(attributes, image, nullptr));

  bool isFound = attributes->rightEyeCenter.confidence <= 100 && attributes->leftEyeCenter.confidence <= 100;
  if (!isFound) K_TRY(FindFace(image, *pParams, attributes, &isFound));
  *pStatus = Status::ObjectNotFound;
  if (isFound) K_TRY(MakeTemplate(hFace, *pParams, attributes, pStatus));
  K_TRY(KBiometricAttributesSetStatus(attributes, *pStatus));
  // New attributes join the sample after the steps before have worked, so a photo without a face,
  // or a call that fails, adds no object.
  if (isFound && isNew) K_TRY(KFaceAddObject(hFace, attributes));
  return KBiometricSetStatus(hFace, *pStatus);
}
