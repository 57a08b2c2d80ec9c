#include "standards/ansinist/ANFeatureBlock.h"

#include <algorithm>
#include <vector>

#include "core/object/KError.h"
#include "standards/ansinist/ANCheck.h"
#include "standards/ansinist/ANNewFields.h"
#include "standards/ansinist/ANOwnFeatures.h"
#include "standards/ansinist/ANType9Record.h"
#include "standards/iso/minutiae/FmrEdition.h"

namespace {

enum : KInt32 {
  productField = 126,
  equipmentField,
  widthField,
  heightField,
  scaleUnitsField,
  horzScaleField,
  vertScaleField,
  viewField,
  positionField,
  qualityField,
  countField,
  minutiaeField,
  ridgeCountsField,
  coresField,
  deltasField,
  deltaAnglesField,
  lastField = deltaAnglesField,
};
constexpr KInt32 cbeffOwner = 27;  // of the formats below
enum FormatType : KUInt16 { plainFormat = 513, extendedFormat = 514, format35 = 515 };

#define BLOCK u"Type-9 record's INCITS 378 block"
#define FIELDS_BLOCK u"Type-9 record's INCITS 378 fields block"

template <class T>
constexpr ANLayout LayoutOf(std::span<const ANItem> items, const KWChar* frame, const KWChar* badCount) {
  return {.items = items,
          .value = &KValueOperationsOf<T>,
          .frame = frame,
          .badCount = badCount,
          .errorCode = keArgumentFormat};
}
template <class T>
T ReadFirst(const ANRecord& record, KInt32 field, const ANLayout& layout) {  // T{} for what isn't there
  T value{};
  if (const HANField hField = record.Find(field)) layout.Read(hField->Items(), &value);
  return value;
}

// ---- What the features are ----

struct Product {
  KUInt8 owner = 0;
  KUInt16 formatType = 0;
  KUInt32 id = 0;

