#include "core/services/lists/KCollection.h"

#include "core/object/KCollectionChange.h"
#include "core/object/KNameStringPair.h"
#include "core/object/KObjectPart.h"
#include "core/object/KProperty.h"
#include "core/object/KRect.h"
#include "core/object/KTypeDescriptor.h"
#include "tests/KTest.h"

struct KSketch final : KObject {  // points, notes, and for each point an array of numbers
  KListOf<KPoint> points;
  KListOf<KNameStringPair> notes;
  KEvent pointsChanged;
  KRef<KString> label;
};
using HKSketch = KSketch*;
K_DECLARE_TYPE(KSketch);
K_DECLARE_COLLECTION(KSketch, hSketch, Point, Points, KPoint);
K_DECLARE_COLLECTION(KSketch, hSketch, Note, Notes, KNameStringPair);
K_DECLARE_COLLECTION_CHANGED(KSketch, hSketch, Points);

static KResult GetNumbers(HKSketch hSketch, KInt32 index, KInt32** parValues, KInt32* pValueCount) {
  K_INDEX(index, hSketch->points.count);
  KListOf<KInt32> numbers;
  K_TRY(numbers.SetCount(index + 2));
  numbers[index] = 7;
  return KCollectionToArray(numbers, parValues, pValueCount);
}
static KResult GetLabel(HKSketch hSketch, KInt32, HKString* phValue) { K_GET(hSketch, label, phValue); }
static KResult SetLabel(HKSketch hSketch, KInt32, const HKString* pValue) {
  return KStringGet(*pValue, hSketch->label.Out());
}
static constexpr KCollectionMember collections[] = {
    K_COLLECTION_OF(KSketch, Point, Points)
        .Changed(
            KEventOf<KSketchAddPointsCollectionChanged, KSketchRemovePointsCollectionChanged>(u"Points")),
    K_COLLECTION_OF(KSketch, Note, Notes),
    KArrayCollectionOf<KSketchGetPointCount, GetNumbers>(u"Numbers"),
    KCollectionOf<KSketchGetPointCount, KSketchGetPoint>(u"FixedPoints"),
    KCollectionOf<KSketchGetPointCount, GetLabel, nullptr, nullptr, SetLabel>(u"Labels"),
};
K_OBJECT_TYPE(KSketch, KObject, .collections = collections)
K_COLLECTION(KSketch, hSketch, Point, Points, KPoint, hSketch->points)
K_COLLECTION(KSketch, hSketch, Note, Notes, KNameStringPair, hSketch->notes)
K_COLLECTION_CHANGED(KSketch, hSketch, Points, hSketch->pointsChanged)

namespace {

struct KCollectionTest : testing::Test {
  KRef<KSketch> sketch;

  void SetUp() override {
    K_OK(KCreate(sketch.Out()));
    for (KInt32 i = 1; i <= 3; i++) K_OK(sketch->points.Add({i, 10 * i}));
  }
  template <class Part>
  KRef<Part> Get(const char* name) {
    KRef<KObjectPart> part;
    KRef<Part> result;
    EXPECT_EQ(KObjectGetPart(sketch, name, part.Out()), 0) << KTestLastError();
    *result.Out() = dynamic_cast<Part*>(part.Detach());
    EXPECT_NE(result, nullptr) << name;
    return result;
  }
};

KRef<KValue> Text(const char* text) {
  KRef<KValue> value;
  EXPECT_EQ(KValueFromString(text, KAttributes::None, value.Out()), 0);
  return value;
}

}  // namespace

TEST_F(KCollectionTest, StandsForWhatItsOwnerHas) {
  const auto points = Get<KCollection>("Points");
  KPoint point{5, 6};
  KInt32 count;
  K_OK(KCollectionSet(points, 1, KPointTypeOf, KAttributes::None, &point, sizeof point));
  EXPECT_EQ(sketch->points[1], point);
  K_OK(KCollectionGet(points, 2, KPointTypeOf, KAttributes::None, &point, sizeof point));
  EXPECT_EQ(point, (KPoint{3, 30}));
  K_FAILS("-12 index is out of range (index)",
          KCollectionGet(points, 3, KPointTypeOf, KAttributes::None, &point, sizeof point));
  KRef<KValue> first;
  K_OK(KCollectionGetItem(points, 0, first.Out()));
  K_OK(KCollectionInsertItem(points, 3, first));
  K_OK(KCollectionRemoveAt(points, 0));
  K_OK(KCollectionGetCount(points, &count));
  EXPECT_EQ(count, 3);
  EXPECT_EQ(sketch->points[2], (KPoint{1, 10}));
  K_OK(KCollectionSetCapacity(points, 50));
  EXPECT_EQ(sketch->points.capacity, 50);

  const auto fixedPoints = Get<KCollection>("FixedPoints");
  K_FAILS("-6 The collection does not support item set", KCollectionSetItem(fixedPoints, 0, first));
  K_FAILS("-6 The collection does not support capacity retrieval",
          KCollectionGetCapacity(fixedPoints, &count));
  KRef<KObjectPart> part;
  K_FAILS("-10 Collection with the specified name not found", KObjectGetPart(sketch, u"Lines", part.Out()));
}

