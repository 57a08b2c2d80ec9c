/*
 * Keeps the demands of the patron formats in tables and tests records against them. AttributesOf
 * turns what a record has into a bit mask, which MissingIn compares with the masks in patrons.
 * FindBrokenRule goes through rules and gives the first one broken: CbeffCheckRecord reports it as
 * an error, while inheritance uses it to take back a value that doesn't suit the record.
 * CbeffFindPatron leads from the number of a format to its row, which also names the functions
 * that read and write it.
 */
#include "standards/iso/containers/CbeffPatron.h"

#include <algorithm>
#include <bit>

namespace {

// ---- Attributes ----

constexpr KUInt32 always = 0x40, hasData = 0x8, hasRecords = 0x2, hasFascn = 0x1;

// Ties an attribute's bit to the name shown in errors and to a test for presence. A null inherit
// means that children don't take the value from their owner, as with PatronFormat, BdbIndex or
// BdbBuffer.
struct Row {
  KUInt32 bit;
  const KWChar* name;
  bool (*has)(const CbeffRecord& record);
  void (*inherit)(CbeffRecord& record, const CbeffRecord& owner) = nullptr;
};

// Declared ahead because the tables need each other: Inherited calls FindBrokenRule, whose rules
// reach back to attributes through MissingIn and AttributesOf.
struct Rule;
const Rule* FindBrokenRule(const CbeffRecord& record, bool onlyOfValues);

template <auto member>
constexpr Row Own(KUInt32 bit, const KWChar* name) {
  // A lambda without captures turns into a plain function pointer, and the member as a template
  // argument gives each attribute a function of its own. A plain value equal to its default counts
  // as absent; an optional that holds 0 is present.
  return {bit, name, [](const CbeffRecord& record) { return CbeffIsPresent(record.*member); }};
}
template <auto member>  // unless the record couldn't be saved with it
constexpr Row Inherited(KUInt32 bit, const KWChar* name) {
  Row row = Own<member>(bit, name);
  row.inherit = [](CbeffRecord& record, const CbeffRecord& owner) {
    // The old value comes back only if the record kept the rules before and breaks one now. If a
    // rule was broken already, the owner's value stays, as it can't be told to be the cause.
    const bool wasBroken = FindBrokenRule(record, true);
    const auto own = std::exchange(record.*member, owner.*member);
    if (!wasBroken && FindBrokenRule(record, true)) record.*member = own;
  };
  return row;
}

// The order counts for CbeffInherit, which goes from top to bottom and tests after each step.
// BiometricType comes before BiometricSubType, and Integrity before SbBuffer, because the later
// value can break a rule while the earlier one is missing. NamesOf lists names in the same order.
constexpr Row attributes[] = {
    Own<&CbeffRecord::patronFormat>(0x80000000, u"PatronFormat"),
    Inherited<&CbeffRecord::bdbFormat>(0x40000000, u"BdbFormat"),
    Own<&CbeffRecord::encryption>(0x20000000, u"Encryption"),
    Inherited<&CbeffRecord::integrity>(0x10000000, u"Integrity"),
    Own<&CbeffRecord::integrityOptions>(0x08000000, u"IntegrityOptions"),
    Inherited<&CbeffRecord::biometricType>(0x04000000, u"BiometricType"),
    Inherited<&CbeffRecord::biometricSubType>(0x02000000, u"BiometricSubType"),
    Inherited<&CbeffRecord::challengeResponse>(0x01000000, u"ChallengeResponse"),
    Inherited<&CbeffRecord::bdbCreationDate>(0x00800000, u"BdbCreationDate"),
    Own<&CbeffRecord::bdbIndex>(0x00400000, u"BdbIndex"),
    Inherited<&CbeffRecord::processedLevel>(0x00200000, u"ProcessedLevel"),
    Inherited<&CbeffRecord::product>(0x00100000, u"Product"),
    Inherited<&CbeffRecord::captureDevice>(0x00080000, u"CaptureDevice"),
    Inherited<&CbeffRecord::featureExtractionAlgorithm>(0x00040000, u"FeatureExtractionAlgorithm"),
    Inherited<&CbeffRecord::comparisonAlgorithm>(0x00020000, u"ComparisonAlgorithm"),
    Inherited<&CbeffRecord::qualityAlgorithm>(0x00010000, u"QualityAlgorithm"),
    Inherited<&CbeffRecord::compressionAlgorithm>(0x00008000, u"CompressionAlgorithm"),
    Inherited<&CbeffRecord::purpose>(0x00004000, u"Purpose"),
    Inherited<&CbeffRecord::quality>(0x00002000, u"Quality"),
    Inherited<&CbeffRecord::bdbValidityPeriod>(0x00001000, u"BdbValidityPeriod"),
    Inherited<&CbeffRecord::birCreationDate>(0x00000800, u"BirCreationDate"),
    Inherited<&CbeffRecord::creator>(0x00000400, u"Creator"),
    Own<&CbeffRecord::birIndex>(0x00000200, u"BirIndex"),
    Own<&CbeffRecord::payload>(0x00000100, u"Payload"),
    Inherited<&CbeffRecord::birValidityPeriod>(0x00000080, u"BirValidityPeriod"),
    Inherited<&CbeffRecord::sbFormat>(0x00000020, u"SbFormat"),
    Own<&CbeffRecord::cbeffVersion>(0x00000010, u"CbeffVersion"),
    Own<&CbeffRecord::bdbBuffer>(hasData, u"BdbBuffer"),
    Inherited<&CbeffRecord::sbBuffer>(0x00000004, u"SbBuffer"),
};

// The bit 0x40 is set for each record, so a patron that asks for it asks for nothing more. Fascn
// isn't a field but an added property, which is why it is looked up by name.
KUInt32 AttributesOf(const CbeffRecord& record) {
  KUInt32 mask = always;
  for (const Row& attribute : attributes)
    if (attribute.has(record)) mask |= attribute.bit;
  if (record.records.count > 0) mask |= hasRecords;
  const auto isFascn = [](const KNameValuePair& entry) { return KStringViewW(entry.name) == u"Fascn"; };
  if (record.added && std::ranges::any_of(record.added->entries, isFascn)) mask |= hasFascn;
  return mask;
}

// What the patron format wants of a record and it doesn't have.
KUInt32 MissingIn(const CbeffRecord& record, const CbeffPatron& patron) {
  // A block, or a format that can't hold records, makes the record a simple one, and then
  // BdbBuffer is required too. A new record in CBEFF_ISO_BINARY has no block and is measured by
  // 0x52: it has 0x40 and 0x10, so 0x02 is left, and Records is missing.
  const bool isSimple = record.bdbBuffer || !patron.holdsRecords;
  return (isSimple ? patron.simple | hasData : patron.complex) & ~AttributesOf(record);
}
// A bit without a name, such as 0x40, is passed over, and a mask of 0 gives an empty text.
std::u16string NamesOf(KUInt32 mask) {
  std::u16string names;
  const auto add = [&](KUInt32 bit, const KWChar* name) {
    if (mask & bit) names += (names.empty() ? u"" : u", ") + std::u16string(name);
  };
  for (const Row& attribute : attributes) add(attribute.bit, attribute.name);
  add(hasRecords, u"Records");
  add(hasFascn, u"Fascn");
  return names;
}

// ---- Patron formats ----

constexpr KUInt32 never = ~0u;  // no record has all
// The masks are made of the bits above: 0x40000058 asks for BdbFormat, CbeffVersion and BdbBuffer,
// besides 0x40. Formats that hold no records have never as complex, but MissingIn doesn't look at
// it there. In CBEFF_INCITS_B a data block is refused by the first rule before simple is compared.
constexpr CbeffPatron patrons[] = {
    {CBEFF_INCITS_A, 0xC0180008, never, 0x21, 0x12, false, true, true, true, CbeffReadIncitsA,
     CbeffWriteIncitsA},
    {CBEFF_INCITS_B, never, 0x80000002, 0x00, 0x12, true, false, false, true, CbeffReadIncitsB,
     CbeffWriteIncitsB},
    {CBEFF_PIV, 0xDCA03449, never, 0x03, 0x12, false, true, true, true, CbeffReadPiv, CbeffWritePiv},
    {CBEFF_ISO_MINIMAL, 0xC0000000, never, 0x00, 0x20, false, false, true, true, CbeffReadMinimal,
     CbeffWriteMinimal},
    {CBEFF_ISO_BINARY, 0x40000058, 0x52, 0x10, 0x20, true, true, true, true, CbeffReadBinary,
     CbeffWriteBinary},
    {CBEFF_ISO_LONG_BINARY, 0x40000058, 0x52, 0x10, 0x20, true, true, true, true, CbeffReadBinary,
     CbeffWriteBinary},
    {CBEFF_ISO_COMPACT, 0xC0000008, never, 0x00, 0x20, false, false, true, false, CbeffReadCompact,
     CbeffWriteCompact},
    {CBEFF_ISO_SMART_CARD, 0x40000040, 0, 0x11, 0x20, true, false, true, true, CbeffReadSmartCard,
     CbeffWriteSmartCard},
};

constexpr KUInt16 incits = 0x001B, nist = 0x000F, iso = 0x0101;

// ---- Types and subtypes ----

constexpr KUInt32 finger = 0x8, vein = 0x2000;

struct TypeLimits {
  KUInt32 types, typesWithSubTypes;  // bits
  KUInt32 maxSubType;
};
TypeLimits TypeLimitsOf(KUInt32 patronFormat) {
  // This format has limits of its own, so it is asked for by its number before the owner decides.
  if (patronFormat == CBEFF_ISO_SMART_CARD) return {0x0303FFFF, 0x0301A878, 255};
  switch (BdifFormatIdGetOwner(patronFormat)) {
    case iso:
      return {0x0003F3FF, 0x8078, 255};
    case nist:
      return {0x0303FFFF, 0x8078, 127};
    default:
      return {0xC003F3FF, 0xA078, 255};
  }
}

// Among several types, one that takes subtypes is enough.
bool CanHaveSubType(const CbeffRecord& record) {
  return KUInt32(record.biometricType) & TypeLimitsOf(record.patronFormat).typesWithSubTypes;
}

// ---- Rules for whole records, in the order in which they are tested ----

struct Rule {
  bool isOfValues;  // not of what a record is still to get
  KInt32 code;
  const KWChar* message;
  bool (*isBroken)(const CbeffRecord& record, const CbeffPatron& patron);
  bool isOfMissing = false;  // attributes, which the error names
};
// The first broken rule is the one reported, so the order decides the message. Rules not of values
// concern blocks, children and required attributes, which a record may still get; inheritance
// passes over them.
constexpr Rule rules[] = {
    {false, keNotSupported,
     u"CbeffRecord of specified patron format can not contain biometric data block (BDB)",
     [](auto& record, auto& patron) { return record.bdbBuffer && !patron.holdsData; }},
    {true, keNotSupported, u"CbeffRecord of specified patron format can not contain security block (SB)",
     [](auto& record, auto& patron) {
       return (record.sbFormat || record.sbBuffer) && !patron.holdsSecurity;
     }},
    {false, keFailed, u"CbeffRecord can have BDB index value only if BDB buffer value is set",
     [](auto& record, auto&) { return record.bdbIndex && !record.bdbBuffer; }},
    {false, keNotSupported, u"CbeffRecord can not contain both BDB and child records",
     [](auto& record, auto& patron) {
       // Applies where the format holds records; elsewhere the next rule refuses the children with
       // its own message.
       return patron.holdsRecords && record.bdbBuffer && record.records.count > 0;
     }},
    {false, keNotSupported, u"CbeffRecord of specified patron format can not have child records",
     [](auto& record, auto& patron) { return !patron.holdsRecords && record.records.count > 0; }},
    {true, keArgument, u"Integrity must be applied in order to set integrity options",
     [](auto& record, auto&) { return !record.integrity && record.integrityOptions; }},
    {true, keArgument, u"Security block can be present if either or both integrity and encryption is set",
     [](auto& record, auto& patron) {
       // Formats of other owners than ISO pass this rule even with neither flag set.
       return !record.integrity && !record.encryption && record.sbBuffer &&
              BdifFormatIdGetOwner(patron.format) == iso;
     }},
    {false, keNotSupported,
     u"CbeffRecord of simple (basic) structure does not contain all required attributes defined by patron "
     u"format",
     [](auto& record, auto& patron) {
       // Makes the same choice as isSimple in MissingIn, so message and names speak of one
       // structure. Because this rule comes first, the next one is left with formats that hold
       // records.
       return (record.bdbBuffer || !patron.holdsRecords) && MissingIn(record, patron);
     },
     true},
    {false, keNotSupported,
     u"CbeffRecord of complex (nested) structure does not contain all required attributes defined by patron "
     u"format",
     [](auto& record, auto& patron) { return !record.bdbBuffer && MissingIn(record, patron); }, true},
    {true, keArgumentFormat,
     u"CbeffRecord biometric type value do not supports given biometric subtype(s) for specified patron "
     u"format",
     [](auto& record, auto&) { return CbeffIsPresent(record.biometricSubType) && !CanHaveSubType(record); }},
    {true, keArgumentFormat,
     u"CbeffRecord biometric type and subType values are incompatible for specified patron format",
     [](auto& record, auto&) { return !CbeffDoTypesFit(record); }},
    {true, keFailed, u"This patron format does not support integrity or encryption",
     [](auto& record, auto& patron) {
       // Among the patrons this concerns the compact format, whose layout has no place for either
       // value.
       return (record.integrity || record.encryption) && !patron.allowsProtection;
     }},
};

// Uses the patron without a test for null, so the record's format must have a row in patrons.
// CbeffRecordCreate refuses other formats, and CbeffCheckRecord tests before it calls.
const Rule* FindBrokenRule(const CbeffRecord& record, bool onlyOfValues) {
  const CbeffPatron& patron = *CbeffFindPatron(record.patronFormat);
  const auto rule = std::ranges::find_if(
      rules, [&](const Rule& r) { return (r.isOfValues || !onlyOfValues) && r.isBroken(record, patron); });
  return rule == std::end(rules) ? nullptr : rule;
}

}  // namespace

