#include "standards/ansinist/records/ANNewFields.h"

#include <algorithm>

KResult ANNewFields::Add(KInt32 number, ANTexts& texts) {
  KRef<ANSubField> subField;
  K_TRY(KCreate(subField.Out()));
  K_TRY(ANSubFieldExchangeItems(subField, texts));
  if (fields.empty() || fields.back()->number != number) {
    KRef<ANField> field;
    K_TRY(KCreate(field.Out()));
    field->number = number;
    K_TRY(ANRecordFormatHeader(hRecord, number, field->header.Out()));
    fields.push_back(field);
  }
  const KRef<ANField>& field = fields.back();
  return ANFieldInsertSubFieldCore(field, field->subFields.count, subField);
}
KResult ANNewFields::Add(KInt32 number, const ANLayout& layout, const void* pValue) {
  ANTexts texts;
  K_TRY(layout.Write(pValue, &texts));
  return Add(number, texts);
}

bool ANNewFields::IsDropped(const ANField& field) const {
  return std::ranges::any_of(dropped, [&](const Numbers& numbers) {
    return field.number >= numbers.first && field.number <= numbers.last;
  });
}

// What can fail is tried first: room in the list, and the record's length.
KResult ANNewFields::Exchange() {
  constexpr KInt64 maxDigits = 10;
  auto& present = hRecord->fields;
  KInt64 size = hRecord->size + maxDigits;
  for (const KRef<ANField>& field : fields) size += field->Length();
  if (size > K_INT_MAX) return KErrorReportW(keOverflow);
  K_TRY(KListEnsureFree(&present, KInt32(fields.size())));
  K_TRY(ANRecordBeginUpdate(hRecord));
  KResult result = 0;
  for (KInt32 i = present.count; i-- > 0;)
    if (IsDropped(*present[i])) KKeepFirst(result, ANRecordRemoveFieldInternal(hRecord, i));
  for (const KRef<ANField>& field : fields) {
    const auto isBefore = [&](const KRef<ANField>& other) { return other->number < field->number; };
    KKeepFirst(result, ANRecordJoinField(hRecord, KInt32(std::ranges::count_if(present, isBefore)), field));
  }
  fields.clear();
  KKeepFirst(result, ANRecordEndUpdate(hRecord));
  return result;
}
