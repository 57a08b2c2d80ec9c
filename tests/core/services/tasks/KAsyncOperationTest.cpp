#include "core/services/tasks/KAsyncOperation.h"

#include <thread>

#include "tests/KTest.h"

namespace {

using enum KAsyncStatus;

KRef<KAsyncOperation> NewOperation(KAsyncStatus status = None) {
  KRef<KAsyncOperation> operation;
  KRef<KError> error;
  EXPECT_EQ(KAsyncOperationCreate(operation.Out()), 0);
  EXPECT_EQ(KErrorCreate(keIO, u"lost", nullptr, 0, nullptr, nullptr, 0, error.Out()), 0);
  if (status != None) EXPECT_EQ(KAsyncOperationSetStatus(operation, nullptr, error, status, nullptr), 0);
  return operation;
}

// The thread's last error with its inner errors, such as "-33 (-14 lost)".
std::string LastErrorCodes() {
  KRef<KError> error;
  (void)KErrorGetLast(0, error.Out());
  std::string text = error ? std::to_string(error->code) : "none";
  for (const KRef<KError>& inner : error ? error->innerErrors : std::vector<KRef<KError>>())
    text += " (" + std::to_string(inner->code) + " " + KTestText(inner->message) + ")";
  return text;
}

struct Listener {
  std::vector<int> heard;
  static KResult Hear(HKAsyncOperation hOperation, void* pListener) {
    auto& heard = static_cast<Listener*>(pListener)->heard;
    heard.push_back(int(heard.size()));
    KBoolean isCompleted;
    EXPECT_EQ(KAsyncOperationWaitFor(hOperation, -1, &isCompleted) < 0, hOperation->status != Completed);
    return KErrorReportW(keFailed, u"deaf");
  }
};

}  // namespace

TEST(KAsyncOperationTest, AFinalStatusNeverChanges) {
  struct Case {
    KAsyncStatus from, to, result;
    bool isFinished;
  };
  const Case cases[] = {
      {None, Started, Started, false},        {None, Completed, Completed, false},
      {None, Canceled, Canceled, true},       {Started, None, Started, false},
      {Started, Canceled, Canceled, false},   {Started, Faulted, Faulted, false},
      {Completed, Faulted, Completed, false}, {Faulted, Completed, Faulted, false},
      {Faulted, Canceled, Faulted, false},    {Completed, Started, Completed, false},
  };
  for (const Case& c : cases) {
    const KRef<KAsyncOperation> operation = NewOperation(c.from);
    KRef<KError> error;
    K_OK(KErrorCreate(keIO, nullptr, nullptr, 0, nullptr, nullptr, 0, error.Out()));
    KBoolean isChanged, isFinished;
    K_OK(KAsyncOperationSetStatus(operation, nullptr, error, c.to, &isChanged));
    EXPECT_EQ(isChanged, c.from != c.result) << &c - cases;
    EXPECT_EQ(operation->status, c.result) << &c - cases;
    K_OK(KAsyncOperationIsCompleted(operation, &isFinished));
    EXPECT_EQ(isFinished, c.isFinished) << &c - cases;
    K_OK(KAsyncOperationGetError(operation, error.Out()));
    EXPECT_EQ(error, nullptr);  // nobody has been told of the end
  }
  K_FAILS("-11 hError is NULL (hError)",
          KAsyncOperationSetStatus(NewOperation(), nullptr, nullptr, Faulted, nullptr));
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KAsyncOperationRaiseCompleted(NewOperation(Started), nullptr));
  KRef<KAsyncOperation> completed;
  K_OK(KAsyncOperationCreateCompleted(nullptr, completed.Out()));
  K_FAILS("-7 Attempted to execute operation that is not valid for the object",
          KAsyncOperationSetStatus(completed, nullptr, nullptr, Completed, nullptr));
}

TEST(KAsyncOperationTest, TellsHowItEnded) {
  KRef<KValue> value, result;
  K_OK(KValueFromInt32(5, KAttributes::None, value.Out()));
  KRef<KAsyncOperation> operation;
  K_OK(KAsyncOperationCreateCompleted(value, operation.Out()));
  K_OK(KAsyncOperationGetResult(operation, result.Out()));
  EXPECT_EQ(result, value);

  operation = NewOperation();
  K_OK(KAsyncOperationCancel(operation, true));
  EXPECT_EQ(KAsyncOperationGetResult(operation, result.Out()), keAggregate);
  EXPECT_EQ(LastErrorCodes(), "-33 (-34 Operation canceled)");

  operation = NewOperation(Faulted);
  K_OK(KAsyncOperationRaiseCompleted(operation, nullptr));
  EXPECT_EQ(KAsyncOperationWait(operation), keAggregate);
  EXPECT_EQ(LastErrorCodes(), "-33 (-14 lost)");
  KRef<KError> error;
  K_OK(KAsyncOperationGetError(operation, error.Out()));
  ASSERT_NE(error, nullptr);
  EXPECT_EQ(error->code, keAggregate);
  KBoolean isFaulted, isCanceled;
  K_OK(KAsyncOperationIsFaulted(operation, &isFaulted));
  K_OK(KAsyncOperationIsCanceled(operation, &isCanceled));
  EXPECT_TRUE(isFaulted && !isCanceled);
}

