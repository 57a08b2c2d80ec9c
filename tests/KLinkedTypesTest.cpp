// Checks what every type of a library declares about itself: each member has a type, and each property that
// can be written takes its bounds, gives them back and refuses what lies beyond. Linked with a whole library
// by k_type_tests, so that new types are checked without a test of their own.

#include <cmath>
#include <set>

#include "core/object/KProperty.h"
#include "core/services/streams/KStream.h"
#include "tests/KTest.h"

namespace {

std::string NameOf(HKType hType) { return KToNarrow(hType->declaration.name); }

KRef<KValue> Constant(HKType hType, long double value) {
  // An empty result means that no constant could be made of the number, and the callers then leave
  // that number out.
  KRef<KValue> result;
  (void)KTypeMakeConstant(hType, value, result.Out());
  (void)KTestLastError();
  return result;
}

// What the property must take: its bounds, all constants of an enumeration, or the ends of its type.
std::vector<KRef<KValue>> ValuesFor(const KMember& property, HKType hType) {
  // Declared bounds go before the constants of an enumeration, and these before the ends of the
  // integer widths. Of those, 7 bits give -128 and 127 for a signed byte, 8 bits give 255 for an
  // unsigned one, and numbers that Constant can't make are dropped below.
  std::vector<long double> numbers;
  const KTypeDeclaration& d = hType->declaration;
  if (KHas(property.attributes, KAttributes::MinValue))
    numbers = {property.minValue, property.maxValue};
  else if (d.enumeration)
    for (const KNamedValue& constant : d.enumeration->constants) numbers.push_back(constant.value);
  else if (d.typeCode == KTypeCode::Boolean)
    numbers = {1, 0};
  else
    for (const int bits : {7, 8, 15, 16, 31, 32, 63, 64})
      for (const long double edge : {-std::ldexp(1.L, bits), std::ldexp(1.L, bits) - 1, 0.L})
        numbers.push_back(edge);
  // These are tried beside a declared range too, so a standard value that the property refuses
  // there fails the test.
  for (const KNamedValue& standard : property.standardValues) numbers.push_back(standard.value);

  std::vector<KRef<KValue>> values;
  for (const long double number : numbers)
    if (KRef<KValue> value = Constant(hType, number)) values.push_back(value);
  if (d.typeCode == KTypeCode::String)
    (void)KValueFromString(u"Text", KAttributes::None, values.emplace_back().Out());
  return values;
}

std::string Read(const KMember& property, const void* pData) {
  KRef<KValue> value;
  KRef<KString> text;
  // The error stands in for the value, so that CheckWrites can compare before and after even where
  // reading fails.
  if (KTypeGetPropertyValue(&property, pData, value.Out()) < 0) return KTestLastError();
  if (value) (void)KObjectToStringN(value, nullptr, text.Out());
  return KTestText(text);
}

// A value may be refused, but never changed, and never refused within the declared range.
void CheckWrites(const std::string& name, const KMember& property, HKType hType, void* pData) {
  const bool hasRange = KHas(property.attributes, KAttributes::MinValue);
  if (hasRange) EXPECT_LE(property.minValue, property.maxValue) << name;
  for (const KRef<KValue>& value : ValuesFor(property, hType)) {
    KRef<KString> text;
    (void)KObjectToStringN(value, nullptr, text.Out());
    // Read anew for each value, since the one before may have been taken.
    const std::string before = Read(property, pData);
    const KResult result = KTypeSetPropertyValue(&property, pData, value);
    // Fetched before the next Read, which may fetch an error of its own.
    const std::string error = KTestLastError();
    // Leaves the property altogether, the values beyond its range included.
    if (result == keInvalidOperation || result == keNotSupported) return;  // not in the object's first state
    EXPECT_TRUE(result >= 0 || !hasRange) << name << " refuses " << KTestText(text) << ": " << error;
    // If the property holds 3 and is given 10, it must read as 10 when it takes it and still as 3
    // when it refuses.
    EXPECT_EQ(Read(property, pData), result < 0 ? before : KTestText(text)) << name;
  }
  if (!hasRange) return;
  // For a range of 1 to 100 these are 0 and 101. Where the type has no such constant, there is
  // nothing to refuse and the number is skipped.
  for (const double beyond : {property.minValue - 1, property.maxValue + 1})
    if (const KRef<KValue> value = Constant(hType, beyond)) {
      EXPECT_EQ(KTypeSetPropertyValue(&property, pData, value), keArgumentOutOfRange)
          << name << " takes " << beyond;
      (void)KTestLastError();
    }
}

// The members of the type and of its bases, on an instance of it; without one only their declarations.
void CheckMembers(HKType hType, std::span<const KMember> KTypeDeclaration::*table, void* pData) {
  for (HKType hDeclaring = hType; hDeclaring; hDeclaring = hDeclaring->baseType) {
    // One set for each declaring type: a derived type may declare a name of its base again, but no
    // type may do so twice.
    std::set<std::u16string_view> names;
    // The table is a pointer to a member of the declaration, by which the same walk serves the
    // fields of structures and the properties of objects.
    for (const KMember& member : hDeclaring->declaration.*table) {
      const std::string name = NameOf(hType) + "." + KToNarrow(member.name);
      EXPECT_TRUE(names.insert(member.name).second) << name << " is declared twice";
      const KTypeArgument hMemberType(member.typeOf);
      ASSERT_GE(hMemberType.result, 0) << name << ": " << KTestLastError();
      std::printf("  %-40s %s\n", name.c_str(), NameOf(hMemberType).c_str());
      if (!pData) continue;
      KRef<KValue> value;
      // A getter may fail on a new object, but has to leave an error. Such a property isn't
      // written either.
      if (KTypeGetPropertyValue(&member, pData, value.Out()) < 0) {
        EXPECT_NE(KTestLastError(), "none") << name << " fails without a word";
        continue;
      }
      // The name starts with the type under test, even for an inherited member, so an exception
      // given in full doesn't extend to derived types.
      const bool givesOther = name == "KNullStream.Position" || name == "KFMatcher.MatchingSpeed" ||
                              name == "KSmoothExpo.Sigma" || name.starts_with("KSRecord.Has") ||
                              name.ends_with("Attributes.Status");  // on purpose
      if (member.set && !givesOther) CheckWrites(name, member, hMemberType, pData);
    }
  }
}

// Puts one item into the collection and takes it out again; a blank one may be refused.
void CheckCollection(const std::string& name, const KCollectionMember& member, HKObject hObject) {
  KInt32 count, countWithItem;
  KSizeType size;
  const KTypeArgument hItemType(member.itemTypeOf);
  ASSERT_GE(member.getCount(hObject, &count), 0) << name << ": " << KTestLastError();
  ASSERT_GE(KTypeGetValueSize(hItemType, &size), 0) << name << ": " << KTestLastError();
  // Whole KInt64 units keep the items aligned, and one more covers the remainder: 12 bytes take
  // two units. The zeros are the blank item.
  std::vector<KInt64> item(size / sizeof(KInt64) + 1), read(item.size());
  if (!member.get) return;
  // Valid indexes end at count - 1, so count and -1 are the nearest wrong ones.
  EXPECT_LT(member.get(hObject, count, read.data()), 0) << name << " gives more items than it has";
  EXPECT_LT(member.get(hObject, -1, read.data()), 0) << name;
  if (!member.insert || !member.removeAt) return;
  // Inserting at count appends, so the items already there keep their places.
  const bool isTaken = member.insert(hObject, count, item.data()) >= 0;
  ASSERT_GE(member.getCount(hObject, &countWithItem), 0) << name;
  EXPECT_EQ(countWithItem, count + isTaken) << name;
  if (isTaken) {  // and filled in, where it is blank
    // Read back first, because the collection may have filled in the blank item. What is compared
    // below is this reading and the one after set.
    EXPECT_GE(member.get(hObject, count, item.data()), 0) << name << ": " << KTestLastError();
    if (member.set) EXPECT_GE(member.set(hObject, count, item.data()), 0) << name << ": " << KTestLastError();
    EXPECT_GE(member.get(hObject, count, read.data()), 0) << name << ": " << KTestLastError();
    // Compares bytes, so an item that holds a pointer must come back with the same pointer. It has
    // to come before the values are disposed of.
    EXPECT_EQ(std::memcmp(read.data(), item.data(), size), 0) << name << " gives another item than it took";
    for (auto* pItem : {item.data(), read.data()})
      EXPECT_GE(KTypeDisposeValue(hItemType, pItem, size), 0) << name;
    EXPECT_GE(member.removeAt(hObject, count), 0) << name << ": " << KTestLastError();
  }
  // Whether the item was refused or has just been removed, count is again one past the end.
  EXPECT_LT(member.removeAt(hObject, count), 0) << name << " removes what it doesn't have";
  if (member.clear) EXPECT_GE(member.clear(hObject), 0) << name << ": " << KTestLastError();
  (void)KTestLastError();
}

void CheckCollections(HKType hType, HKObject hObject) {
  for (HKType hDeclaring = hType; hDeclaring; hDeclaring = hDeclaring->baseType)
    for (const KCollectionMember& member : hDeclaring->declaration.collections) {
      const std::string name = NameOf(hType) + "." + KToNarrow(member.name);
      const KTypeArgument hItemType(member.itemTypeOf);
      ASSERT_GE(hItemType.result, 0) << name << ": " << KTestLastError();
      std::printf("  %-40s %s[]\n", name.c_str(), NameOf(hItemType).c_str());
      if (hObject) CheckCollection(name, member, hObject);
    }
}

// What anybody can make bears whatever can be asked of any object.
void CheckObject(HKObject hObject) {
  KRef<KStream> stream;
  KRef<KObject> clone;
  KRef<KString> text;
  KInt32 number;
  KSizeType size;
  char buffer[64];
  // Only this call must succeed. The results of the others are dropped, since an object may refuse
  // them, but each has to return.
  K_OK(KStreamGetNull(stream.Out()));
  (void)KObjectToStringN(hObject, nullptr, text.Out());
  (void)KObjectGetHashCode(hObject, &number);
  (void)KObjectCompare(hObject, hObject, &number);
  (void)hObject->Save(stream, 0);
  (void)hObject->GetSize(0, &size);
  (void)hObject->SaveToMemory(buffer, sizeof buffer, 0, &size);
  // Cloning and comparing come before the reset, so they see the object as it was created. The
  // member checks that follow get it after the reset.
  if (KObjectClone(hObject, clone.Out()) >= 0) (void)KMeansTheSame(hObject, clone);
  (void)KObjectReset(hObject);
  (void)KTestLastError();
}

}  // namespace

