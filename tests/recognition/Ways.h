// Where the record of a print goes and comes back from: files, cards, other systems and the police.

#pragma once

#include "standards/ansinist/minutiae/ANType9Conversion.h"
#include "standards/ansinist/records/ANTemplate.h"
#include "standards/ansinist/records/ANType1Record.h"
#include "standards/ansinist/xml/ANXml.h"
#include "standards/iso/containers/CbeffRecord.h"
#include "standards/iso/minutiae/FMCRecord.h"
#include "standards/iso/minutiae/FmrConversion.h"
#include "tests/recognition/Makers.h"

template <KUInt32 flags, KUInt32 loadingFlags = 0>
KResult Store(HKFRecord hPrint, HKFRecord* phBack) {
  KRef<KBuffer> file;
  K_TRY(KObjectSaveToMemoryN(hPrint, flags, file.Out()));
  return KFRecordCreateFromMemory(file->ptr, file->size, loadingFlags, nullptr, phBack);
}

inline KResult ReadExchanged(HKBuffer hFile, BdifStandard standard, HKFRecord* phBack) {
  KRef<FMRecord> record;
  KRef<FmrFingerView> view;
  K_TRY(FMRecordCreateFromBuffer(hFile, 0, standard, nullptr, record.Out()));
  K_TRY(FMRecordGetFingerView(record, 0, view.Out()));
  return FmrFingerViewToKFRecord(view, 0, phBack);
}

template <BdifStandard standard, const KVersion& version>
KResult Exchange(HKFRecord hPrint, HKFRecord* phBack) {
  KRef<FMRecord> record;
  KRef<KBuffer> file;
  K_TRY(FMRecordCreateFromKFRecord(hPrint, 0, standard, version, record.Out()));
  K_TRY(KObjectSaveToMemoryN(record, 0, file.Out()));
  return ReadExchanged(file, standard, phBack);
}

template <KUInt32 patronFormat>
KResult PutInContainer(HKFRecord hPrint, HKFRecord* phBack) {
  KRef<FMRecord> record;
  KRef<CbeffRecord> container, read;
  KRef<KBuffer> file;
  K_TRY(FMRecordCreateFromKFRecord(hPrint, 0, BdifStandard::Ansi, fmr20, record.Out()));
  K_TRY(CbeffRecordCreate(patronFormat, container.Out()));
  K_TRY(KObjectSaveToMemoryN(record, 0, container->bdbBuffer.Out()));
  container->bdbFormat = 0x001B0201;
  container->product = container->captureDevice = 1;
  K_TRY(KObjectSaveToMemoryN(container, 0, file.Out()));
  K_TRY(CbeffRecordCreateFromMemory(file, patronFormat, 0, nullptr, read.Out()));
  return ReadExchanged(read->bdbBuffer, BdifStandard::Ansi, phBack);
}

template <const KVersion& version, FmcrMinutiaFormat format>
KResult PutOnCard(HKFRecord hPrint, HKFRecord* phBack) {
  KRef<FMCRecord> record, read;
  KRef<KBuffer> file;
  K_TRY(FMCRecordCreateFromKFRecord(hPrint, BdifStandard::Iso, version, format, FmcrMinutiaOrder::None, 0,
                                    record.Out()));
  K_TRY(KObjectSaveToMemoryN(record, 0, file.Out()));
  K_TRY(FMCRecordCreateFromBuffer(file, BdifStandard::Iso, version, format, 0, nullptr, read.Out()));
  return FMCRecordToKFRecord(read, 0, phBack);
}

inline KResult CreateTransaction(KVersion version, HANTemplate* phTransaction) {
  KRef<ANRecordType> type;
  KRef<ANRecord> record;
  K_TRY(ANRecordTypeGetType1(type.Out()));
  K_TRY(ANRecordCreate(type, version, -1, ANValidationLevel::Standard, false, 0, record.Out()));
  const HANType1Record hFirst = static_cast<HANType1Record>(&*record);
  K_TRY(ANType1RecordSetTransactionType(hFirst, "CRM"));
  K_TRY(ANType1RecordSetDate(hFirst, KDateTime(738000 * KTicksPerDay)));
  K_TRY(ANType1RecordSetDestinationAgency(hFirst, "There"));
  K_TRY(ANType1RecordSetOriginatingAgency(hFirst, "Here"));
  K_TRY(ANType1RecordSetTransactionControl(hFirst, "1"));
  K_TRY(ANType1RecordSetResolutions(hFirst, 0, 0));
  K_TRY(ANRecordEndUpdate(record));
  K_TRY(ANTemplateCreateEx(version, ANValidationLevel::Standard, 0, phTransaction));
  return ANTemplateAddRecord(*phTransaction, record);
}

inline KResult SaveAsXml(HANTemplate hTransaction, HKBuffer* phFile) {
  KXmlDocument document;
  KXmlElement root = document.SetRoot("itl:NISTBiometricInformationExchangePackage");
  root.SetAttribute("xmlns:itl", "http://biometrics.nist.gov/standard/2011");
  for (const KRef<ANRecord>& record : hTransaction->records) K_TRY(ANRecordWriteXml(record, root));
  const std::string text = document.Save();
  K_TRY(KBufferCreate(text.size(), phFile));
  return KBufferCopyFrom(*phFile, 0, text.data(), text.size());
}

