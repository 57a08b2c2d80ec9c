// What must hold between the fields of a picture's record, and which pictures may have a field at all.

#include <algorithm>

#include "standards/ansinist/faces/ANType10Record.h"
#include "standards/ansinist/records/ANCheck.h"

namespace {

using enum ANImageType;

// The fields' numbers by their codes.
constexpr KInt32 imt = 3, sap = 13, fip = 14, fpfi = 15, dist = 18, laf = 19, pos = 20, poa = 21, pxs = 22,
                 pas = 23, sqs = 24, spa = 25, sxs = 26, sec = 27, shc = 28, ffp = 29, dmm = 30, tmc = 31,
                 df3 = 32, fec = 33, t10 = 39, smt = 40, sms = 41, smd = 42, col = 43, itx = 44, sub = 46,
                 pid = 48, cid = 49, vid = 50;

// ---- Which pictures may have a field ----

bool IsFace(ANImageType type, KVersion) { return type == Face; }
bool CanHavePoints(ANImageType type, KVersion version) {
  return version < an51 || type == Face || type == Head || type == Condition || type == ExtraOral ||
         type == Lip;
}
bool IsSmt(ANImageType type, KVersion) { return ANImageTypeIsSmt(type); }

struct Place {
  KInt32 number;
  bool (*isRight)(ANImageType type, KVersion version);
  ANPlaceFault fault;
};
constexpr Place places[] = {
    {sap, IsFace, {u"SAP field in non-face Type-10 record"}},
    {fip, IsFace, {u"Face image bounding box coordinates(FIP) field in non-Facial Type-10 record"}},
    {fpfi, IsFace, {u"Face image path coordinates(FPFI) field in non-Facial Type-10 record "}},
    {dist,
     [](ANImageType type, KVersion version) { return type == Face || version != an50; },
     {u"Distortion (DIST) field in non-Facial Type-10 record", bctValue}},
    {laf, IsFace, {u"Lighting artifacts (LAF) field in non-Facial Type-10 record"}},
    {pos, IsFace, {u"POS field in non-face Type-10 record", bctValue}},
    {poa, IsFace, {u"POA field in non-face Type-10 record"}},
    {pxs, IsFace, {u"PXS field in non-face Type-10 record"}},
    {pas, IsFace, {u"PAS field in non-face Type-10 record"}},
    {sqs, IsFace, {u"SQS field in non-face Type-10 record"}},
    {sxs, IsFace, {u"SXS field in non-face Type-10 record"}},
    {sec, IsFace, {u"SEC field in non-face Type-10 record"}},
    {shc, IsFace, {u"SHC field in non-face Type-10 record"}},
    {ffp, CanHavePoints, {u"FFP field in non-face Type-10 record"}},
    {dmm,
     [](ANImageType type, KVersion version) { return type == Face || version > an40; },
     {u"DMM field in non-face Type-10 record"}},
    {tmc, IsFace, {u"Tiered markup collection (TMC) field in non-face Type-10 record"}},
    {df3, CanHavePoints, {u"3DF field in non-face Type-10 record"}},
    {smt, ANImageTypeAllowsSmt, {u"SMT field in non-SMT Type-10 record"}},
    {sms, ANImageTypeAllowsSms, {u"SMS field in non-SMT Type-10 record"}},
    {smd, IsSmt, {u"SMT descriptors (SMD) field in non-SMT Type-10 record"}},
    {col, IsSmt, {u"COL field in non-SMT Type-10 record"}},
    {pid,
     [](ANImageType type, KVersion) {
       return !ANImageTypeIsSmt(type) && type != Condition && type != Missing && type != Other;
     },
     {u"Suspected patterned injury detail (PID) field is not supported for specified image type"}},
    {cid,
     [](ANImageType type, KVersion) { return type == Lip; },
     {u"Cheiloscopic image data (CID) field is not supported for NOT Lip image type"}},
    {vid,
     [](ANImageType type, KVersion) { return type == ExtraOral || type == IntraOral; },
     {u"Dental visual image data information (VID) field is not supported for specified image type"}},
};

// What faces must have depends on how good a picture claims to be.
bool NeedsExpression(KInt32 profile, KVersion version) {
  return version <= an40   ? profile >= 40
         : version == an50 ? profile == 40 || profile == 50 || profile == 51
                           : profile >= 30;
}
bool NeedsColors(KInt32 profile, KVersion version) { return profile >= (version <= an50 ? 40 : 30); }

struct Rule {
  bool isBroken;
  KInt32 number;
  const KWChar* message;
  KInt32 errorCode = keArgumentFormat;
};
KResult CheckRules(const ANCheck& check, std::span<const Rule> rules) {
  for (const auto& [isBroken, number, message, errorCode] : rules)
    if (isBroken) K_TRY(check.Report(number, -1, message, bctConsistency, errorCode));
  return 0;
}

// Each bit stands in a field once.
KResult CheckRepeats(const ANCheck& check, KInt32 number, const ANLayout& layout, const KWChar* message,
                     KInt32 errorCode = keFormat) {
  const ANField* const hField = check.hRecord->Find(number);
  KUInt32 known = 0;
  for (KInt32 i = 0; hField && i < hField->subFields.count; i++) {
    KUInt32 bit = 0;
    layout.Read(hField->subFields[i]->items, &bit);
    if (known & bit) K_TRY(check.Report(number, i, message, bctValue, errorCode));
    known |= bit;
  }
  return 0;
}

}  // namespace