TEST(KAsyncOperationTest, AnErrorThatNobodyAskedForIsSuppressed) {
  static std::vector<KInt32> suppressed;
  const KErrorSuppressedProc listen = [](KInt32 code, HKObject, void*) -> KResult {
    suppressed.push_back(code);
    return 0;
  };
  KRef<KCallback> callback;
  K_OK(KCallbackCreate(listen, nullptr, callback.Out()));
  K_OK(KCoreAddErrorSuppressed(callback));
  (void)NewOperation(Faulted);
  EXPECT_EQ(suppressed, std::vector<KInt32>{keIO});
  K_OK(KCoreRemoveErrorSuppressed(callback));
}

TEST(KAsyncOperationTest, TellsAllWhoWantToHear) {
  const KRef<KAsyncOperation> operation = NewOperation();
  Listener listener, late, removed;
  for (int i = 0; i < 3; i++)  // each fails
    K_OK(KAsyncOperationAddCompletedProc(operation, Listener::Hear, &listener));
  K_OK(KAsyncOperationAddCompletedProc(operation, Listener::Hear, &removed));
  K_OK(KAsyncOperationRemoveCompletedProc(operation, Listener::Hear, &removed));
  (void)KErrorReportW(keIO, u"of before");
  KAsyncOperationFinish(operation, nullptr);
  EXPECT_EQ(KTestLastError(), "-14 of before");
  KBoolean isRaised;
  K_OK(KAsyncOperationRaiseCompleted(operation, &isRaised));
  EXPECT_FALSE(isRaised);
  K_OK(KAsyncOperationAddCompletedProc(operation, Listener::Hear, &late));
  EXPECT_EQ(listener.heard.size(), 3u);
  EXPECT_EQ(late.heard.size(), 1u);
  EXPECT_EQ(removed.heard.size(), 0u);
}

TEST(KAsyncOperationTest, WaitsEndInTime) {
  const KRef<KAsyncOperation> operation = NewOperation(Started);
  KBoolean isCompleted = true;
  K_OK(KAsyncOperationWaitFor(operation, 1, &isCompleted));
  EXPECT_FALSE(isCompleted);
  K_FAILS("-12 timeOutMilliseconds is less than minus one (timeOutMilliseconds)",
          KAsyncOperationWaitFor(operation, -2, &isCompleted));
  std::thread thread([&] { KAsyncOperationFinish(operation, nullptr); });
  K_OK(KAsyncOperationWaitFor(operation, -1, &isCompleted));
  EXPECT_TRUE(isCompleted);
  thread.join();
}

TEST(KAsyncOperationTest, NoCallbackSlipsBetweenAddingAndTelling) {
  constexpr int operationCount = 1000;
  std::vector<KRef<KAsyncOperation>> operations;
  for (int i = 0; i < operationCount; i++) operations.push_back(NewOperation(Started));
  std::atomic<int> begun = 0, heard = 0;
  std::thread thread([&] {
    for (int i = 0; i < operationCount; i++) {
      while (begun <= i) std::this_thread::yield();
      KAsyncOperationFinish(operations[KSizeType(i)], nullptr);
    }
  });
  const KAsyncOperationCompletedProc hear = [](HKAsyncOperation, void* pHeard) -> KResult {
    ++*static_cast<std::atomic<int>*>(pHeard);
    return 0;
  };
  for (const KRef<KAsyncOperation>& operation : operations) {
    begun++;
    for (int k = 0; k < 3; k++) K_OK(KAsyncOperationAddCompletedProc(operation, hear, &heard));
  }
  thread.join();
  EXPECT_EQ(heard, 3 * operationCount);
}

TEST(KAsyncOperationTest, WhatItIsPartOfTakesItAlong) {
  const KRef<KAsyncOperation> root = NewOperation(Started), middle = NewOperation(), leaf = NewOperation();
  K_OK(KAsyncOperationSetData(middle, nullptr, root));
  K_OK(KAsyncOperationSetData(leaf, nullptr, middle));
  EXPECT_TRUE(KAsyncOperationBegin(leaf));
  K_OK(KAsyncOperationCancel(root, false));
  EXPECT_FALSE(KAsyncOperationBegin(leaf));
  EXPECT_EQ(leaf->status, Canceled);
  EXPECT_FALSE(leaf->isFinished);  // its work goes on until it notices
  EXPECT_TRUE(middle->isFinished);
}
