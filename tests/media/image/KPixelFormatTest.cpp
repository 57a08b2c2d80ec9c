#include "media/image/KPixelFormat.h"

#include "core/object/KType.h"
#include "tests/KTest.h"

namespace {

using enum KPixelType;
constexpr KExtraChannel none = KExtraChannel::None, alpha = KExtraChannel::Alpha;
constexpr KChannelFormat whole = KChannelFormat::UnsignedInteger, integer = KChannelFormat::SignedInteger,
                         real = KChannelFormat::FloatingPoint;

}  // namespace

TEST(KPixelFormatTest, ComposesAndPrints) {
  struct Case {
    KPixelType type;
    KExtraChannel extra;
    KInt32 channels;
    KChannelFormat format;
    KInt32 bits, indexBits;
    bool separated;
    KUInt32 code;
    const char* text;
  };
  const Case cases[] = {
      {Grayscale, none, 1, whole, 1, 0, false, kpfGrayscale1U, "Grayscale1U"},
      {Grayscale, none, 1, whole, 8, 0, false, kpfGrayscale8U, "Grayscale8U"},
      {Grayscale, none, 1, real, 32, 0, false, kpfGrayscale32F, "Grayscale32F"},
      {Grayscale, KExtraChannel::PAlpha, 2, integer, 16, 0, false, 0x00412201, "GrayscalePA16S"},
      {Rgb, alpha, 4, whole, 8, 0, false, kpfRgbA8U, "RgbA8U"},
      {Rgb, none, 3, whole, 8, 0, true, 0x10303003, "Rgb8U"},
      {Rgb, none, 3, whole, 8, 1, false, kpfRgb8UIndexed1, "Rgb8UIndexed1"},
      {Rgb, none, 3, whole, 8, 8, false, kpfRgb8UIndexed8, "Rgb8UIndexed8"},
      {Undefined, none, 2, whole, 8, 0, false, 0x00302000, "2Channel8U"},
  };
  HKType hType;
  K_OK(KPixelFormatTypeOf(&hType));
  for (const Case& c : cases) {
    KPixelFormat format;
    K_OK(
        KPixelFormatCreate(c.type, c.extra, c.channels, c.format, c.bits, c.indexBits, c.separated, &format));
    EXPECT_EQ(format, c.code) << c.text;
    EXPECT_TRUE(KPixelFormatIsValid(format)) << c.text;
    KRef<KString> text;
    K_OK(KTypeValueToString(hType, &format, sizeof format, nullptr, text.Out()));
    EXPECT_EQ(KTestText(text), c.text);
  }
  for (const auto& [code, expected] : {std::pair(0u, "Undefined"), {0x12345678u, "0x12345678"}}) {
    KRef<KString> text;
    K_OK(KPixelFormatToString(KPixelFormat(code), nullptr, text.Out()));
    EXPECT_EQ(KTestText(text), expected);
  }
}

TEST(KPixelFormatTest, SaysWhatIsWrong) {
  struct Case {
    KInt32 type, extra, channels, format, bits, indexBits;
    bool separated;
    const char* error;
  };
  const Case cases[] = {
      {2, 0, 1, 0, 8, 0, false, "-16 pixelType is an invalid enum value (pixelType)"},
      {1, 3, 1, 0, 8, 0, false, "-16 extraChannel is an invalid enum value (extraChannel)"},
      {1, 0, 0, 0, 8, 0, false, "-12 channelCount is less than one (channelCount)"},
      {1, 0, 16, 0, 8, 0, false, "-12 channelCount is out of range (channelCount)"},
      {1, 1, 1, 0, 8, 0, false, "-10 Pixel format with extra channel and only one channel is not supported"},
      {1, 0, 1, 3, 8, 0, false, "-16 channelFormat is an invalid enum value (channelFormat)"},
      {1, 0, 1, 0, 0, 0, false, "-12 bitsPerChannel is less than one (bitsPerChannel)"},
      {1, 0, 1, 0, 65, 0, false, "-6 More than 64 bitsPerChannel are not supported"},
      {1, 0, 1, 0, 12, 0, false, "-10 bitsPerChannel must be power of 2 (bitsPerChannel)"},
      {1, 1, 2, 0, 1, 0, false,
       "-6 Less than 8 bitsPerChannnel is not supported with channelCount greater than one"},
      {3, 0, 3, 0, 8, -1, false, "-12 bitsPerIndex is less than zero (bitsPerIndex)"},
      {3, 0, 3, 0, 8, 16, false, "-12 bitsPerIndex is out of range (bitsPerIndex)"},
      {3, 0, 3, 0, 8, 3, false, "-10 bitsPerIndex must be power of 2 (bitsPerIndex)"},
      {1, 0, 1, 0, 4, 4, false, "-6 Less than 8 bitsPerChannnel is not supported with indexed sample format"},
      {1, 0, 1, 2, 16, 0, false,
       "-6 Less than 32 bitsPerChannnel are not supported for floating-point channels"},
      {1, 0, 1, 1, 4, 0, false,
       "-6 Less than 8 bitsPerChannnel are not supported for signed integer channels"},
      {3, 0, 3, 0, 8, 8, true, "-10 Separated indexed pixel format is not supported"},
      {1, 0, 1, 0, 8, 0, true, "-10 Separated pixel format with only one channel is not supported"},
      {1, 0, 1, 0, 8, 8, false, "-10 The specified pixelType can not be indexed"},
      {0, 1, 2, 0, 8, 0, false, "-10 Undefined pixelType can not have extraChannel"},
      {1, 0, 2, 0, 8, 0, false, "-10 Grayscale pixelType with non-extra channelCount different from one"},
      {3, 1, 3, 0, 8, 0, false, "-10 Rgb pixelType with non-extra channelCount different from three"},
  };
  for (const Case& c : cases) {
    KPixelFormat format;
    K_FAILS(c.error, KPixelFormatCreate(KPixelType(c.type), KExtraChannel(c.extra), c.channels,
                                        KChannelFormat(c.format), c.bits, c.indexBits, c.separated, &format));
  }
}

