// Drawn eyes for tests, as the algorithms take them.

#pragma once

#include "biometrics/irises/extraction/KEIrisEncoding.h"
#include "biometrics/irises/segmentation/KEIrisNormalization.h"
#include "examples/eyes/KEyeImage.h"
#include "tests/KTest.h"

// Turns pixels and drawn eyes into the inputs of the stages under test: images, a normalized iris
// strip or a finished record. Each helper checks its call with EXPECT_EQ, so a failure is reported
// to the running test but the helper still returns. The row count comes from size / width: 9
// pixels at width 3 make 3 rows.
inline KRef<KImage> ImageOf(const std::vector<KUInt8>& pixels, KUInt32 width = kEyeWidth) {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreateFromData(kpfGrayscale8U, width, KUInt32(pixels.size() / width), 0, width,
                                 pixels.data(), pixels.size(), 0, image.Out()),
            0);
  return image;
}

inline KEyeImage ImageOf(const KDrawnEye& drawn) {
  KEyeImage image;
  EXPECT_EQ(KEyeImageCreate(drawn, &image), 0);
  return image;
}

struct NormalizedEye {  // with the size that is encoded
  static constexpr KInt32 width = 256, height = 32;

  // Zeroed at the start, so a default eye is black and has nothing masked.
  std::vector<KUInt16> samples = std::vector<KUInt16>(width * height);
  std::vector<KUInt8> mask = std::vector<KUInt8>(width * height);
};

inline NormalizedEye Normalize(const KDrawnEye& drawn) {
  const KEyeImage image = ImageOf(drawn);
  NormalizedEye eye;
  EXPECT_EQ(KEIrisNormalizeByPoints(image.image, image.covered, image.eye, eye.width, eye.height,
                                    eye.samples.data(), eye.mask.data()),
            0);
  return eye;
}

inline KRef<KERecord> Encode(const KDrawnEye& drawn, KTemplateSize size = KTemplateSize::Medium) {
  KRef<KERecord> record;
  EXPECT_EQ(KEyeImageEncode(ImageOf(drawn), size, record.Out()), 0);
  return record;
}
