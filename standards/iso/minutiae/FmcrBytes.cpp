#include <algorithm>
#include <vector>

#include "core/object/KErrorAside.h"
#include "standards/iso/minutiae/FMCRecord.h"
#include "standards/iso/minutiae/FmrEdition.h"
#include "standards/iso/minutiae/FmrFeatureBytes.h"
#include "standards/iso/minutiae/FmrFingerView.h"
#include "standards/iso/minutiae/FmrNeighborSlots.h"

namespace {

constexpr BerTag templateTag = 0x7F2E, minutiaeAloneTag = 0x5F2E;  // of all
constexpr BerTag vendorTag = 0x82, vendorObjectsTag = 0xA2, standardObjectsTag = 0xA1;
constexpr BerTag minutiaeTag = 0x81, ridgeCountsTag = 0x91, coresTag = 0x92, deltasTag = 0x93,
                 impressionTypeTag = 0x95;

// ---- Minutiae ----

auto CompactAngle(auto& angle) {  // 64 a turn, of 256
  return BdifPlace{1, [&] { return (BdifGet(angle) + 2) / 4 % 64; },
                   [&](auto stored) { BdifSet(angle, stored * 4); }};
}

KResult MinutiaBytes(auto& io, const FMCRecord& record, auto& minutia) {
  using enum BdifFPMinutiaType;
  const bool isCompact = record.minutiaFormat == FmcrMinutiaFormat::Compact;
  if (isCompact)
    K_TRY(io(BdifIn<1>(minutia.x), BdifIn<1>(minutia.y),
             BdifBits<2, 6>(BdifSwap<Unknown, Other>(minutia.type), CompactAngle(minutia.angle))));
  else
    K_TRY(io(BdifBits<2, 14>(BdifSwap<Unknown, Other>(minutia.type), minutia.x), minutia.y, minutia.angle));
  if (io.IsLenient() && minutia.type == Unknown) io.Set(minutia.type, Other);
  io.Set(minutia.quality, record.edition.version == fmr30 ? kbqUnknown : 0);
  return io.Require(minutia.type != Unknown && minutia.y <= record.MaxPlace(),
                    isCompact ? u"FMCRecord compact size format written minutia is invalid"
                              : u"FMCRecord normal size format written minutia is invalid");
}

KResult ReadMinutiae(BdifReader& io, FMCRecord& record) {
  const KSizeType size = record.minutiaFormat == FmcrMinutiaFormat::Compact ? 3 : 5;
  if (io.Rest() % size != 0) return KErrorReportW(keEndOfStream);
  K_TRY(io.Require(io.Rest() / size <= KSizeType(FMRFV_MAX_MINUTIA_COUNT),
                   u"FMCRecord saved minutia count value is invalid"));
  while (io.Rest() > 0) {
    FmrMinutia minutia;
    K_TRY(MinutiaBytes(io, record, minutia));
    K_TRY(record.minutiae.Add(minutia));
  }
  return 0;
}
KResult WriteMinutiae(BdifWriter& io, const FMCRecord& record) {
  for (const FmrMinutia& minutia : record.minutiae) K_TRY(MinutiaBytes(io, record, minutia));
  return 0;
}

// ---- Cores, deltas and the rest ----

constexpr FmrPointMessages coreMessages{
    u"FMCRecord saved core count value is invalid",
    u"FMCRecord saved core data length is less than expected core data length",
    u"FMCRecord saved core information type is invalid", u"FMCRecord saved core is invalid"};
constexpr FmrPointMessages deltaMessages{
    u"FMCRecord saved delta count value is invalid",
    u"FMCRecord saved delta data length is less than expected delta data length",
    u"FMCRecord saved delta information type is invalid", u"FMCRecord saved delta is invalid"};

KResult ReadPoints(BdifReader& io, const FMCRecord& record, auto& points, const FmrPointMessages& messages,
                   const KWChar* otherLength) {
  K_TRY(FmrReadPoints(io, BdifStandard::Iso, points, messages));
  K_TRY(io.Require(io.Rest() == 0, otherLength));
  const auto holds = [&](const auto& point) {
    return point.x <= record.MaxPlace() && point.y <= record.MaxPlace();
  };
  return io.Require(std::ranges::all_of(points, holds), messages.value);
}
KResult ReadCores(BdifReader& io, FMCRecord& record) {
  return ReadPoints(io, record, record.cores, coreMessages,
                    u"FMCRecord saved and expected core data lengths do not match");
}
KResult ReadDeltas(BdifReader& io, FMCRecord& record) {
  return ReadPoints(io, record, record.deltas, deltaMessages,
                    u"FMCRecord saved and expected delta data lengths do not match");
}

KResult ReadImpressionType(BdifReader& io, FMCRecord& record) {
  K_TRY(io.Require(io.Rest() == 1, u"FMCRecord FMCR_BDT_TAG_IMPRESSION_TYPE BER-TLV DO  length is invalid"));
  K_TRY(io(record.impressionType));
  constexpr KWChar invalid[] =
      u"FMCRecord saved impression type BER-TLV DO is not supported or its value is invalid";
  K_TRY(io.Require(record.edition.version == fmr30, invalid));
  return io.Mend(FmrIsImpressionTypeValid(record.edition, record.impressionType), record.impressionType,
                 BdifFPImpressionType::LiveScanPlain, invalid);
}

// ---- Reading ----

constexpr struct {
  BerTag tag;
  KUInt32 skipFlag;
  KResult (*read)(BdifReader& io, FMCRecord& record);
} standardKinds[] = {
    {minutiaeTag, 0, ReadMinutiae},
    {coresTag, FMCR_SKIP_CORES, ReadCores},
    {deltasTag, FMCR_SKIP_DELTAS, ReadDeltas},
    {impressionTypeTag, FMCR_SKIP_IMPRESSION_TYPE, ReadImpressionType},
};

class TemplateReading {  // the first data object of each kind counts
 public:
  TemplateReading(FMCRecord& r, KUInt32 f) : record(r), flags(f) {}

