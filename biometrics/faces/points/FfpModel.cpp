#include "biometrics/faces/points/FfpModel.h"

#include "core/object/KError.h"

K_OBJECT_TYPE(FfpModel, KObject)

namespace {

KResult ReadGroup(HKBinaryReader hReader, KInt32 pointCount, FfpModel::Group* pGroup) {
  KUInt8 isPresent, count;
  K_TRY(KBinaryReaderReadByte(hReader, &isPresent));
  if (isPresent != 1) return 0;
  K_TRY(KBinaryReaderReadByte(hReader, &count));
  K_TRY(pGroup->SetCount(count));
  K_TRY(KBinaryReaderReadBytes(hReader, pGroup->begin(), count, true, nullptr));
  for (const KUInt8 index : *pGroup)
    if (index >= pointCount) return KErrorReportW(keFormat, u"Invalid feature point index");
  return 0;
}

KResult ReadTable(HKBinaryReader hReader, KInt32 count, KListOf<KSingle>* pTable) {
  K_TRY(pTable->SetCount(count));
  return KBinaryReaderReadBytes(hReader, pTable->begin(), pTable->Span().size_bytes(), true, nullptr);
}

KResult GetCenter(const FfpModel::Group& group, std::span<const KLFeaturePoint> points,
                  KLFeaturePoint* pValue) {
  K_NOT_NULL(pValue);
  if (group.count == 0) return 0;
  KInt32 x = 0, y = 0, confidence = 0;
  for (const KUInt8 index : group) {
    K_VALID(index < points.size(), points);
    x += points[index].x;
    y += points[index].y;
    confidence += points[index].confidence;
  }
  const auto mean = [n = group.count](KInt32 sum) { return (n + 2 * sum) / (2 * n); };
  pValue->x = KUInt16(mean(x));
  pValue->y = KUInt16(mean(y));
  pValue->confidence = KUInt8(mean(confidence));
  return 0;
}

}  // namespace

KResult FfpModelReadStream(HKBinaryReader hReader, KUInt32 recordSize, HKFfpModel* phFfpModel) {
  K_NOT_NULL(phFfpModel);
  KRef<FfpModel> model;
  K_TRY(KCreate(model.Out()));
  K_TRY(FpModelReadStream(hReader, recordSize, model->fpModel.Out()));
  const KInt32 pointCount = model->fpModel->pointCount;
  for (FfpModel::Group* pGroup : {&model->rightEyeGroup, &model->leftEyeGroup, &model->noseTipGroup,
                                  &model->mouthCenterGroup, &model->poseGroup})
    K_TRY(ReadGroup(hReader, pointCount, pGroup));
  K_TRY(ReadTable(hReader, 4 * model->poseGroup.count, &model->poseTableA));
  K_TRY(ReadTable(hReader, 4 * model->poseGroup.count, &model->poseTableB));
  K_TRY(ReadTable(hReader, 3 * pointCount, &model->points3D));
  *phFfpModel = model.Detach();
  return 0;
}

KResult FfpModelFitFromPose(HKFfpModel hFfpModel, HKImage hImage, KInt32 startCount, const KLHeadPose& pose,
                            std::span<KLFeaturePoint> points) {
  K_NOT_NULL(hFfpModel);
  return FpModelFitFromPose(hFfpModel->fpModel, hImage, startCount, pose.pitch, pose.yaw, pose.roll, pose.tx,
                            pose.ty, pose.tz, pose.centerX, pose.centerY, KInt32(points.size()),
                            points.data());
}

KResult FfpModelFit(HKFfpModel hFfpModel, HKImage hImage, KSingle x, KSingle y, KSingle width, KSingle height,
                    KSingle roll, KInt32 startCount, std::span<KLFeaturePoint> points) {
  K_NOT_NULL(hFfpModel);
  return FpModelFit(hFfpModel->fpModel, hImage, x, y, width, height, roll, startCount, KInt32(points.size()),
                    points.data());
}

#define FFP_CENTER(Name, group)                                                           \
  KResult FfpModelGet##Name(HKFfpModel hFfpModel, std::span<const KLFeaturePoint> points, \
                            KLFeaturePoint* pValue) {                                     \
    K_NOT_NULL(hFfpModel);                                                                \
    return GetCenter(hFfpModel->group, points, pValue);                                   \
  }
FFP_CENTER(RightEyeCenter, rightEyeGroup)
FFP_CENTER(LeftEyeCenter, leftEyeGroup)
FFP_CENTER(NoseTip, noseTipGroup)
FFP_CENTER(MouthCenter, mouthCenterGroup)

KResult FfpModelGetPose(HKFfpModel hFfpModel, std::span<const KLFeaturePoint> points, KLHeadPose* pPose) {
  K_NOT_NULL(hFfpModel);
  return KleEstimateHeadPose(points, hFfpModel->poseGroup.Span(), hFfpModel->poseTableA.begin(),
                             hFfpModel->poseTableB.begin(), FpPoseFocalLength, pPose);
}
