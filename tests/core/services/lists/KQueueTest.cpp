#include "core/services/lists/KQueue.h"

#include "tests/KTest.h"

namespace {

KInt32 Dequeue(KQueue* pQueue) {
  KInt32 value = -1;
  EXPECT_EQ(KQueueDequeue(pQueue, KInt32TypeOf, &value, sizeof value), 0);
  return value;
}

}  // namespace

TEST(KQueueTest, GrowsAroundItsHead) {
  KQueue queue;
  K_OK(KQueueInit(&queue, 0, KInt32TypeOf));
  KInt32 next = 0, oldest = 0;
  const auto enqueue = [&](KInt32 count) {
    for (; count > 0; count--, next++) EXPECT_EQ(KQueueEnqueue(&queue, KInt32TypeOf, &next, sizeof next), 0);
  };
  enqueue(4);
  for (int i = 0; i < 2; i++) EXPECT_EQ(Dequeue(&queue), oldest++);
  enqueue(3);
  EXPECT_EQ(queue.list.capacity, 8);
  EXPECT_EQ(queue.head, 6);
  enqueue(20);
  KInt32 peeked;
  K_OK(KQueuePeek(&queue, KInt32TypeOf, &peeked, sizeof peeked));
  EXPECT_EQ(peeked, oldest);
  while (queue.list.count > 0) EXPECT_EQ(Dequeue(&queue), oldest++);
  EXPECT_EQ(oldest, next);
  EXPECT_EQ(queue.head, 0);
  K_FAILS("-7 KQueue is empty", KQueueDequeue(&queue, KInt32TypeOf, &peeked, sizeof peeked));
  K_FAILS("-7 KQueue is empty", KQueuePeek(&queue, KInt32TypeOf, &peeked, sizeof peeked));
}

TEST(KQueueTest, OwnsWhatIsQueuedAndGivesItAway) {
  KRef<KObject> object;
  K_OK(KCreate(object.Out()));
  {
    KQueue queue;
    K_OK(KQueueInitEx(&queue, 0, KObjectTypeOf, 2, 2, 0, 64));
    for (int i = 0; i < 3; i++) {  // the ring is full, and begins in its middle
      if (i == 2) {
        KRef<KObject> taken;
        K_OK(KQueueDequeue(&queue, KObjectTypeOf, taken.Out(), sizeof(HKObject)));
        EXPECT_EQ(taken, object);
        EXPECT_EQ(object->refCount, 3);
      }
      K_OK(KQueueEnqueue(&queue, KObjectTypeOf, &object, sizeof object));
    }
    EXPECT_EQ(object->refCount, 3);
    K_FAILS("-6 KQueue is not growable", KQueueEnqueue(&queue, KObjectTypeOf, &object, sizeof object));
    K_FAILS("-10 hValueType is not equal to KQueue element type (hValueType)",
            KQueueDequeue(&queue, KInt32TypeOf, &object, 4));
    K_FAILS("-11 pValue is NULL (pValue)", KQueueDequeue(&queue, KObjectTypeOf, nullptr, sizeof object));
    K_FAILS("-10 valueSize is not equal to KQueue element size (valueSize)",
            KQueuePeek(&queue, KObjectTypeOf, &object, 4));
  }
  EXPECT_EQ(object->refCount, 1);
}