// The result points into a constant table, so callers must not free it.
const CbeffPatron* CbeffFindPatron(KUInt32 format) {
  const auto patron = std::ranges::find(patrons, format, &CbeffPatron::format);
  return patron == std::end(patrons) ? nullptr : patron;
}

// Outside the smart card format, the bits 0x7C of a subtype need a finger among the types and 0x80
// needs a vein, while 0x01 and 0x02 go with each allowed type. Subtype 0x05 thus fits type 0x8 but
// not 0x10, as 0x05 & 0x7C is 4.
bool CbeffDoTypesFit(const CbeffRecord& record) {
  const KUInt32 type = KUInt32(record.biometricType), subType = KUInt32(record.biometricSubType);
  const TypeLimits limits = TypeLimitsOf(record.patronFormat);
  if (type & ~limits.types || subType > limits.maxSubType) return false;
  if (subType == 0) return true;
  if (record.patronFormat != CBEFF_ISO_SMART_CARD) {
    const bool namesPart = subType & 0x7C, isOfVein = subType & 0x80;
    return isOfVein ? type & vein : !namesPart || type & finger;
  }
  constexpr struct {
    KUInt32 types, subTypes;
  } allowed[] = {{~0u, 0x03}, {0x2800, 0xFF}, {0x2000000, 0x87}, {0x2840, 0x9F}, {0x1012808, 0x7F}};
  // A single pair has to allow the whole subtype. Type 0x2000000 with 0x81 passes by the pair with
  // 0x87. Type 0x8 with 0x81 meets the pairs with 0x03 and 0x7F, neither of which has 0x80, and
  // fails.
  return std::ranges::any_of(
      allowed, [=](const auto& pair) { return type & pair.types && !(subType & ~pair.subTypes); });
}