  bool IsKnown() const { return owner == cbeffOwner && formatType >= plainFormat && formatType <= format35; }
  KVersion Version() const { return formatType == format35 ? fmr35 : fmr20; }
};
constexpr ANItem productItems[] = {
    ANItemOf<ANNumber, &Product::owner, [](KUInt8 value) { return value == cbeffOwner; }>(
        u"information (CBI) field has invalid Cbeff format owner",
        u"format owner (CFO) item has invalid value"),
    ANItemOf<ANNumber, &Product::formatType,
             [](KUInt16 value) { return value >= plainFormat && value <= format35; }>(
        u"information (CBI) field has invalid Cbeff format type",
        u"format type (CFT) item has invalid value"),
    ANItemOf<ANHexNumber<8>, &Product::id>(u"information (CBI) field has invalid Cbeff product identifier")};
constexpr ANLayout product = LayoutOf<Product>(productItems, u"M1 Cbeff {S} in a Type-9 record",
                                               u"information (CBI) field has an invalid format");

Product ProductOf(const ANRecord& record) {
  const HANField hField = record.Find(productField);
  const bool isWhole = hField && hField->Items().count == KInt32(std::size(productItems));
  return isWhole ? ReadFirst<Product>(record, productField, product) : Product{};
}

struct Equipment {
  FmrCaptureEquipmentCompliance compliance = FmrCaptureEquipmentCompliance::None;
  KUInt32 id = 0;
};
constexpr KNamedValue compliances[] = {{u"NONE", 0}, {u"APPF", 128}};
struct EquipmentId : ANNumber {
  static bool IsLong(HKString hText) { return KStringViewA(hText).size() > 5; }
  static bool Read(HKString hText, KUInt32& value) { return ANNumber::Read(hText, value) && !IsLong(hText); }
  static const KWChar* Explain(HKString hText) {
    return IsLong(hText) ? u"invalid capture equipment ID length for FMRecord in a"
                         : u"invalid Capture equipment ID in a";
  }
};
bool IsEquipmentId(KUInt32 value, const ANContext& context) {
  return !(value & 0xF000) || ProductOf(context.record).Version() != fmr20;
}
constexpr ANItem equipmentItems[] = {
    ANItemOf<ANCode<compliances>, &Equipment::compliance>(u"invalid Appendix F status in a"),
    ANItemOf<EquipmentId, &Equipment::id, IsEquipmentId>(
        nullptr, u"invalid capture equipment ID value for FMRecord in a")};
constexpr ANLayout equipment = LayoutOf<Equipment>(
    equipmentItems, u"M1 Capture equipment identification (CEI) field has {S} Type-9 record",
    u"an invalid format subfield in");

// ---- Numbers ----

template <KInt32 least, KInt32 most>
bool IsWithin(KInt32 value) {
  return value >= least && value <= most;
}
template <KInt32 least, KInt32 most>
constexpr ANItem numberItems[] = {
    ANOnlyItemOf<ANNumber, KInt32, IsWithin<least, most>>(u"has invalid value")};
template <KInt32 least, KInt32 most>
constexpr ANLayout NumberOf(const KWChar* frame) {
  return LayoutOf<KInt32>(numberItems<least, most>, frame, u"has invalid value");
}
#define IN_BLOCK u" field {S} in a " FIELDS_BLOCK
constexpr ANLayout width = NumberOf<10, 0xFFFF>(u"Horizontal line length (HLL)" IN_BLOCK);
constexpr ANLayout height = NumberOf<10, 0xFFFF>(u"Vertical line length (VLL)" IN_BLOCK);
constexpr ANLayout scaleUnits = NumberOf<0, 2>(u"M1 Scale units (SLC)" IN_BLOCK);
constexpr ANLayout horzScale = NumberOf<0, 0xFFFF>(u"M1 Transmitted horizontal pixel scale (THPS)" IN_BLOCK);
constexpr ANLayout vertScale = NumberOf<0, 0xFFFF>(u"M1 Transmitted vertical pixel scale (TVPS)" IN_BLOCK);
constexpr ANLayout viewNumber = NumberOf<0, 15>(u"Finger view (FVW)" IN_BLOCK);
constexpr ANLayout position = NumberOf<0, 10>(u"Friction ridge generalized position (FGP)" IN_BLOCK);
constexpr KWChar tooManyMinutiae[] = u"contains more minutiae than possible in INCITS 378 standard";
constexpr ANItem countItems[] = {
    ANOnlyItemOf<ANNumber, KInt32, IsWithin<0, FMRFV_MAX_MINUTIA_COUNT>>(tooManyMinutiae)};
constexpr ANLayout minutiaCount = LayoutOf<KInt32>(countItems, FIELDS_BLOCK u" {S}", tooManyMinutiae);

KInt32 NumberIn(const ANRecord& record, KInt32 field) {  // they all read alike
  return ReadFirst<KInt32>(record, field, minutiaCount);
}

struct Quality {
  KUInt8 score = 0;
  KUInt16 vendorId = 0, productId = 0;
};
constexpr ANItem qualityItems[] = {
    ANItemOf<ANNumber, &Quality::score>(u"invalid quality in a"),
    ANItemOf<ANHexNumber<4>, &Quality::vendorId>(u"invalid algorithm vendor identification in a"),
    ANItemOf<ANNumber, &Quality::productId>(u"invalid algorithm product identification in a")};
constexpr ANLayout quality = [] {
  ANLayout layout =
      LayoutOf<Quality>(qualityItems, u"M1 Friction ridge quality data (FQD) field has {S} Type-9 record",
                        u"an invalid format subfield in");
  layout.limit = ANAtMost<1>;
  layout.tooMany =
      u"Friction ridge quality data (FQD) field contains more than 1 subfield in a " FIELDS_BLOCK;
  return layout;
}();

// ---- Minutiae, cores, deltas ----

template <class T>
bool IsInside(const T& point, const ANContext& context) {
  const ANRecord& record = context.record;
  const bool isInImage =
      context.isBeingRead || record.flags & FMRFV_SKIP_AREA_CHECK ||
      (KInt64(point.x) < NumberIn(record, widthField) && KInt64(point.y) < NumberIn(record, heightField));
  return isInImage && (context.version >= an51 || (point.x > 0 && point.y > 0));
}

struct Minutia {
  KInt32 number = 0;
  KUInt32 x = 0, y = 0;
  KUInt8 angle = 0, type = 0, quality = 0;
};
bool IsMinutiaNumber(KInt32 value, const ANContext& context) {
  return value >= 1 && value <= NumberIn(context.record, countField);
}
bool IsAngle(KInt32 value) { return value >= kfNoAngle && value <= FmrMaxAngle(BdifStandard::Ansi); }
bool IsMinutiaQuality(KUInt8 value, const ANContext& context) {
  return FmrIsMinutiaQualityValid(ProductOf(context.record).Version(), value);
}
const KWChar* FaultOfMinutia(const Minutia& value, const ANContext& context) {
  return IsInside(value, context) ? nullptr : u"field has invalid coordinate values in a";
}
constexpr ANItem minutiaItems[] = {
    ANItemOf<ANNumber, &Minutia::number, IsMinutiaNumber>(u"has invalid minutia index number in a",
                                                          u"has invalid index value in a"),
    ANItemOf<ANNumber, &Minutia::x>(u"field has invalid X coordinate in a"),
    ANItemOf<ANNumber, &Minutia::y>(u"field has invalid Y coordinate in a"),
    ANItemOf<ANNumber, &Minutia::angle, IsAngle>(u"field has invalid minutia angle format in a",
                                                 u"field has invalid minutia angle value in a"),
    ANItemOf<ANNumber, &Minutia::type, [](KUInt8 value) { return value <= 3; }>(
        u"field has invalid minutia type format in a", u"field has invalid minutia type value in a"),
    ANItemOf<ANNumber, &Minutia::quality, IsMinutiaQuality>(u"field has invalid minutia quality format in a",
                                                            u"field has invalid minutia quality value in a")};
constexpr ANLayout minutiae = [] {
  ANLayout layout = LayoutOf<Minutia>(minutiaItems, u"Subfield of Finger minutiae data (FMD) {S} " BLOCK,
                                      u"field has an invalid format subfield in");
  layout.faultOf = ANFaultOf<FaultOfMinutia>;
  return layout;
}();

using Angle = ANMaybe<ANNumber, kfNoAngle>;
struct Point {  // a core, or a delta's place and first angle
  KUInt32 x = 0, y = 0;
  KInt32 angle = kfNoAngle;
};
const KWChar* FaultOfPoint(const Point& value, const ANContext& context) {
  return IsInside(value, context) ? nullptr : u"invalid coordinate values in a";
}
constexpr ANItem pointItems[] = {
    ANItemOf<ANNumber, &Point::x>(u"invalid x coordinate format in a"),
    ANItemOf<ANNumber, &Point::y>(u"invalid y coordinate format in a"),
    ANItemOf<Angle, &Point::angle, IsAngle>(u"invalid angle format in a", u"invalid angle value in a")};
struct Angles {  // the others of a delta
  KInt32 second = kfNoAngle, third = kfNoAngle;
};
constexpr ANItem angleItems[] = {
    ANItemOf<Angle, &Angles::second, IsAngle>(u"invalid second angle format in a",
                                              u"invalid second angle value in a"),
    ANItemOf<Angle, &Angles::third, IsAngle>(u"invalid second angle format in a",
                                             u"invalid second angle value in a")};

constexpr KInt32 maxPointCount = 9;
template <class T>
constexpr ANLayout PointsOf(std::span<const ANItem> items, const KWChar* frame, const KWChar* tooMany) {
  ANLayout layout = LayoutOf<T>(items, frame, u"an invalid item count in");
  if constexpr (std::is_same_v<T, Point>) layout.faultOf = ANFaultOf<FaultOfPoint>;
  layout.limit = ANAtMost<maxPointCount>;
  layout.tooMany = tooMany;
  return layout;
}
#define POINTS(T, items, name)                                      \
  PointsOf<T>(items, u"Subfield of " name u" field has {S} " BLOCK, \
              u"Subfields count of " name u" field is bigger than possible in a " FIELDS_BLOCK)
constexpr ANLayout cores = POINTS(Point, pointItems, u"Core information (CIN)");
constexpr ANLayout deltas = POINTS(Point, pointItems, u"Delta information (DIN)");
constexpr ANLayout deltaAngles = POINTS(Angles, angleItems, u"Additional delta information (ADA)");

// ---- Ridge counts: how they were made, then the neighbours of each minutia ----

#define RIDGE_COUNTS(subfield, text) subfield u" of Ridge count information (RCI) field has " text
struct Method {
  KUInt8 method = 0, filler1 = 0, filler2 = 0;

