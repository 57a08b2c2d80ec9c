#include "core/object/KExpandableObject.h"

#include "core/object/KCustomDescriptor.h"
#include "core/object/KParameterBag.h"
#include "core/object/KProperty.h"
#include "core/object/KTypeDescriptor.h"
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

TEST(KExpandableObjectTest, ListsWhatWasAdded) {
  const KRef<KScan> scan = NewScan();
  K_OK(KObjectSetProperty(scan, u"Resolution", KUInt16(500)));
  KDescriptors descriptors;
  K_OK(KTypeDescriptorGetMembers(scan, &descriptors));
  ASSERT_EQ(descriptors.properties.size(), 2u);
  const KRef<KPropertyDescriptor> added = descriptors.properties[1];
  EXPECT_EQ(KTestText(added->name), "Resolution");
  KInt32 value;
  K_OK(KPropertyDescriptorGetValue(added, scan, KInt32TypeOf, KAttributes::None, &value, 4, 1, nullptr));
  EXPECT_EQ(value, 500);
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

struct KConnect final : KCustomMethodDescriptor {  // gives its port; the name is missing
  KResult Invoke(HKObject, const HKValue* arhParameters, KInt32 parameterCount, HKValue* phResult) override {
    EXPECT_EQ(parameterCount, 3);
    EXPECT_EQ(arhParameters[2], nullptr);
    return KObjectGet(arhParameters[1], reinterpret_cast<HKObject*>(phResult));
  }
};
K_DECLARE_TYPE(KConnect);
K_OBJECT_TYPE(KConnect, KCustomMethodDescriptor)

// A connection takes an address, a port with a default and perhaps a name.
TEST(KParameterBagTest, HoldsArgumentsAgainstTheirParameters) {
  KRef<KValue> usualPort;
  K_OK(KValueFromInt32(5001, KAttributes::None, usualPort.Out()));
  const struct {
    const char* name;
    KTypeOfProc typeOf;
    KAttributes attributes;
    HKValue hDefault;
  } rows[] = {{"Ip", KStringTypeOf, KAttributes::None, nullptr},
              {"Port", KInt32TypeOf, KAttributes::DefaultValue, usualPort},
              {"Name", KStringTypeOf, KAttributes::Optional, nullptr}};
  KRef<KCustomParameterDescriptor> parameters[3];
  HKParameterDescriptor handles[3];
  for (int i = 0; i < 3; i++) {
    K_OK(KCustomParameterDescriptorCreate(rows[i].name, rows[i].typeOf, rows[i].attributes, nullptr,
                                          rows[i].hDefault, nullptr, nullptr, nullptr, 0, nullptr,
                                          parameters[i].Out()));
    handles[i] = parameters[i];
  }
  KRef<KPropertyBag> given, bag;
  K_OK(KPropertyBagCreate(given.Out()));
  K_FAILS("-10 The specified parameters are missing non-optional entry (hParameters)",
          KParameterBagCreate(handles, 3, given, bag.Out()));
  K_OK(KObjectSetProperty(given, u"Ip", u"10.0.0.7"));
  K_OK(KParameterBagCreate(handles, 3, given, bag.Out()));
  ASSERT_EQ(bag->entries.size(), 2u);
  KInt32 port;
  K_OK(KObjectGetProperty(bag, u"Port", &port));
  EXPECT_EQ(port, 5001);
  K_OK(KObjectSetProperty(given, u"Port", u"80"));
  K_OK(KParameterBagCreate(handles, 3, given, bag.Out()));
  EXPECT_EQ(bag->entries[1].value->valueType, usualPort->valueType);
  KRef<KConnect> connect;
  KRef<KValue> result;
  K_OK(KCreate(connect.Out()));
  connect->parameters.assign(std::begin(parameters), std::end(parameters));
  K_OK(KMethodDescriptorInvokeWithParameters(connect, nullptr, given, result.Out()));
  K_OK(KValueToInt32(result, KAttributes::None, nullptr, &port));
  EXPECT_EQ(port, 80);
  K_OK(KObjectSetProperty(given, u"port", 80));
  K_FAILS("-10 The specified parameters contains an entry with unknown name (hParameters)",
          KParameterBagCreate(handles, 3, given, bag.Out()));
}
