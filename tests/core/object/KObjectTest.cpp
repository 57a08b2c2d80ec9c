#include "core/object/KObject.h"

#include <thread>
#include <vector>

#include "core/object/KSharedRef.h"
#include "core/object/KType.h"
#include "tests/KTest.h"

namespace {

std::atomic<int> livingObjects;

struct KProbe final : KObject {
  KRef<KObject> held;
  KRef<KString> name;
  KResult closeResult = 0;

  KProbe() { livingObjects++; }
  ~KProbe() override { livingObjects--; }
  KResult Close() override { return closeResult; }
};
using HKProbe = KProbe*;

}  // namespace

K_DECLARE_TYPE(KProbe);
K_OBJECT_TYPE(KProbe, KObject)

TEST(KObjectTest, EndsWithItsLastReference) {
  KRef<KProbe> a, b;
  K_OK(KCreate(a.Out()));
  K_OK(KCreate(b.Out()));
  a->held = b;
  EXPECT_EQ(KObjectRef(b), 3);
  EXPECT_EQ(KObjectUnref(b), 2);
  HKObject hVariable = nullptr;
  K_OK(KObjectSet(a, &hVariable));
  K_OK(KObjectSet(a, &hVariable));  // the same one: nothing changes
  EXPECT_EQ(a->refCount, 2);
  K_OK(KObjectSet(nullptr, &hVariable));
  b = nullptr;
  EXPECT_EQ(livingObjects, 2);
  a = nullptr;
  EXPECT_EQ(livingObjects, 0);
  K_FAILS("-11 hObject is NULL (hObject)", KObjectUnref(nullptr));
}

TEST(KObjectTest, ALastReleaseTellsWhatFailed) {
  KRef<KProbe> probe;
  K_OK(KCreate(probe.Out()));
  probe->closeResult = keIO;
  EXPECT_EQ(probe.Release(), keIO);
  EXPECT_EQ(livingObjects, 0);
}

TEST(KObjectTest, ADisposedCallbackMayTakeReferencesAndFail) {
  static int calls;
  calls = 0;
  KRef<KProbe> probe;
  K_OK(KCreate(probe.Out()));
  K_OK(KObjectAddDisposedCallback(
      probe,
      [](HKObject hObject, void*) -> KResult {
        const KRef<KObject> taken(hObject);  // and dropped: the object doesn't end twice
        calls++;
        return keFailed;
      },
      nullptr));
  K_OK(KObjectAddDisposedCallback(
      probe, [](HKObject, void*) -> KResult { return KResult(0 * ++calls); }, nullptr));
  EXPECT_EQ(probe.Release(), keFailed);
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(livingObjects, 0);
}

TEST(KObjectTest, AnObjectMayLoseItsLastReferenceInsideItsOwnEvent) {
  static HKProbe hProbe;
  K_OK(KCreate(&hProbe));
  K_OK(KObjectAddPropertyChangedCallback(
      hProbe,
      [](HKObject hObject, HKString hName, void*) {
        EXPECT_EQ(KTestText(hName), "Name");
        return KObjectUnref(hObject);
      },
      nullptr));
  K_OK(KSet(hProbe, hProbe->name, u"new", u"Name"));
  EXPECT_EQ(livingObjects, 0);
}

TEST(KObjectTest, WeakReferencesNeverGiveADeadObject) {
  std::atomic<int> taken = 0;
  for (int round = 0; round < 2000; round++) {
    KRef<KProbe> probe;
    K_OK(KCreate(probe.Out()));
    KWeakReference weak;
    K_OK(weak.Set(probe));
    std::thread other([&, copy = weak] {
      for (int i = 0; i < 20; i++)
        if (const KRef<KObject> object = copy.Get()) {
          EXPECT_EQ(static_cast<HKProbe>(static_cast<HKObject>(object))->closeResult, 0);
          taken++;
        }
    });
    probe = nullptr;
    other.join();
    EXPECT_EQ(weak.Get(), nullptr);
  }
  EXPECT_EQ(livingObjects, 0);
}

TEST(KObjectTest, ThreadsSetAndReadOneReference) {
  KSharedRef<KProbe> shared;
  KWeakReference weak;
  std::atomic<int> changes = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; i++)
    threads.emplace_back([&] {
      for (int k = 0; k < 2000; k++) {
        KRef<KProbe> probe;
        EXPECT_EQ(KCreate(probe.Out()), 0);
        EXPECT_EQ(weak.Set(probe), 1);
        const KRef<KProbe> old = shared.Exchange(probe);
        const KRef<KObject> named = weak.Get(), copied = KWeakReference(weak).Get();
        const KRef<KProbe> read = shared.Get();
        EXPECT_GT(read->refCount, 0);
        if (weak.Unset(probe)) changes++;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_GT(changes, 0);
  EXPECT_EQ(weak.Get(), nullptr);
  EXPECT_EQ(livingObjects, 1);
  EXPECT_NE(shared.Exchange(nullptr), nullptr);
  EXPECT_EQ(livingObjects, 0);
}

TEST(KObjectTest, ThreadsReplaceAndReadOneVariable) {
  HKObject hShared = nullptr;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; i++)
    threads.emplace_back([&] {
      for (int k = 0; k < 2000; k++) {
        KRef<KProbe> probe;
        EXPECT_EQ(KCreate(probe.Out()), 0);
        EXPECT_EQ(KObjectSetAtomic(probe, &hShared), 0);
        KRef<KObject> read;
        EXPECT_EQ(KObjectGetAtomic(&hShared, read.Out()), 0);
        EXPECT_GT(read->refCount, 0);
      }
    });
  for (std::thread& thread : threads) thread.join();
  K_OK(KObjectSetAtomic(nullptr, &hShared));
  EXPECT_EQ(livingObjects, 0);
}

TEST(KObjectTest, TheRootRefusesWhatItDoesNotKnow) {
  KRef<KProbe> probe, other;
  K_OK(KCreate(probe.Out()));
  K_OK(KCreate(other.Out()));
  HKObject hClone;
  KInt32 order;
  KSizeType size;
  K_FAILS("-6 The specified object does not support cloning", KObjectClone(probe, &hClone));
  K_FAILS("-6 The specified object is not comparable", KObjectCompare(probe, other, &order));
  K_FAILS("-6 The specified object does not support serialized size calculation", probe->GetSize(0, &size));
  K_FAILS("-6 Set of flags is not supported by the KObject", KObjectSetFlags(probe, 4));
  K_OK(KObjectSetFlags(probe, 0));
  K_OK(KObjectCompare(nullptr, probe, &order));
  EXPECT_LT(order, 0);
  KRef<KString> text;
  K_OK(KObjectToStringW(probe, u"", text.Out()));
  EXPECT_EQ(KTestText(text), "KProbe");
}
