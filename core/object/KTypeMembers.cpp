#include "core/object/KTypeMembers.h"

#include "core/object/KError.h"

namespace {

template <class Record>
KResult Find(HKType hType, std::span<const Record> KTypeDeclaration::*table, const KText& name,
             bool mustExist, bool searchBase, const KWChar* notFound, const Record** ppRecord) {
  *ppRecord = nullptr;
  for (; hType; hType = searchBase ? hType->baseType : nullptr)
    for (const Record& record : hType->declaration.*table)
      if (KStringViewW(name) == record.name) {
        *ppRecord = &record;
        return 0;
      }
  return mustExist ? KErrorReportW(keArgument, notFound) : KResult(0);
}

}  // namespace

KResult KTypeFindProperty(HKType hType, const KText& name, KBoolean mustExist, KBoolean searchBase,
                          const KMember** ppProperty) {
  K_NOT_NULL(hType);
  K_NOT_NULL(ppProperty);
  return Find(hType, &KTypeDeclaration::properties, name, mustExist, searchBase,
              u"Property with the specified name not found", ppProperty);
}

KResult KTypeFindField(HKType hType, const KText& name, KBoolean mustExist, const KMember** ppProperty) {
  K_NOT_NULL(hType);
  K_NOT_NULL(ppProperty);
  return Find(hType, &KTypeDeclaration::fields, name, mustExist, false,
              u"Field with the specified name not found", ppProperty);
}

KResult KTypeFindCollection(HKType hType, const KText& name, KBoolean mustExist, KBoolean searchBase,
                            const KCollectionMember** ppCollection) {
  K_NOT_NULL(hType);
  K_NOT_NULL(ppCollection);
  return Find(hType, &KTypeDeclaration::collections, name, mustExist, searchBase,
              u"Collection with the specified name not found", ppCollection);
}
