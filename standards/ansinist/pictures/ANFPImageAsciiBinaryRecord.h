// Pictures of fingers, palms and soles in tagged records: Types 13 to 15.

#pragma once

#include "standards/ansinist/pictures/ANImageAsciiBinaryRecord.h"
#include "standards/ansinist/records/ANQualityMetric.h"

K_ENUM(ANFAmputationType, "ANFAT", Amputation = 0, UnableToPrint = 1, Scar = 2);
K_ENUM(ANFMajorCase, "ANFMC", NA = 0, EJI = 1, Tip = 2, FV1 = 3, FV2 = 4, FV3 = 5, FV4 = 6, Prx = 7, Dst = 8,
       Med = 9, Tpp = 10);
K_ENUM(ANFRCaptureTechnology, "ANFRCT", Unknown = 0, Other = 1, ScannedInkOnPaper = 2,
       OpticalTirBrightField = 3, OpticalTirDarkField = 4, OpticalDirectImagingNative = 5,
       OpticalDirectImagingLowFrequency = 6, K3DImagingHighFrequency = 7, Capacitive = 9, CapacitiveRF = 10,
       OpticalDirectImagingElectroLuminescent = 11, ReflectedUltrasonicImage = 12,
       UltrasonicImpediography = 13, ThermalImaging = 14, DirectPressureSensitive = 15, IndirectPressure = 16,
       LiveTape = 17, LatentImpression = 18, LatentPhoto = 19, LatentMoldedImpression = 20,
       LatentTracing = 21, LatentLift = 22, Unspecified = 255);

struct ANFAmputation {
  BdifFPPosition position = BdifFPPosition::Unknown;
  ANFAmputationType type = ANFAmputationType::Amputation;
  bool operator==(const ANFAmputation&) const = default;
};
struct ANFPositionDescriptor {  // which part of a finger a print shows
  BdifFPPosition position = BdifFPPosition::Unknown;
  ANFMajorCase portion = ANFMajorCase::NA;
  bool operator==(const ANFPositionDescriptor&) const = default;
};
struct ANFPrintPosition {  // where in the picture a part of a whole finger is
  ANFMajorCase fingerView = ANFMajorCase::NA, segment = ANFMajorCase::NA;
  KInt32 left = 0, right = 0, top = 0, bottom = 0;
  bool operator==(const ANFPrintPosition&) const = default;
};
struct ANFSegment {  // where in the picture a finger is
  BdifFPPosition position = BdifFPPosition::Unknown;
  KInt32 left = 0, right = 0, top = 0, bottom = 0;
  bool operator==(const ANFSegment&) const = default;
};
struct ANFPQualityMetric {
  BdifFPPosition position = BdifFPPosition::Unknown;
  KUInt8 score = 0;
  KUInt16 algorithmVendorId = 0, algorithmProductId = 0;
  bool operator==(const ANFPQualityMetric&) const = default;
};
K_DECLARE_TYPE(ANFAmputation);
K_DECLARE_TYPE(ANFPositionDescriptor);
K_DECLARE_TYPE(ANFPrintPosition);
K_DECLARE_TYPE(ANFSegment);
K_DECLARE_TYPE(ANFPQualityMetric);

// For the field tables: IMP, FGP, PPC, AMP, SEG, the quality metrics and FCT. The rows of descriptors, and of
// more metrics, are for layouts of single types.
extern const ANLayout anImpressionType, anPositions, anPrintPositions, anAmputations, anSegments,
    anFPQualityMetrics, anCaptureTechnology;
extern const ANItem anDescriptorItems[2], anFPQualityItems[4];
const KWChar* ANFaultOfFPQuality(const void* pValue, const ANContext& context);
constexpr KWChar anDescriptorFrame[] =
    u"Subfield of PD field has {S} fingerprint/palmprint image ASCII-binary record";

// Of one finger that is known; before 5.0, several together and none at all were taken, too.
bool ANFIsSingleFinger(BdifFPPosition position, KVersion version);

struct ANFPImageAsciiBinaryRecord : ANImageAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
  KResult CheckData(const ANCheck& check) override;
  KInt32 ImageProfile() const override { return anFingerprintImage; }
  bool HasImage() const override { return version <= an40 || IsLatent() || HasData() || Find(994); }

  BdifFPImpressionType ImpressionType() const;
  bool IsLatent() const { return recordType->picture == ANPicture::Latent; }
  bool IsMajorCase() const;  // a whole finger from all sides
};
using HANFPImageAsciiBinaryRecord = ANFPImageAsciiBinaryRecord*;
K_DECLARE_TYPE(ANFPImageAsciiBinaryRecord);

K_DECLARE_AN_VALUE(ANFPImageAsciiBinaryRecord, ImpressionType, BdifFPImpressionType);
K_DECLARE_AN_VALUE(ANFPImageAsciiBinaryRecord, CaptureTechnology, ANFRCaptureTechnology);
K_DECLARE_AN_PLAIN_COLLECTION(ANFPImageAsciiBinaryRecord, Position, Positions, BdifFPPosition, Ex);
K_DECLARE_AN_COLLECTION(ANFPImageAsciiBinaryRecord, PrintPosition, PrintPositions, ANFPrintPosition, Ex);
K_DECLARE_AN_COLLECTION(ANFPImageAsciiBinaryRecord, Amputation, Amputations, ANFAmputation);
K_DECLARE_AN_COLLECTION(ANFPImageAsciiBinaryRecord, Segment, Segments, ANFSegment);
K_DECLARE_AN_COLLECTION(ANFPImageAsciiBinaryRecord, QualityMetric, QualityMetrics, ANFPQualityMetric, Ex);