ANPlaceFault ANType10Record::FaultOfPlace(KInt32 fieldNumber, const ANCheck& check) const {
  const ANImageType type = ANImageTypeOf(*this, check.IsMending());
  if (fieldNumber == spa) {
    ANSubjectPose pose = ANSubjectPose::Unspecified;
    if (const ANField* const hField = Find(pos)) anSubjectPose.Read(hField->Items(), &pose);
    const bool isTurned =
        pose == ANSubjectPose::Determined_3D || (pose == ANSubjectPose::Angled && version < an51);
    return type == Face && isTurned
               ? ANPlaceFault{}
               : ANPlaceFault{u"SPA field NOT compatible with image type or subject pose"};
  }
  const auto place = std::ranges::find(places, fieldNumber, &Place::number);
  if (place != std::end(places) && !place->isRight(type, version)) return place->fault;
  if (fieldNumber == sms && check.IsMending()) {  // a size that can't be read goes
    const ANTexts& texts = Find(sms)->Items();
    KInt32 number;
    const auto isNumber = [&](const KRef<KString>& text) {
      return ANReadNumber(KStringViewA(text), &number);
    };
    if (texts.count != 2 || !std::ranges::all_of(texts, isNumber))
      return {u"SMS field has an invalid format"};
  }
  return {};
}

// In lenient reading: what a face must have, and nobody knows.
KResult ANType10Record::AddMissing() {
  ANSubjectPose pose;
  KInt32 profile;
  K_TRY(ANType10RecordGetSubjectPose(this, &pose));
  if (pose == ANSubjectPose::Angled && !Find(poa)) {
    constexpr KInt32 none = 0;
    K_TRY(ANType10RecordSetPoseOffsetAngle(this, &none));
  }
  if (version < an40) return 0;
  if (!Find(sap)) K_TRY(ANType10RecordSetSubjectAcquisitionProfile(this, 0));
  K_TRY(ANType10RecordGetSubjectAcquisitionProfile(this, &profile));
  if (profile >= 40 && !Find(pas)) {
    const ANImageSourceType unknown{BdifImageSourceType::Unknown};
    K_TRY(ANType10RecordSetPhotoAcquisitionSourceEx(this, &unknown));
  }
  if (pose == ANSubjectPose::Determined_3D && !Find(spa)) {
    constexpr ANPoseAngles straight{0, 0, 0, 0, 0, 0};
    K_TRY(ANType10RecordSetSubjectPoseAngles(this, &straight));
  }
  if (NeedsExpression(profile, version) && !Find(sxs))
    K_TRY(ANType10RecordSetSubjectFacialExpressionEx(this, anUnknownExpression));
  if (!NeedsColors(profile, version)) return 0;
  if (!Find(sec)) K_TRY(ANType10RecordSetSubjectEyeColor(this, BdifEyeColor::Unknown));
  if (!Find(shc)) {
    constexpr ANHairColor unknown{BdifHairColor::Unknown};
    K_TRY(ANType10RecordSetSubjectHairColorEx(this, &unknown));
  }
  return 0;
}

