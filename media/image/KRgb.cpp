/*
 * Registers the three-byte colour with the type system, with its channels as named fields and a
 * text form that lists them in the order red, green, blue.
 */
#include "media/image/KRgb.h"

#include "core/base/KFormat.h"
#include "core/object/KType.h"

static constexpr KMember fields[] = {KFieldOf<&KRgb::red>(u"Red"), KFieldOf<&KRgb::green>(u"Green"),
                                     KFieldOf<&KRgb::blue>(u"Blue")};

K_STRUCT_TYPE(
    KRgb,
    .toString =
        [](const void* pValue, HKString, HKString* phValue) {
          const auto& color = *static_cast<const KRgb*>(pValue);
          return KStringFormatW(phValue, u"{{Red={BT}, Green={BT}, Blue={BT}}}", color.red, color.green,
                                color.blue);
        },
    .fields = fields)
