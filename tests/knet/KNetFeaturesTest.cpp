#include "knet/KNetFeatures.h"

#include <cmath>
#include <vector>

#include "tests/KTest.h"

namespace {

std::vector<KInt32> Codes(const std::vector<KSingle>& values) {
  KRef<KBuffer> buffer;
  EXPECT_GE(KNetQuantizeFeatures4(values, buffer.Out()), 0);
  std::vector<KInt32> codes;
  for (const KUInt8 byte : KBufferBytes(buffer)) codes.insert(codes.end(), {byte & 0x0F, byte >> 4});
  return codes;
}

}  // namespace

TEST(KNetFeaturesTest, KeepTheLengthOfTheVector) {
  std::vector<KSingle> values;
  for (KInt32 i = 0; i < 256; i++) values.push_back(KSingle(std::sin(i * i)) / std::sqrt(128.f));
  const std::vector<KInt32> codes = Codes(values);
  ASSERT_EQ(codes.size(), values.size());
  double length = 0, product = 0;
  for (KSizeType i = 0; i < codes.size(); i++) {
    const double decoded = (2 * codes[i] / 15. - 1) / 8;
    length += decoded * decoded;
    product += decoded * values[i];
  }
  EXPECT_NEAR(length, 1, 0.01);
  EXPECT_GT(product, 0.99);
}

TEST(KNetFeaturesTest, HaveTheFirstOfAPairInTheLowBits) {
  EXPECT_EQ(Codes({1, -1, 0, 0, 1}), (std::vector<KInt32>{15, 0, 8, 8}));
  EXPECT_EQ(Codes({}), std::vector<KInt32>());
  EXPECT_EQ(Codes({NAN, NAN}), (std::vector<KInt32>{0, 0}));  // no template, but no harm either
}