KResult CbeffCheckType(const CbeffRecord& record, CbeffBiometricType value) {
  const KUInt32 bits = KUInt32(value);
  // The lowest bit marks a set of several types. Without it at most one bit may be set, so 0x18 is
  // refused and 0x19 accepted; 0 passes.
  const bool isMultiple = bits & 1, isKnown = !(bits & ~TypeLimitsOf(record.patronFormat).types);
  K_ARGUMENT(isKnown && (isMultiple || std::popcount(bits) <= 1), value, keArgumentOutOfRange,
             "is out of range");
  return 0;
}

// Tests the range alone. Whether the subtype suits the type is left to CbeffCheckRecord, so the
// two can be set in either order.
KResult CbeffCheckSubType(const CbeffRecord& record, CbeffBiometricSubType value) {
  K_ARGUMENT(KUInt32(value) <= TypeLimitsOf(record.patronFormat).maxSubType, value, keArgumentOutOfRange,
             "is out of range");
  return 0;
}

KResult CbeffCheckRecord(const CbeffRecord& record) {
  const CbeffPatron* const pPatron = CbeffFindPatron(record.patronFormat);
  if (!pPatron) return KErrorReportW(keFailed, u"Patron format does not have data");
  const Rule* const pRule = FindBrokenRule(record, false);
  if (!pRule) return 0;
  // A rule tells only that something is missing, so the mask is worked out again here to name the
  // attributes.
  return pRule->isOfMissing ? KErrorReportN(pRule->code, pRule->message, NamesOf(MissingIn(record, *pPatron)))
                            : KErrorReportW(pRule->code, pRule->message);
}

// Compares the children with patronFormat and not with the record that holds them; without
// children the test passes.
KResult CbeffCheckChildFormats(const CbeffRecord& record, KUInt32 patronFormat) {
  for (const KRef<CbeffRecord>& child : record.records)
    if (child->patronFormat != patronFormat)
      return KErrorReportW(keNotSupported, u"All subrecords must have the same patron format");
  return 0;
}

// Fills gaps and keeps what the record has. The record is filled before its own children take from
// it, so values go down through several levels. If the owners of the two formats differ, nothing
// changes, neither here nor further down.
void CbeffInherit(CbeffRecord& record, const CbeffRecord& owner) {
  if (BdifFormatIdGetOwner(record.patronFormat) != BdifFormatIdGetOwner(owner.patronFormat)) return;
  for (const Row& attribute : attributes)
    if (attribute.inherit && attribute.has(owner) && !attribute.has(record)) attribute.inherit(record, owner);
  for (const KRef<CbeffRecord>& child : record.records) CbeffInherit(*child, record);
}