  KResult Read(const ConstructedBerTlv& tlv) {
    K_TRY(ReadObjects(tlv, false));
    if (!IsKnown(minutiaeTag) && !ridgeCounts.empty())
      return KErrorReportW(keFailed,
                           u"FMCRecord unexpected ridge count data without minutiae data available");
    const FmrHolder holder{u"FMCRecord", record.edition};
    for (const RidgeCounts& counts : ridgeCounts) {
      BdifReader io = counts.data;
      K_TRY(FmrReadRidgeCounts(
          io, holder, record.minutiae,
          counts.method == 1 ? record.minutiae.fourNeighbors : record.minutiae.eightNeighbors));
    }
    return 0;
  }

 private:
  struct RidgeCounts {  // wait for the minutiae
    KUInt8 method;
    BdifReader data;
  };

  static KResult Refuse(const KWChar* message) { return KErrorReportW(keFormat, message); }
  bool IsKnown(BerTag tag) const { return std::ranges::find(known, tag) != known.end(); }
  bool IsFirst(BerTag tag) {
    const bool isFirst = !IsKnown(tag);
    if (isFirst) known.push_back(tag);
    return isFirst;
  }

  KResult ReadObjects(const ConstructedBerTlv& tlv, bool isNested) {
    if (tlv.dataObjects.count == 0)
      return Refuse(u"FMCRecord biometric data constructed BER-TLV DO has no Data Objects (DOs)");
    for (const KRef<BerTlv>& object : tlv.dataObjects)
      K_TRY(isNested ? ReadNested(*object) : ReadOuter(*object));
    if (isNested && !IsKnown(minutiaeTag))
      return Refuse(
          u"FMCRecord saved biometric data shall contain SCARD_BDT_TAG_STANDARD_BIOMETRIC_DATA minutiae "
          u"BER-TLV DO");
    return 0;
  }

  KResult ReadOuter(BerTlv& object) {
    if (object.tag == vendorTag || object.tag == vendorObjectsTag) {
      if (IsFirst(vendorTag) && !(flags & FMCR_SKIP_VENDOR_DATA)) record.vendorData = &object;
      return 0;
    }
    const bool isNesting = IsKnown(standardObjectsTag);
    if (object.tag != standardObjectsTag)
      return isNesting ? Refuse(
                             u"FMCRecord unexpected standard primitive BER-TLV DO outside the "
                             u"SCARD_BDT_TAG_STANDARD_BIOMETRIC_DATA_OBJECTS DO already met")
                       : ReadStandard(object);
    if (isNesting) return 0;
    if (hasPlainObjects)
      return Refuse(
          u"FMCRecord saved SCARD_BDT_TAG_STANDARD_BIOMETRIC_DATA_OBJECTS tag is invalid, when "
          u"previously primitive standard data BER-TLV DO was met");
    known.push_back(standardObjectsTag);
    return ReadObjects(*BerTlvAsConstructed(&object), true);
  }

