#include "core/services/streams/KIOTypes.h"

#include "core/object/KType.h"

namespace {

// A second record of the same constants, under the same name.
template <class T>
KResult AlternativeTypeOf(HKType* phType) {
  static constexpr KTypeDeclaration declaration{.name = KEnumLink<T>::text.name,
                                                .kind = ktkBasic | ktkEnum,
                                                .baseTypeOf = KInt32TypeOf,
                                                .value = &KValueOperationsOf<T>,
                                                .abilities = ktaEquatable | ktaComparable | ktaParsable,
                                                .enumeration = &KEnumLink<T>::text};
  static std::atomic<HKType> variable;
  return KTypeGet(declaration, variable, phType);
}

}  // namespace

K_ENUM_TYPE(KByteOrder)
K_ENUM_TYPE(KFileAccess, .enumAlternativeOf = AlternativeTypeOf<KFileAccess>)
K_ENUM_TYPE(KFileMode)
K_ENUM_TYPE(KFileShare, .enumAlternativeOf = AlternativeTypeOf<KFileShare>)
K_ENUM_TYPE(KSeekOrigin)
K_STATIC_TYPE(KIOTypes)