  KInt32 NeighborCount() const { return method == 1 ? 4 : method == 2 ? 8 : 0; }
};
struct Filler : ANNumber {  // what isn't a number says nothing
  static bool Read(HKString hText, KUInt8& value) {
    if (!ANNumber::Read(hText, value)) value = 0;
    return true;
  }
};
bool IsZero(KUInt8 value) { return value == 0; }
constexpr ANItem methodItems[] = {
    ANItemOf<ANNumber, &Method::method>(RIDGE_COUNTS(u"Subfield", u"invalid format extraction method in a")),
    ANItemOf<Filler, &Method::filler1, IsZero>(
        RIDGE_COUNTS(u"First subfield", u"an invalid Filler 1 value in")),
    ANItemOf<Filler, &Method::filler2, IsZero>(
        RIDGE_COUNTS(u"First subfield", u"an invalid Filler 2 value in"))};
constexpr ANLayout method =
    LayoutOf<Method>(methodItems, u"{S} " BLOCK, RIDGE_COUNTS(u"First subfield", u"an invalid format in"));

struct Neighbor {
  KUInt16 center = 0, neighbor = 0;
  KUInt8 ridgeCount = 0;

  bool IsNone() const { return neighbor == 0 && ridgeCount == 0; }
};
constexpr KUInt8 maxRidgeCount = 99, unknownRidgeCount = 255;
constexpr ANItem neighborItems[] = {
    ANItemOf<ANNumber, &Neighbor::center>(
        RIDGE_COUNTS(u"Subfield", u"invalid center minutia index format in a")),
    ANItemOf<ANNumber, &Neighbor::neighbor>(
        RIDGE_COUNTS(u"Subfield", u"invalid neighboring minutia index number format in a")),
    ANItemOf<ANNumber, &Neighbor::ridgeCount>(
        RIDGE_COUNTS(u"Subfield", u"invalid number of ridges crossed format in a"))};
const KWChar* FaultOfNeighbor(const Neighbor& value, const ANContext& context) {
  if (value.IsNone()) return nullptr;
  const bool canBeZero = context.version != an50 && ProductOf(context.record).Version() == fmr20;
  if (value.ridgeCount > maxRidgeCount || (value.ridgeCount == 0 && !canBeZero))
    return RIDGE_COUNTS(u"Subfield", u"invalid number of ridges crossed value in a");
  return value.neighbor == value.center
             ? u"Neighboring minutia index can not be equal to center minutia index in the of Ridge count "
               u"information (RCI) field in a"
             : nullptr;
}
constexpr ANLayout neighbors = [] {
  ANLayout layout = LayoutOf<Neighbor>(neighborItems, u"{S} " BLOCK,
                                       RIDGE_COUNTS(u"Subfield", u"an invalid item count in"));
  layout.faultOf = ANFaultOf<FaultOfNeighbor>;
  return layout;
}();

// ---- What is wrong with them ----

#define MISSING(name) u"INCITS 378 feature set block does NOT contain " name u" field in Type-9 record"
struct RequiredField {
  KInt32 number;
  const ANLayout* layout;
  const KWChar* missing;
};
constexpr RequiredField requiredFields[] = {
    {equipmentField, &equipment, u"M1 " MISSING(u"Capture equipment identificaton (CEI)")},
    {widthField, &width, u"M1 " MISSING(u"Horizontal line length (HLL)")},
    {heightField, &height, u"M1 " MISSING(u"Vertical line length (VLL)")},
    {scaleUnitsField, &scaleUnits, u"M1 " MISSING(u"Scale units (SLC)")},
    {horzScaleField, &horzScale, u"M1 " MISSING(u"Transmitted horizontal pixel scale (THPS)")},
    {vertScaleField, &vertScale, u"M1 " MISSING(u"Transmitted vertical pixel scale (TVPS)")},
    {viewField, &viewNumber, u"M1 " MISSING(u"Finger view (FVW)")},
    {positionField, &position, u"M1 " MISSING(u"Friction ridge generalized position (FGP)")},
    {qualityField, &quality, u"M1 " MISSING(u"Friction ridge quality data (FQD)")},
    {countField, &minutiaCount, MISSING(u"Number of minutiae (NOM)")},
    {minutiaeField, &minutiae, MISSING(u"Finger minutiae data (FMD)")},
};

struct BlockCheck {
  const ANCheck& check;
  const ANRecord& record;
  Product type;
  KInt32 minutiaCount;  // that the record tells