TEST(KLinkedTypesTest, EveryTypeIsWhatItDeclares) {
  K_OK(KCoreInit());
  for (const KTypeOfProc typeOf : KLinkedTypes()) {
    const KTypeArgument hType(typeOf);
    // A type that can't be had ends the whole test, while failed checks inside the helpers let it
    // go on to the next type.
    ASSERT_GE(hType.result, 0) << KTestLastError();
    const KTypeDeclaration& d = hType.type->declaration;
    std::printf("%s\n", NameOf(hType).c_str());
    std::fflush(stdout);  // a crash is this type's
    if (d.kind & ktkStruct && d.value) {
      // A structure is checked from all zeros, in a buffer rounded up to whole KInt64 units.
      std::vector<KInt64> value(d.value->size / sizeof(KInt64) + 1);
      CheckMembers(hType, &KTypeDeclaration::fields, value.data());
      // The writes may have left values in the fields that need to be released.
      EXPECT_GE(KTypeDisposeValue(hType, value.data(), d.value->size), 0) << KTestLastError();
    } else if (d.kind & ktkObject) {
      // Stays null for abstract types and those without a create function, and then only the
      // declarations are checked.
      KRef<KObject> object;
      if (d.create && !KHas(hType.type->attributes, KAttributes::Abstract)) {
        // Creation may fail for one reason only, that the type needs arguments, and the exact
        // message is compared to tell it from other failures.
        if (KTypeCreateInstance(hType, object.Out()) >= 0)
          CheckObject(object);
        else
          EXPECT_EQ(KTestLastError(), "-10 The specified hType needs arguments (hType)") << NameOf(hType);
      }
      CheckMembers(hType, &KTypeDeclaration::properties, object);
      CheckCollections(hType, object);
    }
  }
}
