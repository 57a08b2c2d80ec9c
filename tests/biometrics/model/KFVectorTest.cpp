/*
 * Compares computed vectors with the precomputed table over its whole range of offsets.
 */
#include "biometrics/model/KFVector.h"

#include "tests/KTest.h"

TEST(KFVectorTest, CalculatedOnesAreThoseOfTheTable) {
  for (KInt32 dy = 0; dy < kfVectorLimit; dy++)
    for (KInt32 dx = 0; dx < kfVectorLimit; dx++) {
      const KFVector expected = kfVectors[KSizeType(dy)][KSizeType(dx)];
      // For dx 3 and dy 2 the call gets (-3, 2) and must match kfVectors[2][3], so the sign must
      // not matter.
      const KFWideVector found = KFCalculateVector(-dx, dy);
      ASSERT_EQ(found.direction, expected.direction) << dx << " " << dy;
      ASSERT_EQ(found.distance, expected.distance) << dx << " " << dy;
    }
}
