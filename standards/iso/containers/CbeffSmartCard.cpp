#include <algorithm>
#include <vector>

#include "core/base/KFormat.h"
#include "core/object/KErrorAside.h"
#include "core/services/streams/KObjectSaving.h"
#include "standards/iso/cards/BerTlv.h"
#include "standards/iso/containers/CbeffBytes.h"
#include "standards/iso/minutiae/FMCRecord.h"
#include "standards/iso/minutiae/FmrConversion.h"

// The format of smart cards, in BER-TLV: a biometric information template (BIT) for each record with a block,
// several in a group template (BIGT). What is said of a block stands in a header template (BHT).

namespace {

constexpr BerTag groupTag = 0x7F61, countTag = 0x02, informationTag = 0x7F60, headerTag = 0xA1;
constexpr BerTag dataTag = 0x5F2E, dataTemplateTag = 0x7F2E;

KResult Refuse(const KWChar* message) { return KErrorReportW(keArgumentFormat, message); }

// ---- Which finger or eye: a side and a part on cards, a bit for each part in records ----

constexpr struct {
  KUInt32 code, part;
} parts[] = {{0, 0},    {1, 0x04},  {2, 0x08},  {3, 0x10}, {4, 0x20},
             {5, 0x40}, {25, 0x84}, {26, 0x88}, {27, 0x90}};
constexpr KUInt32 sides = 3;
constexpr KUInt32 OtherSide(KUInt32 side) { return (side & 1) << 1 | side >> 1; }

KResult SubTypeFromCode(KUInt32 code, CbeffBiometricSubType* pSubType) {
  const auto found = std::ranges::find(parts, code >> 2, [](const auto& row) { return row.code; });
  if (found == std::end(parts))
    return Refuse(
        u"CbeffRecord BIT BHT Biometric Subtype DO value is not applicable for specified Biometric Type DO "
        u"value");
  *pSubType = CbeffBiometricSubType(found->part | OtherSide(code & sides));
  return 0;
}

KResult SubTypeToCode(CbeffBiometricSubType subType, KUInt32* pCode) {
  const KUInt32 value = KUInt32(subType);
  const auto found = std::ranges::find(parts, value & ~sides, [](const auto& row) { return row.part; });
  if (found == std::end(parts))
    return Refuse(u"CbeffRecord biometric subtype value is not applicable for specified biometric type");
  *pCode = found->code << 2 | OtherSide(value & sides);
  return 0;
}

// ---- Reading ----

struct Reading {  // of one BIT
  CbeffRecord& record;
  KUInt32 flags;
  std::optional<KUInt32> formatOwner = {}, formatType = {}, typeCode = {}, subTypeCode = {};
  bool hasHeader = false, hasData = false;

  bool IsOnCard() const { return flags & CBEFF_ON_CARD; }
};

struct Kind {  // of data objects that may stand in a template, each once
  enum Use { Always, OffCard, OnCard };

