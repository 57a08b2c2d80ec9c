#include <algorithm>
#include <map>

#include "core/base/KFormat.h"
#include "core/services/streams/KHash.h"
#include "standards/ansinist/pictures/ANBinaryRecord.h"
#include "standards/ansinist/records/ANCharacters.h"
#include "standards/ansinist/xml/ANXmlTables.h"
#include "standards/ansinist/xml/ANXmlValues.h"

namespace {

const KAChar* LocalName(const KAChar* name) {
  const KAChar* const colon =
      std::char_traits<KAChar>::find(name, std::char_traits<KAChar>::length(name), ':');
  return colon ? colon + 1 : name;
}

constexpr KWChar noElements[] = u"Complex structure must contains at least one element";

struct Match {  // what an element is
  const ANXmlRow* row = nullptr;
  const ANXmlItem* item = nullptr;  // it holds this alone
};

// Another row of the same name may be for other versions.
Match FindRow(ANXmlRows rows, KXmlElement element, KVersion version) {
  Match found;
  for (const ANXmlRow& row : rows) {
    Match match;
    if (row.element) {
      if (element.IsNamed(row.element) || row.element == std::string_view("*")) match.row = &row;
    } else if (row.IsHolder()) {
      match = FindRow(row.inside, element, version);
    } else {
      const auto& items = row.Items().items;
      const auto item =
          std::ranges::find_if(items, [=](const auto& i) { return element.IsNamed(i.element); });
      if (item != items.end()) match = {&row, &*item};
    }
    if (match.row && version >= match.row->since && version <= match.row->until) return match;
    if (!found.row) found = match;
  }
  return found;
}

class Reader {
 public:
  Reader(HANRecord h, KUInt32 f) : hRecord(h), flags(f) {}
  KResult Read(KXmlElement element);

 private:
  struct Place {  // in an element that holds others
    bool isRepeated = false;
    std::map<KInt32, KInt32> firstSubFields = {};                      // by field
    std::map<std::pair<const ANXmlRow*, KInt32>, KInt32> counts = {};  // of the elements for an item
  };

  KResult Report(const KText& message, KXmlElement element, KInt32 fieldNumber, KInt32 level = bctValue,
                 KInt32 errorCode = 0);
  KResult Decode(std::string* pText, KXmlElement element, KInt32 fieldNumber);
  KResult ReadHead(KXmlElement element, KXmlElement* pNext);
  KResult ReadIdc(KXmlElement element);
  KResult ReadRows(ANXmlRows rows, KXmlElement element, bool isRepeated);
  KResult ReadRow(const Match& match, KXmlElement element, Place& place);
  KResult CheckVersion(const ANXmlRow& row, KXmlElement element);
  KResult ReadItem(const Match& match, KXmlElement element, Place& place);
  KResult ReadSubField(const ANXmlRow& row, KXmlElement element);
  KResult ReadItems(const ANXmlRow& row, KXmlElement element, const std::string& path, ANXmlTexts* pTexts,
                    KSizeType* pCount);
  KResult ReadGroup(const ANXmlRow& row, KXmlElement element, ANXmlTexts* pTexts);
  KResult ReadText(const ANXmlRow& row, std::span<const ANXmlItem> items, const ANXmlItem& item,
                   KXmlElement element, std::string* pText, bool* pIsRead);
  KResult AddSubField(KInt32 fieldNumber, const ANXmlTexts& texts);
  KResult ReadData(KXmlElement element);
  KResult ReadOwnField(KXmlElement element, const std::string& name);
  KResult AddOwnItems(HANSubField hSubField, KXmlElement element, const std::string& path);
  KResult Finish();