  KResult Report(KInt32 field, const KWChar* message, KInt32 index = -1,
                 KInt32 level = bctConsistency) const {
    return check.Report(field, index, message, level, keArgumentFormat);
  }
  KResult CheckNumbers(HANField hMinutiae) const;
  KResult CheckRidgeCounts(HANField hRidgeCounts) const;
  KResult CheckExtendedFields() const;
  KResult Run() const;
};

KResult BlockCheck::CheckNumbers(HANField hMinutiae) const {
  if (hMinutiae->subFields.count != minutiaCount)
    K_TRY(Report(minutiaeField,
                 u"Subfields count of Finger minutiae data (FMD) field is not equal to Number of minutiae "
                 u"(NOM) field's value in a " FIELDS_BLOCK));
  std::vector<bool> seen(KSizeType(hMinutiae->subFields.count + 1));
  for (KInt32 i = 0; i < hMinutiae->subFields.count; i++) {
    Minutia minutia;
    minutiae.Read(hMinutiae->subFields[i]->items, &minutia);
    if (minutia.number < 1 || minutia.number >= KInt32(seen.size())) continue;
    if (seen[KSizeType(minutia.number)])
      K_TRY(Report(minutiaeField,
                   u"Subfield of Finger minutiae data (FMD) field has duplicate index value in " BLOCK, i,
                   bctValue));
    seen[KSizeType(minutia.number)] = true;
  }
  return 0;
}

KResult BlockCheck::CheckRidgeCounts(HANField hRidgeCounts) const {
  const auto& subFields = hRidgeCounts->subFields;
  K_TRY(check.CheckValue(hRidgeCounts, 0, method));
  if (subFields[0]->items.count != KInt32(std::size(methodItems))) return 0;
  const KInt32 neighborCount = ReadFirst<Method>(record, ridgeCountsField, method).NeighborCount();
  if (neighborCount == 0) return 0;
  if (subFields.count != KInt64(neighborCount) * minutiaCount + 1)
    K_TRY(Report(ridgeCountsField,
                 neighborCount == 4
                     ? u"Ridge count information (RCI) field has invalid subfield COUNT for defined four "
                       u"quadrants extraction method in a " BLOCK
                     : u"Ridge count information (RCI) field has invalid subfield COUNT for defined eight "
                       u"octants extraction method in a " BLOCK));
  for (KInt32 i = 1; i < subFields.count; i++) {
    Neighbor neighbor;
    K_TRY(check.CheckValue(hRidgeCounts, i, neighbors));
    neighbors.Read(subFields[i]->items, &neighbor);
    if (neighbor.center != (i - 1) / neighborCount + (type.Version() == fmr20))
      K_TRY(Report(ridgeCountsField,
                   RIDGE_COUNTS(u"Subfield", u"invalid center minutia index value in a " BLOCK), i,
                   bctValue));
  }
  return 0;
}

KResult BlockCheck::CheckExtendedFields() const {
#define NOT_IN_PLAIN_FORMAT(name) u"Specified Cbeff Format type can not contain " name u" field in a " BLOCK
  constexpr struct {
    KInt32 field;
    const KWChar* message;
  } extendedFields[] = {
      {ridgeCountsField, NOT_IN_PLAIN_FORMAT(u"Ridge count information (RCI)")},
      {coresField, NOT_IN_PLAIN_FORMAT(u"Core information (CIN)")},
      {deltasField, NOT_IN_PLAIN_FORMAT(u"Delta information (DIN)")},
      {deltaAnglesField, NOT_IN_PLAIN_FORMAT(u"Additional delta information (ADA)")},
  };
  const bool isPlain = type.formatType == plainFormat;
  const HANField hRidgeCounts = record.Find(ridgeCountsField), hCores = record.Find(coresField),
                 hDeltas = record.Find(deltasField), hAngles = record.Find(deltaAnglesField);
  for (const auto& [field, message] : extendedFields)
    if (isPlain && record.Find(field)) K_TRY(Report(field, message));
  if (hRidgeCounts && !isPlain) K_TRY(CheckRidgeCounts(hRidgeCounts));
  if (hCores && !isPlain) K_TRY(check.CheckValues(hCores, cores));
  if (hDeltas) K_TRY(check.CheckValues(hDeltas, deltas));
  if (!hAngles) return 0;
  if (!hDeltas)
    return Report(deltaAnglesField,
                  u"Additional delta information (ADA) field can only be present if Delta information (DIN) "
                  u"field in a " BLOCK);
  if (hAngles->subFields.count != hDeltas->subFields.count)
    K_TRY(Report(deltaAnglesField,
                 u"Subfields count of Additional delta information (ADA) field is not equal to subfields "
                 u"count of Delta information (DIN) field in a " FIELDS_BLOCK));
  return check.CheckValues(hAngles, deltaAngles);
}

KResult BlockCheck::Run() const {
  const HANField hProduct = record.Find(productField);
  if (!hProduct) {
    for (const KRef<ANField>& field : record.fields)
      if (field->number > productField && field->number <= lastField)
        K_TRY(Report(field->number,
                     u"INCITS 378 feature set block can NOT contain other fields without CBEFF informaton "
                     u"field (CBI) in Type-9 record"));
    return 0;
  }
  K_TRY(check.CheckValues(hProduct, product));
  if (!type.IsKnown())
    return Report(productField,
                  u"Failed to parse M1 CBEFF information field, no further validation of INCITS 378 block is "
                  u"executed");
  KUInt16 productType;
  const bool hasOwnFeatures = ANHasOwnFeatures(record, &productType);
  if (hasOwnFeatures && type.id != BdifProductId(DROVANE_CBEFF_OWNER, productType))
    K_TRY(Report(productField,
                 u"INCITS 378 feature's CBEFF product identifier is not compliant with Drovane proprietary "
                 u"data's processing algorithm name in Type-9 record"));
  for (const auto& [number, layout, missing] : requiredFields) {
    const HANField hField = record.Find(number);
    K_TRY(hField ? check.CheckValues(hField, *layout) : Report(number, missing));
    if (number == minutiaeField && hField) K_TRY(CheckNumbers(hField));
    if (number == scaleUnitsField && hField && NumberIn(record, number) == 0)
      K_TRY(Report(number,
                   u"M1 INCITS 378 feature set block's resolution specified as aspect ratio in a Type-9 "
                   u"record",
                   -1, bctValue));
  }
  return CheckExtendedFields();
}

// ---- From the fields to a record of finger minutiae ----

struct Import {
  const ANType9Record& record;
  const Product type;
  KUInt32 flags;
  FMRecord& to;
  FmrFingerView& view;

