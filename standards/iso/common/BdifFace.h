// Faces in their records: feature points, expressions and the directions of heads, between editions and
// towards the system's own.

#pragma once

#include "biometrics/model/KLTypes.h"
#include "standards/iso/common/BdifTypes.h"

struct BdifFaceFeaturePoint {
  BdifFaceFeaturePointType type = BdifFaceFeaturePointType(0);
  KUInt8 code = 0;              // major and minor number, four bits each
  KUInt16 x = 0, y = 0, z = 0;  // z counts in three dimensions only

  bool operator==(const BdifFaceFeaturePoint& other) const;
};
K_DECLARE_TYPE(BdifFaceFeaturePoint);

// *pConverted tells whether the point has a counterpart.
KResult BdifFaceFeaturePointToKLFeaturePoint(const BdifFaceFeaturePoint& point, KLFeaturePoint* pFeaturePoint,
                                             KBoolean* pConverted);
KResult BdifFaceFeaturePointFromKLFeaturePoint(const KLFeaturePoint& featurePoint,
                                               BdifFaceFeaturePoint* pPoint, KBoolean* pConverted);

// Version 1.0 has one expression, version 3.0 a set of them. A vendor's own has a value beside it.
struct BdifExpression {
  BdifFaceExpression expression = BdifFaceExpression::Unspecified;
  BdifFaceExpressionBitMask bitMask = BdifFaceExpressionBitMask(0);
  KUInt16 vendorValue = 0;

  bool operator==(const BdifExpression&) const = default;
};
KResult BdifFaceExpressionConvert(KVersion srcVersion, const BdifExpression& source, BdifStandard dstStandard,
                                  KVersion dstVersion, BdifExpression* pTargetFaceExpression);

// Angles of a head are stored in steps of 2 degrees from 1 on; 0 is none given.
KResult BdifPoseAngleToDegrees(KUInt8 code, KSingle* pDegrees);
KResult BdifPoseAngleFromDegrees(KSingle degrees, KUInt8* pCode);
