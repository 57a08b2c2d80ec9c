#include "standards/iso/common/BdifConformanceTest.h"

#include "core/base/KFormat.h"
#include "core/object/KError.h"

static constexpr KMember fields[] = {
    KFieldOf<&BdifConformanceTest::fieldIndex>(u"FieldIndex"),
    KFieldOf<&BdifConformanceTest::fieldName>(u"FieldName"),
    KFieldOf<&BdifConformanceTest::level>(u"Level"),
    KFieldOf<&BdifConformanceTest::result>(u"Result"),
    KFieldOf<&BdifConformanceTest::resultMessage>(u"ResultMessage"),
};
K_STRUCT_TYPE(BdifConformanceTest, .fields = fields)

KResult BdifConformanceTestAdd(KListOf<BdifConformanceTest>* pResults, KInt32 fieldNumber, KInt32 index,
                               const BdifConformanceTest& test) {
  K_NOT_NULL(pResults);
  BdifConformanceTest added = test;
  if (KStringIsNullOrEmpty(added.fieldName) && fieldNumber != -1 && index != -1)
    K_TRY(KStringFormatW(added.fieldName.Out(), fieldNumber > 999 ? u"{I:D4}[{I:D2}]" : u"{I:D3}[{I:D2}]",
                         fieldNumber, index));
  K_TRY(pResults->Add(added));
  return test.result == bctFatal ? KResult(keFailed) : KResult(0);
}

KResult BdifConformanceTestReport(KListOf<BdifConformanceTest>* pResults, KBoolean collect,
                                  const BdifFinding& finding, const KText& message, const KText& fieldName,
                                  const KText& text) {
  if (!collect) return KErrorReportN(finding.errorCode, message, fieldName);
  BdifConformanceTest test;
  K_TRY(KStringGet(text, test.text.Out()));
  K_TRY(KStringGet(fieldName, test.fieldName.Out()));
  K_TRY(KStringGet(message, test.resultMessage.Out()));
  test.fieldIndex = finding.fieldNumber;
  test.level = finding.level;
  test.result = finding.result;
  return BdifConformanceTestAdd(pResults, finding.fieldNumber, finding.index, test);
}
