/*
 * Checks how several records of a face become fewer, at three levels: records merged into one, a
 * list reduced to one record for each group of like ones, and templates joined around the best of
 * them. Small hand-made records make the averages and bit votes easy to follow. Noisy views of
 * random people show that the grouping finds who belongs together. Inputs that don't fit each
 * other must be refused at each level.
 */
#include "biometrics/faces/enrolment/KLGeneralization.h"

#include "biometrics/faces/matching/KLMatching.h"
#include "tests/biometrics/model/FaceRecords.h"

namespace {

// The handles own nothing; the records stay alive through the list of the caller until the merge
// is done.
KRef<KLRecord> Merge(std::initializer_list<KRef<KLRecord>> records) {
  std::vector<HKLRecord> handles;
  for (const KRef<KLRecord>& record : records) handles.push_back(record);
  KRef<KLRecord> merged;
  EXPECT_EQ(KLRecordCreateEx(0, merged.Out()), 0);
  EXPECT_TRUE(
      KTestSucceeded("merging", KleGeneralizeRecords(KInt32(handles.size()), handles.data(), merged)));
  return merged;
}

// A record whose template is just these bytes, for merging bit by bit.
KRef<KLRecord> Bits(std::initializer_list<KUInt8> bytes) {
  KRef<KLRecord> record;
  EXPECT_EQ(KLRecordCreateEx(0, record.Out()), 0);
  record->templateSize = KUInt32(bytes.size());
  record->subRecordCount = 1;
  for (const KUInt8 byte : bytes) EXPECT_EQ(record->subRecords.Add(byte), 0);
  return record;
}

}  // namespace

TEST(KLGeneralizationTest, MergesRecords) {
  const auto record = [](KSingle x, KSingle y, KUInt8 quality, KUInt16 eyeDistance) {
    const KRef<KLRecord> r = NewFaceRecord(std::array{x, y});
    r->quality = quality;
    r->eyeDistance = eyeDistance;
    return r;
  };
  // Each value is a mean, (1 + 0 + 1) / 3. A quality of 255 and an eye distance of 0 mean unknown
  // and are left out: (40 + 60) / 2 = 50, and (50 + 61) / 2 = 55.5 is rounded up to 56.
  const KRef<KLRecord> merged = Merge({record(1, 0, 40, 0), record(0, 1, 60, 50), record(1, 1, 255, 61)});
  const std::span<const KSingle> values = merged->Values(merged->featureBlocks[0]);
  EXPECT_FLOAT_EQ(values[0], 2 / 3.f);
  EXPECT_FLOAT_EQ(values[1], 2 / 3.f);
  EXPECT_EQ(merged->featureBlocks[0].modelMajor, 6);
  EXPECT_EQ(merged->quality, 50);  // of those that are known
  EXPECT_EQ(merged->eyeDistance, 56);

  // Each bit goes by majority: bits 0 and 1 are set in two of three records and stay, bit 7 is set
  // in one and goes.
  EXPECT_EQ(Merge({Bits({0x01}), Bits({0x03}), Bits({0x82})})->subRecords[0], 0x03);
  // The four low bits are all tied, and become set and clear in turn: 0101, which is 0x05.
  EXPECT_EQ(Merge({Bits({0x0F, 0x01}), Bits({0x00, 0x01})})->subRecords[0], 0x05);  // ties by turns
  const KRef<KLRecord> one = NewFaceRecord(std::array{1.f}), two = NewFaceRecord(std::array{1.f, 2.f});
  const HKLRecord different[] = {one, two};
  KRef<KLRecord> none;
  K_OK(KLRecordCreateEx(0, none.Out()));
  K_FAILS("-10 One of arpRecords elements is invalid (arpRecords)", KleGeneralizeRecords(2, different, none));
}

