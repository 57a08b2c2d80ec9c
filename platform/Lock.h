// Locks that are stored by value. An all-zero record was never initialised, and disposing it is harmless.

#pragma once

#include <pthread.h>

#include <cstdint>

namespace platform {

struct RecursiveLock {
  pthread_mutex_t mutex;
  std::uint32_t ready;

  void Init();
  void Dispose();
  void Enter() { pthread_mutex_lock(&mutex); }
  bool TryEnter() { return pthread_mutex_trylock(&mutex) == 0; }
  void Leave() { pthread_mutex_unlock(&mutex); }
};

inline constexpr RecursiveLock readyLock{PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP, 1};  // for static locks

// No other thread has the lock while this process is forked: the new one finds it free.
template <RecursiveLock& lock>
void HoldWhileForking() {
  pthread_atfork([] { lock.Enter(); }, [] { lock.Leave(); }, [] { lock.Init(); });
}

struct SharedLock {
  pthread_rwlock_t lock;
  std::uint32_t ready;

  void Init();
  void Dispose();
  void AcquireExclusive();  // a thread that already holds the lock ends the process
  bool TryAcquireExclusive() { return pthread_rwlock_trywrlock(&lock) == 0; }
  void ReleaseExclusive() { pthread_rwlock_unlock(&lock); }
  void AcquireShared();
  bool TryAcquireShared() { return pthread_rwlock_tryrdlock(&lock) == 0; }
  void ReleaseShared() { pthread_rwlock_unlock(&lock); }
};

template <class Lock>
class Guard {  // enters now, leaves at the end of the block
 public:
  explicit Guard(Lock& lock) : held(lock) { held.Enter(); }
  ~Guard() { held.Leave(); }
  Guard(const Guard&) = delete;
  Guard& operator=(const Guard&) = delete;

 private:
  Lock& held;
};

}  // namespace platform
