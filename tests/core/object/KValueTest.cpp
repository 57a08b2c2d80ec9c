#include "core/object/KValue.h"

#include <vector>

#include "core/object/KArray.h"
#include "core/object/KDateTime.h"
#include "tests/KTest.h"

K_ENUM(KFruit, "KF", Apple = 1, Pear = 2);
K_ENUM_TYPE(KFruit)
K_ENUM(KRoot, "KR", Carrot = 1);
K_ENUM_TYPE(KRoot)

namespace {

constexpr KAttributes none = KAttributes::None;

template <class T>
KRef<KValue> Boxed(const T& value) {
  KRef<KValue> result;
  EXPECT_GE(KValueFrom(value, none, result.Out()), 0);
  return result;
}

KRef<KArray> Numbers(std::vector<KInt32> values) {
  KRef<KArray> result;
  EXPECT_GE(KArrayCreateFromTypeOf(KInt32TypeOf, values.data(), values.size() * 4, KInt32(values.size()),
                                   none, result.Out()),
            0);
  return result;
}

template <class T>
KValueRun Of(T& value, KAttributes attributes = none, KBoolean hasValue = true) {
  return {KTypeArgument(KTypeLink<T>::typeOf), attributes, &value, sizeof value, 1, hasValue};
}

}  // namespace

TEST(KValueTest, HoldsACopyThatReadsAsOtherTypes) {
  const KRef<KValue> value = Boxed(KInt32(-5));
  KInt64 wide;
  K_OK(KValueToInt64(value, none, nullptr, &wide));
  EXPECT_EQ(wide, -5);
  KDouble real;
  K_OK(KValueTo(value, none, nullptr, &real));
  EXPECT_EQ(real, -5);
  KSizeType size;
  K_FAILS("-8 Overflow occurred", KValueToSizeType(value, none, nullptr, &size));
  K_FAILS("-10 Value size is not equal to specified type instance size (valuesSize)",
          KValueToType(value, KInt64TypeOf, none, nullptr, &wide, 4));
  K_FAILS("-10 The specified type is non-object", KValueFromObject(KInt32TypeOf, value, none, nullptr));
}