TEST(KLGeneralizationTest, KeepsARecordForEachGroupOfLikeOnes) {
  constexpr KSizeType personCount = 3, viewCount = 5;
  // A fixed start, handed on from call to call, gives the same people and noise in each run.
  KUInt64 random = 1;
  std::vector<std::vector<KSingle>> people;
  std::vector<KRef<KLRecord>> views;
  std::vector<HKLRecord> records;
  for (KSizeType i = 0; i < personCount; i++) people.push_back(RandomFeatures(&random));
  // The people take turns, so neighbouring records never belong together and the grouping can't
  // just cut the list into pieces.
  for (KSizeType i = 0; i < viewCount * personCount; i++)
    views.push_back(Compact(NewFaceRecord(Noisy(people[i % personCount], &random, 0.5f))));
  for (const KRef<KLRecord>& view : views) records.push_back(view);

  for (const KInt32 method : {0, 1}) {
    KRef<KLTemplate> generalized;
    K_OK(KleGeneralizeRecordList(records,
                                 {.maximalRecordsPerTemplate = personCount, .generalizationMethod = method},
                                 generalized.Out()));
    ASSERT_EQ(generalized->records.count, KInt32(personCount));
    // Ten bytes of the template and three records, each no larger than a compact one that went in.
    EXPECT_EQ(Save(generalized).size(), 10 + personCount * Save(records[0]).size());  // as small as before
    for (const std::vector<KSingle>& person : people) {
      KLProbe probe;
      K_OK(KleMatchContextSetProbe(&probe, NewFaceRecord(person)));
      KInt32 matchCount = 0;
      for (KInt32 i = 0; i < generalized->records.count; i++) {
        KRef<KLRecord> record;
        KLScore score;
        K_OK(KLTemplateGetRecordEx(generalized, i, record.Out()));
        K_OK(KleMatchRecords(probe, record, {}, &score));
        // Each person must match exactly one of the three records. None would mean that a person
        // was lost or blurred with another, two that one was kept twice.
        matchCount += score.rounded > 48;
      }
      EXPECT_EQ(matchCount, 1);
    }
  }
}

TEST(KLGeneralizationTest, KeepsFewRecordsAsTheyAre) {
  // Two records are within the default limit, so they come back byte for byte and in order. The
  // third is a byte longer, and such a mix is refused even when nothing needs merging.
  const KRef<KLRecord> a = Bits({1, 2}), b = Bits({3, 4}), longer = Bits({5, 6, 7});
  KRef<KLTemplate> generalized;
  K_OK(KleGeneralizeRecordList(std::array<HKLRecord, 2>{a, b}, {}, generalized.Out()));
  ASSERT_EQ(generalized->records.count, 2);
  EXPECT_EQ(Save(generalized->records[1]), Save(b));
  K_FAILS("-10 arhRecords[i] is invalid (arhRecords[i])",
          KleGeneralizeRecordList(std::array<HKLRecord, 2>{a, longer}, {}, generalized.Out()));
  K_FAILS("-12 recordCount is out of range (recordCount)",
          KleGeneralizeRecordList({}, {}, generalized.Out()));
}

TEST(KLGeneralizationTest, TheTemplateWithTheBestRecordIsTheBase) {
  const auto templateOf = [](KUInt8 quality, KUInt8 modelMajor) {
    const KRef<KLRecord> record = NewFaceRecord(std::array{1.f, 2.f});
    record->quality = quality;
    record->featureBlocks[0].modelMajor = modelMajor;
    KRef<KLTemplate> faceTemplate;
    EXPECT_GE(KLTemplateCreateEx(0, faceTemplate.Out()), 0);
    EXPECT_GE(KLTemplateAddRecordEx(faceTemplate, record), 0);
    return faceTemplate;
  };
  const KLStreamParams params;
  KBiometricStatus status;
  // Gives the index of the base as text, or the message of the failure, so one comparison serves
  // both outcomes.
  const auto baseOf = [&](const std::vector<KRef<KLTemplate>>& templates) {
    std::vector<HKLTemplate> handles(templates.begin(), templates.end());
    KRef<KLTemplate> generalized;
    KInt32 base;
    if (KLGeneralizeTemplates(&params, KInt32(handles.size()), handles.data(), &status, &base,
                              generalized.Out()) < 0)
      return KTestLastError();
    EXPECT_EQ(generalized->records.count, KInt32(handles.size()));
    return std::to_string(base);
  };
  // The first of the equally good ones wins, and 255 doesn't count as the best since it means
  // unknown. Below, 254 is a real quality and beats both unknown ones.
  EXPECT_EQ(baseOf({templateOf(60, 6), templateOf(80, 6), templateOf(80, 6), templateOf(255, 6)}), "1");
  EXPECT_EQ(baseOf({templateOf(255, 6), templateOf(254, 6), templateOf(255, 6)}), "1");
  // Records of different model versions can't be joined, here 6 and 5.
  EXPECT_EQ(baseOf({templateOf(60, 6), templateOf(80, 5)}), "-10 Inconsistent version of the records");
  EXPECT_EQ(baseOf({templateOf(60, 6), nullptr}), "-11 One of arhTemplates elements is NULL");
  EXPECT_EQ(baseOf({}), "-12 templateCount is out of range (templateCount)");
}
