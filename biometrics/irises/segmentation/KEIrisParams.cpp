#include "biometrics/irises/segmentation/KEIrisParams.h"

#include "core/object/KType.h"

K_ENUM_TYPE(KEFpBBoxDetector)
K_ENUM_TYPE(KEFpPointsDetector)