KResult ANType10Record::CheckFace(const ANCheck& check) {
  ANSubjectPose pose;
  BdifFaceExpressionBitMask expressions;
  KInt32 profile, markup;
  K_TRY(ANType10RecordGetSubjectPose(this, &pose));
  K_TRY(ANType10RecordGetSubjectFacialExpressionEx(this, &expressions));
  K_TRY(ANType10RecordGetSubjectAcquisitionProfile(this, &profile));
  K_TRY(ANType10RecordGetTieredMarkupCollection(this, &markup));
  const bool hasExpression = version <= an40 ? expressions != BdifFaceExpressionBitMask(0) : !!Find(sxs);
  const Rule rules[] = {
      {pose == ANSubjectPose::Angled && !Find(poa), -1,
       u"POA field not found in angled pose face Type-10 record"},
      {version >= an40 && !Find(sap), sap, u"SAP field not found in face Type-10 record"},
      {pose == ANSubjectPose::Determined_3D && !Find(spa), spa,
       u"SPA field not found in determined 3D pose face Type-10 record"},
      {Find(sxs) && !hasExpression, sxs, u"None subfield of SXS field has expression value", keFormat},
      {markup == 5 && !Find(fec), fec,
       u"Feature contours (FEC) field has more than maximal defined number of subfields"},
  };
  K_TRY(CheckRules(check, rules));
  K_TRY(CheckRepeats(check, pxs, anPhotoAttributes, u"Two subfields of PXS field has the same value"));
  K_TRY(CheckRepeats(check, sxs, anFacialExpressions, u"Two subfields of SXS field has expression value"));
  K_TRY(CheckRepeats(check, sxs, anFacialAttributes,
                     u"Two subfields of SXS field has the same property value"));
  if (const ANField* const hHair = Find(shc)) K_TRY(ANCheckHairColors(check, *hHair));
  return ANSubjectAcquisitionProfileIsAvailable(profile, version)
             ? CheckProfile(check, profile, hasExpression)
             : KResult(0);
}

KResult ANType10Record::CheckProfile(const ANCheck& check, KInt32 profile, bool hasExpression) {
  using enum ANImageCompressionAlgorithm;
  const bool needsColors = NeedsColors(profile, version);
  const Rule rules[] = {
      {NeedsExpression(profile, version) && !hasExpression, sxs,
       version <= an40 ? u"No SXS field in a >= 40 SAP face Type-10 record"
                       : u"No SXS field for specified SAP face Type-10 record",
       keInvalidOperation},
      {needsColors && !Find(sec), sec, u"No SEC field for specified SAP face Type-10 record",
       keInvalidOperation},
      {needsColors && !Find(shc), shc, u"No SHC field for specified SAP face Type-10 record",
       keInvalidOperation},
      {profile >= 40 && !Find(pas), pas, u"No PAS field in a >= 40 SAP face Type-10 record",
       keInvalidOperation},
  };
  K_TRY(CheckRules(check, rules));
  if (version < an50) return 0;
  ANImageCompressionAlgorithm compression;
  K_TRY(ANImageAsciiBinaryRecordGetCompressionAlgorithm(this, &compression));
  const bool needsJpeg = profile == 30 || profile == 32;
  const bool isRight = needsJpeg       ? compression == JPEG_B || compression == JPEG_L
                       : profile >= 40 ? compression == JP2 || compression == JP2_L
                                       : true;
  return isRight ? KResult(0)
                 : check.Report(sap, -1,
                                needsJpeg
                                    ? u"For SAP Levels 30 and 32 only JPEG compression algorithm is supported"
                                    : u"For SAP Levels 40 and above only JPEG 200 compression algorithm is "
                                      u"supported",
                                bctConsistency, keInvalidOperation);
}

KResult ANType10Record::CheckOthers(const ANCheck& check) {
  const ANImageType type = ANImageTypeOf(*this, false);
  const ANField *const hSmts = Find(smd), *const hColors = Find(col);
  if (!Find(imt))
    K_TRY(check.Report(imt, -1, u"IMT field not found in Type-10 record", bctValue, keArgumentFormat));
  if (version >= an50 && Find(pxs) && check.flags & AN_COLLECT_CONFORMANCE_RESULTS)
    K_TRY(BdifConformanceTestReport(&conformanceTestResults, true,
                                    {pxs, -1, bctStructure, bctRemark, keFormat},
                                    u"PXS field is legacy field in Type-10 record. It is superseded by "
                                    u"Subject facial description (SXS) field"));
  if (ANImageTypeIsSmt(type) && version <= an40 && !Find(smt))
    K_TRY(check.Report(smt, -1, u"NCIC SMT code (SMT) field not found in SMT Type-10 record", bctConsistency,
                       keArgumentFormat));
  if (ANImageTypeIsSmt(type) && hColors && hColors->subFields.count != (hSmts ? hSmts->subFields.count : 0))
    K_TRY(check.Report(col, -1,
                       u"COL field has number of subfields not equal to number of SMD field subfields",
                       bctValue, keArgumentFormat));
  K_TRY(CheckRepeats(check, itx, anImageTransforms,
                     u"Two subfields of Image transform (ITX) field has the same property value",
                     keArgumentFormat));

  ANSubjectCondition condition;
  ANCheiloscopicData lips;
  ANDentalVisualData teeth;
  KBoolean hasValue;
  K_TRY(ANAsciiBinaryRecordGetSubjectCondition(this, &condition, &hasValue));
  if (hasValue && condition.subjectStatus != 2 && condition.subjectBodyStatus != 0 &&
      condition.subjectBodyStatus != (type == Missing ? 1 : 2))
    K_TRY(
        check.Report(sub, -1,
                     u"Image subject condition (SUB) field has an invalid subject body status for specified "
                     u"image type",
                     bctConsistency, keArgumentFormat));
  K_TRY(ANType10RecordGetCheiloscopicData(this, &lips, &hasValue));
  K_TRY(ANType10RecordGetDentalVisualData(this, &teeth, &hasValue));
  const bool isCompared = !KStringIsNullOrEmpty(lips.lpComparisonDescription) ||
                          !KStringIsNullOrEmpty(teeth.comparisonDescription);
  return version < an50 || !isCompared || Find(t10)
             ? KResult(0)
             : check.Report(t10, -1,
                            u"Type-10 reference number (T10) field is not present when lip print comparison "
                            u"descriptive text or dental comparison descriptive text is present",
                            bctConsistency, keArgumentFormat);
}

