// A picture of a mark that was found: whose it is, nobody knows yet.

#pragma once

#include "standards/ansinist/pictures/ANFPImageAsciiBinaryRecord.h"

K_ENUM(ANResolutionDetermination, "ANRD", FlatbedScanner = 1, FixedResolutionDevice = 2, Ruler = 3,
       StandardForm = 4, Human = 5, AutomatedProcess = 6);

struct ANResolutionMethod {  // how the picture's resolution became known; -1 and Unspecified: not given
  ANResolutionDetermination resolutionDetermination = ANResolutionDetermination::FlatbedScanner;
  KInt32 scaleLength = -1;  // of the known length between points A and B
  ANMeasurementUnits scaleUnits = ANMeasurementUnits::Unspecified;
  KInt32 pointAX = -1, pointAY = -1, pointBX = -1, pointBY = -1;
  KRef<KString> comment;
  bool operator==(const ANResolutionMethod&) const = default;
};
K_DECLARE_TYPE(ANResolutionMethod);

struct ANType13Record final : ANFPImageAsciiBinaryRecord {};
using HANType13Record = ANType13Record*;
K_DECLARE_TYPE(ANType13Record);
extern const ANFieldTable anType13Fields;

K_DECLARE_AN_OPTIONAL(ANType13Record, Ruler, ANRuler);
K_DECLARE_AN_OPTIONAL(ANType13Record, ResolutionMethod, ANResolutionMethod);
K_DECLARE_AN_COLLECTION(ANType13Record, SearchPositionDescriptor, SearchPositionDescriptors,
                        ANFPositionDescriptor, Ex);
