// What a type record tells of itself as an object.

#include "core/object/KMemberInfo.h"
#include "core/object/KModule.h"

KResult KTypeGetEnumAlternativeType(HKType hType, HKType* phValue) {
  K_TRY(KTypeCheckAvailable(hType));
  K_NOT_NULL(phValue);
  *phValue = nullptr;
  return hType->declaration.enumAlternativeOf ? hType->declaration.enumAlternativeOf(phValue) : KResult(0);
}

namespace {

template <KUInt32 KTypeDeclaration::*bits, KUInt32 bit>
KResult Has(HKType hType, KBoolean* pValue) {
  K_TRY(KTypeCheckAvailable(hType));
  return KCopyOut(KBoolean((hType->declaration.*bits & bit) != 0), pValue);
}

template <KAttributes attribute>
KResult Is(HKType hType, KBoolean* pValue) {
  K_TRY(KTypeCheckAvailable(hType));
  return KCopyOut(KBoolean(KHas(hType->attributes, attribute)), pValue);
}

template <KTypeOfProc KTypeDeclaration::*typeOf>
KResult GetType(HKType hType, HKType* phValue) {
  K_TRY(KTypeCheckAvailable(hType));
  *phValue = nullptr;
  return hType->declaration.*typeOf ? (hType->declaration.*typeOf)(phValue) : KResult(0);
}

KResult GetRootType(HKType hType, HKType* phValue) {
  K_TRY(KTypeCheckAvailable(hType));
  while (hType->baseType) hType = hType->baseType;
  return KCopyOut(hType, phValue);
}

KResult GetRootTypeCode(HKType hType, KTypeCode* pValue) {
  K_TRY(GetRootType(hType, &hType));
  return KTypeGetTypeCode(hType, pValue);
}

KResult IsDisposable(HKType hType, KBoolean* pValue) {
  K_TRY(KTypeCheckAvailable(hType));
  return KCopyOut(KBoolean(hType->declaration.value && hType->declaration.value->dispose), pValue);
}

KResult HasOwnerType(HKType hType, KBoolean* pValue) {
  K_TRY(KTypeCheckAvailable(hType));
  return KCopyOut(KBoolean(hType->declaration.ownerTypeOf != nullptr), pValue);
}

constexpr auto kind = &KTypeDeclaration::kind, abilities = &KTypeDeclaration::abilities;

constexpr KMember properties[] = {
    KPropertyOf<KTypeGetName>(u"Name"),
    KPropertyOf<KTypeGetModule>(u"Module"),
    KPropertyOf<KTypeGetBaseType>(u"BaseType"),
    KPropertyOf<KTypeGetTypeCode>(u"TypeCode"),
    KPropertyOf<GetRootType>(u"RootType"),
    KPropertyOf<GetRootTypeCode>(u"RooyTypeCode"),  // programs ask for it by this name
    KPropertyOf<KTypeGetValueSize>(u"ValueSize"),
    KPropertyOf<Has<kind, ktkBasic>>(u"IsBasic"),
    KPropertyOf<Has<kind, ktkPrimitive>>(u"IsPrimitive"),
    KPropertyOf<Has<kind, ktkEnum>>(u"IsEnum"),
    KPropertyOf<Has<kind, ktkStruct>>(u"IsStruct"),
    KPropertyOf<Has<kind, ktkHandle>>(u"IsHandle"),
    KPropertyOf<Has<kind, ktkCallback>>(u"IsCallback"),
    KPropertyOf<Has<kind, ktkObject>>(u"IsObject"),
    KPropertyOf<KTypeGetAttributes>(u"Attributes"),
    KPropertyOf<IsDisposable>(u"IsDisposable"),
    KPropertyOf<Is<KAttributes::Public>>(u"IsPublic"),
    KPropertyOf<Is<KAttributes::Static>>(u"IsStatic"),
    KPropertyOf<Is<KAttributes::Sealed>>(u"IsSealed"),
    KPropertyOf<Is<KAttributes::Abstract>>(u"IsAbstract"),
    KPropertyOf<Is<KAttributes::Deprecated>>(u"IsDeprecated"),
    KPropertyOf<GetType<&KTypeDeclaration::useInsteadOf>>(u"UseInsteadType"),
    KPropertyOf<Has<abilities, ktaEquatable>>(u"IsEquatable"),
    KPropertyOf<Has<abilities, ktaComparable>>(u"IsComparable"),
    KPropertyOf<Has<abilities, ktaParsable>>(u"IsParsable"),
    KPropertyOf<Is<KAttributes::SignNeutral>>(u"IsSignNeutral"),
    KPropertyOf<Is<KAttributes::Set>>(u"IsFlagsEnum"),
    KPropertyOf<Has<abilities, ktaCloneable>>(u"IsCloneable"),
    KPropertyOf<Has<abilities, ktaMemorySerializable>>(u"IsMemorySerializable"),
    KPropertyOf<Has<abilities, ktaSerializable>>(u"IsSerializable"),
    KPropertyOf<GetType<&KTypeDeclaration::ownerTypeOf>>(u"OwnerType"),
    KPropertyOf<HasOwnerType>(u"HasOwnerType"),
    KPropertyOf<KTypeGetEnumAlternativeType>(u"EnumAlternative"),
    KPropertyOf<KTypeGetReturnNonPublicMembers, KTypeSetReturnNonPublicMembers>(u"ReturnNonPublicMembers"),
};

#define K_DECLARED(Item, name) KCollectionOf<KTypeGetDeclared##Item##Count, KTypeGetDeclared##Item>(name)
constexpr KCollectionMember collections[] = {
    K_DECLARED(EnumConstant, u"DeclaredEnumConstants"),
    K_DECLARED(Field, u"DeclaredFields"),
    K_DECLARED(Constant, u"DeclaredConstants"),
    K_DECLARED(Constructor, u"DeclaredConstructors"),
    K_DECLARED(Method, u"DeclatedMethods"),  // programs ask for it by this name
    K_DECLARED(Property, u"DeclaredProperties"),
    K_DECLARED(Event, u"DeclaredEvents"),
    K_DECLARED(Part, u"DeclaredParts"),
};

}  // namespace

constexpr KTypeDeclaration KTypeOwnDeclaration{.name = u"KType",
                                               .kind = ktkHandle | ktkObject,
                                               .baseTypeOf = KObjectTypeOf,
                                               .value = &KValueOperationsOf<KRef<KType>>,
                                               .properties = properties,
                                               .collections = collections};