  template <class T>
  KResult ForEach(KInt32 field, const ANLayout& layout, auto take) const;
  KUInt16 Resolution(KInt32 field) const;
  KResult ReadImage() const;
  KResult ReadMinutiae() const;
  KResult ReadRidgeCounts() const;
  KResult ReadPoints() const;
};

template <class T>
KResult Import::ForEach(KInt32 field, const ANLayout& layout, auto take) const {
  const HANField hField = record.Find(field);
  for (KInt32 i = 0; hField && i < hField->subFields.count; i++) {
    const ANTexts& texts = hField->subFields[i]->items;
    T value;
    if (texts.count == KInt32(layout.items.size())) layout.Read(texts, &value);
    K_TRY(take(value, i));
  }
  return 0;
}

KUInt16 Import::Resolution(KInt32 field) const {
  const KInt32 scale = NumberIn(record, field);
  const bool isInInches = NumberIn(record, scaleUnitsField) == KInt32(BdifScaleUnits::PixelsPerInch);
  return KUInt16(isInInches ? KInt32(float(scale) / 2.54F + 0.5F) : scale);
}
KResult Import::ReadImage() const {
  const Equipment device = ReadFirst<Equipment>(record, equipmentField, equipment);
  const Quality rating = ReadFirst<Quality>(record, qualityField, quality);
  const KUInt8 score = std::min<KUInt8>(rating.score, 100);
  const auto impression = record.ImpressionType();
  const bool hasOwnImage = type.Version() != fmr20;
  to.captureEquipmentCompliance = device.compliance;
  to.captureEquipmentId = KUInt16(device.id);
  (hasOwnImage ? view.sizeX : to.sizeX) = KUInt16(NumberIn(record, widthField));
  (hasOwnImage ? view.sizeY : to.sizeY) = KUInt16(NumberIn(record, heightField));
  (hasOwnImage ? view.horzImageResolution : to.resolutionX) = Resolution(horzScaleField);
  (hasOwnImage ? view.vertImageResolution : to.resolutionY) = Resolution(vertScaleField);
  if (FmrIsImpressionTypeValid(view.edition, impression)) view.impressionType = impression;
  K_TRY(FmrFingerViewSetFingerPosition(&view, BdifFPPosition(NumberIn(record, positionField))));
  if (!hasOwnImage) {
    view.fingerQuality = score;
    return 0;
  }
  const BdifQualityBlock block{{score, rating.vendorId, rating.productId}};
  return FmrFingerViewAddQualityBlock(&view, &block);
}
KResult Import::ReadMinutiae() const {
  return ForEach<Minutia>(minutiaeField, minutiae, [&](const Minutia& from, KInt32) {
    const auto kind = from.type == 0 ? BdifFPMinutiaType::Other : BdifFPMinutiaType(from.type);
    const FmrMinutia minutia{KUInt16(from.x), KUInt16(from.y), kind, from.angle, from.quality};
    return FmrFingerViewAddMinutia(&view, &minutia);
  });
}
KResult Import::ReadRidgeCounts() const {
  if (type.formatType == plainFormat || flags & FMRFV_SKIP_RIDGE_COUNTS) return 0;
  const KInt32 slotCount = ReadFirst<Method>(record, ridgeCountsField, method).NeighborCount();
  if (slotCount == 0) return 0;
  FmrNeighbors& slots = slotCount == 4 ? view.minutiae.fourNeighbors : view.minutiae.eightNeighbors;
  const KInt32 firstNumber = type.Version() == fmr20;
  const bool isOurs = BdifFormatIdGetOwner(type.id) == DROVANE_CBEFF_OWNER;
  K_TRY(slots.SetPresent(true, view.minutiae.count));
  std::ranges::fill(slots.slots, BdifFPMinutiaNeighbor());
  return ForEach<Neighbor>(ridgeCountsField, neighbors, [&](const Neighbor& from, KInt32 i) {
    const KInt32 minutia = (i - 1) / slotCount;
    if (i == 0 || from.IsNone() || minutia >= view.minutiae.count) return KResult(0);
    const KUInt8 ridgeCount = isOurs && from.ridgeCount == maxRidgeCount
                                  ? unknownRidgeCount
                                  : KUInt8(from.ridgeCount - !firstNumber);
    const BdifFPMinutiaNeighbor neighbor{{from.neighbor - firstNumber, ridgeCount}};
    return slots.Set(minutia, (i - 1) % slotCount, view.minutiae.count, &neighbor);
  });
}
KResult Import::ReadPoints() const {
  if (flags & FMRFV_SKIP_CORES_AND_DELTAS) return 0;
  if (type.formatType != plainFormat)
    K_TRY(ForEach<Point>(coresField, cores, [&](const Point& from, KInt32) {
      const FmrCore core{{KUInt16(from.x), KUInt16(from.y), from.angle}};
      return FmrFingerViewAddCore(&view, &core);
    }));
  const HANField hAngles = record.Find(deltaAnglesField);
  return ForEach<Point>(deltasField, deltas, [&](const Point& from, KInt32 i) {
    Angles angles;
    if (hAngles && i < hAngles->subFields.count) deltaAngles.Read(hAngles->subFields[i]->items, &angles);
    const FmrDelta delta{{KUInt16(from.x), KUInt16(from.y), from.angle, angles.second, angles.third}};
    return FmrFingerViewAddDelta(&view, &delta);
  });
}

// With a check, it is told what is wrong with this system's own features.
KResult ReadBlock(const ANType9Record& record, const ANCheck* pCheck, KUInt32 flags, HFMRecord* phRecord) {
  const Product type = ProductOf(record);
  *phRecord = nullptr;
  if (!type.IsKnown()) return 0;
  KRef<FMRecord> to;
  KRef<FmrFingerView> view;
  const KUInt32 anyProduct = BdifIsProductIdValid(type.id, 0) ? 0 : FMR_ALLOW_ANY_CBEFF_PRODUCT_ID;
  K_TRY(FMRecordCreateEx(BdifStandard::Ansi, type.Version(), anyProduct, to.Out()));
  K_TRY(FMRecordSetCbeffProductId(to, type.id));
  K_TRY(FMRecordAddFingerViewEx(to, FMRFV_SKIP_AREA_CHECK, view.Out()));
  const Import import{record, type, flags, *to, *view};
  K_TRY(import.ReadImage());
  K_TRY(import.ReadMinutiae());
  K_TRY(import.ReadRidgeCounts());
  K_TRY(import.ReadPoints());
  KUInt16 productType;
  if (!(flags & FMRFV_SKIP_DROVANE_FIELDS) && ANHasOwnFeatures(record, &productType))
    K_TRY(ANOwnFeaturesRead(record, pCheck, *view));
  *phRecord = to.Detach();
  return 0;
}

// ---- From a view to the fields ----

struct Export {
  const ANCheck& check;
  const FMRecord& record;
  const FmrFingerView& view;
  FmrImage image;
  ANNewFields& to;

