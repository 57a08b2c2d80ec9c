#include "standards/ansinist/faces/ANFacialPoints.h"

#include <algorithm>

#include "core/base/KFormat.h"
#include "standards/iso/faces/FcrEdition.h"

namespace {

using Point = BdifFaceFeaturePoint;
using enum BdifFaceFeaturePointType;

// Left and right ones share their names.
constexpr KNamedValue landmarks[] = {
    {u"V", 0x11},   {u"G", 0x12},   {u"op", 0x13},  {u"eu", 0x15},   {u"eu", 0x16},   {u"ft", 0x17},
    {u"ft", 0x18},  {u"tr", 0x19},  {u"zy", 0x21},  {u"zy", 0x22},   {u"go", 0x23},   {u"go", 0x24},
    {u"sl", 0x25},  {u"pg", 0x26},  {u"gn", 0x27},  {u"cdl", 0x29},  {u"cdl", 0x2A},  {u"En", 0x31},
    {u"En", 0x32},  {u"Ex", 0x33},  {u"Ex", 0x34},  {u"P", 0x35},    {u"P", 0x36},    {u"Or", 0x37},
    {u"Or", 0x38},  {u"Ps", 0x39},  {u"Ps", 0x3A},  {u"Pi", 0x3B},   {u"Pi", 0x3C},   {u"Os", 0x41},
    {u"Os", 0x42},  {u"Sci", 0x43}, {u"Sci", 0x44}, {u"N", 0x51},    {u"Se", 0x52},   {u"Al", 0x53},
    {u"Al", 0x54},  {u"Prn", 0x56}, {u"Sn", 0x57},  {u"Sbal", 0x59}, {u"Sbal", 0x5A}, {u"Ac", 0x5B},
    {u"Ac", 0x5C},  {u"mf", 0x5D},  {u"mf", 0x5E},  {u"cph", 0x61},  {u"cph", 0x62},  {u"ls", 0x63},
    {u"li", 0x64},  {u"ch", 0x65},  {u"ch", 0x66},  {u"sto", 0x67},  {u"sa", 0x71},   {u"sa", 0x72},
    {u"sba", 0x73}, {u"sba", 0x74}, {u"pra", 0x75}, {u"pra", 0x76},  {u"pa", 0x77},   {u"pa", 0x78},
    {u"obs", 0x79}, {u"obs", 0x7A}, {u"obi", 0x7B}, {u"obi", 0x7C},  {u"po", 0x7D},   {u"po", 0x7E},
    {u"t", 0x81},   {u"po", 0x82}};

bool IsNumbered(const Point& value) { return value.type == Point2D || value.type == Point3D; }

struct PointCode {  // its form depends on the type before it
  static bool Read(HKString hText, Point& value) {
    if (!IsNumbered(value)) return ANCode<landmarks>::Read(hText, value.code);
    KBoolean isRead = false;
    return ANFeaturePointCodeTryParse(hText, &value.code, &isRead) >= 0 && isRead;
  }
  static KResult Write(const Point& value, HKString* phText) {
    return IsNumbered(value) ? ANFeaturePointCodeToString(value.code, phText)
                             : ANCode<landmarks>::Write(value.code, phText);
  }
};
bool IsPointCode(const Point& value) {  // faces in other records have the same
  return FcrIsFeaturePointValid(fcr30, {IsNumbered(value) ? Point2D : Anthropometric2DLandmark, value.code});
}

struct SpaceType {  // "1" and "2", as on the plane
  static bool Read(HKString hText, BdifFaceFeaturePointType& value) {
    KInt32 number;
    if (!ANReadNumber(KStringViewA(hText), &number)) return false;
    value = number == 1 ? Point3D : number == 2 ? Anthropometric3DLandmark : BdifFaceFeaturePointType(0);
    return true;
  }
  static KResult Write(BdifFaceFeaturePointType value, HKString* phText) {
    return KStringCreate(value == Point3D ? u"1" : u"2", phText);
  }
};
bool IsPlaneType(BdifFaceFeaturePointType value, KVersion version) {
  return value == Point2D || (value == Anthropometric2DLandmark && version >= an50);
}
bool IsSpaceType(BdifFaceFeaturePointType value) {
  return value == Point3D || value == Anthropometric3DLandmark;
}

// What is beyond 16 bits lies at their end.
struct Coordinate : ANNumber {
  static bool Read(HKString hText, KUInt16& value) {
    KUInt32 number;
    if (!ANReadNumber(KStringViewA(hText), &number)) return false;
    value = KUInt16(std::min<KUInt32>(number, 0xFFFF));
    return true;
  }
};
bool IsAnywhere(const ANContext& context) {
  return context.isBeingRead || context.record.flags & AN_SKIP_IMAGE_BOUNDS;
}
template <KInt32 sizeField, bool isSpace>  // in space, 5.0 counts from 1
bool IsInside(KUInt16 value, const ANContext& context) {
  const KInt32 first = isSpace && context.version == an50, size = ANNumberIn(context.record, sizeField);
  return IsAnywhere(context) || (value >= first && (size < 0 || value < size + first));
}
bool IsDepth(KUInt16 value, const ANContext& context) {
  return IsAnywhere(context) || context.version != an50 || value > 0;
}
const KWChar* FaultOfDepth(const ANTexts& texts, const ANContext& context) {  // beyond what the value holds
  const KUInt32 most = context.version == an50 ? 0xFFFF : 99999;
  KUInt32 depth;
  const bool isTooDeep = ANReadNumber(KStringViewA(texts[4]), &depth) && depth > most;
  return isTooDeep && !IsAnywhere(context) ? u"invalid z value" : nullptr;
}

template <bool isSpace>
constexpr ANItem x = ANItemOf<Coordinate, &Point::x, IsInside<anWidthField, isSpace>>(u"invalid x format",
                                                                                      u"invalid x value");
template <bool isSpace>
constexpr ANItem y = ANItemOf<Coordinate, &Point::y, IsInside<anHeightField, isSpace>>(u"invalid y format",
                                                                                       u"invalid y value");
constexpr ANItem code =
    ANOnlyItemOf<PointCode, Point, IsPointCode>(u"invalid code format", u"invalid code value");
constexpr ANItem planeItems[] = {
    ANItemOf<ANNumber, &Point::type, IsPlaneType>(u"invalid type format", u"invalid type value"), code,
    x<false>, y<false>};
constexpr ANItem spaceItems[] = {
    ANItemOf<SpaceType, &Point::type, IsSpaceType>(u"invalid type format", u"invalid type value"), code,
    x<true>, y<true>, ANItemOf<Coordinate, &Point::z, IsDepth>(u"invalid z format", u"invalid z value")};

// ---- FEC ----

constexpr KNamedValue contours[] = {{u"eyetop", 1},         {u"eyebottom", 2},   {u"upperliptop", 3},
                                    {u"upperlipbottom", 4}, {u"lowerliptop", 5}, {u"lowerlipbottom", 6},
                                    {u"rightnostril", 7},   {u"leftnostril", 8}, {u"lefteyebrow", 9},
                                    {u"righteyebrow", 10},  {u"chin", 11},       {u"faceoutline", 12}};
constexpr ANItem contourItems[] = {
    ANOnlyItemOf<ANCode<contours>, ANFeatureContourCode, [](ANFeatureContourCode value) {
      return KEnumIsValid(value);
    }>(u"invalid code format", u"invalid code value")};
constexpr ANItem vertexItems[] = {ANItemOf<ANNumber, &KPoint::x>(u"invalid vertex"),
                                  ANItemOf<ANNumber, &KPoint::y>(u"invalid vertex")};
constexpr ANGroup contourVertices{
    .items = vertexItems,
    .value = &KValueOperationsOf<KPoint>,
    .limits =
        [](const void*, const ANContext& context) {
          return ANRange{context.isStored ? 3 : 0, anMostVertices};
        },
    .badNumberFormat = u"invalid number of vertices format",
    .tooFew = u"number of vertices value less than minimal required",
    .tooMany = u"number of vertices value more than maximal allowed",
    .badNumber = u"number of vertices value incompatible with item count",
    .badValue = u"invalid vertex value",
    .suits = ANSuitsOf<ANIsVertex>,
};

}  // namespace

