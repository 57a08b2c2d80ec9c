// A picture of an eye: its iris, and what is known of both.

#pragma once

#include "core/object/KGuid.h"
#include "standards/ansinist/pictures/ANImageAsciiBinaryRecord.h"
#include "standards/ansinist/records/ANQualityMetric.h"

K_ENUM(ANDamagedEye, "ANDE", Unspecified = 0, Missing = 1, UnableToCapture = 2);
K_ENUM(ANIrisAcquisitionLightingSpectrum, "ANIALS", Unspecified = 0, NIR = 1, Vis = 2, Defined = 3, Red = 4,
       Undefined = 254, Other = 255);

struct ANIrisImageProperties {
  BdifIrisOrientation horzOrientation = BdifIrisOrientation::Undefined,
                      vertOrientation = BdifIrisOrientation::Undefined;
  BdifIrisScanType scanType = BdifIrisScanType::Undefined;
  bool operator==(const ANIrisImageProperties&) const = default;
};
struct ANSpectrum {  // in nanometres
  KUInt16 lowerBound = 0, upperBound = 0;
  bool operator==(const ANSpectrum&) const = default;
};
K_DECLARE_TYPE(ANIrisImageProperties);
K_DECLARE_TYPE(ANSpectrum);

struct ANType17Record final : ANImageAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
  KResult CheckData(const ANCheck& check) override;
  KResult CanChangeVersion(KVersion newVersion) override;
  KResult ChangeVersion(KVersion oldVersion) override;
  bool HasImage() const override { return version <= an40 || HasData(); }
};
using HANType17Record = ANType17Record*;
K_DECLARE_TYPE(ANType17Record);
extern const ANFieldTable anType17Fields;

// A value that can be missing reads as 0 where that is Unspecified, else as -1.
K_DECLARE_AN_VALUE(ANType17Record, FeatureIdentifier, BdifEyePosition);
K_DECLARE_AN_VALUE(ANType17Record, RotationAngle, KInt32);
K_DECLARE_AN_VALUE(ANType17Record, RotationAngleUncertainty, KInt32);
K_DECLARE_AN_OPTIONAL(ANType17Record, ImageProperties, ANIrisImageProperties);
K_DECLARE_AN_OPTIONAL(ANType17Record, Guid, KGuid);  // until 4.0
K_DECLARE_AN_VALUE(ANType17Record, EyeColor, BdifEyeColor);
K_DECLARE_AN_VALUE(ANType17Record, AcquisitionLightingSpectrum, ANIrisAcquisitionLightingSpectrum);
K_DECLARE_AN_VALUE(ANType17Record, IrisDiameter, KInt32);
K_DECLARE_AN_OPTIONAL(ANType17Record, SpectrumValues, ANSpectrum);
K_DECLARE_AN_VALUE(ANType17Record, DamagedEye, ANDamagedEye);
K_DECLARE_AN_VALUE(ANType17Record, SubjectAcquisitionProfile, KInt32);
K_DECLARE_AN_VALUE(ANType17Record, IrisStorageFormat, BdifIrisImageFormat);
K_DECLARE_AN_VALUE(ANType17Record, IrisPupilBoundaryCode, ANBoundaryCode);
K_DECLARE_AN_VALUE(ANType17Record, IrisScleraBoundaryCode, ANBoundaryCode);
K_DECLARE_AN_VALUE(ANType17Record, UpperEyelidBoundaryCode, ANBoundaryCode);
K_DECLARE_AN_VALUE(ANType17Record, LowerEyelidBoundaryCode, ANBoundaryCode);
K_DECLARE_AN_VALUE(ANType17Record, Range, KInt32);
K_DECLARE_AN_VALUE(ANType17Record, FrontalGazeAngle, KInt32);

K_DECLARE_AN_SCORES(ANType17Record, ImageQualityScore, ImageQualityScores);

// A boundary has a code before it has vertices.
K_DECLARE_AN_ONLY_GROUPS(ANType17Record, IrisPupilBoundaryVertex, IrisPupilBoundaryVertices, KPoint);
K_DECLARE_AN_ONLY_GROUPS(ANType17Record, IrisScleraBoundaryVertex, IrisScleraBoundaryVertices, KPoint);
K_DECLARE_AN_ONLY_GROUPS(ANType17Record, UpperEyelidBoundaryVertex, UpperEyelidBoundaryVertices, KPoint);
K_DECLARE_AN_ONLY_GROUPS(ANType17Record, LowerEyelidBoundaryVertex, LowerEyelidBoundaryVertices, KPoint);
K_DECLARE_AN_COLLECTION(ANType17Record, Occlusion, Occlusions, ANOcclusion);
K_DECLARE_AN_GROUPS(ANType17Record, OcclusionVertex, OcclusionVertices, KPoint);