TEST(KValueTest, ATextKeepsItsCharacters) {
  KRef<KValue> value;
  {
    const std::u16string text = u"a text that goes away";
    K_OK(KValueFromString(text, none, value.Out()));
  }
  KRef<KString> text;
  K_OK(KValueToString(value, none, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "a text that goes away");
  KRef<KValue> null;
  K_OK(KValueFromString(nullptr, none, null.Out()));
  EXPECT_EQ(null, nullptr);
}

TEST(KValueTest, ObjectsAreHeldByReferenceAndBoxedOnce) {
  KRef<KObject> object;
  K_OK(KCreate(object.Out()));
  KRef<KValue> value, again;
  K_OK(KValueFromObject(KObjectTypeOf, object, none, value.Out()));
  EXPECT_EQ(object->refCount, 2);
  K_OK(KValueFromObject(KObjectTypeOf, value, none, again.Out()));
  EXPECT_EQ(again, value);
  K_FAILS("-18 Source object is not of destination type",
          KValueFromObject(KValueTypeOf, object, none, again.Out()));
  KRef<KObject> held;
  K_OK(KValueToObject(value, KObjectTypeOf, none, nullptr, held.Out()));
  EXPECT_EQ(held, object);
  K_FAILS("-18 Source object is not of destination type",
          KValueToObject(value, KErrorTypeOf, none, nullptr, held.Out()));
}

TEST(KValueTest, ABlockThatIsHandedOverStaysTheCallersAfterAFailure) {
  void* pBlock;
  K_OK(KMemoryAllocArrayZeroed(4, 2, &pBlock));
  constexpr KAttributes promoted = KAttributes::PromoteValue;
  KRef<KArray> array;
  K_FAILS("-10 Value size is not equal to specified type instance size (valuesSize)",
          KValueCreateArray(KInt32TypeOf, pBlock, 8, 3, promoted, array.Out()));
  K_OK(KValueCreateArray(KInt32TypeOf, pBlock, 8, 2, promoted, array.Out()));
  EXPECT_EQ(array->values, pBlock);
  KObject* hObject = nullptr;
  K_OK(KMemoryAllocArray(sizeof hObject, 1, &pBlock));
  K_OK(KCreate(static_cast<HKObject*>(pBlock)));
  KRef<KValue> value;
  K_FAILS("-18 Source object is not of destination type",
          KValueCreate(KErrorTypeOf, promoted, pBlock, sizeof hObject, 1, true, value.Out()));
  K_OK(KValueCreate(KObjectTypeOf, promoted, pBlock, sizeof hObject, 1, true, value.Out()));
}

TEST(KValueTest, PointersAreFreedByTheirOwner) {
  int freed = 0, numbers[] = {7, 7};
  const auto make = [&](int& number) {
    KRef<KValue> value;
    EXPECT_GE(
        KValueCreatePointerWithCallbacks(
            &number, [](void*, void* pParam) { return KResult(++*static_cast<int*>(pParam)); }, &freed,
            [](void* p, KInt32* pResult, void*) { return KCopyOut(KInt32(*static_cast<int*>(p)), pResult); },
            nullptr,
            [](void* p1, void* p2, KBoolean* pResult, void*) {
              return KCopyOut(KBoolean(*static_cast<int*>(p1) == *static_cast<int*>(p2)), pResult);
            },
            nullptr, none, value.Out()),
        0);
    return value;
  };
  KRef<KValue> a = make(numbers[0]), b = make(numbers[1]);
  KInt32 hash;
  K_OK(KObjectGetHashCode(a, &hash));
  EXPECT_EQ(hash, 7);
  KBoolean areEqual;
  K_OK(KObjectEquals(a, b, &areEqual));
  EXPECT_TRUE(areEqual);
  a = nullptr;
  EXPECT_EQ(freed, 1);
  K_FAILS("-11 hFree is NULL (hFree)",
          KValueCreatePointerEx(&freed, nullptr, nullptr, nullptr, none, b.Out()));
}

TEST(KValueTest, EqualValuesHaveEqualTypesAndElements) {
  const auto areEqual = [](HKObject a, HKObject b) {
    KBoolean result = false;
    EXPECT_GE(KObjectEquals(a, b, &result), 0);
    return bool(result);
  };
  EXPECT_TRUE(areEqual(Boxed(KInt32(5)), Boxed(KInt32(5))));
  EXPECT_FALSE(areEqual(Boxed(KInt32(5)), Boxed(KUInt32(5))));
  EXPECT_FALSE(areEqual(Boxed(KInt32(5)), Numbers({5})));
  EXPECT_TRUE(areEqual(Numbers({1, 2}), Numbers({1, 2})));
  EXPECT_FALSE(areEqual(Numbers({1, 2}), Numbers({1, 3})));
  EXPECT_FALSE(areEqual(Numbers({1, 2}), Numbers({1, 2, 3})));
}

TEST(KValueTest, CastsKeepWhatHasTheTypeAlready) {
  const KRef<KArray> array = Numbers({1, 200, 3});
  KRef<KValue> cast;
  K_OK(KValueCast(array, KArrayTypeOf, none, nullptr, cast.Out()));
  EXPECT_EQ(cast, array);
  K_OK(KValueCast(array, KInt32TypeOf, KAttributes::Array, nullptr, cast.Out()));
  EXPECT_EQ(cast, array);
  K_OK(KValueCast(array, KUInt8TypeOf, KAttributes::Array, nullptr, cast.Out()));
  EXPECT_EQ(static_cast<KUInt8*>(cast->values)[1], 200);
  K_FAILS("-18 Can not cast array value to non-array value",
          KValueCast(array, KInt32TypeOf, none, nullptr, cast.Out()));
  K_FAILS("-18 Can not cast non-array value to array value",
          KValueCast(Boxed(KInt32(5)), KInt32TypeOf, KAttributes::Array, nullptr, cast.Out()));
  K_FAILS("-18 Can not cast NULL KObject to the specified type",
          KValueCast(nullptr, KInt32TypeOf, none, nullptr, cast.Out()));
  K_OK(KValueCast(nullptr, KInt32TypeOf, KAttributes::Nullable, nullptr, cast.Out()));
  EXPECT_EQ(cast, nullptr);
}

TEST(KValueTest, ArraysGiveTheirElements) {
  const KRef<KArray> array = Numbers({1, 0, 300});
  KUInt32 number;
  K_OK(KArrayGetUInt32(array, 2, none, nullptr, &number));
  EXPECT_EQ(number, 300u);
  K_FAILS("-12 index is out of range (index)", KArrayGetUInt32(array, 3, none, nullptr, &number));
  KBoolean flags[3];
  K_OK(KValueToBooleanArray(array, none, nullptr, flags, 3));
  EXPECT_TRUE(flags[0] && !flags[1] && flags[2]);
  KUInt8 bytes[3];
  K_FAILS("-8 Overflow occurred", KValueToByteArray(array, none, nullptr, bytes, 3));
  K_FAILS("-10 dstValuesLength is not equal to srcValuesLength (dstValuesLength)",
          KValueToByteArray(array, none, nullptr, bytes, 2));
  K_FAILS("-12 valuesLength is less than zero (valuesLength)",
          KValueToByteArray(array, none, nullptr, bytes, -1));
  KRef<KArray> texts;
  const KRef<KValue> a = Boxed(KInt32(1));
  const KText one = u"one", two = u"two";
  const HKString strings[] = {one, two};
  K_OK(KArrayCreateFromStrings(strings, 2, none, texts.Out()));
  KRef<KString> text;
  K_OK(KObjectToStringN(texts, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "[one, two]");
  K_OK(KObjectToStringN(Numbers({}), nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "[]");
  K_FAILS("-8 Overflow occurred", KArrayCreateFromStrings(strings, K_INT_MAX, none, texts.Out()));
}

TEST(KValueTest, NullGoesOnlyWhereNullCan) {
  KInt32 number = 7;
  KInt64 wide = 7;
  KValueRun to = Of(wide);
  K_FAILS("-18 Destination value is non-nullable",
          KTypeConvertValue(Of(number, KAttributes::Nullable, false), &to, nullptr));
  to = Of(wide, KAttributes::Nullable);
  K_OK(KTypeConvertValue(Of(number, KAttributes::Nullable, false), &to, nullptr));
  EXPECT_FALSE(to.hasValue);
  EXPECT_EQ(wide, 0);
  K_OK(KTypeConvertValue(Of(number), &to, nullptr));
  EXPECT_TRUE(to.hasValue);
  EXPECT_EQ(wide, 7);
  HKValue hNull = nullptr;
  K_OK(KTypeConvertValue(Of(hNull), &to, nullptr));
  EXPECT_FALSE(to.hasValue);
  to = Of(wide);
  K_FAILS("-18 Can not cast NULL value to the specified type", KTypeConvertValue(Of(hNull), &to, nullptr));
}

TEST(KValueTest, BoxedValuesAreOpenedOrKeptAsTheDestinationWants) {
  const KRef<KValue> five = Boxed(KInt32(5));
  HKValue hFive = five;
  KDouble real;
  KValueRun to = Of(real);
  K_OK(KTypeConvertValue(Of(hFive), &to, nullptr));
  EXPECT_EQ(real, 5);
  KRef<KValue> value;
  to = Of(value);
  K_OK(KTypeConvertValue(Of(hFive), &to, nullptr));
  EXPECT_EQ(value, five);
  value = nullptr;
  K_OK(KTypeConvertValue(Of(real), &to, nullptr));
  EXPECT_EQ(value->valuesSize, sizeof real);
  HKValue both[] = {five, five};
  const KValueRun pair{KTypeArgument(KValueTypeOf), KAttributes::Array, both, sizeof both, 2};
  value = nullptr;
  K_OK(KTypeConvertValue(pair, &to, nullptr));
  EXPECT_EQ(value->valuesLength, 2);
  KRef<KObject> object;
  to = Of(object);
  K_OK(KTypeConvertValue(Of(hFive), &to, nullptr));
  EXPECT_EQ(object, five);
}

TEST(KValueTest, EnumerationsAreNumbersButNotEachOther) {
  KFruit fruit = KFruit::Pear;
  KRoot root;
  KInt64 wide;
  KSizeType size;
  KValueRun to = Of(wide);
  K_OK(KTypeConvertValue(Of(fruit), &to, nullptr));
  EXPECT_EQ(wide, 2);
  KRef<KString> name;
  to = Of(name);
  K_OK(KTypeConvertValue(Of(fruit), &to, nullptr));
  EXPECT_EQ(KTestText(name), "Pear");
  fruit = KFruit::Apple;
  to = Of(fruit);
  K_OK(KTypeConvertValue(Of(name), &to, nullptr));
  EXPECT_EQ(fruit, KFruit::Pear);
  const char* refused = "-18 Can not cast source value to destination value";
  to = Of(root);
  K_FAILS(refused, KTypeConvertValue(Of(fruit), &to, nullptr));
  to = Of(size);
  K_FAILS(refused, KTypeConvertValue(Of(fruit), &to, nullptr));
}

TEST(KValueTest, WithoutASignTheBitsCount) {
  KInt32 number = -1;
  KUInt32 bits = 0;
  KValueRun to = Of(bits);
  K_FAILS("-8 Overflow occurred", KTypeConvertValue(Of(number), &to, nullptr));
  K_OK(KTypeConvertValue(Of(number, KAttributes::SignNeutral), &to, nullptr));
  EXPECT_EQ(bits, K_UINT_MAX);
  KUInt16 half = 0;
  KUInt64 wide;
  to = Of(half, KAttributes::SignNeutral);
  K_FAILS("-8 Overflow occurred", KTypeConvertValue(Of(number), &to, nullptr));  // widths still count
  to = Of(wide, KAttributes::SignNeutral);
  K_OK(KTypeConvertValue(Of(number), &to, nullptr));
  EXPECT_EQ(wide, K_UINT_MAX);
}

TEST(KValueTest, TimesMoveBetweenLocalAndUniversal) {
  setenv("TZ", "XST-2", 1);  // two hours ahead
  KDateTime noon, universal, local;
  K_OK(KDateTimeFromParts(2024, 1, 2, 12, 0, 0, 0, &noon));
  KValueRun to = Of(universal, KAttributes::Global);
  K_OK(KTypeConvertValue(Of(noon, KAttributes::Local), &to, nullptr));
  EXPECT_EQ(noon.ticks - universal.ticks, 2 * 36000000000u);
  to = Of(local, KAttributes::Local);
  K_OK(KTypeConvertValue(Of(universal, KAttributes::Global), &to, nullptr));
  EXPECT_EQ(local, noon);
  K_OK(KTypeConvertValue(Of(universal), &to, nullptr));  // nobody knows which one it is
  EXPECT_EQ(local, universal);
}
