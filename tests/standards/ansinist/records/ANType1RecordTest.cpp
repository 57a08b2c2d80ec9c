#include "standards/ansinist/records/ANType1Record.h"

#include "tests/standards/KTestDamage.h"
#include "tests/standards/ansinist/ANTestBytes.h"

namespace {

std::string Transaction(const std::string& version, std::vector<ANTestField> more = {}) {
  std::vector<ANTestField> fields = {{2, version}, {3, "1/1;2/0"}, {4, "CRM"},    {5, "20240229"}, {7, "DAI"},
                                     {8, "ORI"},   {9, "T-1"},     {11, "00.00"}, {12, "00.00"}};
  for (ANTestField& field : more) {
    const auto same = std::ranges::find(fields, field.number, &ANTestField::number);
    same == fields.end() ? fields.push_back(field) : void(same->text = field.text);
  }
  return ANTestRecord(1, fields) + ANTestRecord(2, {{2, "0"}, {3, "free text"}});
}

KRef<ANTemplate> Read(const std::string& bytes) {
  KRef<ANTemplate> transaction;
  EXPECT_PRED_FORMAT1(KTestSucceeded, ANTestRead(bytes, 0, transaction.Out(), ANValidationLevel::Standard));
  return transaction;
}
HANType1Record First(HANTemplate hTemplate) {
  return static_cast<HANType1Record>(static_cast<HANRecord>(hTemplate->records[0]));
}

}  // namespace

TEST(ANType1RecordTest, ValuesAreReadFromTheTextsAndWrittenToThem) {
  const KRef<ANTemplate> transaction = Read(Transaction("0501"));
  const HANType1Record hRecord = First(transaction);
  EXPECT_TRUE(transaction->isValidated);
  KDateTime date;
  KInt32 priority;
  K_OK(ANType1RecordGetDate(hRecord, &date));
  EXPECT_EQ(date, KDateTime(638447616000000000));
  K_OK(ANType1RecordGetPriority(hRecord, &priority));
  EXPECT_EQ(priority, 0);

  K_OK(ANType1RecordSetPriority(hRecord, 9));
  EXPECT_EQ(ANTestText(hRecord, 6), "9");
  EXPECT_FALSE(transaction->isValidated);
  K_OK(ANType1RecordSetPriority(hRecord, 0));
  EXPECT_EQ(ANTestText(hRecord, 6), "none");
  K_FAILS("-12 value is out of range (value)", ANType1RecordSetPriority(hRecord, 10));
  K_OK(ANType1RecordSetGmt(hRecord, date));
  EXPECT_EQ(ANTestText(hRecord, 14), "20240229000000Z");
  K_FAILS("-13 hValue format is invalid (hValue)", ANType1RecordSetTransactionType(hRecord, ""));

  K_OK(ANType1RecordSetNativeScanningResolution(hRecord, 19694));
  EXPECT_EQ(ANTestText(hRecord, 11), "19.69");
  K_OK(ANType1RecordSetNativeScanningResolution(hRecord, 19695));
  EXPECT_EQ(ANTestText(hRecord, 11), "19.70");
  K_OK(ANType1RecordSetNativeScanningResolution(hRecord, 0));
  EXPECT_EQ(ANTestText(hRecord, 11), "00.00");

  ANDomain domain;
  KBoolean hasValue;
  K_OK(ANType1RecordGetDomain(hRecord, &domain, &hasValue));
  EXPECT_FALSE(hasValue);
  K_FAILS("-10 Value pValue points to is invalid (pValue)", ANType1RecordSetDomain(hRecord, &domain));
  K_OK(KStringCreate(u"NORAM", domain.name.Out()));
  K_OK(ANType1RecordSetDomain(hRecord, &domain));
  K_OK(ANType1RecordGetDomain(hRecord, &domain, &hasValue));
  EXPECT_EQ(KTestText(domain.name), "NORAM");
  KRef<KString> name;
  K_OK(ANType1RecordGetDomainName(hRecord, name.Out()));
  EXPECT_EQ(KTestText(name), "NORAM");
  K_OK(ANType1RecordSetGeographicNameSet(hRecord, ANCountryCodeSet::Genc));
  EXPECT_EQ(ANTestText(hRecord, 18), "GENC");
  K_FAILS("-6 The standard field is read-only", ANFieldSetValue(hRecord->Find(18), "ISO"));

  const std::string saved = ANTestSaved(transaction);
  EXPECT_EQ(ANTestSaved(Read(saved)), saved);
}