// A code is valid exactly when its fields compose.
TEST(KPixelFormatTest, ValidityAgreesWithComposition) {
  K_OK(KCoreInit());
  for (KUInt32 code = 0; code < 1u << 29; code += code % 16 == 3 ? 0xFD : 1) {  // types 0 to 3
    const KPixelFormat format(code);
    const bool isIndexed = KSampleFormatIsIndexed(format);
    if ((code >> 8 & 0xF) > 3 || (code >> 16 & 0xF) > 3 || (code >> 20 & 0xF) > 7 || (code >> 24 & 0xF) > 5)
      continue;
    KPixelFormat composed;
    const KResult result = KPixelFormatCreate(
        KPixelFormatGetPixelType(format), KSampleFormatGetExtraChannel(format),
        KSampleFormatGetChannelCount(format), KSampleFormatGetChannelFormat(format),
        KSampleFormatGetBitsPerChannel(format), isIndexed ? KSampleFormatGetBitsPerIndex(format) : 0,
        KSampleFormatIsSeparated(format), &composed);
    ASSERT_EQ(KPixelFormatIsValid(format), result >= 0) << std::hex << code;
    if (result >= 0) ASSERT_EQ(composed, format);
  }
}

TEST(KPixelFormatTest, Measures) {
  EXPECT_EQ(KSampleFormatGetBytesPerPixel(kpfRgb8UIndexed8), 3);
  EXPECT_EQ(KSampleFormatGetBytesPerPlanePixel(kpfRgb8UIndexed8), 1);
  EXPECT_EQ(KSampleFormatGetMaxPaletteLength(kpfRgb8UIndexed4), 16);
  KSizeType size;
  K_OK(KPixelFormatGetPaletteSize(kpfRgb8UIndexed8, 256, &size));
  EXPECT_EQ(size, 768u);
  K_FAILS("-10 length is not zero", KPixelFormatGetPaletteSize(kpfRgb8U, 1, &size));
  K_OK(KPixelFormatGetRowSize(kpfGrayscale1U, 9, 1, &size));
  EXPECT_EQ(size, 2u);
  K_OK(KPixelFormatGetRowSize(kpfGrayscale1U, 9, 4, &size));
  EXPECT_EQ(size, 4u);
  K_OK(KPixelFormatGetRowSize(kpfGrayscale8U, 0xFFFFFFF8u / 8, 1, &size));
  EXPECT_EQ(size, 0x1FFFFFFFu);
  K_FAILS("-8 Overflow occurred", KPixelFormatGetRowSize(kpfGrayscale8U, 0x20000000, 1, &size));
  K_FAILS("-8 Overflow occurred", KPixelFormatCalcRowSizeFromBits(8, 1, 0x20000000, &size));
  K_FAILS("-10 pixelFormat is invalid (pixelFormat)", KPixelFormatGetRowSize(kpfUndefined, 1, 1, &size));
}

TEST(KPixelFormatTest, Varies) {
  KPixelFormat format;
  K_OK(KPixelFormatGetSeparatedFormat(kpfRgbA8U, &format));
  EXPECT_EQ(format, 0x10304103u);
  EXPECT_EQ(KSampleFormatGetPlaneCount(format), 4);
  K_OK(KPixelFormatGetUnseparatedFormat(format, &format));
  EXPECT_EQ(format, kpfRgbA8U);
  K_OK(KPixelFormatGetSeparatedFormat(kpfRgb8UIndexed4, &format));
  EXPECT_EQ(format, kpfRgb8UIndexed4);
  K_OK(KPixelFormatGetUnindexedFormat(format, &format));
  EXPECT_EQ(format, kpfRgb8U);
  for (const auto& [code, typeOf] : {std::pair<KUInt32, KTypeOfProc>(0x00001001u, KUInt8TypeOf),
                                     {0x00411001u, KInt16TypeOf},
                                     {0x00621001u, KDoubleTypeOf}}) {
    HKType hType, hExpected;
    K_OK(KSampleFormatGetChannelType(KSampleFormat(code), &hType));
    K_OK(typeOf(&hExpected));
    EXPECT_EQ(hType, hExpected);
  }
}
