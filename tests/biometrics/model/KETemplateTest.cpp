/*
 * Builds an iris template from two records, checks its bytes, then sends it through a KTemplate
 * that is saved and loaded again. The expected bytes are joined from the separately saved records,
 * so the order of adding is checked too.
 */
#include "biometrics/model/KETemplate.h"

#include "biometrics/model/KTemplate.h"
#include "tests/biometrics/model/IrisRecords.h"
#include "tests/biometrics/model/StoredTemplates.h"

TEST(KETemplateTest, HoldsBothEyes) {
  KRef<KETemplate> eyes;
  K_OK(KETemplateCreateEx(0, eyes.Out()));
  const KRef<KERecord> records[] = {NewIrisRecord(false), NewIrisRecord(true)};
  for (const KRef<KERecord>& record : records) K_OK(KETemplateAddRecordEx(eyes, record));
  const Bytes expected = Join("KET", {Save(records[0]), Save(records[1])});
  EXPECT_EQ(Save(eyes), expected);

  KRef<KTemplate> person;
  K_OK(KTemplateCreateEx(0, person.Out()));
  K_OK(KTemplateSetIrises(person, eyes));
  KRef<KETemplate> irises;
  Bytes bytes = Save(person);
  const KRef<KTemplate> loaded = LoadWith(KTemplateCreateFromMemory, bytes, KFR_DECODE_ON_DEMAND);
  std::ranges::fill(bytes, KUInt8(0));  // the template has its own
  K_OK(KTemplateGetIrises(loaded, irises.Out()));
  EXPECT_EQ(Save(irises), expected);

  // The bytes of one record, with no template around them, load as a KTemplate whose irises hold
  // just that record.
  const KRef<KTemplate> single = LoadWith(KTemplateCreateFromMemory, Save(records[1]));
  K_OK(KTemplateGetIrises(single, irises.Out()));
  EXPECT_EQ(irises->records.count, 1);
  const Bytes fingers = Join("KET", {storedFinger});
  K_FAILS("-29 KETemplate record is not a KERecord",
          KETemplateCreateFromMemory(fingers.data(), fingers.size(), 0, nullptr, irises.Out()));
}