TEST(ANType1RecordTest, CharsetsStandInOrderOnce) {
  const KRef<ANTemplate> transaction = Read(Transaction("0400"));
  const HANType1Record hRecord = First(transaction);
  ANCharset utf8{3}, unicode{2}, own{200};
  K_OK(KStringCreate(u"UTF-8", utf8.name.Out()));
  K_OK(KStringCreate(u"UNICODE", unicode.name.Out()));
  K_OK(KStringCreate(u"1.0", own.version.Out()));
  KInt32 index;
  K_OK(ANType1RecordAddCharsetEx(hRecord, &own));
  K_OK(ANType1RecordAddCharsetEx(hRecord, &unicode, &index));
  EXPECT_EQ(index, 0);
  K_OK(ANType1RecordAddCharsetEx(hRecord, &utf8, &index));
  EXPECT_EQ(index, 1);
  EXPECT_EQ(ANTestText(hRecord, 15), "2/UNICODE;3/UTF-8;200//1.0");
  K_FAILS("-7 Charset with the same index already exists in the Type-1 record",
          ANType1RecordAddCharsetEx(hRecord, &utf8));
  K_FAILS(
      "-7 Can not change version of the Type-1 record because DCS subfield standard charset index value is "
      "invalid in the specified version",
      ANTemplateSetVersion(transaction, an30));
  K_OK(ANType1RecordRemoveCharsetAt(hRecord, 2));
  K_OK(ANType1RecordRemoveCharsetAt(hRecord, 1));
  K_OK(ANTemplateSetVersion(transaction, an50));
  EXPECT_EQ(ANTestText(hRecord, 15), "2/UTF-16");
  K_FAILS("-12 Type-1 record already contains maximal allowed character encodings count",
          ANType1RecordAddCharsetEx(hRecord, &own));
  K_OK(ANType1RecordClearCharsets(hRecord));
  EXPECT_EQ(ANTestText(hRecord, 15), "none");
}

TEST(ANType1RecordTest, TellsWhatIsWrongAndMendsWhatItCan) {
  struct Case {
    const char* version;
    ANTestField field;
    const char* error;
    const char* mended;  // NULL: it can't be
  };
  const Case cases[] = {
      {"0400", {4, "ABCDE"}, "-29 TOT field has an invalid format in Type-1 record", "ABCD"},
      {"0500", {4, ""}, "-29 TOT field has an invalid format in Type-1 record", "XXX"},
      {"0500", {5, ""}, "-29 DAT field has an invalid format in Type-1 record", "00010101"},
      {"0500", {5, "20230229"}, "-29 DAT field has an invalid format in Type-1 record", nullptr},
      {"0200", {6, "5"}, "-29 PRY field has invalid value in Type-1 record", nullptr},
      {"0500",
       {15, "2/UNICODE"},
       "-29 Subfield of DCS field contains standard charset with a wrong name for defined charset index in "
       "Type-1 record",
       "2/UTF-16"},
      {"0500",
       {16, "a/b"},
       "-29 Subfield of Application Profile Specifications (APS) field has an invalid format in Type-1 "
       "record",
       nullptr},
      {"0500", {18, "ISO"}, "-29 Unknown field in a record for specified version", "ISO"},  // in 5.1
      {"0500",
       {11, "19.69"},
       "-29 Native scanning resolution (NSR) and Nominal transmitting resolution (NTR) field values are "
       "neither "
       "both zero nor non-zero in Type-1 record",
       "00.00"},
  };
  for (const auto& [version, field, error, mended] : cases) {
    const std::string bytes = Transaction(version, {field});
    KRef<ANTemplate> transaction, collected;
    AN_FAILS(error, ANTestRead(bytes, 0, transaction.Out(), ANValidationLevel::Standard));
    K_OK(ANTestRead(bytes, AN_COLLECT_CONFORMANCE_RESULTS, collected.Out(), ANValidationLevel::Standard));
    ASSERT_GT(First(collected)->conformanceTestResults.count, 0) << error;
    EXPECT_EQ("-29 " + KTestText(First(collected)->conformanceTestResults[0].resultMessage), error);
    EXPECT_FALSE(collected->isValidated);
    K_OK(ANTestRead(bytes, AN_MARK_NOT_VALIDATED, collected.Out(), ANValidationLevel::Standard));
    EXPECT_FALSE(collected->isValidated);
    EXPECT_EQ(First(collected)->conformanceTestResults.count, 0);
    const KResult result =
        ANTestRead(bytes, AN_NON_STRICT_READ, transaction.Out(), ANValidationLevel::Standard);
    EXPECT_EQ(result >= 0, mended != nullptr) << error << KTestLastError();
    if (result >= 0 && mended) EXPECT_EQ(ANTestText(First(transaction), field.number), mended);
  }
}

// What is valid can be saved, and what was saved can be read.
TEST(ANType1RecordTest, SurvivesDamageAtLevelStandard) {
  const std::string whole = Transaction("0501", {{6, "1"},
                                                 {13, "a/b"},
                                                 {14, "20240229000000Z"},
                                                 {15, "3/UTF-8"},
                                                 {16, "a/b/c"},
                                                 {17, "a/b"},
                                                 {18, "ISO"}});
  Read(whole);
  KTestDamage damage({whole.begin(), whole.end()});
  constexpr KUInt32 modes[] = {0, AN_NON_STRICT_READ, AN_COLLECT_CONFORMANCE_RESULTS};
  for (KInt32 i = 0; i < 3000; i++) {
    const std::vector<KUInt8> bytes = damage.Next();
    KRef<ANTemplate> transaction;
    KRef<KBuffer> saved;
    const std::string text(bytes.begin(), bytes.end());
    if (ANTestRead(text, modes[i % 3], transaction.Out(), ANValidationLevel::Standard) < 0) continue;
    const bool isSaved = KObjectSaveToMemoryN(transaction, 0, saved.Out()) >= 0;
    EXPECT_TRUE(isSaved || !transaction->isValidated);
    if (isSaved) Read(ANTestSaved(transaction));
  }
}
