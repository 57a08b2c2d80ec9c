#include "biometrics/faces/enrolment/KleVector.h"

#include "tests/KTest.h"

TEST(KleVectorTest, HasTheLengthOne) {
  KSingle values[] = {3, 4}, none[] = {0, 0};
  K_OK(KleNormalizeVector(2, values));
  EXPECT_FLOAT_EQ(values[0], 0.6f);
  EXPECT_FLOAT_EQ(values[1], 0.8f);
  K_OK(KleNormalizeVector(2, none));
  EXPECT_EQ(none[0], 0);
  K_OK(KleNormalizeVector(0, nullptr));
}