// Whoever asks for faults gets these findings, too. Only here does a missing angle name its field.
KResult ANType10Record::CheckFaceValues(const ANCheck& check) {
  ANSubjectPose pose;
  BdifFaceExpressionBitMask expressions;
  BdifFaceProperties attributes;
  K_TRY(ANType10RecordGetSubjectPose(this, &pose));
  K_TRY(ANType10RecordGetSubjectFacialExpressionEx(this, &expressions));
  K_TRY(ANType10RecordGetSubjectFacialAttributes(this, &attributes));
  const auto countOf = [this](KInt32 number) {
    const ANField* const hField = Find(number);
    return hField ? hField->subFields.count : 0;
  };
  const Rule rules[] = {
      {pose == ANSubjectPose::Angled && !Find(poa), poa,
       u"No POA field in an angled pose face Type-10 record", keInvalidOperation},
      {pose == ANSubjectPose::Determined_3D && !Find(spa), spa,
       u"No SPA field in a determined 3D pose face Type-10 record", keInvalidOperation},
      {version <= an40 && expressions == BdifFaceExpressionBitMask(0) &&
           attributes != BdifFaceProperties::NotSpecified,
       sxs, u"SXS field has no expression subfield in face Type-10 record", keInvalidOperation},
      {countOf(pxs) > 9, pxs, u"PXS subfield count in Type-10 record is more than maximal allowed value",
       keInvalidOperation},
      {countOf(sxs) > 50, sxs, u"SXS subfield count in Type-10 record is more than maximal allowed value",
       keInvalidOperation},
  };
  return CheckRules(check, rules);
}

// A mark has no colours at all, or each has some.
KResult ANType10Record::CheckColors(const ANCheck& check) {
  const ANImageType type = ANImageTypeOf(*this, false);
  const ANField* const hColors = type == Other ? nullptr : Find(col);
  if (!hColors) return 0;
  const auto isEmpty = [](const auto& subField) { return KStringIsNullOrEmpty(subField->items[0]); };
  const auto emptyCount = std::ranges::count_if(hColors->subFields, isEmpty);
  return emptyCount == 0 || emptyCount == hColors->subFields.count
             ? KResult(0)
             : check.Report(col, -1, u"COL field has empty subfield in SMT Type-10 record", bctConsistency,
                            keInvalidOperation);
}

KResult ANType10Record::CheckConsistency(const ANCheck& check) {
  K_TRY(ANImageAsciiBinaryRecord::CheckConsistency(check));
  const bool isFace = ANImageTypeOf(*this, false) == Face;
  if (isFace && check.IsMending()) K_TRY(AddMissing());
  if (ANField* const hAngles = Find(spa);
      hAngles && version >= an50 && hAngles->Items().count == 3) {  // without uncertainties
    ANTexts texts;
    K_TRY(texts.CopyFrom(hAngles->Items()));
    K_TRY(texts.SetCount(6));
    K_TRY(ANSubFieldExchangeItems(hAngles->subFields[0], texts));
  }
  if (isFace) K_TRY(CheckFace(check));
  K_TRY(CheckOthers(check));
  if (check.isReading) return 0;
  return isFace ? CheckFaceValues(check) : CheckColors(check);
}
