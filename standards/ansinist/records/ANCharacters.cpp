#include "standards/ansinist/records/ANCharacters.h"

#include <algorithm>

#include "core/base/KEncoding.h"
#include "core/base/KStringBuilder.h"
#include "standards/ansinist/records/ANTemplate.h"
#include "standards/ansinist/records/ANType1Record.h"

namespace {

constexpr KAChar switchBegin = 2, switchEnd = 3;
constexpr KInt32 charsetField = 15, utf8Index = 3;

constexpr KInt32 textFields[] = {4, 20, 902, 904, 993, 998};  // of the standard, in all types
bool IsTextField(const ANRecord& record, KInt32 number) {
  const ANRecordType& type = *record.recordType;
  const auto isWithin = [number](const KRange& range) { return number >= range.from && number <= range.to; };
  return type.IsUserDefinedField(record.version, number) ||
         std::ranges::find(textFields, number) != std::end(textFields) ||
         std::ranges::any_of(type.textFields, isWithin);
}

bool IsBeyondAscii(KAChar c) { return KUInt8(c) >= 0x80; }

bool IsInDirectory(const ANRecord* hType1Record, KInt32 charsetIndex) {
  const ANField* const hField = hType1Record ? hType1Record->Find(charsetField) : nullptr;
  return hField && std::ranges::any_of(hField->subFields, [charsetIndex](const KRef<ANSubField>& subField) {
           KInt32 index;
           return ANReadNumber(KStringViewA(subField->items[0]), &index) && index == charsetIndex;
         });
}

struct Fault {
  const KWChar *strict, *lenient;
};
constexpr Fault beyondAscii{u"Non-ASCII character in an item in a record",
                            u"An item contains non-ASCII character"},
    notForField{u"Change of charset in not available for a field in a record",
                u"An item contains change of charset that is not available for the field"},
    badSwitch{u"Invalid change of charset in an item in a record",
              u"An item contains invalid change of charset"},
    unknownCharset{u"Unknown charsets index in an item in a record",
                   u"An item contains unknown charset index"},
    notInDirectory{u"Charsets index not available in DCS field of Type-1 record used in an item in a record",
                   u"An item contains charset index than is not available in DCS field of Type-1 record"};

// What is wrong with a text that switches, from its first switch on; or NULL.
const Fault* FaultOfSwitches(std::string_view text, const ANRecord& record, const ANRecord* hType1Record) {
  constexpr KSizeType headSize = 5;  // "\2=003"
  for (KSizeType i; (i = text.find(switchBegin)) != text.npos;) {
    text.remove_prefix(i);
    KUInt32 index;
    const KSizeType end = text.find(switchEnd);
    if (end == text.npos || end < headSize || text[1] != '=' || !ANReadNumber(text.substr(2, 3), &index))
      return &badSwitch;
    if (record.version <= an40 && !ANCharsetIsKnown(KInt32(index), record.version)) return &unknownCharset;
    if (!IsInDirectory(hType1Record, KInt32(index))) return &notInDirectory;
    text.remove_prefix(end);
  }
  return nullptr;
}

bool IsUtf8(std::string_view bytes) {
  if (std::ranges::none_of(bytes, IsBeyondAscii)) return true;
  KInt32 length;
  KSizeType used = 0;
  return KEncodingGetCharsW(KEncoding::Utf8, bytes.data(), bytes.size(), kefLast, &used, nullptr, 0,
                            &length) >= 0 &&
         used == bytes.size();
}

}  // namespace

KResult ANTextFromBytes(std::string_view bytes, bool* pIsUtf8, HKString* phText) {
  *pIsUtf8 = IsUtf8(bytes);
  if (*pIsUtf8) return KStringCreate(bytes, phText);
  KStringBuilder text;
  KWChar* room;
  K_TRY(text.Extend(bytes.size(), &room));
  for (const KAChar c : bytes) *room++ = KUInt8(c);
  return text.ToString(phText);
}

KResult ANCheckCharacters(const ANCheck& check) {
  const ANRecord& record = *check.hRecord;
  if (record.recordType->IsFirst() || record.IsBinary()) return 0;
  const bool isStandard = record.validationLevel == ANValidationLevel::Standard;
  const KRef<ANTemplate> transaction = record.Owner();
  const ANRecord* const hType1Record =
      transaction ? static_cast<HANRecord>(transaction->records[0]) : nullptr;
  const auto findFault = [&](std::string_view text, KInt32 number) -> const Fault* {
    const bool switches = isStandard && text.find(switchBegin) != text.npos;
    if (!switches && std::ranges::none_of(text, IsBeyondAscii)) return nullptr;
    if (!IsTextField(record, number)) return switches ? &notForField : &beyondAscii;
    return switches ? FaultOfSwitches(text, record, hType1Record) : nullptr;
  };
  for (const KRef<ANField>& field : record.fields)
    for (KInt32 i = 0; i < field->subFields.count; i++)
      for (const KRef<KString>& item : field->subFields[i]->items)
        if (const Fault* const fault = findFault(KStringViewA(item), field->number))
          K_TRY(check.Report(field->number, i, check.IsMending() ? fault->lenient : fault->strict, bctValue,
                             check.IsMending() ? keInvalidOperation : keFormat));
  return 0;
}

static bool HasCharactersBeyondAscii(const ANRecord& record) {
  for (const KRef<ANField>& field : record.fields)
    for (const KRef<ANSubField>& subField : field->subFields)
      for (const KRef<KString>& item : subField->items)
        if (std::ranges::any_of(KStringViewA(item), IsBeyondAscii)) return true;
  return false;
}

KResult ANTemplateAddUtf8Charset(HANTemplate hTemplate) {
  const HANRecord hFirst = hTemplate->records[0];
  const HANField hField = hFirst->Find(charsetField);
  const bool isTold = hField && (hTemplate->version >= an50 || IsInDirectory(hFirst, utf8Index));
  if (isTold || !ANCharsetIsKnown(utf8Index, hTemplate->version)) return 0;
  if (std::ranges::none_of(hTemplate->records,
                           [](const auto& record) { return HasCharactersBeyondAscii(*record); }))
    return 0;
  KRef<ANSubField> charset;
  K_TRY(ANSubFieldCreate("003", charset.Out()));
  K_TRY(ANSubFieldInsertItemCore(charset, 1, "UTF-8"));
  if (hField) {  // behind those with lower indexes
    const auto isBefore = [](const KRef<ANSubField>& other) {
      KInt32 index;
      return ANReadNumber(KStringViewA(other->items[0]), &index) && index < utf8Index;
    };
    return ANFieldInsertSubFieldCore(hField, KInt32(std::ranges::count_if(hField->subFields, isBefore)),
                                     charset);
  }
  KRef<ANField> field;
  K_TRY(ANRecordAddField(hFirst, charsetField, nullptr, nullptr, field.Out()));
  return ANSubFieldExchangeItems(field->subFields[0], charset->items);
}
