#include "biometrics/model/KFTypes.h"

#include "core/object/KType.h"

static constexpr KMember minutiaFields[] = {
    KFieldOf<&KFMinutia::x>(u"X"),
    KFieldOf<&KFMinutia::y>(u"Y"),
    KFieldOf<&KFMinutia::type>(u"Type"),
    KFieldOf<&KFMinutia::angle>(u"Angle"),
    KFieldOf<&KFMinutia::quality>(u"Quality"),
    KFieldOf<&KFMinutia::curvature>(u"Curvature"),
    KFieldOf<&KFMinutia::g>(u"G"),
};
static constexpr KMember neighborFields[] = {
    KFieldOf<&KFMinutiaNeighbor::index>(u"Index"),
    KFieldOf<&KFMinutiaNeighbor::ridgeCount>(u"RidgeCount"),
};
static constexpr KMember coreFields[] = {
    KFieldOf<&KFCore::x>(u"X"),
    KFieldOf<&KFCore::y>(u"Y"),
    KFieldOf<&KFCore::angle>(u"Angle"),
};
static constexpr KMember deltaFields[] = {
    KFieldOf<&KFDelta::x>(u"X"),           KFieldOf<&KFDelta::y>(u"Y"),
    KFieldOf<&KFDelta::angle1>(u"Angle1"), KFieldOf<&KFDelta::angle2>(u"Angle2"),
    KFieldOf<&KFDelta::angle3>(u"Angle3"),
};
static constexpr KMember doubleCoreFields[] = {
    KFieldOf<&KFDoubleCore::x>(u"X"),
    KFieldOf<&KFDoubleCore::y>(u"Y"),
};

K_ENUM_TYPE(KFMinutiaType)
K_ENUM_TYPE(KFMinutiaFormat)
K_ENUM_TYPE(KFRidgeCountsType)
K_STRUCT_TYPE(KFMinutia, .fields = minutiaFields)
K_STRUCT_TYPE(KFMinutiaNeighbor, .fields = neighborFields)
K_STRUCT_TYPE(KFCore, .fields = coreFields)
K_STRUCT_TYPE(KFDelta, .fields = deltaFields)
K_STRUCT_TYPE(KFDoubleCore, .fields = doubleCoreFields)
