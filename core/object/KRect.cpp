#include "core/object/KRect.h"

#include "core/object/KType.h"

static constexpr KMember pointFields[] = {KFieldOf<&KPoint::x>(u"X"), KFieldOf<&KPoint::y>(u"Y")};
static constexpr KMember sizeFields[] = {KFieldOf<&KSize::width>(u"Width"),
                                         KFieldOf<&KSize::height>(u"Height")};
static constexpr KMember rectFields[] = {KFieldOf<&KRect::x>(u"X"), KFieldOf<&KRect::y>(u"Y"),
                                         KFieldOf<&KRect::width>(u"Width"),
                                         KFieldOf<&KRect::height>(u"Height")};

K_STRUCT_TYPE(KPoint, .fields = pointFields)
K_STRUCT_TYPE(KSize, .fields = sizeFields)
K_STRUCT_TYPE(KRect, .fields = rectFields)
