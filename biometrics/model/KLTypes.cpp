#include "biometrics/model/KLTypes.h"

#include "biometrics/model/KBiometricTypes.h"
#include "core/base/KFormat.h"
#include "core/object/KType.h"

static constexpr KMember featurePointFields[] = {
    KFieldOf<&KLFeaturePoint::code>(u"Code"),
    KFieldOf<&KLFeaturePoint::x>(u"X"),
    KFieldOf<&KLFeaturePoint::y>(u"Y"),
    KFieldOf<&KLFeaturePoint::confidence>(u"Confidence"),
};

static KResult Text(const KLFeaturePoint& value, HKString* phString) {
  KRef<KString> confidence;
  K_TRY(KBiometricQualityToString(value.confidence, confidence.Out()));
  return KStringFormatW(phString, u"{{Code={US}, X={US}, Y={US}, Confidence={NS}}}", value.code, value.x,
                        value.y, confidence);
}

K_ENUM_TYPE(KGender)
K_ENUM_TYPE(KLExpression)
K_ENUM_TYPE(KLProperties)
K_ENUM_TYPE(KIcaoWarnings)
K_ENUM_TYPE(KLivenessAction)
K_ENUM_TYPE(KLivenessMode)
K_STRUCT_TYPE(KLFeaturePoint, .toString = KTextOf<Text>, .fields = featurePointFields)
