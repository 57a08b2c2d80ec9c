#include "biometrics/model/KLTypes.h"

#include "core/object/KType.h"

static constexpr KMember featurePointFields[] = {
    KFieldOf<&KLFeaturePoint::code>(u"Code"),
    KFieldOf<&KLFeaturePoint::x>(u"X"),
    KFieldOf<&KLFeaturePoint::y>(u"Y"),
    KFieldOf<&KLFeaturePoint::confidence>(u"Confidence"),
};

K_ENUM_TYPE(KGender)
K_ENUM_TYPE(KLExpression)
K_ENUM_TYPE(KLProperties)
K_ENUM_TYPE(KIcaoWarnings)
K_ENUM_TYPE(KLivenessAction)
K_ENUM_TYPE(KLivenessMode)
K_STRUCT_TYPE(KLFeaturePoint, .fields = featurePointFields)
