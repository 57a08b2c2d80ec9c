// A picture of fingers.

#pragma once

#include "standards/ansinist/pictures/ANFPImageAsciiBinaryRecord.h"

struct ANNistQualityMetric {
  BdifFPPosition position = BdifFPPosition::Unknown;
  KUInt8 score = 0;  // 1 (best) to 5; 254: it failed, 255: nobody tried
  bool operator==(const ANNistQualityMetric&) const = default;
};
struct ANFAlternateSegment {  // a finger in the picture by its outline
  BdifFPPosition position = BdifFPPosition::Unknown;
  bool operator==(const ANFAlternateSegment&) const = default;
};
K_DECLARE_TYPE(ANNistQualityMetric);
K_DECLARE_TYPE(ANFAlternateSegment);

struct ANType14Record final : ANFPImageAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
};
using HANType14Record = ANType14Record*;
K_DECLARE_TYPE(ANType14Record);
extern const ANFieldTable anType14Fields;

K_DECLARE_AN_OPTIONAL(ANType14Record, PrintPositionDescriptor, ANFPositionDescriptor);
K_DECLARE_AN_VALUE(ANType14Record, SimultaneousCaptureId, KInt32);  // -1: none
K_DECLARE_AN_VALUE(ANType14Record, StitchedImageFlag, KBoolean);
K_DECLARE_AN_VALUE(ANType14Record, SubjectAcquisitionProfile, KInt32);  // -1: none

K_DECLARE_AN_COLLECTION(ANType14Record, NistQualityMetric, NistQualityMetrics, ANNistQualityMetric, Ex);
K_DECLARE_AN_COLLECTION(ANType14Record, SegmentationQualityMetric, SegmentationQualityMetrics,
                        ANFPQualityMetric, Ex);
K_DECLARE_AN_COLLECTION(ANType14Record, AlternateSegment, AlternateSegments, ANFAlternateSegment, Ex);
K_DECLARE_AN_GROUPS(ANType14Record, AlternateSegmentVertex, AlternateSegmentVertices, KPoint, Ex);
