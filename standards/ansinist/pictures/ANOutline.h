// Outlines in pictures, such as those of eyelids and of what covers a part: a code or two, the number of
// points, then their places. A field with an outline is one row of its type:
//
//   constexpr ANLayout pupilBoundary{
//       .items = anBoundaryItems, .value = &KValueOperationsOf<ANBoundaryCode>,
//       .frame = u"Iris pupil boundary (IPB) field {S} in Type-17 record", .badCount = anBadOutlineSize,
//       .faultOfTexts = ANFaultOfBoundaryTexts, .group = &anBoundaryPoints, ...};
//   K_AN_VALUE(ANType17Record, IrisPupilBoundaryCode, ANBoundaryCode, pupilBoundary, ...)
//   K_AN_ONLY_GROUPS(ANType17Record, IrisPupilBoundaryVertex, IrisPupilBoundaryVertices, KPoint,
//   pupilBoundary)

#pragma once

#include "core/object/KRect.h"
#include "standards/ansinist/records/ANLayout.h"

K_ENUM(ANBoundaryCode, "ANBC", Unspecified = 0, Circle = 1, Ellipse = 2, Polygon = 3);
K_ENUM(ANOcclusionOpacity, "ANOO", Total = 1, Interference = 2, PartialLight = 3, PartialShadow = 4);
K_ENUM(ANOcclusionType, "ANOT", Lashes = 1, HeadCovering = 2, Specular = 3, Shadow = 4, Reflection = 5,
       Other = 255);

struct ANOcclusion {
  ANOcclusionOpacity opacity = ANOcclusionOpacity::Total;
  ANOcclusionType type = ANOcclusionType::Other;
  bool operator==(const ANOcclusion&) const = default;
};
K_DECLARE_TYPE(ANOcclusion);

// With checkImage, a point must lie in a picture of that size; 5.0 counted the edges in.
KResult ANVertexIsValid(const KPoint* pVertex, KVersion version, KBoolean checkImage, KUInt32 width,
                        KUInt32 height, KBoolean* pResult);
bool ANIsVertex(const KPoint& value, const ANContext& context);  // those of files must lie in the picture

inline constexpr KInt32 anMostVertices = 99;
inline constexpr KWChar anBadOutlineSize[] = u"has as invalid number of items";

extern const ANItem anVertexItems[2], anBoundaryItems[1], anPolygonItems[1], anOcclusionItems[2];
extern const ANGroup anBoundaryPoints, anOcclusionPoints;
const KWChar* ANFaultOfBoundaryTexts(const ANTexts& texts, const ANContext& context);
const KWChar* ANFaultOfOcclusionTexts(const ANTexts& texts, const ANContext& context);
