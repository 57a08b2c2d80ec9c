#include "biometrics/faces/enrolment/KLPhoto.h"

#include "biometrics/faces/detection/KLFaceDetection.h"
#include "biometrics/faces/enrolment/KLIcaoCheck.h"
#include "biometrics/faces/points/KLFeaturePointDetection.h"

namespace {

using Status = KBiometricStatus;

// Eyes beside the rectangle are those of a face that was there before somebody moved it, unless it was the
// eyes that were moved.
bool HasEyes(const KLAttributes& a) {
  const KLFeaturePoint &right = a.rightEyeCenter, &left = a.leftEyeCenter;
  const KRect& face = a.boundingRect;
  const KInt64 x = (right.x + left.x) / 2 - KInt64(face.x), y = (right.y + left.y) / 2 - KInt64(face.y);
  const bool isWithin = x >= 0 && x < face.width && y >= 0 && y < face.height,
             isGiven = face.width != 0 && face.height != 0;
  return right.confidence <= 100 && left.confidence <= 100 &&
         (isWithin || !isGiven || a.workingData.isPlaced);
}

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
  const KResult result = KLDetectFeaturePoints(&params.featurePoints, hAttributes, nullptr);
  if (result < 0)
    hAttributes->rightEyeCenter.confidence = kbqUnknown;  // the next call can't do without, either
  return result;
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

  bool isFound = HasEyes(*attributes);
  if (!isFound) K_TRY(FindFace(image, *pParams, attributes, &isFound));
  *pStatus = Status::ObjectNotFound;
  if (isFound) K_TRY(MakeTemplate(hFace, *pParams, attributes, pStatus));
  K_TRY(KBiometricAttributesSetStatus(attributes, *pStatus));
  if (isFound && isNew) K_TRY(KFaceAddObject(hFace, attributes));
  return KBiometricSetStatus(hFace, *pStatus);
}
