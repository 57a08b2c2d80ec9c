#include "standards/ansinist/ANCheck.h"

#include <algorithm>

#include "core/base/KFormat.h"

KResult ANCheck::Report(KInt32 fieldNumber, KInt32 index, const KText& message, KInt32 level,
                        KInt32 errorCode) const {
  return BdifConformanceTestReport(&hRecord->conformanceTestResults, flags & AN_COLLECT_CONFORMANCE_RESULTS,
                                   {fieldNumber, index, level, bctFailed, errorCode}, message);
}

KResult ANCheck::Run() const {
  hRecord->isValidated = false;
  K_TRY(CheckMandatoryFields());
  for (const KRef<ANField>& field : hRecord->fields) K_TRY(CheckField(field));
  K_TRY(hRecord->CheckConsistency(*this));
  const auto& results = hRecord->conformanceTestResults;
  hRecord->isValidated =
      !(flags & AN_COLLECT_CONFORMANCE_RESULTS) ||
      std::ranges::all_of(results, [](const auto& test) { return test.result == bctRemark; });
  return 0;
}

KResult ANCheck::CheckMandatoryFields() const {
  for (const ANFieldInfo& info : hRecord->recordType->table->fields) {
    if (!info.isMandatory || hRecord->version < info.since || hRecord->Find(info.number)) continue;
    K_TRY(IsMending()
              ? ANRecordAddField(hRecord, info.number, nullptr)
              : Report(info.number, -1, u"Mandatory field not found in a record", bctValue, keArgument));
  }
  return 0;
}

KResult ANCheck::CheckField(HANField hField) const {
  const ANRecordType& type = *hRecord->recordType;
  const KVersion version = hRecord->version;
  const KInt32 number = hField->number;
  if (number > type.GetMaxFieldNumber(version))
    return Report(number, -1, u"Field with a number greater than maximal allowed value in a record",
                  bctConsistency);
  if (type.IsUserDefinedField(version, number)) return 0;
  if (!type.IsStandardField(version, number))
    return Report(number, -1, u"Unknown field in a record for specified version", bctConsistency);
  const ANFieldInfo* const info = type.FindField(number);
  if (!info || !info->layout) return 0;
  const ANLayout& layout = *info->layout;
  const auto& subFields = hField->subFields;
  if (layout.tooMany && subFields.count > layout.limit(version)) K_TRY(Report(number, -1, layout.tooMany));
  for (KInt32 i = 0; i < subFields.count; i++) K_TRY(CheckSubField(layout, number, i, subFields[i]));
  return 0;
}

KResult ANCheck::CheckSubField(const ANLayout& layout, KInt32 fieldNumber, KInt32 index,
                               HANSubField hSubField) const {
  const auto report = [&](const KWChar* fault) {
    KRef<KString> message;
    K_TRY(KStringFormatW(message.Out(), layout.frame, fault));
    return Report(fieldNumber, index, message);
  };
  const ANTexts& texts = hSubField->items;
  if (texts.count < layout.leastItems || texts.count > KInt32(layout.items.size()))
    return report(layout.badCount);

  KList values(*layout.value);
  K_TRY(KListSetCount(&values, 1));
  const bool canMend = IsMending() && layout.mend;
  bool isWrong = false;
  for (KInt32 i = 0; i < texts.count; i++) {
    const ANItem& item = layout.items[KSizeType(i)];
    if (item.read(texts[i], values.items)) continue;
    if (!canMend || !KStringIsNullOrEmpty(texts[i])) return report(item.badFormat);
    isWrong = true;
  }
  if (canMend && (isWrong || (layout.faultOf && layout.faultOf(values.items, hRecord->version)))) {
    ANTexts mended;
    layout.mend(values.items, hRecord->version);
    K_TRY(layout.Write(values.items, &mended));
    K_TRY(ANSubFieldExchangeItems(hSubField, mended));
  }
  const KWChar* const fault = layout.faultOf ? layout.faultOf(values.items, hRecord->version) : nullptr;
  return fault ? report(fault) : KResult(0);
}