  std::initializer_list<BerTag> tags;
  const KWChar* name;
  Use use;
  KSizeType minLength, maxLength;  // 0: any
  KResult (*read)(Reading& reading, BerTlv& object);
  const KWChar* duplicate = nullptr;  // in other words
};

struct Messages {  // with the name of the kind, and its length
  const KWChar *duplicate, *otherLength, *unknown;
};

template <class... A>
KResult RefuseWith(const KWChar* format, const A&... arguments) {
  KRef<KString> message;
  K_TRY(KStringFormatW(message.Out(), format, arguments...));
  return KErrorReportN(keArgumentFormat, message);
}

KResult ReadObjects(Reading& reading, const ConstructedBerTlv& holder, std::span<const Kind> kinds,
                    const Messages& messages) {
  std::vector<const Kind*> known;
  for (const KRef<BerTlv>& object : holder.dataObjects) {
    const auto kind = std::ranges::find_if(
        kinds, [&](const Kind& k) { return std::ranges::find(k.tags, object->tag) != k.tags.end(); });
    if (kind == kinds.end()) return Refuse(messages.unknown);
    if (kind->use == Kind::OffCard && reading.IsOnCard())
      return RefuseWith(
          u"CbeffRecord BIT BER-TLV Data Object for on-card comparison shall not contain {S} DO", kind->name);
    if (kind->use == Kind::OnCard && !reading.IsOnCard())
      return RefuseWith(
          u"CbeffRecord BIT BER-TLV Data Object (DO) for off-card comparison shall not contain {S} DO",
          kind->name);
    if (std::ranges::find(known, &*kind) != known.end())
      return kind->duplicate ? Refuse(kind->duplicate) : RefuseWith(messages.duplicate, kind->name);
    known.push_back(&*kind);
    if (kind->maxLength && (object->length < kind->minLength || object->length > kind->maxLength)) {
      KRef<KString> lengths;
      K_TRY(KStringFormatW(lengths.Out(), kind->minLength == kind->maxLength ? u"{ST}" : u"{ST} - {ST}",
                           kind->minLength, kind->maxLength));
      return RefuseWith(messages.otherLength, kind->name, lengths);
    }
    K_TRY(kind->read(reading, *object));
  }
  return 0;
}

KBuffer& ValueOf(BerTlv& object) { return *BerTlvAsPrimitive(&object)->value; }
BdifReader ReaderOf(BerTlv& object) { return {ValueOf(object).ptr, ValueOf(object).size, 0}; }
KUInt32 NumberOf(BerTlv& object) { return KUInt32(ReaderOf(object).Take(KInt32(object.length))); }

template <auto name>
KResult KeepObject(Reading& reading, BerTlv& object) {
  return KObjectSetProperty(&reading.record, name, HBerTlv(&object));
}
constexpr KWChar algorithmReference[] = u"AlgorithmReference",
                 referenceDataQualifier[] = u"ReferenceDataQualifier",
                 algorithmParameters[] = u"BiometricAlgorithmParameters",
                 configurationData[] = u"ConfigurationData";

template <auto member>
KResult TakeNumber(Reading& reading, BerTlv& object) {
  reading.*member = NumberOf(object);
  return 0;
}

constexpr CbeffDateIn moment{{.isBcd = true}}, day{{.isBcd = true, .hasTime = false}};

template <auto member, const CbeffDateIn& form>
KResult TakeDate(Reading& reading, BerTlv& object) {
  BdifReader io = ReaderOf(object);
  return form(io, reading.record.*member);
}

KResult CheckVersion(Reading& reading, BerTlv& object) {
  const KUInt32 version = reading.record.patronHeaderVersion;
  return NumberOf(object) == ((version >> 4) << 8 | (version & 15))
             ? KResult(0)
             : Refuse(
                   u"CbeffRecord BIT BER-TLV Data Object (DO) Patron Header Version DO value is invalid "
                   u"(shall be 1.1)");
}
KResult TakeCreator(Reading& reading, BerTlv& object) {
  return CbeffTextOf(KBufferBytes(&ValueOf(object)), &reading.record.creator);
}
KResult TakeProduct(Reading& reading, BerTlv& object) {
  reading.record.product = NumberOf(object);
  return 0;
}
KResult TakeIndex(Reading& reading, BerTlv& object) {
  reading.record.birIndex = &ValueOf(object);
  return 0;
}
KResult RefuseReserved(Reading&, BerTlv&) {
  return Refuse(
      u"CbeffRecord BIT BER-TLV Data Object contains RFU DO(s), that shall be absent for patron "
      u"format header version 1.1");
}

constexpr Kind headerKinds[] = {
    {{0x80}, u"Patron Header Version", Kind::Always, 2, 2, CheckVersion},
    {{0x81}, u"Biometric Type", Kind::Always, 1, 3, TakeNumber<&Reading::typeCode>},
    {{0x82}, u"Biometric Subtype", Kind::Always, 1, 1, TakeNumber<&Reading::subTypeCode>},
    {{0x83}, u"Creation Date", Kind::Always, 7, 7, TakeDate<&CbeffRecord::bdbCreationDate, moment>},
    {{0x84}, u"Creator", Kind::Always, 0, 0, TakeCreator},
    {{0x85}, u"Validity Period", Kind::Always, 8, 8, TakeDate<&CbeffRecord::bdbValidityPeriod, day>},
    {{0x86}, u"Product", Kind::Always, 4, 4, TakeProduct},
    {{0x87}, u"CBEFF BDB (BDT) Format Owner", Kind::Always, 2, 2, TakeNumber<&Reading::formatOwner>},
    {{0x88}, u"CBEFF BDB (BDT) Format Type", Kind::Always, 2, 2, TakeNumber<&Reading::formatType>},
    {{0x90}, u"Index", Kind::Always, 0, 0, TakeIndex},
    {{0x91, 0xB1}, u"Biometric Algorithm Parameters", Kind::OnCard, 0, 0, KeepObject<algorithmParameters>},
    {{0x93, 0x94, 0x95, 0x96, 0x97, 0x98, 0x99, 0x9A, 0x9B, 0x9C},
     u"RFU",
     Kind::Always,
     0,
     0,
     RefuseReserved},
};

KResult ReadHeader(Reading& reading, BerTlv& object) {
  constexpr Messages messages{
      u"CbeffRecord BIT's BHT BER-TLV Data Object (DO) contains duplicate {S} DO",
      u"CbeffRecord BIT->BHT->{S} BER-TLV DO length (L) value is invalid (shall be {NS})",
      u"CbeffRecord BIT's BHT BER-TLV Data Object (DO) internal BER-TLV DOs count is invalid"};
  CbeffRecord& record = reading.record;
  reading.hasHeader = true;
  K_TRY(ReadObjects(reading, *BerTlvAsConstructed(&object), headerKinds, messages));
  if (!reading.formatOwner)
    return Refuse(u"CbeffRecord BIT's BHT BER-TLV Data Object (DO) mandatory BDB Format Owner DO is missing");
  if (!reading.formatType)
    return Refuse(u"CbeffRecord BIT's BHT BER-TLV Data Object (DO) mandatory BDB Format Type DO is missing");
  record.bdbFormat = BdifProductId(KUInt16(*reading.formatOwner), KUInt16(*reading.formatType));
  if (!reading.typeCode)
    return reading.subTypeCode ? Refuse(
                                     u"CbeffRecord BIT's BHT BER-TLV Data Object (DO) Biometric Subtype DO "
                                     u"use without Biometric Type DO is invalid")
                               : KResult(0);
  if (*reading.typeCode >= 0x100000)
    return Refuse(
        u"CbeffRecord BIT's BHT BER-TLV Data Object (DO) Biometric Type DO (multi-biometric) value "
        u"is invalid");
  K_TRY(CbeffTypeFromCode(*reading.typeCode, &record.biometricType));
  K_TRY(SubTypeFromCode(reading.subTypeCode.value_or(0), &record.biometricSubType));
  return CbeffDoTypesFit(record)
             ? KResult(0)
             : Refuse(
                   u"CbeffRecord BIT BHT Biometric Subtype DO value is not applicable for specified "
                   u"Biometric Type DO value");
}

KResult TakeData(Reading& reading, BerTlv& object) {  // with its tag, which says what it is
  reading.hasData = true;
  return KObjectSaveToMemoryN(&object, 0, reading.record.bdbBuffer.Out());
}
KResult TakePayload(Reading& reading, BerTlv& object) {
  return KObjectSaveToMemoryN(&object, 0, reading.record.payload.Out());
}
KResult TakeConfiguration(Reading& reading, BerTlv& object) {
  return reading.flags & CBEFF_KEEP_CONFIGURATION ? KeepObject<configurationData>(reading, object)
                                                  : KResult(0);
}

constexpr Kind informationKinds[] = {
    {{headerTag}, u"Biometric Header Template (BHT)", Kind::Always, 0, 0, ReadHeader},
    {{dataTemplateTag, dataTag}, u"Biometric Data Block (BDT)", Kind::OffCard, 0, 0, TakeData},
    {{0x53, 0x73},
     u"CBEFF BIR Payload",
     Kind::OffCard,
     0,
     0,
     TakePayload,
     u"CbeffRecord BIT's BHT BER-TLV Data Object (DO) for off-card comparison contains duplicate CBEFF BIR "
     u"(BIT) Payload DO"},
    {{0x80}, u"Algorithm Reference", Kind::OnCard, 1, 1, KeepObject<algorithmReference>},
    {{0x83}, u"Reference Data Qualifier", Kind::OnCard, 1, 1, KeepObject<referenceDataQualifier>},
    {{0xB1}, u"Configuration Data", Kind::OnCard, 0, 0, TakeConfiguration},
};

KResult ReadInformation(const ConstructedBerTlv& object, KUInt32 flags, CbeffRecord& record) {
  constexpr Messages messages{u"CbeffRecord BIT BER-TLV Data Object (DO) contains duplicate {S} DO",
                              u"CbeffRecord BIT->{S} BER-TLV DO length (L) value is invalid (shall be {NS})",
                              u"CbeffRecord BIT BER-TLV Data Object contains invalid DO"};
  Reading reading{record, flags};
  const bool canConfigure = reading.IsOnCard() && flags & CBEFF_KEEP_CONFIGURATION;
  if (object.dataObjects.count < 1 || object.dataObjects.count > (canConfigure ? 4 : 3))
    return Refuse(u"CbeffRecord BIT BER-TLV Data Object (DO) contains invalid number of BER-TLV DOs");
  K_TRY(ReadObjects(reading, object, informationKinds, messages));
  if (!reading.hasHeader)
    return Refuse(u"CbeffRecord BIT BER-TLV Data Object mandatory Biometric Header Template DO is missing");
  if (!reading.hasData && !reading.IsOnCard())
    return Refuse(
        u"CbeffRecord BIT's BER-TLV Data Object for off-card comparison mandatory Biometric Data "
        u"Block (BDT or BD) DO is missing");
  return 0;
}

KResult ReadGroup(HConstructedBerTlv hGroup, KUInt32 flags, CbeffRecord& record) {
  KRef<BerTlv> count;
  if (hGroup->dataObjects.count == 0) return Refuse(u"CbeffRecord BIGT BER-TLV Data Object is empty");
  K_TRY(ConstructedBerTlvGetDataObjectByTag(hGroup, countTag, count.Out()));
  if (!count)
    return Refuse(u"CbeffRecord BIGT's number of BITs mandatory integer BER-TLV Data Object is missing");
  if (count->length != 1)
    return Refuse(u"CbeffRecord BIGT's number of BITs BER-TLV Data Object length is invalid");
  if (NumberOf(*count) != KUInt32(hGroup->dataObjects.count - 1))
    return Refuse(u"CbeffRecord BIGT's number of BITs BER-TLV Data Object value is invalid");
  for (const KRef<BerTlv>& object : hGroup->dataObjects) {
    if (object == count) continue;
    if (object->tag != informationTag) return Refuse(u"CbeffRecord BIT BER-TLV Data Object tag is invalid");
    KRef<CbeffRecord> child;
    K_TRY(CbeffRecordCreate(CBEFF_ISO_SMART_CARD, child.Out()));
    K_TRY(ReadInformation(*BerTlvAsConstructed(object), flags, *child));
    K_TRY(CbeffRecordAddRecord(&record, child));
  }
  return 0;
}

// ---- Writing ----

KResult AddValue(HConstructedBerTlv hOwner, BerTag tag, HKBuffer hValue) {
  KRef<BerTlv> object;
  K_TRY(BerTlvCreate(tag, 0, object.Out()));
  K_TRY(PrimitiveBerTlvSetValue(BerTlvAsPrimitive(object), hValue));
  return ConstructedBerTlvAddDataObjectEx2(hOwner, object);
}
KResult AddBytes(HConstructedBerTlv hOwner, BerTag tag, auto write) {
  KRef<KBuffer> value;
  K_TRY(BdifWriteToBuffer(0, write, &value));
  return AddValue(hOwner, tag, value);
}

struct AddedObject {  // that the record carries along as a property
  const KWChar* name;
  std::initializer_list<BerTag> tags;
  KSizeType length;  // 0: any
  const KWChar *otherTag, *otherLength;
};

KResult AddAdded(HConstructedBerTlv hOwner, const CbeffRecord& record, const AddedObject& added) {
  KRef<BerTlv> object, copy;
  K_TRY(CbeffGetAdded(record, added.name, &object));
  if (!object) return 0;
  if (std::ranges::find(added.tags, object->tag) == added.tags.end())
    return KErrorReportW(keFailed, added.otherTag);
  if (added.length && object->length != added.length) return KErrorReportW(keFailed, added.otherLength);
  K_TRY(BdifClone<BerTlv>(object, &copy));
  return ConstructedBerTlvAddDataObjectEx2(hOwner, copy);
}

KResult AddTypes(HConstructedBerTlv hHeader, const CbeffRecord& record) {
  KUInt32 type = 0, subType = 0;
  if (!CbeffIsPresent(record.biometricType)) return 0;
  K_TRY(CbeffTypeToCode(record.biometricType, &type));
  K_TRY(SubTypeToCode(record.biometricSubType, &subType));
  if (type >= 0x100000)
    return Refuse(
        u"CbeffRecord (multi-) biometric type value is invalid for CBEFF TLV-encoded smart cards "
        u"patron format Biometric Type DO");
  const KInt32 width = type > 0xFFFF ? 3 : type > 0xFF ? 2 : 1;
  K_TRY(AddBytes(hHeader, 0x81, [=](BdifWriter& io) {
    io.Put(type, width);
    return KResult(0);
  }));
  return AddBytes(hHeader, 0x82, [=](BdifWriter& io) { return io(BdifIn<1>(subType)); });
}

KResult AddHeader(HConstructedBerTlv hInformation, const CbeffRecord& record, KUInt32 bdbFormat,
                  KUInt32 flags) {
  static constexpr AddedObject parameters{
      algorithmParameters,
      {0x91, 0xB1},
      0,
      u"CbeffRecord BIT BER-TLV DO for on-card comparison Biometric Algorithm Parameters DO tag is invalid",
      nullptr};
  KRef<BerTlv> header;
  K_TRY(BerTlvCreate(headerTag, 0, header.Out()));
  const HConstructedBerTlv hHeader = BerTlvAsConstructed(header);
  const auto add = [&](BerTag tag, const auto& value, auto how) {
    if (!CbeffIsPresent(value)) return KResult(0);
    return AddBytes(hHeader, tag, [&](BdifWriter& io) { return how(io, value); });
  };
  constexpr auto block = [](BdifWriter& io, auto& value) { return io.Data(0, value); };
  constexpr auto text = [](BdifWriter& io, auto& value) { return io.Bytes(CbeffBytesOf(value)); };

  if (!(flags & CBEFF_SKIP_DEFAULT_VERSION))
    K_TRY(add(0x80, record.patronHeaderVersion, [](BdifWriter& io, KUInt8 version) {
      return io(BdifIn<1>(version >> 4), BdifIn<1>(version & 15));
    }));
  K_TRY(add(0x90, record.birIndex, block));
  K_TRY(AddTypes(hHeader, record));
  K_TRY(add(0x83, record.bdbCreationDate, moment));
  K_TRY(add(0x84, record.creator, text));
  K_TRY(add(0x85, record.bdbValidityPeriod, day));
  K_TRY(add(0x86, record.product, CbeffNumber));
  K_TRY(AddBytes(hHeader, 0x87, [&](BdifWriter& io) { return io(BdifFormatIdGetOwner(bdbFormat)); }));
  K_TRY(AddBytes(hHeader, 0x88, [&](BdifWriter& io) { return io(BdifFormatIdGetType(bdbFormat)); }));
  if (flags & CBEFF_ON_CARD) K_TRY(AddAdded(hHeader, record, parameters));
  return ConstructedBerTlvAddDataObjectEx2(hInformation, header);
}

// Formats of blocks that hold minutiae. Of each pair, the second one places endings at the ends of ridges.
enum MinutiaeFormat : KUInt32 {
  Records = 0x01010001,
  RecordsOfRidges,
  NormalCards,
  NormalCardsOfRidges,
  CompactCards,
  CompactCardsOfRidges
};

KResult MakeCardMinutiae(HKBuffer hRecord, HFMCRecord* phMinutiae) {
  KRef<FMRecord> record;
  KRef<KFRecord> print;
  K_TRY(FMRecordCreateFromBuffer(hRecord, 0, BdifStandard::Iso, nullptr, record.Out()));
  if (record->views.count != 1)
    return KErrorReportW(keNotSupported, u"A template for cards holds the minutiae of one finger view");
  K_TRY(FmrFingerViewToKFRecord(static_cast<HFmrFingerView>(&*record->views[0]), 0, print.Out()));
  return FMCRecordCreateFromKFRecord(print, BdifStandard::Iso, fmr20, FmcrMinutiaFormat::Normal,
                                     FmcrMinutiaOrder::None, 0, phMinutiae);
}

KResult MakeCardTemplate(HKBuffer hMinutiae, KUInt32* pFormat, HBerTlv* phTemplate) {
  KRef<FMCRecord> minutiae;
  if (*pFormat < Records || *pFormat > CompactCardsOfRidges)
    return KErrorReportW(keNotSupported, u"Templates for cards are made of finger minutiae only");
  if (*pFormat < NormalCards) {
    K_TRY(MakeCardMinutiae(hMinutiae, minutiae.Out()));
    *pFormat += NormalCards - Records;
  } else {
    const bool isNormal = *pFormat < CompactCards;
    K_TRY(FMCRecordCreate(BdifStandard::Iso, fmr20,
                          isNormal ? FmcrMinutiaFormat::Normal : FmcrMinutiaFormat::Compact, 0,
                          minutiae.Out()));
    K_TRY(FMCRecordSetMinutiaeBuffer(minutiae, hMinutiae));
  }
  return FMCRecordSaveToBerTlv(minutiae, FMCR_USE_TEMPLATE, phTemplate);
}

// The object that the buffer is from its first to its last byte, if it has one of the tags.
KRef<BerTlv> ObjectIn(HKBuffer hBuffer, std::initializer_list<BerTag> tags) {
  const KErrorAside aside;
  KRef<BerTlv> object;
  KSizeType size;
  const bool isWhole = BerTlvCreateFromBuffer(hBuffer, 0, &size, object.Out()) >= 0 && size == hBuffer->size;
  return isWhole && std::ranges::find(tags, object->tag) != tags.end() ? object : KRef<BerTlv>();
}

KResult MakeData(const CbeffRecord& record, KUInt32 flags, KUInt32* pFormat, HBerTlv* phData) {
  if (!record.bdbBuffer)
    return KErrorReportW(keFailed,
                         u"CbeffRecord BIT-BER-TLV DO for off-card comparison mandatory BDB data block (BDT "
                         u"or BD DO) is missing");
  KRef<BerTlv> data = ObjectIn(record.bdbBuffer, {dataTemplateTag, dataTag});
  if (!data && flags & CBEFF_MAKE_CARD_TEMPLATE) return MakeCardTemplate(record.bdbBuffer, pFormat, phData);
  if (!data) {
    K_TRY(BerTlvCreate(dataTag, 0, data.Out()));
    K_TRY(PrimitiveBerTlvSetValue(BerTlvAsPrimitive(data), record.bdbBuffer));
  }
  *phData = data.Detach();
  return 0;
}

KResult AddPayload(HConstructedBerTlv hInformation, const CbeffRecord& record) {
  if (!record.payload) return 0;
  const KRef<BerTlv> payload = ObjectIn(record.payload, {0x53, 0x73});
  if (!payload)
    return KErrorReportW(
        keFailed, u"CbeffRecord BIT BER-TLV DO for off-card comparison Payload BER-TLV DO tag is invalid");
  return ConstructedBerTlvAddDataObjectEx2(hInformation, payload);
}

KResult MakeInformation(const CbeffRecord& record, KUInt32 flags, HBerTlv* phInformation) {
  static constexpr AddedObject references[] = {
      {algorithmReference,
       {0x80},
       1,
       u"CbeffRecord BIT BER-TLV DO for on-card comparison Algorithm Reference DO tag is invalid",
       u"CbeffRecord BIT BER-TLV DO for on-card comparison Algorithm Reference DO length is invalid"},
      {referenceDataQualifier,
       {0x83},
       1,
       u"CbeffRecord BIT BER-TLV DO for on-card comparison Reference Data Qualifier DO tag is invalid",
       u"CbeffRecord BIT BER-TLV DO for on-card comparison Reference Data Qualifier DO length is invalid"},
  };
  static constexpr AddedObject configuration{
      configurationData,
      {0xB1},
      0,
      u"CbeffRecord BIT BER-TLV DO for on-card comparison Configuration Data DO tag is invalid",
      nullptr};
  KRef<BerTlv> information;
  K_TRY(BerTlvCreate(informationTag, 0, information.Out()));
  const HConstructedBerTlv hInformation = BerTlvAsConstructed(information);
  if (flags & CBEFF_ON_CARD) {
    for (const AddedObject& reference : references) K_TRY(AddAdded(hInformation, record, reference));
    K_TRY(AddHeader(hInformation, record, record.bdbFormat, flags));
    K_TRY(AddAdded(hInformation, record, configuration));
  } else {
    KUInt32 bdbFormat = record.bdbFormat;
    KRef<BerTlv> data;
    K_TRY(MakeData(record, flags, &bdbFormat, data.Out()));
    K_TRY(AddHeader(hInformation, record, bdbFormat, flags));
    K_TRY(ConstructedBerTlvAddDataObjectEx2(hInformation, data));
    K_TRY(AddPayload(hInformation, record));
  }
  *phInformation = information.Detach();
  return 0;
}

KResult MakeGroup(const CbeffRecord& record, KUInt32 flags, HBerTlv* phGroup) {
  KRef<BerTlv> group;
  K_TRY(CbeffCheckChildFormats(record, record.patronFormat));
  K_TRY(BerTlvCreate(groupTag, 0, group.Out()));
  const HConstructedBerTlv hGroup = BerTlvAsConstructed(group);
  K_TRY(AddBytes(hGroup, countTag, [&](BdifWriter& io) { return io(BdifIn<1>(record.records.count)); }));
  for (const KRef<CbeffRecord>& child : record.records) {
    KRef<BerTlv> information;
    K_TRY(CbeffCheckRecord(*child));
    if (child->records.count > 0)  // a group holds templates only
      return KErrorReportW(keNotSupported,
                           u"CbeffRecord of specified patron format can not have child records");
    K_TRY(MakeInformation(*child, flags, information.Out()));
    K_TRY(ConstructedBerTlvAddDataObjectEx2(hGroup, information));
  }
  *phGroup = group.Detach();
  return 0;
}

}  // namespace

KResult CbeffReadSmartCard(CbeffReader& io, CbeffRecord& record) {
  KRef<KBuffer> data;
  KRef<BerTlv> object;
  K_TRY(io.Rest(data));
  if (data->size == 0) return KErrorReportW(keEndOfStream);
  K_TRY(BerTlvCreateFromBuffer(data, 0, nullptr, object.Out()));
  if (object->tag == groupTag) return ReadGroup(BerTlvAsConstructed(object), io.flags, record);
  if (object->tag == informationTag) return ReadInformation(*BerTlvAsConstructed(object), io.flags, record);
  return Refuse(u"CbeffRecord the first BER-TLV Data Object (DO) tag is invalid (BIT or BIGT expected)");
}

KResult CbeffWriteSmartCard(BdifWriter& io, const CbeffRecord& record) {
  KRef<BerTlv> object;
  if (record.records.count > 0)
    K_TRY(MakeGroup(record, io.flags, object.Out()));
  else if (record.bdbBuffer || io.flags & CBEFF_ON_CARD)
    K_TRY(MakeInformation(record, io.flags, object.Out()));
  else
    return KErrorReportW(keFailed, u"CbeffRecord shall have either BDB data or child records");
  return object->Write(io);
}
