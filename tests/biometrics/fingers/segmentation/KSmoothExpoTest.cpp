#include "biometrics/fingers/segmentation/KSmoothExpo.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "tests/KTest.h"

namespace {

KRef<KSmoothExpo> NewFilter(double sigma) {
  KRef<KSmoothExpo> filter;
  EXPECT_EQ(KSmoothExpoCreate(filter.Out()), 0);
  EXPECT_EQ(KSmoothExpoSetSigma(filter, sigma), 0);
  return filter;
}

std::vector<double> Noise(KInt32 count) {
  std::vector<double> values;
  KUInt32 state = 1;
  for (KInt32 i = 0; i < count; i++) values.push_back(double((state = state * 1664525 + 1013904223) >> 24));
  return values;
}

// The mean of all samples by their weights, those beyond the ends included.
double SmoothSlowly(const std::vector<double>& line, KInt32 at, double sigma) {
  double sum = 0, weights = 0;
  for (KInt32 k = -400; k <= 400; k++) {
    const double weight = (1 + std::abs(k) / sigma) * std::exp(-std::abs(k) / sigma);
    sum += weight * line[KSizeType(std::clamp(at + k, 0, KInt32(line.size()) - 1))];
    weights += weight;
  }
  return sum / weights;
}

}  // namespace

TEST(KSmoothExpoTest, WeighsAllSamplesByTheirDistance) {
  for (const double sigma : {0.5, 4.0, 15.0}) {
    const KRef<KSmoothExpo> filter = NewFilter(sigma);
    for (const KInt32 length : {1, 2, 50}) {
      const std::vector<double> line = Noise(length);
      std::vector<double> smoothed(line.size());
      K_OK(KSmoothExpoFilterDouble(filter, length, line.data(), smoothed.data(), nullptr));
      for (KInt32 i = 0; i < length; i++)
        EXPECT_NEAR(smoothed[KSizeType(i)], SmoothSlowly(line, i, sigma), 1e-6) << sigma << " " << i;

      std::vector<KSingle> inPlace(line.begin(), line.end());
      K_OK(KSmoothExpoFilterSingle(filter, length, inPlace.data(), inPlace.data(), nullptr));
      for (KSizeType i = 0; i < line.size(); i++) EXPECT_NEAR(inPlace[i], smoothed[i], 1e-2);
    }
  }
}

TEST(KSmoothExpoTest, TellsHowLinesBend) {
  const KRef<KSmoothExpo> filter = NewFilter(3);
  std::vector<double> line(301), bent(line.size());
  for (KSizeType i = 0; i < line.size(); i++) line[i] = 0.5 * double(i * i) - 7 * double(i) + 3;
  K_OK(KSmoothExpoFilterDouble(filter, KInt32(line.size()), line.data(), nullptr, bent.data()));
  EXPECT_NEAR(bent[150], 1, 1e-6);
  line.assign(line.size(), 40);
  K_OK(KSmoothExpoFilterDouble(filter, KInt32(line.size()), line.data(), nullptr, bent.data()));
  for (const double value : bent) EXPECT_NEAR(value, 0, 1e-9);
}

TEST(KSmoothExpoTest, SmoothsRowsAndThenColumns) {
  constexpr KInt32 width = 37, height = 19;
  const std::vector<double> noise = Noise(width * height);
  const KRef<KSmoothExpo> horizontal = NewFilter(2), vertical = NewFilter(5);
  for (const HKSmoothExpo hVertical : {HKSmoothExpo(vertical), HKSmoothExpo(nullptr)}) {
    std::vector<KSingle> image(noise.begin(), noise.end()), expected = image;
    K_OK(KSmoothExpoSmoothImage(horizontal, hVertical, width, height, image.data()));
    for (KInt32 y = 0; y < height; y++)
      K_OK(KSmoothExpoFilterSingle(horizontal, width, &expected[y * width], &expected[y * width], nullptr));
    for (KInt32 x = 0; x < width; x++) {
      std::vector<KSingle> column;
      for (KInt32 y = 0; y < height; y++) column.push_back(expected[y * width + x]);
      K_OK(KSmoothExpoFilterSingle(hVertical ? hVertical : HKSmoothExpo(horizontal), height, column.data(),
                                   column.data(), nullptr));
      for (KInt32 y = 0; y < height; y++) expected[y * width + x] = column[y];
    }
    EXPECT_EQ(image, expected);
  }
  K_OK(KSmoothExpoSmoothImage(horizontal, nullptr, 0, 5, std::vector<KSingle>(1).data()));
}

TEST(KSmoothExpoTest, KeepsTheLastGoodSigma) {
  KRef<KSmoothExpo> filter;
  K_OK(KSmoothExpoCreate(filter.Out()));
  double value = 9, sigma;
  K_OK(KSmoothExpoFilterDouble(filter, 1, &value, &value, nullptr));
  EXPECT_EQ(value, 0);  // without a width there are no weights
  K_OK(KSmoothExpoSetSigma(filter, 2));
  for (const double bad : {1e4, 1e300, std::nan("")})
    K_FAILS("-17 Arithmetic error occurred", KSmoothExpoSetSigma(filter, bad));
  K_OK(KSmoothExpoGetSigma(filter, &sigma));
  EXPECT_EQ(sigma, 2);
  K_OK(KSmoothExpoSetSigma(filter, 1e-17));
  K_OK(KSmoothExpoGetSigma(filter, &sigma));
  EXPECT_EQ(sigma, 0);
  K_FAILS("-11 At least one of arSmoothed and arSecondDerivative must not be NULL",
          KSmoothExpoFilterDouble(nullptr, 1, &value, nullptr, nullptr));
  K_FAILS("-11 hSmoothExpo is NULL (hSmoothExpo)",
          KSmoothExpoFilterDouble(nullptr, 1, &value, &value, nullptr));
}
