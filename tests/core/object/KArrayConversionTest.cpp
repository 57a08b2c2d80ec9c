#include "core/object/KArrayConversion.h"

#include "core/object/KValueConversion.h"
#include "tests/KTest.h"

namespace {

struct Case {
  KTypeCode srcCode, dstCode;
  const char *source, *expected;  // bytes; NULL: no such conversion, an overflow
};
constexpr Case cases[] = {
#include "conversions.inc"
};

std::string FromHex(const char* text) {
  std::string bytes;
  for (; *text; text += 2) bytes += char(std::stoi(std::string(text, 2), nullptr, 16));
  return bytes;
}

HKType TypeOf(KTypeCode code) {
  for (const KTypeOfProc typeOf : KLinkedTypes())
    if (const KTypeArgument hType(typeOf); hType.type->declaration.typeCode == code) return hType;
  return nullptr;
}

constexpr char untouched = 0x55;

std::string Outcome(KResult result, const std::string& destination) {
  return result < 0 ? KTestLastError() : destination;
}

}  // namespace

TEST(KArrayConversionTest, EveryPairOfTypesFollowsTheRules) {
  K_OK(KCoreInit());
  KTypeCode srcCode = KTypeCode::None, dstCode = KTypeCode::None;
  HKType hSrcType = nullptr, hDstType = nullptr;
  for (const Case& c : cases) {
    if (srcCode != c.srcCode) hSrcType = TypeOf(srcCode = c.srcCode);
    if (dstCode != c.dstCode) hDstType = TypeOf(dstCode = c.dstCode);
    std::string source = c.source ? FromHex(c.source) : std::string(16, 0), destination(16, untouched);
    std::string expected = !c.source     ? "-18 Can not cast source value to destination value"
                           : !c.expected ? "-8 Overflow occurred"
                                         : FromHex(c.expected);
    const KSizeType dstSize = c.expected ? expected.size() : 0;
    if (c.expected) expected.resize(16, untouched);
    const auto name = [&] { return "row " + std::to_string(&c - cases + 1) + " of conversions.inc"; };
    ASSERT_EQ(Outcome(KConvertArray(dstCode, destination.data(), srcCode, source.data(), 1), destination),
              expected)
        << name();
    ASSERT_TRUE(hSrcType && hDstType) << name();
    destination.assign(16, untouched);
    const KValueRun from{hSrcType, KAttributes::None, source.data(), hSrcType->declaration.value->size};
    KValueRun to{hDstType, KAttributes::None, destination.data(), hDstType->declaration.value->size};
    if (c.expected) ASSERT_EQ(to.size, dstSize) << name();
    ASSERT_EQ(Outcome(KTypeConvertValue(from, &to, nullptr), destination), expected) << name();
  }
}

TEST(KArrayConversionTest, StopsAtTheFirstValueOutOfRange) {
  const KInt32 numbers[] = {1, 200, 3};
  KInt8 bytes[] = {9, 9, 9};
  K_FAILS("-8 Overflow occurred", KConvertArray(KTypeCode::SByte, bytes, KTypeCode::Int32, numbers, 3));
  EXPECT_EQ(bytes[0], 1);
  EXPECT_EQ(bytes[1], 9);
  K_OK(KConvertArray(KTypeCode::SByte, nullptr, KTypeCode::Int32, nullptr, 0));
  K_FAILS("-12 length is less than zero (length)",
          KConvertArray(KTypeCode::SByte, nullptr, KTypeCode::Int32, nullptr, -1));
  K_FAILS("-11 pSrcArray is NULL (pSrcArray)",
          KConvertArray(KTypeCode::SByte, nullptr, KTypeCode::Int32, nullptr, 1));
}

TEST(KArrayConversionTest, WidensAndNarrowsInPlace) {
  union {
    KInt16 narrow[3];
    KInt32 wide[3];
  } array{{1, -2, 3}};
  K_OK(KConvertArray(KTypeCode::Int32, &array, KTypeCode::Int16, &array, 3));
  EXPECT_EQ(array.wide[1], -2);
  EXPECT_EQ(array.wide[2], 3);
  K_OK(KConvertArray(KTypeCode::Int16, &array, KTypeCode::Int32, &array, 3));
  EXPECT_EQ(array.narrow[2], 3);
}