  KResult ReadNested(const BerTlv& object) {
    if (object.tag == vendorTag || object.tag == vendorObjectsTag)
      return Refuse(
          u"FMCRecord SCARD_BDT_TAG_STANDARD_BIOMETRIC_DATA_OBJECTS BER-TLV DO cannot contain any "
          u"vendor data DO(s)");
    return ReadStandard(object);
  }

  KResult ReadStandard(const BerTlv& object) {
    hasPlainObjects = true;
    if (object.tag == ridgeCountsTag) return KeepRidgeCounts(ReaderOf(object));
    const auto kind = std::ranges::find(standardKinds, object.tag, [](const auto& k) { return k.tag; });
    if (kind == std::end(standardKinds)) return Refuse(u"FMCRecord saved BER-TLV DO tag is not supported");
    if (flags & kind->skipFlag || !IsFirst(object.tag)) return 0;
    BdifReader io = ReaderOf(object);
    return kind->read(io, record);
  }

  KResult KeepRidgeCounts(BdifReader io) {
    KUInt8 method;
    K_TRY(io.Require(io.Rest() > 0,
                     u"FMCRecord saved ridge counts BER-TLV DO value length is less than expected"));
    K_TRY(io(method));
    const KUInt32 skipFlag =
        method == 1 ? FMCR_SKIP_FOUR_NEIGHBOR_RIDGE_COUNTS : FMCR_SKIP_EIGHT_NEIGHBOR_RIDGE_COUNTS;
    const bool isWanted = (method == 1 || method == 2) && !(flags & skipFlag);
    if (isWanted && std::ranges::find(ridgeCounts, method, &RidgeCounts::method) == ridgeCounts.end())
      ridgeCounts.push_back({method, io});
    return 0;
  }

  BdifReader ReaderOf(const BerTlv& object) const {
    const KBuffer& value = *static_cast<const PrimitiveBerTlv&>(object).value;
    return {value.ptr, value.size, flags};
  }

  FMCRecord& record;
  KUInt32 flags;
  std::vector<BerTag> known;
  std::vector<RidgeCounts> ridgeCounts;
  bool hasPlainObjects = false;
};

KResult Read(HBerTlv hBerTlv, KUInt32 flags, FMCRecord& record) {
  if (hBerTlv->tag == templateTag) {
    K_TRY(TemplateReading(record, flags).Read(*BerTlvAsConstructed(hBerTlv)));
  } else {
    if (hBerTlv->tag != minutiaeAloneTag)
      return KErrorReportW(keArgumentOutOfRange, u"FMCRecord saved biometric data tag is invalid");
    const KBuffer& value = *BerTlvAsPrimitive(hBerTlv)->value;
    BdifReader io(value.ptr, value.size, flags);
    K_TRY(ReadMinutiae(io, record));
  }
  if (record.edition.version != fmr30) return 0;
  return flags & BDIF_LENIENT_READ ? record.minutiae.RemoveDuplicates() : record.minutiae.CheckUnique();
}

// ---- Writing ----

KResult AddObject(HConstructedBerTlv hOwner, BerTag tag, KUInt32 flags, auto write) {
  KRef<BerTlv> object;
  KRef<KBuffer> value;
  K_TRY(BdifWriteToBuffer(flags, write, &value));
  K_TRY(BerTlvCreate(tag, 0, object.Out()));
  K_TRY(PrimitiveBerTlvSetValue(BerTlvAsPrimitive(object), value));
  return ConstructedBerTlvAddDataObjectEx2(hOwner, object);
}

struct Content {  // what of a record is written
  bool fourNeighbors, eightNeighbors, cores, deltas, impressionType, vendorData;

