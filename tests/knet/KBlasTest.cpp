#include "knet/KBlas.h"

#include <sys/resource.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "tests/KTest.h"

TEST(KBlasTest, MultipliesMatricesEitherWayRound) {
  const std::vector<KSingle> a = {1, 2, 3, 4, 5, 6}, aTransposed = {1, 4, 2, 5, 3, 6},               // 2 x 3
      b = {1, 0, 2, 1, 0, 1, 1, 2, 3, 0, 1, 0}, bTransposed = {1, 0, 3, 0, 1, 0, 2, 1, 1, 1, 2, 0};  // 3 x 4
  const std::vector<KSingle> expected = {11, 3, 8, 6, 23, 6, 20, 15};  // with 1 in each place before
  for (const KInt32 transA : {kbtNone, kbtTransposed})
    for (const KInt32 transB : {kbtNone, kbtTransposed}) {
      std::vector<KSingle> c(8, 1);
      K_OK(KBlasGemmRowMajor(transA, transB, 2, 4, 3, 1, (transA == kbtNone ? a : aTransposed).data(),
                             (transB == kbtNone ? b : bTransposed).data(), 1, c.data()));
      EXPECT_EQ(c, expected);
    }
  std::vector<KSingle> y(3, 1);
  K_OK(KBlasGemvRowMajor(kbtTransposed, 2, 3, 2, a.data(), b.data(), 1, y.data()));
  EXPECT_EQ(y, (std::vector<KSingle>{3, 5, 7}));
  K_OK(KBlasGemvRowMajor(kbtNone, 2, 3, 1, a.data(), b.data(), 0, y.data()));
  EXPECT_EQ(y, (std::vector<KSingle>{7, 16, 7}));

  KSingle c;
  K_FAILS("-11 pB is NULL (pB)", KBlasGemmRowMajor(kbtNone, kbtNone, 1, 1, 1, 1, a.data(), nullptr, 0, &c));
}

// Two threads multiply while there is room for one, until somebody hears of it.
static void MultiplyWithoutRoom() {
  constexpr KInt32 size = 200;
  static KSingle matrix[size * size], products[2][size * size];
  static std::atomic<bool> isLimited, isOut;
  const auto multiply = [](KSingle* pProduct) {
    return KBlasGemmRowMajor(kbtNone, kbtNone, size, size, size, 1, matrix, matrix, 0, pProduct);
  };
  const auto run = [=](KSingle* pProduct) {
    while (!isLimited) std::this_thread::yield();
    while (!isOut)
      if (multiply(pProduct) == keOutOfMemory) isOut = true;
  };
  if (multiply(products[0]) < 0) _exit(1);
  std::thread first(run, products[0]), second(run, products[1]);
  const rlimit limit = {1 << 20, 1 << 20};  // less than there is already
  setrlimit(RLIMIT_AS, &limit);
  isLimited = true;
  alarm(20);
  first.join();
  second.join();
  _exit(0);
}

TEST(KBlasTest, TooLittleMemoryIsToldAtOnce) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers can't do with little memory";
#endif
  EXPECT_EXIT(MultiplyWithoutRoom(), testing::ExitedWithCode(0), "");
}
