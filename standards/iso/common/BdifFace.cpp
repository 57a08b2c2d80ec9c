#include "standards/iso/common/BdifFace.h"

#include <algorithm>

#include "core/base/KFormat.h"
#include "core/object/KType.h"

namespace {

constexpr KMember featurePointFields[] = {
    KFieldOf<&BdifFaceFeaturePoint::type>(u"Type"), KFieldOf<&BdifFaceFeaturePoint::code>(u"Code"),
    KFieldOf<&BdifFaceFeaturePoint::x>(u"X"),       KFieldOf<&BdifFaceFeaturePoint::y>(u"Y"),
    KFieldOf<&BdifFaceFeaturePoint::z>(u"Z"),
};

bool HasDepth(const BdifFaceFeaturePoint& point) {
  return point.type >= BdifFaceFeaturePointType::Anthropometric3DLandmark;
}

KResult FeaturePointText(const BdifFaceFeaturePoint& value, HKString* phString) {
  return KStringFormatW(phString,
                        HasDepth(value) ? u"{{Type={V}, Code={BT}.{BT}, X={US}, Y={US}, Z={US}}}"
                                        : u"{{Type={V}, Code={BT}.{BT}, X={US}, Y={US}}}",
                        BdifFaceFeaturePointTypeTypeOf, &value.type, sizeof value.type, value.code >> 4,
                        value.code & 15, value.x, value.y, value.z);
}

constexpr struct {
  KUInt8 code;
  KUInt16 ownCode;
} featurePoints[] = {{0x93, 835}, {0xC1, 804}, {0xC2, 799}};

constexpr KVersion v10{1, 0}, v30{3, 0};

constexpr struct {
  BdifFaceExpression expression;
  BdifFaceExpressionBitMask bit;
} expressions[] = {
    // the first one is what a bit stands for
    {BdifFaceExpression::Neutral, BdifFaceExpressionBitMask::Neutral},
    {BdifFaceExpression::Smile, BdifFaceExpressionBitMask::Smile},
    {BdifFaceExpression::SmileOpenedJaw, BdifFaceExpressionBitMask::Smile},
    {BdifFaceExpression::RaisedBrows, BdifFaceExpressionBitMask::RaisedBrows},
    {BdifFaceExpression::EyesAway, BdifFaceExpressionBitMask::EyesAway},
    {BdifFaceExpression::Squinting, BdifFaceExpressionBitMask::Squinting},
    {BdifFaceExpression::Frowning, BdifFaceExpressionBitMask::Frowning},
    {BdifFaceExpression::Vendor, BdifFaceExpressionBitMask::Vendor},
};

}  // namespace

K_STRUCT_TYPE(BdifFaceFeaturePoint, .toString = KTextOf<FeaturePointText>, .fields = featurePointFields)

bool BdifFaceFeaturePoint::operator==(const BdifFaceFeaturePoint& other) const {
  return type == other.type && code == other.code && x == other.x && y == other.y &&
         (!HasDepth(*this) || z == other.z);
}

KResult BdifFaceFeaturePointToKLFeaturePoint(const BdifFaceFeaturePoint& point, KLFeaturePoint* pFeaturePoint,
                                             KBoolean* pConverted) {
  K_NOT_NULL(pFeaturePoint);
  K_NOT_NULL(pConverted);
  constexpr KUInt8 confidence = 50;
  *pConverted = false;
  if (point.type != BdifFaceFeaturePointType::Point2D) return 0;
  for (const auto& [code, ownCode] : featurePoints) {
    if (code != point.code) continue;
    *pFeaturePoint = {ownCode, point.x, point.y, confidence};
    *pConverted = true;
  }
  return 0;
}

KResult BdifFaceFeaturePointFromKLFeaturePoint(const KLFeaturePoint& featurePoint,
                                               BdifFaceFeaturePoint* pPoint, KBoolean* pConverted) {
  K_NOT_NULL(pPoint);
  K_NOT_NULL(pConverted);
  *pConverted = false;
  for (const auto& [code, ownCode] : featurePoints) {
    if (ownCode != featurePoint.code) continue;
    *pPoint = {BdifFaceFeaturePointType::Point2D, code, featurePoint.x, featurePoint.y};
    *pConverted = true;
  }
  return 0;
}

KResult BdifFaceExpressionConvert(KVersion srcVersion, const BdifExpression& source, BdifStandard dstStandard,
                                  KVersion dstVersion, BdifExpression* pTargetFaceExpression) {
  K_NOT_NULL(pTargetFaceExpression);
  if (dstStandard == BdifStandard::Ansi && dstVersion == v30)
    return KErrorReportW(keNotImplemented, u"Ansi standard is not supported in version 2.0.");
  if (srcVersion == dstVersion) {
    *pTargetFaceExpression = source;
    return 0;
  }
  BdifExpression target;
  if (srcVersion == v10) {
    const KInt32 srcFaceExpressionBitMask = KInt32(source.bitMask);
    K_IN_RANGE(srcFaceExpressionBitMask, 0, 0);
    const auto row =
        std::ranges::find(expressions, source.expression, [](const auto& r) { return r.expression; });
    if (row != std::end(expressions)) target.bitMask = BdifFaceExpressionBitMask::Specified | row->bit;
  } else if (srcVersion == v30) {
    const KInt32 srcFaceExpression = KInt32(source.expression);
    K_IN_RANGE(srcFaceExpression, 0, 0);
    const auto row =
        std::ranges::find_if(expressions, [&](const auto& r) { return KHas(source.bitMask, r.bit); });
    if (KHas(source.bitMask, BdifFaceExpressionBitMask::Specified) && row != std::end(expressions))
      target.expression = row->expression;
  }
  if (target.expression == BdifFaceExpression::Vendor ||
      KHas(target.bitMask, BdifFaceExpressionBitMask::Vendor))
    target.vendorValue = source.vendorValue;
  *pTargetFaceExpression = target;
  return 0;
}

KResult BdifPoseAngleToDegrees(KUInt8 code, KSingle* pDegrees) {
  K_NOT_NULL(pDegrees);
  *pDegrees = KSingle(code == 0 ? 0 : code <= 91 ? code * 2 - 2 : code * 2 - 362);
  return 0;
}

KResult BdifPoseAngleFromDegrees(KSingle degrees, KUInt8* pCode) {
  K_NOT_NULL(pCode);
  K_IN_RANGE(degrees, -180, 180);
  *pCode = degrees == 0 ? KUInt8(0) : KUInt8(degrees * 0.5f + (degrees > 0 ? 1 : 181));
  return 0;
}
