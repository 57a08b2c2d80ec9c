#include "core/object/KExpandableObject.h"

#include "core/object/KProperty.h"
#include "tests/KTest.h"

struct KScan final : KExpandableObject {
  KInt32 width = 0;
};
K_DECLARE_TYPE(KScan);
static KResult KScanGetWidth(KScan* hScan, KInt32* pValue) { K_GET(hScan, width, pValue); }
static KResult KScanSetWidth(KScan* hScan, KInt32 value) {
  K_TRY(KExpandableObjectCheckChange(hScan));
  return KSet(hScan, hScan->width, value, u"Width");
}
static constexpr KMember properties[] = {KPropertyOf<KScanGetWidth, KScanSetWidth>(u"Width")};
K_OBJECT_TYPE(KScan, KExpandableObject, .properties = properties)

static KRef<KScan> NewScan() {
  KRef<KScan> scan;
  EXPECT_EQ(KCreate(scan.Out()), 0);
  return scan;
}

TEST(KExpandableObjectTest, TakesPropertiesThatItsTypeDoesNotDeclare) {
  const KRef<KScan> scan = NewScan();
  static std::string changed;
  const KPropertyChangedProc note = [](HKObject, HKString hName, void*) -> KResult {
    changed += KTestText(hName) + ' ';
    return 0;
  };
  K_OK(KObjectAddPropertyChangedCallback(scan, note, nullptr));
  KBoolean hasValue = true;
  KInt32 value;
  K_OK(KObjectGetProperty(scan, u"Resolution", &value, &hasValue));
  EXPECT_FALSE(hasValue);
  K_OK(KObjectSetProperty(scan, u"Resolution", KUInt16(500)));
  K_OK(KObjectSetProperty(scan, u"Width", 8));
  K_OK(KObjectGetProperty(scan, u"Resolution", &value, &hasValue));
  EXPECT_TRUE(hasValue);
  EXPECT_EQ(value, 500);
  EXPECT_EQ(scan->width, 8);
  K_OK(KObjectResetPropertyValueByName(scan, u"Resolution"));
  K_OK(KObjectGetProperty(scan, u"Resolution", &value, &hasValue));
  EXPECT_FALSE(hasValue);
  EXPECT_EQ(changed, "Resolution Width Resolution ");
}

TEST(KExpandableObjectTest, AClonePartsWithItsOriginal) {
  const KRef<KScan> scan = NewScan();
  K_OK(KObjectSetProperty(scan, u"Width", 8));
  K_OK(KObjectSetProperty(scan, u"Scanner", u"left"));
  K_OK(KExpandableObjectSetIsLocked(scan, true));
  K_FAILS("-7 KExpandableObject is locked", KObjectSetProperty(scan, u"Scanner", u"right"));
  K_FAILS("-7 KExpandableObject is locked", KObjectSetProperty(scan, u"Width", 9));
  KRef<KObject> clone;
  K_OK(KObjectClone(scan, clone.Out()));
  K_OK(KObjectSetProperty(clone, u"Scanner", u"right"));
  K_OK(KObjectSetProperty(clone, u"Operator", u"Kim"));
  EXPECT_EQ(static_cast<KScan*>(HKObject(clone))->width, 8);

  KRef<KPropertyBag> original, copy;
  K_OK(KExpandableObjectGetAddedProperties(scan, original.Out()));
  K_OK(KExpandableObjectGetAddedProperties(static_cast<KScan*>(HKObject(clone)), copy.Out()));
  ASSERT_EQ(original->entries.size(), 1u);
  ASSERT_EQ(copy->entries.size(), 2u);
  const auto textOf = [](HKValue hValue) {
    KRef<KString> text;
    EXPECT_EQ(KValueToString(hValue, KAttributes::None, nullptr, text.Out()), 0);
    return KTestText(text);
  };
  EXPECT_EQ(textOf(original->entries[0].value), "left");
  EXPECT_EQ(textOf(copy->entries[0].value), "right");
  EXPECT_EQ(KTestText(copy->entries[1].name), "Operator");
}

TEST(KPropertyBagTest, KeepsNamesOnceAndInOrder) {
  KRef<KPropertyBag> bag;
  KRef<KValue> one, two, found;
  K_OK(KPropertyBagCreate(bag.Out()));
  K_OK(KValueFromInt32(1, KAttributes::None, one.Out()));
  K_OK(KValueFromInt32(2, KAttributes::None, two.Out()));
  K_OK(KPropertyBagAddW(bag, u"B", one));
  K_OK(KPropertyBagAddW(bag, u"A", two));
  K_FAILS("-10 name is already in the KPropertyBag (name)", KPropertyBagAddW(bag, u"B", two));
  K_FAILS("-10 name is NULL or an empty string (name)", KPropertyBagSetW(bag, u"", two));
  K_OK(KPropertyBagSetW(bag, u"B", two));
  KNameValuePair entry;
  K_OK(KPropertyBagGetEntry(bag, 0, &entry));
  EXPECT_EQ(KTestText(entry.name), "B");
  EXPECT_EQ(entry.value, HKValue(two));
  K_OK(KPropertyBagRemoveW(bag, u"B"));
  K_FAILS("-32 Key not found (name)", KPropertyBagGetW(bag, u"B", found.Out()));
  K_OK(KPropertyBagGetW(bag, u"A", found.Out()));
  EXPECT_EQ(found, HKValue(two));
}
