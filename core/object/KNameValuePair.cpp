#include "core/object/KNameValuePair.h"

static constexpr KMember fields[] = {KFieldOf<&KNameValuePair::name>(u"Name"),
                                     KFieldOf<&KNameValuePair::value>(u"Value")};

K_STRUCT_TYPE(KNameValuePair, .fields = fields)
