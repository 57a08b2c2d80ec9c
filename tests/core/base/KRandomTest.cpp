#include "core/base/KRandom.h"

#include "tests/KTest.h"

TEST(KRandomTest, GivesTheSameNumbersForASeed) {
  KUInt64 state = 0;
  EXPECT_EQ(KRandomNextLcg64(&state), 0u);
  EXPECT_EQ(state, 3037000493u);
  EXPECT_EQ(KRandomNextLcg64(&state), KUInt32((3037000493 * 2862933555777941757u + 3037000493) >> 32));

  // Seeds whose next state has these high halves: the multiplier's inverse leads back to them.
  constexpr KUInt64 multiplier = 2862933555777941757;
  KUInt64 inverse = 1;
  for (int i = 0; i < 6; i++) inverse *= 2 - multiplier * inverse;
  const std::pair<KUInt32, KSingle> cases[] = {
      {0, 0.f}, {0x80000000, 0.5f}, {0xFFFFFF7F, 0.99999994f}, {0xFFFFFF80, 1.f}, {0xFFFFFFFF, 1.f}};
  for (const auto& [high, expected] : cases) {
    state = ((KUInt64(high) << 32) - 3037000493) * inverse;
    EXPECT_EQ(KRandomNextLcg64Single(&state), expected) << high;
    EXPECT_EQ(state, KUInt64(high) << 32);
  }
}