  Content(const FMCRecord& record, KUInt32 flags) {
    const auto isWritten = [=](bool isThere, KUInt32 skipFlag) { return isThere && !(flags & skipFlag); };
    fourNeighbors = isWritten(record.minutiae.fourNeighbors.isPresent, FMCR_SKIP_FOUR_NEIGHBOR_RIDGE_COUNTS);
    eightNeighbors =
        isWritten(record.minutiae.eightNeighbors.isPresent, FMCR_SKIP_EIGHT_NEIGHBOR_RIDGE_COUNTS);
    cores = isWritten(record.cores.count > 0, FMCR_SKIP_CORES);
    deltas = isWritten(record.deltas.count > 0, FMCR_SKIP_DELTAS);
    impressionType =
        isWritten(record.edition.version == fmr30 && record.impressionType != BdifFPImpressionType::Unknown,
                  FMCR_SKIP_IMPRESSION_TYPE);
    vendorData = isWritten(record.vendorData, FMCR_SKIP_VENDOR_DATA);
  }
  bool HasStandardExtras() const {
    return fourNeighbors || eightNeighbors || cores || deltas || impressionType;
  }
};

KResult AddStandardObjects(HConstructedBerTlv hOwner, const FMCRecord& record, const Content& content,
                           KUInt32 flags) {
  FmrMinutiae minutiae;
  K_TRY(minutiae.CopyFrom(record.minutiae));
  if (record.edition.version != fmr20)  // callers may have filled other slots than readers expect
    K_TRY(FmrArrangeAllNeighbors({u"FMCRecord", record.edition}, minutiae, false));
  const auto add = [&](bool isWritten, BerTag tag, auto write) {
    return isWritten ? AddObject(hOwner, tag, flags, write) : KResult(0);
  };
  const auto ridgeCounts = [&](KUInt8 method, const FmrNeighbors& neighbors) {
    return [&, method](BdifWriter& io) {
      K_TRY(io(method));
      return FmrWriteRidgeCounts(io, record.edition.version, minutiae, neighbors);
    };
  };
  K_TRY(add(true, minutiaeTag, [&](BdifWriter& io) { return WriteMinutiae(io, record); }));
  K_TRY(add(content.fourNeighbors, ridgeCountsTag, ridgeCounts(1, minutiae.fourNeighbors)));
  K_TRY(add(content.eightNeighbors, ridgeCountsTag, ridgeCounts(2, minutiae.eightNeighbors)));
  K_TRY(add(content.cores, coresTag,
            [&](BdifWriter& io) { return FmrWritePoints(io, BdifStandard::Iso, record.cores); }));
  K_TRY(add(content.deltas, deltasTag,
            [&](BdifWriter& io) { return FmrWritePoints(io, BdifStandard::Iso, record.deltas); }));
  return add(content.impressionType, impressionTypeTag,
             [&](BdifWriter& io) { return io(record.impressionType); });
}

KResult MakeTemplate(const FMCRecord& record, KUInt32 flags, HBerTlv* phBerTlv) {
  const Content content(record, flags);
  KRef<BerTlv> saved;
  if (record.edition.version == fmr30) K_TRY(record.minutiae.CheckUnique());
  if (record.edition.version == fmr30 && !content.HasStandardExtras() && !content.vendorData &&
      !(flags & (FMCR_USE_TEMPLATE | FMCR_NEST_STANDARD_DATA))) {
    KRef<KBuffer> value;
    K_TRY(BdifWriteToBuffer(
        flags, [&](BdifWriter& io) { return WriteMinutiae(io, record); }, &value));
    K_TRY(BerTlvCreate(minutiaeAloneTag, 0, saved.Out()));
    K_TRY(PrimitiveBerTlvSetValue(BerTlvAsPrimitive(saved), value));
    *phBerTlv = saved.Detach();
    return 0;
  }

  K_TRY(BerTlvCreate(templateTag, 0, saved.Out()));
  const HConstructedBerTlv hTemplate = BerTlvAsConstructed(saved);
  if (flags & FMCR_NEST_STANDARD_DATA || (content.vendorData && content.HasStandardExtras())) {
    KRef<BerTlv> nested;
    K_TRY(BerTlvCreate(standardObjectsTag, 0, nested.Out()));
    K_TRY(AddStandardObjects(BerTlvAsConstructed(nested), record, content, flags));
    K_TRY(ConstructedBerTlvAddDataObjectEx2(hTemplate, nested));
  } else {
    K_TRY(AddStandardObjects(hTemplate, record, content, flags));
  }
  if (content.vendorData) {
    KRef<BerTlv> vendorData;
    K_TRY(BdifClone<BerTlv>(record.vendorData, &vendorData));
    K_TRY(ConstructedBerTlvAddDataObjectEx2(hTemplate, vendorData));
  }
  *phBerTlv = saved.Detach();
  return 0;
}

KResult CheckForm(KVersion version, FmcrMinutiaFormat minutiaFormat) {
  if (!KEnumIsValid(minutiaFormat))
    return KErrorReportW(keArgument, u"FMCRecord specified minutia format is invalid");
  if (minutiaFormat == FmcrMinutiaFormat::Normal && version != fmr20)
    return KErrorReportW(keArgument, u"FMCRecord specified minutia format and version are incompatible");
  return 0;
}

}  // namespace

