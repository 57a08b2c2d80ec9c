#include "standards/iso/common/BdifChildren.h"

#include "standards/iso/cards/BerTlv.h"
#include "standards/iso/containers/CbeffRecord.h"
#include "standards/iso/fingers/FirFingerView.h"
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

TEST_F(BdifChildrenTest, LeaveTheirRoomToOthers) {
  constexpr KInt32 room = FIRFV_MAX_FINGER_SEGMENT_COUNT;
  KInt32 capacity;
  K_OK(FirFingerViewSetFingerSegmentCapacity(view, room));
  K_OK(FirFingerViewClearFingerSegments(view));
  K_OK(FirFingerViewGetFingerSegmentCapacity(view, &capacity));
  EXPECT_EQ(capacity, room);
}
