// What everything else does all the time, beside the standard library's counterpart.

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <memory>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <vector>

#include "core/services/lists/KList.h"
#include "core/services/threads/KMonitor.h"

// With one thread the standard library counts without atomic operations; programs like ours have more.
[[maybe_unused]] static const bool hasMoreThreads = (std::thread([] { pause(); }).detach(), true);

// Each turn raises the count for the copy and lowers it when the copy goes. DoNotOptimize keeps
// the compiler from cancelling the pair.
static void TakeAndDropSharedPointer(benchmark::State& state) {
  const auto object = std::make_shared<int>(1);
  for (auto _ : state) {
    auto copy = object;
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(TakeAndDropSharedPointer);

// The same copy and drop as with the shared pointer, so the two times can be compared directly.
static void TakeAndDropKRef(benchmark::State& state) {
  KRef<KObject> object;
  if (KCreate(object.Out()) < 0) return;
  for (auto _ : state) {
    auto copy = object;
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(TakeAndDropKRef);

// Gives make_shared something to construct and destroy: a virtual table pointer and three atomic
// pointers, 32 bytes with 64-bit pointers.
struct Plain {
  virtual ~Plain() = default;
  std::atomic<void*> members[3] = {};
};

static void MakeSharedObject(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(std::make_shared<Plain>());
}
BENCHMARK(MakeSharedObject);

// The reference ends with each turn, so the time covers both creating and releasing the object, as
// it does with the shared one.
static void CreateObject(benchmark::State& state) {
  for (auto _ : state) {
    KRef<KObject> object;
    benchmark::DoNotOptimize(KCreate(object.Out()).code);
  }
}
BENCHMARK(CreateObject);

// Throw and catch stand in the same function, so no frames in between have to be unwound; through
// deeper calls an exception costs more.
static void ThrowError(benchmark::State& state) {
  for (auto _ : state) {
    try {
      throw std::runtime_error("IO error occurred");
    } catch (const std::runtime_error& error) {
      benchmark::DoNotOptimize(error.what());
    }
  }
}
BENCHMARK(ThrowError);

// Reports the same message as the exception above, but hands the failure back as a code.
static void ReportError(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(KErrorReportW(keIO, u"IO error occurred").code);
}
BENCHMARK(ReportError);

// On x86 an acquire load is an ordinary load; on processors with weaker ordering it may cost more.
static void LoadAtomic(benchmark::State& state) {
  std::atomic<void*> variable = &state;
  for (auto _ : state) benchmark::DoNotOptimize(variable.load(std::memory_order_acquire));
}
BENCHMARK(LoadAtomic);

static void GetType(benchmark::State& state) {
  for (auto _ : state) {
    // Filled through the pointer in each turn, and kept alive below together with the result code.
    HKType hType;
    benchmark::DoNotOptimize(KObjectTypeOf(&hType).code);
    benchmark::DoNotOptimize(hType);
  }
}
BENCHMARK(GetType);

struct Point {
  KInt32 x, y, z;
};
// At 12 bytes a point, the walks below pass over 12,000 bytes.
constexpr int pointCount = 1000;

// Nothing is reserved, so the time includes every growth of the vector and the moving of its
// points.
static void AddToVector(benchmark::State& state) {
  for (auto _ : state) {
    std::vector<Point> points;
    for (int i = 0; i < pointCount; i++) points.push_back({i, i, i});
    benchmark::DoNotOptimize(points.data());
  }
}
BENCHMARK(AddToVector);

// Starts empty in each turn like the vector, so growth is measured here too.
static void AddToList(benchmark::State& state) {
  for (auto _ : state) {
    KListOf<Point> points;
    for (int i = 0; i < pointCount; i++) (void)points.Add({i, i, i});
    benchmark::DoNotOptimize(points.items);
  }
}
BENCHMARK(AddToList);

// One loop serves both containers, so a difference in time comes from their iterators and not from
// the work done. Only x is summed, which still steps over whole points.
template <class Points>
static void Walk(benchmark::State& state, const Points& points) {
  for (auto _ : state) {
    KInt32 sum = 0;
    for (const Point& p : points) sum += p.x;
    benchmark::DoNotOptimize(sum);
  }
}

// The temporary vector lives until Walk returns, as it belongs to the full expression of the call.
static void WalkVector(benchmark::State& state) { Walk(state, std::vector<Point>(pointCount)); }
BENCHMARK(WalkVector);

static void WalkList(benchmark::State& state) {
  KListOf<Point> points;
  (void)points.SetCount(pointCount);
  Walk(state, points);
}
BENCHMARK(WalkList);

// No other thread wants the mutex, so this is the price of locking without waiting.
static void LockRecursiveMutex(benchmark::State& state) {
  std::recursive_mutex mutex;
  for (auto _ : state) {
    mutex.lock();
    mutex.unlock();
  }
}
BENCHMARK(LockRecursiveMutex);

// Enter and Leave without contention, to be held against the recursive mutex.
static void LockMonitor(benchmark::State& state) {
  KMonitor monitor = KMonitorReady;
  for (auto _ : state) {
    monitor.Enter();
    monitor.Leave();
  }
}
BENCHMARK(LockMonitor);

// Nobody has subscribed to the new object, so this is what a property change costs when no one
// listens.
static void RaiseWithoutListeners(benchmark::State& state) {
  KRef<KObject> object;
  if (KCreate(object.Out()) < 0) return;
  for (auto _ : state) benchmark::DoNotOptimize(object->OnPropertyChanged(nullptr).code);
}
BENCHMARK(RaiseWithoutListeners);
