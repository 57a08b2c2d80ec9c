#include "standards/ansinist/xml/ANNiemXml.h"

#include <algorithm>

#include "core/services/streams/KBinaryReader.h"
#include "standards/ansinist/records/ANContent.h"
#include "standards/ansinist/records/ANTemplateRules.h"
#include "standards/ansinist/xml/ANXml.h"

namespace {

constexpr KSizeType maxLevels = 32,
                    maxPathLength = 1000;  // of elements; users' own are kept with their paths

bool IsWithinLimits(KXmlElement root) {
  KXmlElement element = root;
  for (KSizeType levels = 1, length = 0; element;) {
    if (levels > maxLevels || length + std::string_view(element.Name()).size() > maxPathLength) return false;
    if (const KXmlElement child = element.FirstChild()) {
      levels++;
      length += std::string_view(element.Name()).size();
      element = child;
      continue;
    }
    while (element != root && !element.Next()) {
      element = element.Parent();
      levels--;
      length -= std::string_view(element.Name()).size();
    }
    element = element == root ? KXmlElement() : element.Next();
  }
  return true;
}

struct Namespace {
  std::string_view prefix, schema;
};
constexpr Namespace namespaces[] = {{"xmlns:itl", "http://biometrics.nist.gov/standard/2011"},
                                    {"xmlns:biom", "http://niem.gov/niem/biometrics/1.0"},
                                    {"xmlns:nc", "http://niem.gov/niem/niem-core/2.0"}};

KXmlElement FindChild(KXmlElement element, const KAChar* name) {  // whatever the case of its name
  for (element = element.FirstChild(); element && !element.IsNamed(name);) element = element.Next();
  return element;
}

struct Fault {  // of the version, which must be known before there is a record to tell it to
  const KWChar* message;
  KInt32 errorCode = keFormat;
};
Fault ReadVersion(KXmlElement element, KVersion* pVersion) {
  element = FindChild(element, "biom:Transaction");
  const KXmlElement major = FindChild(element, "biom:TransactionMajorVersionValue"),
                    minor = FindChild(element, "biom:TransactionMinorVersionValue");
  if (!major || !minor) return {u"PackageInformationRecord element does not contain version"};
  const auto isLong = [](const std::string& text) { return text.empty() || text.size() > 2; };
  std::string first = major.Text(), last = minor.Text();
  if (isLong(first))
    return {
        u"TransactionMajorVersionValue element has invalid value in NISTBiometricInformationExchangePackage"};
  if (isLong(last))
    return {
        u"TransactionMinorVersionValue element has invalid value in NISTBiometricInformationExchangePackage"};
  first.insert(0, 2 - first.size(), '0');
  last.insert(0, 2 - last.size(), '0');
  KVersion version;
  KBoolean isRead = false;
  if (ANVersionTryParse(first + last, &version, &isRead) < 0 || !isRead)
    return {u"Version has an invalid format in PackageInformationRecord element"};
  if (!ANVersionIsKnown(version)) return {u"Not supported version of the ANSI/NIST XML file", keNotSupported};
  *pVersion = version;
  return {nullptr};
}

struct TransactionReader {
  HANTemplate hTemplate;
  KUInt32 flags;
  KListOf<ANContentEntry> entries = {};

  KResult Read(KXmlElement root);