KResult FMCRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, BdifStandard standard,
                                  KVersion version, FmcrMinutiaFormat minutiaFormat, KUInt32 flags,
                                  KSizeType* pSize, HFMCRecord* phRecord) {
  K_NOT_NULL(pBuffer);
  K_NOT_NULL(phRecord);
  K_TRY(CheckForm(version, minutiaFormat));
  KRef<BerTlv> saved;
  KRef<FMCRecord> record;
  K_TRY(BerTlvCreateFromMemory(pBuffer, bufferSize, 0, pSize, saved.Out()));
  K_TRY(FMCRecordCreate(standard, version, minutiaFormat, flags, record.Out()));
  K_TRY(Read(saved, flags, *record));
  *phRecord = record.Detach();
  return 0;
}

KResult FMCRecordCreateFromBuffer(HKBuffer hBuffer, BdifStandard standard, KVersion version,
                                  FmcrMinutiaFormat minutiaFormat, KUInt32 flags, KSizeType* pSize,
                                  HFMCRecord* phRecord) {
  K_NOT_NULL(hBuffer);
  return FMCRecordCreateFromMemory(hBuffer->ptr, hBuffer->size, standard, version, minutiaFormat, flags,
                                   pSize, phRecord);
}

KResult FMCRecordSaveToBerTlv(HFMCRecord hRecord, KUInt32 flags, HBerTlv* phBerTlv) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phBerTlv);
  return MakeTemplate(*hRecord, flags, phBerTlv);
}

KResult FMCRecord::Write(BdifWriter& io) const {
  KRef<BerTlv> saved;
  K_TRY(MakeTemplate(*this, io.flags, saved.Out()));
  return saved->Write(io);
}

KResult FMCRecordGetMinutiaeBuffer(HFMCRecord hRecord, HKBuffer* phBuffer) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phBuffer);
  KRef<KBuffer> buffer;
  K_TRY(BdifWriteToBuffer(
      0, [&](BdifWriter& io) { return WriteMinutiae(io, *hRecord); }, &buffer));
  *phBuffer = buffer.Detach();
  return 0;
}

KResult FMCRecordSetMinutiaeBuffer(HFMCRecord hRecord, HKBuffer hBuffer) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(hBuffer);
  KRef<FMCRecord> read;
  K_TRY(FMCRecordCreate(hRecord->edition.standard, hRecord->edition.version, hRecord->minutiaFormat, 0,
                        read.Out()));
  BdifReader io(hBuffer->ptr, hBuffer->size, BDIF_LENIENT_READ);
  K_TRY(ReadMinutiae(io, *read));
  if (hRecord->edition.version == fmr30) K_TRY(read->minutiae.CheckUnique());
  K_TRY(read->minutiae.fourNeighbors.SetPresent(hRecord->minutiae.fourNeighbors.isPresent,
                                                read->minutiae.count));
  K_TRY(read->minutiae.eightNeighbors.SetPresent(hRecord->minutiae.eightNeighbors.isPresent,
                                                 read->minutiae.count));
  hRecord->minutiae = std::move(read->minutiae);
  return 0;
}

KResult FMCRecordIsMinutiaeBufferValid(HKBuffer hBuffer, FmcrMinutiaFormat minutiaFormat, KBoolean* pResult) {
  K_NOT_NULL(hBuffer);
  K_NOT_NULL(pResult);
  KRef<FMCRecord> record;
  K_TRY(FMCRecordCreate(BdifStandard::Iso, fmr20, minutiaFormat, 0, record.Out()));
  const KErrorAside aside;
  *pResult = FMCRecordSetMinutiaeBuffer(record, hBuffer) >= 0;
  return 0;
}