  bool HasRidgeCounts() const {
    return !(check.flags & FMRFV_SKIP_RIDGE_COUNTS) &&
           (view.minutiae.fourNeighbors.isPresent || view.minutiae.eightNeighbors.isPresent);
  }
  bool HasPoints() const {
    return !(check.flags & FMRFV_SKIP_CORES_AND_DELTAS) && view.cores.count + view.deltas.count > 0;
  }
  KResult CheckPlace(const auto& point, KInt32 field, KInt32 index, const KWChar* message, KInt32 code) const;
  KResult CheckView() const;
  KResult WriteHead(KUInt8 number) const;
  KResult WriteMinutiae() const;
  KResult WriteRidgeCounts() const;
  KResult WritePoints() const;
};

KResult Export::CheckPlace(const auto& point, KInt32 field, KInt32 index, const KWChar* message,
                           KInt32 code) const {
  const bool isInImage =
      view.flags & FMRFV_SKIP_AREA_CHECK || (point.x < image.sizeX && point.y < image.sizeY);
  const bool isValid = isInImage && (check.hRecord->version >= an51 || (point.x > 0 && point.y > 0));
  return isValid ? KResult(0) : check.Report(field, index, message, bctValue, code);
}
KResult Export::CheckView() const {
  const struct {
    KInt32 field;
    bool isBroken;
    const KWChar* message;
  } rules[] = {
      {positionField, KInt32(view.fingerPosition) > 10, u"Finger position is invalid in " FIELDS_BLOCK},
      {minutiaeField, view.minutiae.count == 0,
       u"At least one minutia must be for INCITS-378 fields block in a Type-9 record"},
      {widthField, image.sizeX < 10,
       u"FmrFingerView's horizontal line length (HLL) is NOT valid for " FIELDS_BLOCK},
      {heightField, image.sizeY < 10,
       u"FmrFingerView's vertcal line length (VLL) is NOT valid for " FIELDS_BLOCK},
      {ridgeCountsField,
       HasRidgeCounts() && view.minutiae.fourNeighbors.isPresent && view.minutiae.eightNeighbors.isPresent,
       u"FmrFingerView contains more than one type of ridge count data and only one type of ridge count data "
       u"is supported in " FIELDS_BLOCK},
  };
  for (const auto& [field, isBroken, message] : rules)
    if (isBroken) K_TRY(check.Report(field, -1, message, bctValue, keArgumentOutOfRange));
  return 0;
}

KResult Export::WriteHead(KUInt8 number) const {
  const bool isIn20 = record.edition.version == fmr20;
  const KUInt16 formatType = !isIn20                           ? format35
                             : HasRidgeCounts() || HasPoints() ? extendedFormat
                                                               : plainFormat;
  const Product source{cbeffOwner, formatType, record.cbeffProductId};
  const Equipment device{record.captureEquipmentCompliance, record.captureEquipmentId};
  Quality rating{view.fingerQuality};
  if (!isIn20) {
    K_INDEX(0, view.qualityBlocks.count);
    const BdifQualityBlock& block = view.qualityBlocks[0];
    rating = {block.score, block.vendorId, block.algorithmId};
  }
  K_TRY(to.Add(productField, product, &source));
  K_TRY(to.Add(equipmentField, equipment, &device));
  const struct {
    KInt32 field, value;
  } numbers[] = {
      {widthField, image.sizeX},
      {heightField, image.sizeY},
      {scaleUnitsField, KInt32(BdifScaleUnits::PixelsPerCentimeter)},
      {horzScaleField, image.horzResolution},
      {vertScaleField, image.vertResolution},
      {viewField, number},
      {positionField, KInt32(view.fingerPosition)},
      {countField, view.minutiae.count},
  };
  for (const auto& [field, value] : numbers) K_TRY(to.Add(field, minutiaCount, &value));
  return to.Add(qualityField, quality, &rating);
}

KResult Export::WriteMinutiae() const {
  for (KInt32 i = 0; i < view.minutiae.count; i++) {
    const FmrMinutia& from = view.minutiae[i];
    K_TRY(CheckPlace(from, minutiaeField, i, u"Minutia position is NOT valid for for " FIELDS_BLOCK,
                     keArgumentFormat));
    const bool isOther = from.type == BdifFPMinutiaType::Other;
    const Minutia minutia{i + 1,
                          from.x,
                          from.y,
                          from.angle,
                          isOther ? KUInt8(0) : KUInt8(from.type),
                          from.quality > 100 ? KUInt8(0) : from.quality};
    K_TRY(to.Add(minutiaeField, minutiae, &minutia));
  }
  return 0;
}
KResult Export::WriteRidgeCounts() const {
  if (!HasRidgeCounts()) return 0;
  const bool hasEight = view.minutiae.eightNeighbors.isPresent;
  const FmrNeighbors& slots = hasEight ? view.minutiae.eightNeighbors : view.minutiae.fourNeighbors;
  const KInt32 firstNumber = record.edition.version == fmr20;
  const bool isOurs = BdifFormatIdGetOwner(record.cbeffProductId) == DROVANE_CBEFF_OWNER;
  const Method source{KUInt8(hasEight ? 2 : 1)};
  K_TRY(to.Add(ridgeCountsField, method, &source));
  for (KInt32 i = 0; i < view.minutiae.count; i++)
    for (const BdifFPMinutiaNeighbor& from : slots.Of(i)) {
      Neighbor neighbor{KUInt16(i + firstNumber)};
      if (from.index >= 0) {
        neighbor.neighbor = KUInt16(from.index + firstNumber);
        const bool isUnknown = from.ridgeCount == unknownRidgeCount;
        neighbor.ridgeCount = !isUnknown ? KUInt8(from.ridgeCount + !firstNumber)
                              : isOurs   ? maxRidgeCount
                                         : unknownRidgeCount;
      }
      if (neighbor.ridgeCount > maxRidgeCount)
        return KErrorReportW(keArgumentOutOfRange,
                             u"Number of ridges crossed (NRC) is invalid for " FIELDS_BLOCK);
      K_TRY(to.Add(ridgeCountsField, neighbors, &neighbor));
    }
  return 0;
}
KResult Export::WritePoints() const {
  constexpr KUInt16 coordinate = 0x3FFF;
  if (!HasPoints()) return 0;
  for (KInt32 i = 0; i < view.cores.count; i++) {
    const FmrCore& from = view.cores[i];
    K_TRY(CheckPlace(from, coresField, i, u"Core location is NOT valid for for " FIELDS_BLOCK,
                     keArgumentOutOfRange));
    const Point core{KUInt32(from.x & coordinate), KUInt32(from.y & coordinate), from.angle};
    K_TRY(to.Add(coresField, cores, &core));
  }
  for (KInt32 i = 0; i < view.deltas.count; i++) {
    const FmrDelta& from = view.deltas[i];
    K_TRY(CheckPlace(from, deltasField, i, u"Delta location is NOT valid for for " FIELDS_BLOCK,
                     keArgumentOutOfRange));
    const Point delta{KUInt32(from.x & coordinate), KUInt32(from.y & coordinate), from.angle1};
    K_TRY(to.Add(deltasField, deltas, &delta));
  }
  const auto hasMoreAngles = [](const FmrDelta& delta) { return std::max(delta.angle2, delta.angle3) >= 0; };
  if (std::ranges::none_of(view.deltas, hasMoreAngles)) return 0;
  for (const FmrDelta& from : view.deltas) {
    const Angles angles{from.angle2, from.angle3};
    K_TRY(to.Add(deltaAnglesField, deltaAngles, &angles));
  }
  return 0;
}

}  // namespace

