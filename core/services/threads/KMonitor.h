// Locks that stand by value in the objects and modules that they guard.

#pragma once

#include "core/object/KObject.h"
#include "platform/Lock.h"

// A recursive lock. All zero: never initialised, and harmless to dispose.
struct KMonitor : platform::RecursiveLock {};
K_DECLARE_TYPE(KMonitor);

inline constexpr KMonitor KMonitorReady{platform::readyLock};  // static KMonitor lock = KMonitorReady;
using KMonitorGuard = platform::Guard<KMonitor>;               // const KMonitorGuard guard(hObject->lock);

inline void KCriticalSectionInit(KMonitor* pLock) { pLock->Init(); }
inline void KCriticalSectionEnter(KMonitor* pLock) { pLock->Enter(); }
inline bool KCriticalSectionTryEnter(KMonitor* pLock) { return pLock->TryEnter(); }
inline void KCriticalSectionLeave(KMonitor* pLock) { pLock->Leave(); }
inline void KCriticalSectionDispose(KMonitor* pLock) { pLock->Dispose(); }

// Many readers or one writer. A writer that enters again in any way ends the process.
struct KRWLock : platform::SharedLock {};
K_DECLARE_TYPE(KRWLock);

inline void KRWLockInit(KRWLock* pLock) { pLock->Init(); }
inline void KRWLockAcquireExclusive(KRWLock* pLock) { pLock->AcquireExclusive(); }
inline bool KRWLockTryAcquireExclusive(KRWLock* pLock) { return pLock->TryAcquireExclusive(); }
inline void KRWLockReleaseExclusive(KRWLock* pLock) { pLock->ReleaseExclusive(); }
inline void KRWLockAcquireShared(KRWLock* pLock) { pLock->AcquireShared(); }
inline bool KRWLockTryAcquireShared(KRWLock* pLock) { return pLock->TryAcquireShared(); }
inline void KRWLockReleaseShared(KRWLock* pLock) { pLock->ReleaseShared(); }
inline void KRWLockDispose(KRWLock* pLock) { pLock->Dispose(); }
