#include <algorithm>

#include "core/base/KFormat.h"
#include "core/object/KError.h"
#include "core/services/streams/KHash.h"
#include "standards/ansinist/pictures/ANBinaryRecord.h"
#include "standards/ansinist/xml/ANXmlTables.h"
#include "standards/ansinist/xml/ANXmlValues.h"

namespace {

class PathWriter {  // elements that a path shares with the one before it are written once
 public:
  explicit PathWriter(KXmlElement r) : root(r) {}

  KXmlElement Add(std::string_view path) {  // an empty one is the root's
    KXmlElement element = root;
    if (path.empty()) return root;
    for (KSizeType depth = 0, end = 0; end < path.npos; depth++) {
      end = path.find('/');
      const std::string_view step = path.substr(0, end);
      if (end < path.npos && depth < steps.size() && steps[depth].name == step) {
        element = steps[depth].element;
      } else {
        steps.resize(depth);
        element = element.Add(std::string(step.substr(0, step.find('['))).c_str());
        steps.push_back({std::string(step), element});
      }
      path.remove_prefix(std::min(path.size(), end + (end < path.npos)));
    }
    return element;
  }

 private:
  struct Step {
    std::string name;
    KXmlElement element;
  };
  KXmlElement root;
  std::vector<Step> steps;
};

class Writer {
 public:
  explicit Writer(const ANRecord& r) : record(r) {}
  KResult Write(KXmlElement element);

 private:
  struct Place {  // an element that is written once it holds something
    Place* above;
    const KAChar* name;
    KXmlElement element = {};

    KXmlElement Open() {
      if (!element) element = above->Open().Add(name);
      return element;
    }
  };

  KResult WriteRows(ANXmlRows rows, Place& place, KInt32 first, KInt32 last);
  KResult WriteRow(const ANXmlRow& row, Place& place, KInt32 first, KInt32 last);
  KResult WriteSubFields(const ANXmlRow& row, const ANField& field, Place& place, KInt32 first, KInt32 last);
  KResult WriteParts(const ANXmlItems& items, const ANField& field, Place& place, KInt32 first, KInt32 last);
  KResult WriteRepeated(const ANXmlRow& row, Place& place);
  KResult WriteData(KXmlElement element) const;
  KResult WriteItem(const ANXmlItems& items, KInt32 place, const std::string& text, PathWriter& to) const;
  KResult WriteItems(const ANXmlItems& items, const ANXmlTexts& texts, KXmlElement element) const;
  KResult WriteOwnFields(KXmlElement element) const;
  KResult WriteOwnField(const ANField& field, KXmlElement element) const;

