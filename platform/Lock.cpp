#include "platform/Lock.h"

#include <cstdlib>

namespace platform {

void RecursiveLock::Init() { *this = readyLock; }

void RecursiveLock::Dispose() {
  if (!ready) return;
  pthread_mutex_destroy(&mutex);
  *this = {};
}

void SharedLock::Init() {
  pthread_rwlockattr_t attributes;
  pthread_rwlockattr_init(&attributes);
  pthread_rwlockattr_setkind_np(&attributes, PTHREAD_RWLOCK_PREFER_WRITER_NONRECURSIVE_NP);
  pthread_rwlock_init(&lock, &attributes);
  pthread_rwlockattr_destroy(&attributes);
  ready = 1;
}

void SharedLock::Dispose() {
  if (!ready) return;
  pthread_rwlock_destroy(&lock);
  *this = {};
}

void SharedLock::AcquireExclusive() {
  if (pthread_rwlock_wrlock(&lock) != 0) std::abort();
}

void SharedLock::AcquireShared() {
  if (pthread_rwlock_rdlock(&lock) != 0) std::abort();
}

}  // namespace platform