TEST_F(KCollectionTest, AnItemMayBeMissing) {
  const auto labels = Get<KCollection>("Labels");
  HKString hLabel = nullptr;
  K_OK(KCollectionSetItem(labels, 0, Text("thumb")));
  EXPECT_EQ(KTestText(sketch->label), "thumb");
  K_OK(KCollectionSet(labels, 0, KStringTypeOf, KAttributes::None, &hLabel, sizeof hLabel));
  EXPECT_EQ(sketch->label, nullptr);
  K_OK(KCollectionGet(labels, 0, KStringTypeOf, KAttributes::None, &hLabel, sizeof hLabel));
  EXPECT_EQ(hLabel, nullptr);
}

TEST_F(KCollectionTest, ShowsItsItemsAsProperties) {
  const auto points = Get<KCollection>("Points");
  KDescriptors descriptors;
  K_OK(KTypeDescriptorGetMembers(points, &descriptors));
  ASSERT_EQ(descriptors.properties.size(), 3u);
  EXPECT_EQ(KTestText(descriptors.properties[2]->name), "[2]");
  KPoint point;
  K_OK(KObjectGetProperty(points, u"[2]", &point));
  EXPECT_EQ(point, (KPoint{3, 30}));
  K_OK(KObjectSetProperty(points, u"[0]", point));
  EXPECT_EQ(sketch->points[0], point);
}

TEST_F(KCollectionTest, ADictionaryFindsByKey) {
  const auto notes = Get<KDictionary>("Notes");
  K_OK(KDictionarySet(notes, Text("Finger"), Text("thumb")));
  K_OK(KDictionarySet(notes, Text("Hand"), Text("left")));
  K_OK(KDictionarySet(notes, Text("Finger"), Text("index")));
  ASSERT_EQ(sketch->notes.count, 2);
  EXPECT_EQ(KTestText(sketch->notes[0].value), "index");
  KRef<KValue> value;
  KBoolean isFound;
  K_OK(KDictionaryTryGet(notes, Text("Hand"), value.Out(), &isFound));
  EXPECT_TRUE(isFound);
  K_OK(KDictionaryTryGet(notes, Text("Foot"), value.Out(), &isFound));
  EXPECT_FALSE(isFound);
}

TEST_F(KCollectionTest, AnArrayCollectionHasAnArrayForEachItem) {
  const auto numbers = Get<KArrayCollection>("Numbers");
  KRef<KValue> array;
  K_OK(KArrayCollectionGetArray(numbers, 1, array.Out()));
  ASSERT_EQ(array->valuesLength, 3);
  EXPECT_EQ(static_cast<const KInt32*>(array->values)[1], 7);
  K_FAILS("-12 index is out of range (index)", KArrayCollectionGetArray(numbers, 3, array.Out()));
}

TEST_F(KCollectionTest, ListenersHearWhatChanged) {
  static std::string heard;
  const KCollectionChangedProc listen = [](HKObject, const KCollectionChange* pChange, void*) -> KResult {
    heard += std::to_string(KInt32(pChange->action)) + ':' + std::to_string(pChange->newIndex) + ',' +
             std::to_string(pChange->oldIndex) + ' ';
    if (pChange->pNewItem) heard += std::to_string(static_cast<const KPoint*>(pChange->pNewItem)->x) + ' ';
    return 0;
  };
  KRef<KCallback> callback;
  K_OK(KCallbackCreate(listen, nullptr, callback.Out()));
  K_OK(KCollectionAddCollectionChanged(Get<KCollection>("Points"), callback));
  const KPoint added{4, 4}, old{1, 10};
  K_OK(KObjectRaiseItemAdded(sketch, 3, &added, &sketch->pointsChanged));
  K_OK(KObjectRaiseItemRemoved(sketch, 0, &old, &sketch->pointsChanged));
  K_OK(KObjectRaiseItemChanged(sketch, 1, &added, &old, &sketch->pointsChanged));
  K_OK(KObjectRaiseReset(sketch, &sketch->pointsChanged));
  K_OK(KSketchRemovePointsCollectionChangedCallback(sketch, listen, nullptr));
  K_OK(KObjectRaiseReset(sketch, &sketch->pointsChanged));
  EXPECT_EQ(heard, "0:3,-1 4 1:-1,0 2:1,1 4 4:-1,-1 ");
}
