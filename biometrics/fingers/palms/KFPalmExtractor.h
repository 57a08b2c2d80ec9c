// Finds the minutiae of a palm with the network that finds those of fingers. Large images are cut into tiles.

#pragma once

#include "biometrics/fingers/enrolment/KFExtractionParams.h"
#include "biometrics/model/KFRecord.h"
#include "media/image/KImage.h"

constexpr bool KFIsWritersPalmPosition(KFPosition value) {
  return value == KFPosition::RightWritersPalm || value == KFPosition::LeftWritersPalm;
}

// The images are 8-bit grey and have a resolution.
KResult KFPalmExtract(HKImage hImage, const KFPalmExtractionParams& params, bool isWritersPalm,
                      HKFRecord* phRecord);

// Finds curvature, G and quality of the minutiae anew, and the record's quality. Nothing moves.
KResult KFPalmUpdateRecordMinutiae(HKImage hImage, const KFPalmExtractionParams& params, HKFRecord hRecord);