K_ENUM_TYPE(ANFeatureContourCode)

constexpr ANLayout anFacialFeaturePoints{
    .items = planeItems,
    .value = &KValueOperationsOf<Point>,
    .frame = u"Subfield of FFP field has {S}",
    .notValidInVersion =
        u"Can not change version of the Type-10 record because FFP subfield's feature point "
        u"type value is invalid in the specified version",
    .limit = ANAtMost<88>,
    .tooMany = u"FFP field has more than maximal defined number of subfields",
    .full = u"Type-10 record already contains maximal allowed number of facial feature points",
    .tooManyCode = keArgumentFormat,
    .notAvailable = u"Facial feature points are not available in the Type-10 record",
};
constexpr ANLayout anFacialFeature3DPoints{
    .items = spaceItems,
    .value = &KValueOperationsOf<Point>,
    .frame = u"Subfield of 3DF field has {S}",
    .faultOfTexts = FaultOfDepth,
    .errorCode = keArgumentFormat,
    .notValidInVersion =
        u"Can not change version of the Type-10 record because 3DF subfield's facial "
        u"feature 3D point is invalid in the specified version",
    .limit = ANAtMost<88>,
    .tooMany = u"3DF field has more than maximal defined number of subfields",
    .full = u"Type-10 record already contains maximal allowed number of 3D facial feature points",
    .notAvailable = u"3D facial feature points are not available in the Type-10 record",
};
constexpr ANLayout anFeatureContours{
    .items = contourItems,
    .value = &KValueOperationsOf<ANFeatureContourCode>,
    .frame = u"Subfield of Feature contours (FEC) field has {S}",
    .badCount = u"invalid number of items",
    .faultOfTexts = [](const ANTexts& texts, const ANContext&) -> const KWChar* {
      return texts.count < 8 || texts.count > 200 ? u"invalid number of items" : nullptr;
    },
    .group = &contourVertices,
    .groupFull = u"Feature contour in Type-10 record already contains maximal allowed number of vetrices",
    .errorCode = keArgumentFormat,
    .refusal = {keArgumentEnum, u"value is an invalid enum value", u"value"},
    .newRefusal = {keArgument, u"Value pValue points to is invalid", u"pValue"},
    .limit = ANAtMost<12>,
    .tooMany = u"Feature contours (FEC) field has more than maximal defined number of subfields",
    .full = u"Type-10 record already contains maximal allowed number of feature contours",
    .notAvailable = u"Feature contours (FEC) field is not available in the Type-10 record",
};

KResult ANFeaturePointCodeToString(KUInt8 value, HKString* phValue) {
  K_NOT_NULL(phValue);
  return KStringFormatW(phValue, u"{I}.{I}", value >> 4, value & 15);
}
KResult ANFeaturePointCodeTryParse(const KText& text, KUInt8* pValue, KBoolean* pResult) {
  K_NOT_NULL(pValue);
  K_NOT_NULL(pResult);
  const std::string_view digits = KStringViewA(text);
  const KSizeType stop = digits.find('.');
  KUInt8 major = 0, minor = 0;
  *pResult = stop != digits.npos && ANReadNumber(digits.substr(0, stop), &major) &&
             ANReadNumber(digits.substr(stop + 1), &minor) && major <= 15 && minor <= 15;
  *pValue = *pResult ? KUInt8(major << 4 | minor) : 0;
  return 0;
}
