// A thread that carries out what others give it, one piece of work after the other.
//
//   K_TRY(KMessageThreadCreate(thread.Out()));
//   K_TRY(KMessageThreadSend(thread, [=] { return KCameraStart(camera); }, 60000));
//
// Work may outlive a sender that has waited too long: it keeps what it needs by value. What is left when the
// thread ends is cancelled.

#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "core/services/threads/KThread.h"

using KMessageProc = std::function<KResult()>;

struct KError;
struct KMessage {  // a piece of work and what came of it
  KMessageProc proc;
  std::mutex lock;  // guards what follows
  std::condition_variable changed;
  bool isDone = false;
  KResult result;
  KRef<KError> error;
};
using KMessagePointer = std::shared_ptr<KMessage>;

struct KMessageThread final : KObject {
  std::shared_ptr<struct KMessageQueue> queue;  // which the thread has as well
  KRef<KThread> thread;

  KResult Close() override;
};
using HKMessageThread = KMessageThread*;
K_DECLARE_TYPE(KMessageThread);

KResult KMessageThreadCreate(HKMessageThread* phMessageThread);
bool KMessageThreadIsCurrent(HKMessageThread hMessageThread);  // the caller is its work

// A failure that nobody waits for is told as a suppressed error.
KResult KMessageThreadPost(HKMessageThread hMessageThread, KMessageProc proc,
                           KMessagePointer* pMessage = nullptr);

// These give the work's own result and error. Times are milliseconds, -1 without limit. Work that sends more
// work carries it out at once.
KResult KMessageWait(const KMessagePointer& message, KInt32 timeOutMilliseconds);
KResult KMessageThreadSend(HKMessageThread hMessageThread, KMessageProc proc, KInt32 timeOutMilliseconds);
