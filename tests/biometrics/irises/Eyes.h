// Drawn eyes for tests, as the algorithms take them.

#pragma once

#include "biometrics/irises/KEIrisEncoding.h"
#include "biometrics/irises/KEIrisNormalization.h"
#include "examples/eyes/KDrawnEye.h"
#include "tests/KTest.h"

inline KRef<KImage> ImageOf(const std::vector<KUInt8>& pixels, KUInt32 width = KDrawnEye::width) {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreateFromData(kpfGrayscale8U, width, KUInt32(pixels.size() / width), 0, width,
                                 pixels.data(), pixels.size(), 0, image.Out()),
            0);
  return image;
}

inline KEIrisEye PointsOf(const KDrawnEye& drawn) {
  KEIrisEye eye;
  const auto toPoint = [](const KDrawnPoint& p) { return KPointF{KSingle(p.x), KSingle(p.y)}; };
  std::ranges::transform(drawn.inner, eye.inner, toPoint);
  std::ranges::transform(drawn.outer, eye.outer, toPoint);
  return eye;
}

struct NormalizedEye {  // with the size that is encoded
  static constexpr KInt32 width = 256, height = 32;

  std::vector<KUInt16> samples = std::vector<KUInt16>(width * height);
  std::vector<KUInt8> mask = std::vector<KUInt8>(width * height);
};

inline NormalizedEye Normalize(const KDrawnEye& drawn) {
  NormalizedEye eye;
  EXPECT_EQ(KEIrisNormalizeByPoints(ImageOf(drawn.pixels), ImageOf(drawn.covered), PointsOf(drawn), eye.width,
                                    eye.height, eye.samples.data(), eye.mask.data()),
            0);
  return eye;
}

inline KRef<KERecord> Encode(NormalizedEye& eye, KTemplateSize size = KTemplateSize::Medium) {
  KRef<KERecord> record;
  EXPECT_EQ(KERecordCreate(KDrawnEye::width, KDrawnEye::height, 0, record.Out()), 0);
  EXPECT_EQ(KEIrisEncode(eye.samples.data(), eye.mask.data(), {.templateSize = size}, record), 0);
  return record;
}

inline KRef<KERecord> Encode(const KDrawnEye& drawn, KTemplateSize size = KTemplateSize::Medium) {
  NormalizedEye eye = Normalize(drawn);
  return Encode(eye, size);
}