KResult ANFeatureBlockCheck(const ANCheck& check) {
  const auto& record = static_cast<const ANType9Record&>(*check.hRecord);
  K_TRY((BlockCheck{check, record, ProductOf(record), NumberIn(record, countField)}.Run()));
  KRef<FMRecord> features;
  return ReadBlock(record, &check, 0, features.Out());
}

bool ANFeatureBlockHasZeros(const ANType9Record& record) {
  constexpr struct {
    KInt32 field, firstSubField, firstItem, lastItem;
  } places[] = {
      {minutiaeField, 0, 1, 2}, {ridgeCountsField, 1, 2, 2}, {coresField, 0, 0, 1}, {deltasField, 0, 0, 1}};
  for (const auto& [field, firstSubField, firstItem, lastItem] : places) {
    const HANField hField = record.Find(field);
    for (KInt32 i = firstSubField; hField && i < hField->subFields.count; i++) {
      const ANTexts& texts = hField->subFields[i]->items;
      for (KInt32 j = firstItem; j <= lastItem && j < texts.count; j++)
        if (KInt32 value; ANReadNumber(KStringViewA(texts[j]), &value) && value == 0) return true;
    }
  }
  return false;
}

KResult ANType9RecordGetFeatures(HANType9Record hRecord, KUInt32 flags, HFMRecord* phValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(phValue);
  return ReadBlock(*hRecord, nullptr, flags, phValue);
}
KResult ANType9RecordGetIncits378(HANType9Record hRecord, HFMRecord* phValue) {
  return ANType9RecordGetFeatures(hRecord, 0, phValue);
}