 private:
  KResult Report(const Fault& fault, KInt32 fieldNumber, KXmlElement element) const {
    return BdifConformanceTestReport(
        &hTemplate->records.end()[-1]->conformanceTestResults, flags & AN_COLLECT_CONFORMANCE_RESULTS,
        {fieldNumber, -1, bctStructure, bctFailed, fault.errorCode}, fault.message, element.Name());
  }
  KResult ReadNamespaces(KXmlElement root) const;
  KResult ReadRecord(KXmlElement element, KInt32 type) const;
  KResult CheckContent(KXmlElement root) const;
};

KResult TransactionReader::ReadNamespaces(KXmlElement root) const {
  KResult result = 0;
  root.ForAttributes([&](std::string_view prefix, std::string_view schema) {
    if (result >= 0) result = ANTemplateAddNamespace(hTemplate, prefix, schema);
    const auto isMixedUp = [&](const Namespace& known) {
      return (known.prefix == prefix) != (known.schema == schema);
    };
    if (result >= 0 && std::ranges::any_of(namespaces, isMixedUp))
      result =
          Report({u"XML Namespace prefix or schema does not correspond to each other in the ANSI/NIST XML "
                  u"file"},
                 -1, root);
  });
  return result;
}

KResult TransactionReader::ReadRecord(KXmlElement element, KInt32 type) const {
  KRef<ANRecordType> recordType;
  KRef<ANRecord> record;
  K_TRY(ANRecordTypeGetTypeByNumber(type, recordType.Out()));
  K_TRY(ANRecordCreateCore(recordType, hTemplate->version, -1, hTemplate->validationLevel, false,
                           flags | hTemplate->flags, record.Out()));
  K_TRY(ANRecordReadXml(record, element, flags));
  K_TRY(ANRecordEndUpdate(record));
  return ANTemplateAddRecord(hTemplate, record, false);
}

KResult TransactionReader::Read(KXmlElement root) {
  KXmlElement element = root.FirstChild();
  const Fault versionFault = ReadVersion(element, &hTemplate->version);
  if (versionFault.message && !(flags & AN_COLLECT_CONFORMANCE_RESULTS))
    return KErrorReportW(versionFault.errorCode, versionFault.message);
  K_TRY(ReadRecord(element, anFirstType));
  if (versionFault.message) K_TRY(Report(versionFault, anIdcField, element));
  K_TRY(ReadNamespaces(root));
  K_TRY(ANContentRead(hTemplate->records[0], flags, &entries));
  while ((element = element.Next())) {
    KInt32 type;
    K_TRY(ANRecordTypeGetNumberByXmlElementName(element.Name(), &type));
    if (type < 0) return KErrorReportW(keNotSupported, u"ANSI/NIST XML file contains NOT supported record");
    const KInt32 index = hTemplate->records.count - 1;
    K_TRY(ReadRecord(element, type));
    if (index < entries.count && entries[index].type != type)
      K_TRY(Report({u"RecordCategoryCode contains different value than expected by TransactionContentSummary "
                    u"element in PackageInformationRecord"},
                   -1, element));
  }
  K_TRY(CheckContent(root));
  return ANTemplateFinishReading(hTemplate, flags);
}

KResult TransactionReader::CheckContent(KXmlElement root) const {
  const auto records = hTemplate->records.Span().subspan(1);
  const auto isSame = [](const ANContentEntry& entry, const KRef<ANRecord>& record) {
    KInt32 idc;
    return ANRecordGetIdc(record, &idc) >= 0 && entry.idc == idc && entry.type == record->recordType->number;
  };
  if (!std::ranges::equal(entries, records, isSame))
    K_TRY(BdifConformanceTestReport(&hTemplate->records[0]->conformanceTestResults,
                                    flags & AN_COLLECT_CONFORMANCE_RESULTS,
                                    {anContentField, -1, bctStructure, bctFailed, keFormat},
                                    u"Transaction content (CNT) field in Type-1 record doesn't correspond to "
                                    u"actual records in ANSI/NIST XML file",
                                    root.Name()));
  return ANContentCorrect(hTemplate);
}

}  // namespace

KResult ANTemplateReadXml(HKStream hStream, ANValidationLevel validationLevel, KUInt32 flags,
                          HANTemplate* phTemplate) {
  KRef<KBinaryReader> reader;
  KRef<KBuffer> text;
  K_TRY(KBinaryReaderCreate(hStream, KByteOrder::LittleEndian, reader.Out()));
  K_TRY(KBinaryReaderReadNewBuffer(reader, KSizeType(K_INT_MAX) + 1, false, text.Out()));
  if (text->size > KSizeType(K_INT_MAX))
    return KErrorReportW(keFormat, u"ANSI/NIST XML file is too big to parse");
  KXmlDocument document;
  const KResult result = document.Parse(text->ptr, text->size);
  if (result.code == keOutOfMemory) return result;
  const KXmlElement root = document.Root();
  if (result < 0 || !IsWithinLimits(root))
    return KErrorReportW(keFormat, u"Failed to parse ANSI/NIST XML file");
  text = nullptr;
  if (!root.IsNamed("itl:NISTBiometricInformationExchangePackage"))
    return KErrorReportW(keFormat, u"ANSI/NIST XML file's header is not as expected");
  if (!root.FirstChild())
    return KErrorReportW(keFormat,
                         u"NISTBiometricInformationExchangePackage element does NOT contain elements in the "
                         u"ANSI/NIST XML file");
  bool hasAttributes = false;
  root.ForAttributes([&](const char*, const char*) { hasAttributes = true; });
  if (!hasAttributes)
    return KErrorReportW(
        keFormat,
        u"NISTBiometricInformationExchangePackage element does NOT contain attributes in the "
        u"ANSI/NIST XML file");
  KRef<ANTemplate> read;
  K_TRY(ANTemplateCreate(validationLevel, flags, read.Out()));
  K_TRY((TransactionReader{read, flags}.Read(root)));
  *phTemplate = read.Detach();
  return 0;
}
