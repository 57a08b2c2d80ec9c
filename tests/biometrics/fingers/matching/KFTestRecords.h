// Stored records of drawn prints.

#pragma once

#include "biometrics/fingers/extraction/KFExtractor.h"
#include "core/services/streams/KObjectSaving.h"
#include "examples/verify/KPrintImage.h"
#include "tests/KTest.h"

inline KRef<KBuffer> KFTestExtract(const KDrawnFinger& finger, KUInt64 impressionSeed,
                                   KFPosition position = KFPosition::Unknown) {
  KRef<KImage> image;
  KRef<KFExtractor> extractor;
  KRef<KFRecord> record;
  KRef<KBuffer> buffer;
  KInt32 status = 0;
  EXPECT_EQ(KPrintImageDraw(finger, impressionSeed, image.Out()), 0);
  EXPECT_EQ(KfeCreate(extractor.Out()), 0);
  EXPECT_EQ(KfeExtract(extractor, image, position, KFImpressionType::LiveScanPlain, &status, record.Out()),
            0);
  EXPECT_EQ(status, kfeStatusExtracted);
  if (record) EXPECT_EQ(KObjectSaveToMemoryN(record, 0, buffer.Out()), 0);
  return buffer;
}