template <const KVersion& version, bool isStandard, ANEncodingType encoding = ANEncodingType::Traditional>
KResult SendToPolice(HKFRecord hPrint, HKFRecord* phBack) {
  constexpr bool isXml = encoding == ANEncodingType::NiemXml;
  constexpr KUInt32 flags = isXml ? FMRFV_SKIP_DROVANE_FIELDS : 0;  // it has no place for them
  KRef<ANTemplate> transaction, read;
  KRef<ANType9Record> record;
  KRef<KBuffer> file;
  K_TRY(CreateTransaction(version, transaction.Out()));
  K_TRY(ANType9RecordFromKFRecord(version, -1, isStandard, hPrint, flags, record.Out()));
  K_TRY(ANTemplateAddRecord(transaction, record));
  K_TRY(isXml ? SaveAsXml(transaction, file.Out()) : KObjectSaveToMemoryN(transaction, 0, file.Out()));
  K_TRY(ANTemplateCreateFromMemory(file, ANValidationLevel::Standard, encoding, 0, nullptr, read.Out()));
  return ANType9RecordToKFRecord(static_cast<HANType9Record>(HANRecord(read->records[1])), 0, phBack);
}

struct Way {
  const char* name;
  KResult (*go)(HKFRecord hPrint, HKFRecord* phBack);
  const char* refusalOfPalms = nullptr;
  const char* refusalOfEdges = nullptr;  // of minutiae that lie at 0
};
inline constexpr char noFingers[] = "-13 Argument format is invalid";
inline constexpr char noPalms[] = "-10 hKFRecord is non-finger KFRecord";

inline constexpr Way ways[] = {
    {"version 1", Store<KFR_SAVE_V1>, "-7 Can not save palmprint KFRecord in V1 format"},
    {"version 2", Store<KFR_SAVE_V2>, "-7 Can not save palmprint KFRecord in V2 format"},
    {"version 3", Store<KFR_SAVE_V3>},
    {"decoded on demand", Store<0, KFR_DECODE_ON_DEMAND>},
    {"ISO 2.0", Exchange<BdifStandard::Iso, fmr20>, noPalms},
    {"ISO 3.0", Exchange<BdifStandard::Iso, fmr30>, noPalms},
    {"ANSI 2.0", Exchange<BdifStandard::Ansi, fmr20>, noPalms},
    {"ANSI 3.5", Exchange<BdifStandard::Ansi, fmr35>, noPalms},
    {"a container of INCITS", PutInContainer<CBEFF_INCITS_A>, noPalms},
    {"a container of ISO", PutInContainer<CBEFF_ISO_BINARY>, noPalms},
    {"a card of 2.0", PutOnCard<fmr20, FmcrMinutiaFormat::Normal>, noPalms},
    {"a compact card of 2.0", PutOnCard<fmr20, FmcrMinutiaFormat::Compact>, noPalms},
    {"a compact card of 3.0", PutOnCard<fmr30, FmcrMinutiaFormat::Compact>, noPalms},
    {"police 4.0", SendToPolice<an40, true>},
    {"police 5.0", SendToPolice<an50, true>},
    {"police 5.0, INCITS 378", SendToPolice<an50, false>, noPalms,
     "-13 Minutia position is NOT valid for for Type-9 record's INCITS 378 fields block (Type-9, field 137 "
     "FMD)"},
    {"police 5.2, INCITS 378", SendToPolice<an52, false>, noPalms},
    {"police 5.1, XML", SendToPolice<an51, true, ANEncodingType::NiemXml>},
    {"police 5.2, INCITS 378, XML", SendToPolice<an52, false, ANEncodingType::NiemXml>, noPalms},
};

inline KResult Send(const Template& from, const Way& way, Template* pBack) {
  Prints prints, back;
  K_TRY(Unpack(from, &prints));
  for (const Print& print : prints) K_TRY(way.go(print, back.emplace_back().Out()));
  *pBack = Pack(back);
  return 0;
}

// Records of police files without a picture count places from their outermost minutiae.
inline bool HasEdges(const Template& stored) {
  Prints prints;
  (void)Unpack(stored, &prints);
  for (const Print& print : prints)
    for (const KFMinutia& minutia : print->subRecords[0]->minutiae)
      if (minutia.x == 0 || minutia.y == 0) return true;
  return false;
}

// Whether it came back. What can't go that way by design has to be refused.
inline bool Arrives(const std::string& road, const Template& from, const Way& way, Template* pBack) {
  const Content content = ContentOf(from);
  const char* const refusal = content == OfPalms    ? way.refusalOfPalms
                              : content == OfOthers ? noFingers
                              : HasEdges(from)      ? way.refusalOfEdges
                                                    : nullptr;
  if (refusal) {
    K_FAILS(refusal, Send(from, way, pBack)) << road;
    return false;
  }
  K_EXPECT_OK(Send(from, way, pBack)) << road;
  return !pBack->empty();
}
