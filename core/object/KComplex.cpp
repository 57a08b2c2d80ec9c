#include "core/object/KComplex.h"

#include "core/base/KFloatText.h"
#include "core/object/KType.h"

static constexpr KMember fields[] = {KFieldOf<&KComplex::real>(u"Real"),
                                     KFieldOf<&KComplex::imaginary>(u"Imaginary")};

K_STRUCT_TYPE(
    KComplex, .typeCode = KTypeCode::Complex,
    .toString =
        [](const void* pValue, HKString hFormat, HKString* phValue) {
          return KComplexToStringN(*static_cast<const KComplex*>(pValue), hFormat, phValue);
        },
    .fields = fields)

KResult KComplexToStringN(const KComplex& value, const KText& format, HKString* phValue) {
  KStringBuilder builder;
  K_TRY(builder.Append(u'('));
  K_TRY(KDoubleText.append(&value.real, KStringViewW(format), builder));
  K_TRY(builder.Append(u", "));
  K_TRY(KDoubleText.append(&value.imaginary, KStringViewW(format), builder));
  K_TRY(builder.Append(u')'));
  return KStringBuilderToString(&builder, phValue);
}