  const ANRecord& record;
  std::vector<KInt32> writtenFields = {anLengthField, anIdcField};
};

KResult RefuseCount() { return KErrorReportW(keFormat, u"Item count is not as expected in subfield"); }

ANXmlTexts TextsOf(const ANField& field, KInt32 index) {
  ANXmlTexts texts;
  if (index < field.subFields.count)
    for (const KRef<KString>& item : field.subFields[index]->items) texts.emplace_back(KStringViewA(item));
  return texts;
}

KResult Writer::Write(KXmlElement element) {
  Place place{nullptr, nullptr, element};
  const ANXmlTable& table = *record.recordType->xml;
  K_TRY(WriteRows(table.rows, place, 0, K_INT_MAX));
  for (const KRef<ANField>& field : record.fields)
    if (!field->name && std::ranges::find(writtenFields, field->number) == writtenFields.end()) {
      KRef<KString> message;
      K_TRY(KStringFormatW(message.Out(), table.unknownField, record.recordType->number));
      return KErrorReportN(keInvalidOperation, message);
    }
  return 0;
}

KResult Writer::WriteRows(ANXmlRows rows, Place& place, KInt32 first, KInt32 last) {
  for (const ANXmlRow& row : rows)
    if (record.version >= row.since && record.version <= row.until && row.IsFieldOf(record) &&
        (!row.isFor || row.isFor(record)))
      K_TRY(WriteRow(row, place, std::max(first, row.firstSubField), std::min(last, row.lastSubField)));
  return 0;
}

KResult Writer::WriteRow(const ANXmlRow& row, Place& place, KInt32 first, KInt32 last) {
  if (row.refusal) return KErrorReportW(keArgumentFormat, row.refusal);
  if (row.field == anIgnored) return 0;
  if (row.isRepeated) return WriteRepeated(row, place);
  if (row.IsHolder()) {
    Place inner{&place, row.element};
    return WriteRows(row.inside, row.element ? inner : place, first, last);
  }
  if (row.field == anOwnFields) {
    const auto isOwn = [](const KRef<ANField>& field) { return bool(field->name); };
    if (std::ranges::none_of(record.fields, isOwn)) return 0;
    const bool isNamed = row.element == std::string_view("*");
    return WriteOwnFields(isNamed ? place.Open() : place.Open().Add(row.element));
  }
  const ANField* const hField = record.Find(row.field);
  if (!hField) return 0;
  writtenFields.push_back(row.field);
  if (row.IsData())
    return KBufferBytes(record.data).empty() ? KResult(0) : WriteData(place.Open().Add(row.element));
  last = std::min(last, hField->subFields.count - 1);
  return row.element ? WriteSubFields(row, *hField, place, first, last)
                     : WriteParts(row.Items(), *hField, place, first, last);
}

KResult Writer::WriteSubFields(const ANXmlRow& row, const ANField& field, Place& place, KInt32 first,
                               KInt32 last) {
  const ANXmlItems& items = row.Items();
  const ANField* const hRest = row.restField ? record.Find(row.restField) : nullptr;
  if (hRest && hRest->subFields.count > field.subFields.count) return RefuseCount();
  if (hRest) writtenFields.push_back(row.restField);
  for (KInt32 i = first; i <= last; i++) {
    ANXmlTexts texts = TextsOf(field, i);
    if (hRest) std::ranges::move(TextsOf(*hRest, i), std::back_inserter(texts));
    if (items.write) items.write(texts);
    K_TRY(WriteItems(items, texts, place.Open().Add(row.element)));
  }
  return 0;
}

// The first item of all subfields, then the second one. Empty elements keep the places of those behind them.
KResult Writer::WriteParts(const ANXmlItems& items, const ANField& field, Place& place, KInt32 first,
                           KInt32 last) {
  std::vector<ANXmlTexts> subFields;
  for (KInt32 i = first; i <= last; i++) {
    subFields.push_back(TextsOf(field, i));
    if (items.write) items.write(subFields.back());
    if (subFields.back().size() > KSizeType(items.count)) return RefuseCount();
    subFields.back().resize(KSizeType(items.count));
  }
  std::vector<bool> isWritten(KSizeType(items.count));
  for (const ANXmlItem& item : items.items) {
    const KSizeType itemPlace = KSizeType(item.place);
    if (isWritten[itemPlace]) continue;
    isWritten[itemPlace] = true;
    KSizeType count = subFields.size();
    while (count > 0 && subFields[count - 1][itemPlace].empty()) count--;
    if (count == 0) continue;
    PathWriter to(place.Open());
    for (KSizeType i = 0; i < count; i++) K_TRY(WriteItem(items, item.place, subFields[i][itemPlace], to));
  }
  return 0;
}

KResult Writer::WriteRepeated(const ANXmlRow& row, Place& place) {
  KInt32 count = 0;
  for (const ANXmlRow& inner : row.inside)
    if (const ANField* const hField = record.Find(inner.field))
      count = std::max(count, hField->subFields.count);
  for (KInt32 i = 0; i < count; i++) {
    Place inner{&place, row.element};
    K_TRY(WriteRows(row.inside, inner, i, i));
  }
  return 0;
}

KResult Writer::WriteData(KXmlElement element) const {
  KRef<KString> text;
  K_TRY(KHashBase64Encode(record.data, text.Out()));
  return element.SetText(KStringViewA(text));
}

// By the first row of the place that can say its text.
KResult Writer::WriteItem(const ANXmlItems& items, KInt32 place, const std::string& text,
                          PathWriter& to) const {
  for (const ANXmlItem& item : items.items) {
    std::string said = text;
    if (item.place != place || (!text.empty() && item.form && !item.form->write(said))) continue;
    std::string path = item.element;
    if (item.type) path += (path.empty() ? "" : "/") + std::string(item.type);
    while (item.isList && said.find('|') < said.npos) {
      K_TRY(to.Add(path).SetText(std::string_view(said).substr(0, said.find('|'))));
      said.erase(0, said.find('|') + 1);
    }
    KXmlElement element = to.Add(path);
    return said.empty() ? KResult(0) : element.SetText(said);
  }
  return KErrorReportW(keFormat, u"Datetime field has an invalid format in record in the ANSI/NIST template");
}

KResult Writer::WriteItems(const ANXmlItems& items, const ANXmlTexts& texts, KXmlElement element) const {
  const KSizeType step = items.groupItems.size(), count = KSizeType(items.count);
  if (texts.size() > count && (step == 0 || (texts.size() - count) % step != 0)) return RefuseCount();
  const bool hasLikeNamed = texts.size() > count && !items.group;  // only their order tells them apart
  PathWriter to(element);
  std::vector<bool> isWritten(texts.size());
  for (const ANXmlItem& item : items.items) {
    const KSizeType place = KSizeType(item.place);
    if (place >= texts.size() || isWritten[place]) continue;
    isWritten[place] = true;
    const bool isNeeded = !*item.element || place >= KSizeType(items.leastCount) || hasLikeNamed;
    if (!texts[place].empty() || isNeeded) K_TRY(WriteItem(items, item.place, texts[place], to));
  }
  for (KSizeType i = count; i < texts.size();) {
    KXmlElement group = items.group ? element.Add(items.group) : element;
    for (const ANXmlItem& item : items.groupItems)
      K_TRY(ANXmlAddTextElement(group, item.element, item.type, texts[i++]));
  }
  return 0;
}

KResult Writer::WriteOwnFields(KXmlElement element) const {
  PathWriter to(element);
  for (const KRef<ANField>& field : record.fields)
    if (field->name) K_TRY(WriteOwnField(*field, to.Add(KStringViewA(field->name))));
  return 0;
}
KResult Writer::WriteOwnField(const ANField& field, KXmlElement element) const {
  for (const KRef<ANSubField>& subField : field.subFields) {
    const ANTexts& items = subField->items;
    const KRef<KString> name = subField->names ? subField->names->element : KRef<KString>();
    PathWriter to(name ? element.Add(KStringViewA(name).data()) : element);
    for (KInt32 i = 0; i < items.count; i++) {
      const bool hasType = subField->names && i < subField->names->items.count;
      const std::string_view type = hasType ? KStringViewA(subField->names->items[i]) : std::string_view();
      if (type.empty() && (items.count > 1 || (!name && field.subFields.count > 1)))
        return KErrorReportW(keArgumentFormat, u"System error while serializing ANTemplate to XML");
      if (KXmlElement holder = to.Add(type); !KStringIsNullOrEmpty(items[i]))
        K_TRY(holder.SetText(KStringViewA(items[i])));
    }
  }
  return 0;
}

}  // namespace

KResult ANRecordWriteXml(HANRecord hRecord, KXmlElement parent) {
  K_NOT_NULL(hRecord);
  K_ARGUMENT(parent, parent, keArgumentNull, "is NULL");
  const ANRecordType& type = *hRecord->recordType;
  if (!type.xml) return KErrorReportW(keArgumentFormat, u"System error while serializing ANTemplate to XML");
  KRef<ANRecord> record(hRecord);
  if (hRecord->IsBinary()) K_TRY(static_cast<HANBinaryRecord>(hRecord)->GetWithFields(record.Out()));
  KXmlElement element = parent.Add(type.xmlElement);
  K_TRY(ANXmlAddTextElement(element, "biom:RecordCategoryCode", nullptr, std::to_string(type.number)));
  if (!type.IsFirst())
    K_TRY(ANXmlAddTextElement(element, "biom:ImageReferenceIdentification", "nc:IdentificationID",
                              hRecord->fields[1]->Items()[0]));
  return Writer(*record).Write(element);
}