KResult ANType9RecordSetM1FromFMRecord(HANType9Record hRecord, HFMRecord hFMRecord,
                                       KUInt8 fmrFingerViewNumber, KUInt32 flags) {
  K_TRY(ANRecordCheckStandard(hRecord));
  if (flags & FMRFV_USE_DROVANE_FIELDS)
    return KErrorReportW(keNotSupported,
                         u"FMRFV_USE_DROVANE_FIELDS flag is NOT supported in a Type-9 record");
  if (hRecord->version < an50 || hRecord->HasStandardFormat())
    return KErrorReportW(keNotSupported, anNoPlaceForFeatures);
  if (!hFMRecord) return ANType9RecordClearM1Block(hRecord);
  if (hFMRecord->edition.standard != BdifStandard::Ansi)
    return KErrorReportW(keNotSupported, u"Only FMRecord with Ansi standard is supported");
  K_IN_RANGE(fmrFingerViewNumber, 0, 15);
  if (fmrFingerViewNumber >= hFMRecord->views.count)
    return KErrorReportW(keNotSupported,
                         u"fmrFingerViewIndex is greater than or equal to FmrFingerView count in FMRecord");

  const auto& view = static_cast<const FmrFingerView&>(*hFMRecord->views[fmrFingerViewNumber]);
  const bool isOurs = BdifFormatIdGetOwner(hFMRecord->cbeffProductId) == DROVANE_CBEFF_OWNER &&
                      !(flags & AN_TYPE_9_RECORD_M1_SKIP_DROVANE_FIELDS);
  const ANCheck check{hRecord, flags};
  ANNewFields fields(hRecord);
  Export features{check, *hFMRecord, view, {}, fields};
  K_TRY(FmrFingerViewGetImageIn(view, hFMRecord, &features.image));
  K_TRY(features.CheckView());
  fields.Drop(productField, lastField);
  K_TRY(features.WriteHead(fmrFingerViewNumber));
  K_TRY(features.WriteMinutiae());
  K_TRY(features.WriteRidgeCounts());
  K_TRY(features.WritePoints());
  K_TRY(ANOwnFeaturesWrite(*hRecord, isOurs ? &view : nullptr, hFMRecord->cbeffProductId, &fields));
  return fields.Exchange();
}
KResult ANType9RecordClearM1Block(HANType9Record hRecord) {
  K_NOT_NULL(hRecord);
  if (!ProductOf(*hRecord).IsKnown()) return 0;
  ANNewFields fields(hRecord);
  fields.Drop(productField, lastField);
  K_TRY(ANOwnFeaturesWrite(*hRecord, nullptr, 0, &fields));
  return fields.Exchange();
}
