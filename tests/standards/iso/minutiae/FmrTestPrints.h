// Drawn prints, and how well they match.

#pragma once

#include "biometrics/fingers/matching/KFMatcher.h"
#include "tests/biometrics/fingers/matching/KFTestRecords.h"

// A print without extra minutia sets, for which these records have no place.
inline KRef<KFRecord> Print(KUInt64 finger, KUInt64 impression) {
  KRef<KImage> image;
  KRef<KFExtractor> extractor;
  KRef<KFRecord> record;
  KInt32 status = 0;
  const KUInt32 templateSize = kfeSmall;
  EXPECT_EQ(KPrintImageDraw(KDrawFinger(finger), impression, image.Out()), 0);
  EXPECT_EQ(KfeCreate(extractor.Out()), 0);
  EXPECT_EQ(KfeSetParameter(extractor, kfeTemplateSize, &templateSize), 0);
  EXPECT_EQ(KfeExtract(extractor, image, KFPosition::LeftThumb, KFImpressionType::LiveScanPlain, &status,
                       record.Out()),
            0);
  return record;
}

inline KInt32 Score(HKFRecord hProbe, HKFRecord hOther) {
  KRef<KBuffer> probe, other;
  KRef<KFMatcher> matcher;
  KInt32 score = -1;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hProbe, 0, probe.Out()));
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hOther, 0, other.Out()));
  EXPECT_EQ(KfmCreate(matcher.Out()), 0);
  EXPECT_PRED_FORMAT1(KTestSucceeded, KfmIdentifyStart(matcher, probe->ptr, probe->size));
  EXPECT_PRED_FORMAT1(KTestSucceeded, KfmIdentifyNext(matcher, other->ptr, other->size, nullptr, &score));
  return score;
}
