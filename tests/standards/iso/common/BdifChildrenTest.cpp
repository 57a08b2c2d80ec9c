#include "standards/iso/common/BdifChildren.h"

#include "core/base/KShortage.h"
#include "standards/iso/cards/BerTlv.h"
#include "standards/iso/containers/CbeffRecord.h"
#include "standards/iso/fingers/FIRecord.h"
#include "tests/KScarceMemory.h"
#include "tests/standards/ansinist/ANTestBytes.h"

namespace {

class BdifChildrenTest : public testing::Test {
 protected:
  void SetUp() override {
    K_OK(ANTestRead(ANTestTransaction(2, {{2, "0"}, {3, "a/b;c"}}, "0500"), 0, transaction.Out()));
    KRef<BerTlv> value;
    K_OK(BerTlvCreate(0x7F2E, 0, object.Out()));
    K_OK(BerTlvCreate(0x81, 0, value.Out()));
    K_OK(ConstructedBerTlvAddDataObjectEx2(BerTlvAsConstructed(object), value));
    KRef<CbeffRecord> inner;
    K_OK(CbeffRecordCreate(CBEFF_ISO_SMART_CARD, record.Out()));
    K_OK(CbeffRecordCreate(CBEFF_ISO_SMART_CARD, inner.Out()));
    K_OK(CbeffRecordAddRecord(record, inner));
    K_OK(FirFingerViewCreate(BdifStandard::Iso, fir20, 0, view.Out()));
    K_OK(view->fingerSegments.Join(view, 0, Segment()));
  }
  static KRef<FirFingerViewSegment> Segment() {
    KRef<FirFingerViewSegment> segment;
    EXPECT_PRED_FORMAT1(KTestSucceeded, FirFingerViewSegmentCreate(segment.Out()));
    return segment;
  }

  KRef<ANTemplate> transaction;
  KRef<BerTlv> object;
  KRef<CbeffRecord> record;
  KRef<FirFingerView> view;
};

}  // namespace

TEST_F(BdifChildrenTest, EndWithTheirOwnerWithoutMemory) {
  allocationsLeft = 0;
  transaction = nullptr;
  object = nullptr;
  record = nullptr;
  view = nullptr;
  allocationsLeft = -1;
}

TEST(BdifChildrenShortageTest, ComeInWithTheirOwnerOrNotAtAll) {
  for (KInt32 enough = 0, doneCount = 0; doneCount < 2; enough++) {
    KRef<BerTlv> object, value;
    KRef<FIRecord> record;
    KRef<FirFingerView> view;
    K_OK(BerTlvCreate(0xA1, 0, object.Out()));
    K_OK(BerTlvCreate(0x81, 0, value.Out()));
    K_OK(FIRecordCreate(BdifStandard::Iso, fir20, 0, record.Out()));
    const HConstructedBerTlv hOwner = BerTlvAsConstructed(object);
    const auto isDone = [=](auto work) {
      allocationsLeft = enough;
      const KResult result = KCatchShortage(work);
      allocationsLeft = -1;
      return result >= 0;
    };
    const bool isIn = isDone([&] { return ConstructedBerTlvAddDataObjectEx2(hOwner, value); });
    EXPECT_EQ(hOwner->dataObjects.count, isIn);
    EXPECT_EQ(object->length, isIn ? value->size : 0);
    const bool isAdded = isDone([&] { return FIRecordAddFingerViewEx(record, view.Out()); });
    EXPECT_EQ(record->views.count, isAdded);
    EXPECT_EQ(record->groups.count, isAdded);
    doneCount = isIn + isAdded;
  }
}

TEST_F(BdifChildrenTest, LeaveTheirRoomToOthers) {
  constexpr KInt32 room = FIRFV_MAX_FINGER_SEGMENT_COUNT;
  KInt32 capacity;
  K_OK(FirFingerViewSetFingerSegmentCapacity(view, room));
  K_OK(FirFingerViewClearFingerSegments(view));
  K_OK(FirFingerViewGetFingerSegmentCapacity(view, &capacity));
  EXPECT_EQ(capacity, room);
}