  HANRecord hRecord;
  KUInt32 flags;
  KRef<KBuffer> data;
  KListOf<KRef<ANField>> ownFields;
};

KResult Reader::Report(const KText& message, KXmlElement element, KInt32 fieldNumber, KInt32 level,
                       KInt32 errorCode) {
  const ANRecordType& type = *hRecord->recordType;
  KRef<KString> text;
  K_TRY(KStringFormatW(text.Out(), message, LocalName(element.Name()), LocalName(type.xmlElement)));
  return BdifConformanceTestReport(
      &hRecord->conformanceTestResults, flags & AN_COLLECT_CONFORMANCE_RESULTS,
      {fieldNumber, -1, level, bctFailed, errorCode ? errorCode : type.xml->errorCode}, text, element.Name());
}

// As in the traditional encoding.
KResult Reader::Decode(std::string* pText, KXmlElement element, KInt32 fieldNumber) {
  KRef<KString> text;
  bool isUtf8;
  K_TRY(ANTextFromBytes(*pText, &isUtf8, text.Out()));
  if (isUtf8) return 0;
  *pText = KStringViewA(text);
  return flags & AN_NON_STRICT_READ ? KResult(0)
                                    : Report(anNotUtf8, element, fieldNumber, bctValue, keNotSupported);
}

KResult Reader::Read(KXmlElement element) {
  KXmlElement child;
  K_TRY(ReadHead(element, &child));
  const ANXmlTable& table = *hRecord->recordType->xml;
  if (!child && table.needsElements) K_TRY(Report(noElements, element, -1));
  K_TRY(ReadRows(table.rows, child, false));
  return Finish();
}

// The elements before the fields.
KResult Reader::ReadHead(KXmlElement element, KXmlElement* pNext) {
  const KInt32 type = hRecord->recordType->number;
  KXmlElement child = element.FirstChild();
  if (!child || !child.IsNamed("biom:RecordCategoryCode")) {
    K_TRY(
        Report(u"Record does not contain RecordCategoryCode element as expected", element, -1, bctStructure));
  } else {
    const std::string text = child.Text();
    KInt32 code;
    if (text.empty())
      K_TRY(Report(u"RecordCategoryCode element does not contain value", child, -1, bctStructure));
    else if (!ANReadNumber(text, &code) || code != type)
      K_TRY(Report(u"Record's element name and RecordCategoryCode value does not correspond to each other",
                   child, -1, bctStructure));
    child = child.Next();
  }
  if (!child)
    return Report(u"Record does not contain elements after RecordCategoryCode element", element, -1,
                  bctStructure);
  if (type != anFirstType) {
    K_TRY(ReadIdc(child));
    if (child.IsNamed("biom:ImageReferenceIdentification")) child = child.Next();
  }
  *pNext = child;
  return 0;
}
KResult Reader::ReadIdc(KXmlElement element) {
  const auto report = [&](const KWChar* message) {
    return Report(message, element, anIdcField, bctStructure);
  };
  if (!element.IsNamed("biom:ImageReferenceIdentification"))
    return report(u"ImageReferenceIdentification element is not found as expected in record");
  const KXmlElement child = element.FirstChild();
  if (!child || !child.IsNamed("nc:IdentificationID"))
    return report(u"ImageReferenceIdentification's child element is not found as expected in record");
  KRef<KString> text;
  KInt32 idc;
  K_TRY(KStringCreate(child.Text(), text.Out()));
  if (!ANReadNumber(KStringViewA(text), &idc) || !ANRecordIsValidIdc(*hRecord, idc))
    return report(u"DImageReferenceIdentification element has invalid format");
  if (hRecord->flags & AN_TWO_DIGIT_IDC) K_TRY(ANRecordFormatIdc(hRecord, idc, text.Out()));
  return ANSubFieldSetItemCore(hRecord->fields[1]->subFields[0], 0, text);
}

KResult Reader::ReadRows(ANXmlRows rows, KXmlElement element, bool isRepeated) {
  Place place{isRepeated};
  for (; element; element = element.Next()) {
    const Match match = FindRow(rows, element, hRecord->version);
    K_TRY(match.row ? ReadRow(match, element, place)
                    : Report(u"Unknown element's name for field in record", element, -1));
  }
  return 0;
}

KResult Reader::ReadRow(const Match& match, KXmlElement element, Place& place) {
  const ANXmlRow& row = *match.row;
  if (!row.IsFieldOf(*hRecord))
    return Report(u"Suitable field was not found for XML element", element, row.field);
  K_TRY(CheckVersion(row, element));
  if (row.IsHolder() && !element.FirstChild())
    K_TRY(Report(noElements, element, row.field));
  else if (row.IsHolder())
    K_TRY(ReadRows(row.inside, element.FirstChild(), row.isRepeated));
  else if (row.field == anOwnFields) {
    const bool isNamed = row.element == std::string_view("*");
    const std::string path = isNamed ? std::string(element.Name()) + "/" : "";
    for (KXmlElement child = element.FirstChild(); child; child = child.Next())
      K_TRY(ReadOwnField(child, path + child.Name()));
    if (isNamed && !element.FirstChild()) K_TRY(ReadOwnField(element, element.Name()));
  } else if (row.field <= anIdcField)
    return 0;  // ignored, or the new record has it
  else if (row.IsData())
    K_TRY(ReadData(element));
  else
    K_TRY(match.item ? ReadItem(match, element, place) : ReadSubField(row, element));
  const KWChar* const fault = row.faultOf ? row.faultOf(*hRecord) : nullptr;
  return fault ? Report(fault, element, row.field, bctConsistency) : KResult(0);
}

KResult Reader::CheckVersion(const ANXmlRow& row, KXmlElement element) {
  const KVersion version = hRecord->version;
  if (version < row.since)
    return Report(u"{S} element is not supported for defined version", element, row.field);
  if (version <= row.until) return 0;
  const KVersion next = *std::ranges::upper_bound(anVersions, row.until);
  KRef<KString> message;
  K_TRY(KStringFormatW(message.Out(), u"{{S}} element is deprecated from {I}.{I} version", next.Major(),
                       next.Minor()));
  return Report(message, element, row.field);
}

// An item that stands for itself: the first element of its name is for the first subfield, and so on.
KResult Reader::ReadItem(const Match& match, KXmlElement element, Place& place) {
  const auto& [row, item] = match;
  const ANXmlItems& items = row->Items();
  HANField hField = hRecord->Find(row->field);
  const KInt32 present = hField ? hField->subFields.count : 0;
  const KInt32 first =
      place.firstSubFields.try_emplace(row->field, place.isRepeated ? present : 0).first->second;
  const KInt32 index = first + place.counts[{row, item->place}]++;
  std::string text;
  bool isRead;
  K_TRY(ReadText(*row, items.items, *item, element, &text, &isRead));
  if (text.empty() && !hField) return 0;
  if (!hField && item->misplaced) K_TRY(Report(item->misplaced, element, row->field, bctConsistency));
  for (KInt32 i = present; i <= index; i++)
    K_TRY(AddSubField(row->field, ANXmlTexts(KSizeType(items.count))));
  hField = hRecord->Find(row->field);
  return ANSubFieldSetItemCore(hField->subFields[index], item->place, text);
}

KResult Reader::ReadSubField(const ANXmlRow& row, KXmlElement element) {
  const ANXmlItems& items = row.Items();
  ANXmlTexts texts(KSizeType(items.count));
  KSizeType count = 0;
  if (!*items.items[0].element) {
    bool isRead;
    K_TRY(ReadText(row, items.items, items.items[0], element, &texts[0], &isRead));
    if (!isRead) return 0;
    count = 1;
  } else
    K_TRY(ReadItems(row, element, "", &texts, &count));
  texts.resize(std::max(count, KSizeType(items.leastCount)));
  if (items.read) items.read(texts);
  if (row.restField && texts.size() > KSizeType(items.count)) {
    const auto rest = texts.begin() + items.count;
    K_TRY(AddSubField(row.restField, {rest, texts.end()}));
    texts.erase(rest, texts.end());
  }
  return AddSubField(row.field, texts);
}

// `pCount` gets the number of the last item that is there.
KResult Reader::ReadItems(const ANXmlRow& row, KXmlElement element, const std::string& path,
                          ANXmlTexts* pTexts, KSizeType* pCount) {
  const ANXmlItems& items = row.Items();
  for (KXmlElement child = element.FirstChild(); child; child = child.Next()) {
    const std::string name = path + child.Name();
    const auto isHere = [&](const ANXmlItem& item) { return KXmlAreAlike(name, item.element); };
    const auto isWithin = [&](const ANXmlItem& item) {
      const std::string_view whole = item.element;
      return whole.size() > name.size() && whole[name.size()] == '/' &&
             KXmlAreAlike(whole.substr(0, name.size()), name);
    };
    const auto item = std::ranges::find_if(items.items, isHere);
    const bool isItem = item != items.items.end();
    const KSizeType place = isItem ? KSizeType(item->place) : 0;
    const KAChar* const group = items.group                ? items.group
                                : items.groupItems.empty() ? ""
                                                           : items.groupItems[0].element;
    if (KXmlAreAlike(name, group) && (!isItem || *pCount > place)) {
      K_TRY(ReadGroup(row, child, pTexts));
      *pCount = pTexts->size();
    } else if (isItem) {
      bool isRead;
      if (!(*pTexts)[place].empty())
        K_TRY(Report(u"Element contains more primitive elements than expected", child, row.field));
      K_TRY(ReadText(row, items.items, *item, child, &(*pTexts)[place], &isRead));
      *pCount = std::max(*pCount, place + 1);
    } else if (std::ranges::any_of(items.items, isWithin))
      K_TRY(ReadItems(row, child, name + "/", pTexts, pCount));
    else
      K_TRY(Report(u"Element's name for item is not as expected", child, row.field));
  }
  return 0;
}

KResult Reader::ReadGroup(const ANXmlRow& row, KXmlElement element, ANXmlTexts* pTexts) {
  const ANXmlItems& items = row.Items();
  KXmlElement child = items.group ? element.FirstChild() : element;
  for (const ANXmlItem& item : items.groupItems) {
    std::string text;
    bool isRead;
    if (child && child.IsNamed(item.element))
      K_TRY(ReadText(row, {&item, 1}, item, child, &text, &isRead));
    else
      K_TRY(Report(!child           ? u"Vertex element has invalid coordinate elements count"
                   : item.misplaced ? item.misplaced
                                    : u"Element's name for item is not as expected",
                   child ? child : element, row.field));
    pTexts->push_back(text);
    if (child && items.group) child = child.Next();
  }
  return child && items.group
             ? Report(u"Vertex element has invalid coordinate elements count", element, row.field)
             : KResult(0);
}

// Other items for the same place may have another type.
KResult Reader::ReadText(const ANXmlRow& row, std::span<const ANXmlItem> items, const ANXmlItem& item,
                         KXmlElement element, std::string* pText, bool* pIsRead) {
  const ANXmlItem* pItem = &item;
  if (item.isList) {
    for (KXmlElement part = element.FirstChild(); part; part = part.Next()) {
      if (!part.IsNamed(item.type))
        K_TRY(Report(u"List element's name for item's type is not as expected in {S} complex element", part,
                     row.field));
      else
        *pText += (pText->empty() ? "" : "|") + part.Text();
    }
    *pIsRead = true;
    return Decode(pText, element, row.field);
  }
  if (const KXmlElement type = item.type ? element.FirstChild() : KXmlElement())
    for (const ANXmlItem& other : items)
      if (other.place == item.place && other.type && type.IsNamed(other.type)) {
        pItem = &other;
        break;
      }
  KRef<KString> text;
  KBoolean isRead;
  const KWChar* fault;
  K_TRY(ANXmlTryGetElementValue(element, element.Name(), pItem->type, text.Out(), &isRead, &fault));
  *pText = KStringViewA(text);
  K_TRY(Decode(pText, element, row.field));
  if (isRead && pItem->form) fault = pItem->form->read(*pText);
  *pIsRead = !fault || (pItem->form && pItem->form->isKept);
  if (!fault) return 0;
  pText->clear();
  return Report(fault, element, row.field);
}

KResult Reader::AddSubField(KInt32 fieldNumber, const ANXmlTexts& texts) {
  KRef<ANSubField> subField;
  ANTexts items;
  for (const std::string& text : texts) {
    KRef<KString> item;
    K_TRY(KStringCreate(text, item.Out()));
    K_TRY(items.Add(item));
  }
  KRef<ANField> field(hRecord->Find(fieldNumber));
  if (!field) {
    K_TRY(ANRecordAddField(hRecord, fieldNumber, nullptr, nullptr, field.Out()));
    return ANSubFieldExchangeItems(field->subFields[0], items);
  }
  K_TRY(ANSubFieldCreate(nullptr, subField.Out()));
  K_TRY(ANSubFieldExchangeItems(subField, items));
  return ANFieldInsertSubFieldCore(field, field->subFields.count, subField);
}

KResult Reader::ReadData(KXmlElement element) {
  const KResult result = KHashBase64Decode(element.Text(), data.Out());
  if (result >= 0 || result.code == keOutOfMemory) return result;
  return Report(u"Failed to decode image data from base-64 format", element, anDataField);
}

// ---- What users have defined ----
//
// An element is a field, those within it are its subfields, and what holds text in them are the items.

KResult Reader::ReadOwnField(KXmlElement element, const std::string& name) {
  KRange range{};
  const KResult rangeCount =
      ANRecordTypeGetUserDefinedFieldRanges(hRecord->recordType, hRecord->version, &range, 1);
  K_TRY(rangeCount);
  const KInt32 number = range.from + ownFields.count;
  if (rangeCount == 0 || number > range.to)
    return Report(u"Suitable field was not found for XML element", element, -1);
  KRef<ANField> field;
  K_TRY(KCreate(field.Out()));
  field->number = number;
  K_TRY(KStringCreate(name, field->name.Out()));
  K_TRY(ANRecordFormatHeader(hRecord, number, field->header.Out()));
  KXmlElement child = element.FirstChild();
  do {
    KRef<ANSubField> subField;
    K_TRY(KCreate(subField.Out()));
    if (child) {
      subField->names = std::make_unique<ANSubFieldNames>();
      K_TRY(KStringCreate(child.Name(), subField->names->element.Out()));
    }
    K_TRY(AddOwnItems(subField, child ? child : element, ""));
    K_TRY(ANFieldInsertSubFieldCore(field, field->subFields.count, subField));
    if (child) child = child.Next();
  } while (child);
  return ownFields.Add(field);
}

KResult Reader::AddOwnItems(HANSubField hSubField, KXmlElement element, const std::string& path) {
  KXmlElement child = element.FirstChild();
  if (!child) {
    std::string text = element.Text();
    K_TRY(Decode(&text, element, -1));
    K_TRY(ANSubFieldInsertItemCore(hSubField, hSubField->items.count, text));
    if (path.empty()) return 0;
    ANTexts& names = hSubField->names->items;
    K_TRY(names.SetCount(hSubField->items.count));
    return KStringCreate(path, names.end()[-1].Out());
  }
  std::map<std::string, KInt32> counts;
  for (; child; child = child.Next()) {
    std::string step = child.Name();
    if (const KInt32 count = ++counts[step]; count > 1) step += "[" + std::to_string(count) + "]";
    K_TRY(AddOwnItems(hSubField, child, path.empty() ? step : path + "/" + step));
  }
  return 0;
}

KResult Reader::Finish() {
  if (hRecord->IsBinary())
    K_TRY(static_cast<HANBinaryRecord>(hRecord)->ReadTexts(data, flags));
  else if (data)
    K_TRY(ANRecordSetData(hRecord, data));
  if (ownFields.count == 0) return 0;
  const KInt32 first = KInt32(std::ranges::count_if(
      hRecord->fields, [&](const KRef<ANField>& field) { return field->number < ownFields[0]->number; }));
  for (KInt32 i = 0; i < ownFields.count; i++) K_TRY(ANRecordJoinField(hRecord, first + i, ownFields[i]));
  return 0;
}

}  // namespace

KResult ANRecordReadXml(HANRecord hRecord, KXmlElement element, KUInt32 flags) {
  K_NOT_NULL(hRecord);
  K_ARGUMENT(element, element, keArgumentNull, "is NULL");
  if (!hRecord->recordType->xml)
    return KErrorReportW(keNotSupported, u"ANSI/NIST XML file contains NOT supported record");
  return Reader(hRecord, flags).Read(element);
}
