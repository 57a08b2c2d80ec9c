/*
 * Checks the comparison of iris records from encoding to score, together with the bit counting and
 * the path search beneath it. A probe is prepared once with its parameters and then matched
 * against a gallery record. The raw score is used where a result can be calculated exactly, such
 * as for equal or shifted codes, and the final score where same and different eyes must fall on
 * either side of 48. Several tests move the step thresholds to see where matching stops.
 */
#include "biometrics/irises/matching/KemMatching.h"

#include <bit>

#include "biometrics/irises/matching/KemBitCounts.h"
#include "biometrics/irises/matching/KemPath.h"
#include "biometrics/model/KMScores.h"
#include "tests/biometrics/irises/Eyes.h"
#include "tests/biometrics/model/IrisRecords.h"

namespace {

constexpr KMatchingSpeed speeds[] = {KMatchingSpeed::Low, KMatchingSpeed::Medium, KMatchingSpeed::High};
constexpr KTemplateSize sizes[] = {KTemplateSize::Medium, KTemplateSize::Compact};
constexpr KInt32 threshold = 48;

KEMatchingParams ParamsOf(KMatchingSpeed speed) {
  // The speed is set first, because the other parameters are then derived from it.
  KEMatchingParams params{.matchingSpeed = speed};
  KEMatchingParamsApplySpeed(&params);
  return params;
}

// Both calls are expected to succeed, so callers use this for pairs that may be compared and call
// the two steps themselves where an error is wanted.
KemScore Match(const KERecord& probe, const KERecord& gallery, const KEMatchingParams& params = {}) {
  KemMatcherData data;
  KemScore score;
  EXPECT_EQ(KemPrepareProbe(&data, probe, params), 0);
  EXPECT_EQ(KemMatchRecords(data, gallery, params, &score), 0);
  return score;
}

// Takes a record through its stored bytes and back, which is also where loading flags such as
// KER_MIRRORED take effect.
KRef<KERecord> Reload(HKERecord hRecord, KUInt32 flags = 0) {
  return LoadWith(KERecordCreateFromMemory, Save(hRecord), flags);
}

// The same eye with its code turned, in 1/256 of the whole turn.
KRef<KERecord> Turn(const KERecord& record, KInt32 places, bool isCompact = false) {
  // The rotation writes all turns from -reach to reach one after the other, so the wanted copy is
  // at reach + places. For places = -3 that is copy 0 of 7.
  const KInt32 reach = std::abs(places);
  std::vector<KUInt8> turns(KSizeType(2 * reach + 1) * 2048), halfTurns(KSizeType(reach / 2 * 2 + 1) * 256);
  KemRotateFeatures(record.blocks[0].data, 64, 32, reach, 2, turns.data());
  // The half-size code has half the angular resolution, so its turn is places / 2, cut towards
  // zero: -3 becomes -1, copy 0 of 3.
  KemRotateFeatures(record.blocks[1].data, 16, 16, reach / 2, 1, halfTurns.data());
  KRef<KERecord> turned;
  KERecordBlock full, half, compact;
  EXPECT_EQ(KERecordCreate(640, 480, 0, turned.Out()), 0);
  EXPECT_EQ(full.CopyFrom(&turns[KSizeType(reach + places) * 2048], 64, 32), 0);
  EXPECT_EQ(half.CopyFrom(&halfTurns[KSizeType(reach / 2 + places / 2) * 256], 16, 16), 0);
  // The compact code is made from the turned full code, before that block is moved into the
  // record.
  EXPECT_EQ(KERecordFullToCompact(&full, &compact), 0);
  if (isCompact) {
    EXPECT_EQ(turned->AddBlock(std::move(compact)), 0);
  } else {
    EXPECT_EQ(turned->AddBlock(std::move(full)), 0);
    EXPECT_EQ(turned->AddBlock(std::move(half)), 0);
  }
  return turned;
}

constexpr KInt32 everyBit = 12 * 512 * 512;  // the raw score of two equal codes

}  // namespace

// Compares two different pictures of five eyes, each with each, and lets both records be the probe
// once. Just the pairs of the same eye may reach the threshold, at every speed and with either
// template size on the first side.
TEST(KemMatchingTest, TellsEyesApart) {
  constexpr KInt32 eyeCount = 5;
  for (const KTemplateSize size : sizes) {
    std::vector<KRef<KERecord>> first, second;
    for (KUInt64 eye = 0; eye < eyeCount; eye++) {
      first.push_back(Reload(Encode(KDrawEye(eye, 1), size)));
      second.push_back(Reload(Encode(KDrawEye(eye, 2))));
    }
    for (const KMatchingSpeed speed : speeds)
      for (KSizeType i = 0; i < eyeCount; i++)
        for (KSizeType k = 0; k < eyeCount; k++) {
          EXPECT_EQ(Match(*first[i], *second[k], ParamsOf(speed)).final >= threshold, i == k)
              << i << ' ' << k;
          EXPECT_EQ(Match(*second[i], *first[k], ParamsOf(speed)).final >= threshold, i == k)
              << i << ' ' << k;
        }
  }
}

TEST(KemMatchingTest, TheEyeInTheMirrorHasTheMirroredCode) {
  for (const KTemplateSize size : sizes) {
    const KRef<KERecord> eye = Encode(KDrawEye(3, 1), size),
                         inMirror = Encode(KMirrorEye(KDrawEye(3, 2)), size);
    // The flag mirrors the code while loading. Without it, the same two pictures look like
    // different eyes.
    EXPECT_GE(Match(*Reload(eye, KER_MIRRORED), *inMirror).final, threshold);
    EXPECT_LT(Match(*eye, *inMirror).final, threshold);
  }
}

TEST(KemMatchingTest, FindsTurnedCodesWithinItsReach) {
  const KRef<KERecord> record = Encode(KDrawEye(3, 1));
  const KEMatchingParams quick = ParamsOf(KMatchingSpeed::High);
  for (const KInt32 places : {-8, -3, 0, 1, 8}) {
    EXPECT_EQ(Match(*record, *Turn(*record, places)).raw, everyBit) << places;
    EXPECT_EQ(Match(*record, *Turn(*record, places), quick).raw, everyBit) << places;
    // Between two places of a compact code lie those of its other planes.
    EXPECT_EQ(Match(*record, *Turn(*record, places, true)).raw, everyBit) << places;
  }
  // A turn of 8 places is still found by default, but 14 is beyond the reach.
  EXPECT_LT(Match(*record, *Turn(*record, 14)).final, threshold);
  for (const KUInt8 rotation : {0, 1, 3}) {
    EXPECT_EQ(Match(*record, *record, {.maximalRotationRaw = rotation}).raw, everyBit);
    EXPECT_LT(Match(*record, *Turn(*record, 6), {.maximalRotationRaw = rotation}).final, threshold);
  }
  // A reach of 128 to each side covers the whole circle of 256 places, so even a turn of 100 is
  // found.
  EXPECT_EQ(Match(*record, *Turn(*record, 100), {.maximalRotationRaw = 128}).raw, everyBit);
}

TEST(KemMatchingTest, FollowsAnIrisThatIsWider) {
  const KRef<KERecord> record = Encode(KDrawEye(3, 1)), wider = Reload(record);
  // Rows are read from the untouched record, so copying cannot overwrite its own source. Row 0 of
  // the wider code stays as it was.
  std::copy_n(record->blocks[0].data, 31 * 64,
              wider->blocks[0].own.begin() + 64);  // each row one further out
  // Equal codes score with 1024 / 2 = 512 per sector. Here 31 rows of 32 bits agree and the
  // remaining row adds 8, which makes 1000 and leaves 488 after subtracting 512: 12 * 488 * 488 =
  // 2857728.
  const KInt32 expected = 12 * (31 * 32 + 8 - 512) * (31 * 32 + 8 - 512);
  for (const KMatchingSpeed speed : speeds) {
    KEMatchingParams params = ParamsOf(speed);
    // The largest threshold ends the match before rows are shifted, which gives the score of the
    // codes as they lie.
    params.thresholdAfterHShifts = K_INT_MAX;
    const KInt32 aligned = Match(*record, *wider, params).raw;
    EXPECT_LT(aligned, expected);
    params.thresholdAfterHShifts = aligned;  // from there on it looks
    EXPECT_EQ(Match(*record, *wider, params).raw, expected);
  }
}

// Each early step ends the match while its score is not above the threshold. A score equal to the
// threshold therefore stops here, unlike thresholdAfterHShifts, where an equal score goes on.
TEST(KemMatchingTest, StepsEndAtTheirThresholds) {
  const KRef<KERecord> first = Encode(KDrawEye(3, 1)), second = Encode(KDrawEye(3, 2)),
                       compact = Encode(KDrawEye(3, 2), KTemplateSize::Compact);
  KEMatchingParams params;
  // The parameters are captured by reference, so threshold changes below apply to the next call.
  const auto raw = [&](const KRef<KERecord>& gallery) { return Match(*first, *gallery, params).raw; };
  params.thresholdAfterSmall = params.thresholdAfterCompactSmall = K_INT_MAX;
  const KInt32 small = raw(second), compactSmall = raw(compact);
  // The number is 6 * 120 * 120, where 120 is half of the 240 bits in 15 rows of two bytes.
  EXPECT_EQ(Match(*compact, *compact, params).raw, 86400);  // 15 rows in 6 pairs of sectors, all alike
  params.thresholdAfterSmall = small;
  params.thresholdAfterCompactSmall = compactSmall;
  EXPECT_EQ(raw(second), small);
  EXPECT_EQ(raw(compact), compactSmall);
  params.thresholdAfterSmall--;
  params.thresholdAfterCompactSmall--;
  // One less lets the match go on to the larger comparison, whose raw scores are on a far higher
  // scale.
  EXPECT_GT(raw(second), 10 * small);
  EXPECT_GT(raw(compact), 10 * compactSmall);
}

TEST(KemMatchingTest, CardsCalculateNearlyTheSame) {
  const KRef<KERecord> probe = Encode(KDrawEye(3, 1));
  KEMatchingParams card{.useApproxCompactMatch = true, .useMocMatching = true}, usual = card;
  usual.useMocMatching = false;
  for (const KUInt64 eye : {3, 4}) {
    const KRef<KERecord> full = Encode(KDrawEye(eye, 2)),
                         compact = Encode(KDrawEye(eye, 2), KTemplateSize::Compact);
    const KemScore score = Match(*probe, *compact, card), expected = Match(*probe, *compact, usual);
    EXPECT_EQ(score.raw, expected.raw);
    EXPECT_NEAR(score.final, expected.final, 1 + expected.final / 100);
    // In this mode a full gallery code is compared as a compact one, so both sizes give the same
    // score.
    EXPECT_EQ(Match(*probe, *full, card).final, score.final);
  }
  KemMatcherData data;
  KemScore score;
  card.useApproxCompactMatch = false;
  K_OK(KemPrepareProbe(&data, *probe, card));
  K_FAILS(
      "-6 Normalization of non-compact size templates match score is not supported in current match mode!",
      KemMatchRecords(data, *probe, card, &score));
  // A failed match leaves a score of 0, so a caller that overlooks the status does not see a
  // match.
  EXPECT_EQ(score.final, 0);
  card.normalizeScore = false;
  // Without normalization the full-size comparison is allowed, and the final score stays on the
  // scale of large raw numbers.
  EXPECT_GT(Match(*probe, *probe, card).final, 100000);
}

TEST(KemMatchingTest, GenerationsDoNotMix) {
  // Both records hold the same code, so the product type alone decides whether they may be
  // compared.
  const KRef<KERecord> old = NewIrisRecord(false), other = NewIrisRecord(false);
  old->cbeffProductType = 0x00FF;
  KEMatchingParams params;
  KemMatcherData data;
  KemScore score;
  for (const auto& [probe, gallery] : {std::pair(old, other), {other, old}}) {
    K_OK(KemPrepareProbe(&data, *probe, params));
    K_FAILS("-1 Cannot match with template which was generated by Oculane 2.0",
            KemMatchRecords(data, *gallery, params, &score));
    // The prepared probe can still be used after a refused match, and a record may be compared
    // with itself.
    K_OK(KemMatchRecords(data, *probe, params, &score));
    EXPECT_EQ(score.raw, everyBit);
    EXPECT_EQ(Match(*probe, *gallery, {.matchesAllGenerations = true}).raw, everyBit);
  }
}

TEST(KemMatchingTest, WithoutACodeNothingIsAlike) {
  KRef<KERecord> empty;
  K_OK(KERecordCreate(640, 480, 0, empty.Out()));
  const KRef<KERecord> record = NewIrisRecord(true);
  record->cbeffProductType = 0;
  EXPECT_EQ(Match(*empty, *record).final, 0);
  EXPECT_EQ(Match(*record, *empty).final, 0);
}

TEST(KemBitCountsTest, AgreeWithPlainCounting) {
  std::mt19937 random(1);
  Bytes rows1(2048), rows2(2048);
  for (const bool isOpposite : {false, true})
    for (const KInt32 rowCount : {0, 1, 15, 16, 17, 31, 32}) {
      for (KSizeType i = 0; i < rows1.size(); i++) {
        rows1[i] = KUInt8(random());
        // Opposite bytes differ in all bits and so drive the counters to their highest values.
        rows2[i] = isOpposite ? KUInt8(~rows1[i]) : KUInt8(random());
      }
      KUInt32 groups[kemColumnCount], expectedGroups[kemColumnCount] = {};
      KUInt8 bytes[kemColumnCount], expectedBytes[kemColumnCount] = {};
      for (KSizeType i = 0; i < KSizeType(rowCount) * 64; i++)
        expectedGroups[i % 64 / 4] += KUInt32(std::popcount(KUInt8(rows1[i] ^ rows2[i])));
      KemCountGroupDifferences(rows1.data(), rows2.data(), rowCount, groups);
      EXPECT_TRUE(std::ranges::equal(groups, expectedGroups)) << rowCount;
      // Byte counters hold at most 255. With 31 rows a column reaches 31 * 8 = 248, but 32 rows
      // could give 256 and wrap to 0.
      if (rowCount > 31) continue;
      for (KSizeType i = 0; i < KSizeType(rowCount) * 16; i++)
        expectedBytes[i % 16] += KUInt8(std::popcount(KUInt8(rows1[i] ^ rows2[i])));
      KemCountByteDifferences(rows1.data(), rows2.data(), rowCount, bytes);
      EXPECT_TRUE(std::ranges::equal(bytes, expectedBytes)) << rowCount;
    }
}

// Holds the path search against all 81 ways through four sectors of three states. The digits of
// the way's number in base 3 are its states.
TEST(KemPathTest, IsTheBestOfAllWays) {
  constexpr KemPathRules<3> rules = {{{0, -1, 1}, {0, -1, 1}, {0, -1, 1}}, {1, 0, 2}};
  std::mt19937 random(1);
  for (KInt32 i = 0; i < 200; i++) {
    KInt32 counts[4][3], best = 0;
    for (auto& sector : counts)
      for (KInt32& count : sector) count = KInt32(random() % 20);
    for (KInt32 way = 0; way < 81; way++) {
      const KInt32 states[] = {way % 3, way / 3 % 3, way / 9 % 3, way / 27};
      KInt32 sum = counts[0][states[0]];
      // Counts are at most 19, so a way with one forbidden jump of two states ends below zero and
      // cannot beat the starting best of 0.
      for (KInt32 k = 1; k < 4; k++)
        sum += std::abs(states[k] - states[k - 1]) > 1 ? -1000 : counts[k][states[k]];
      best = std::max(best, sum);
    }
    const KemPath path(counts, rules);
    KInt32 sum = 0;
    for (KInt32 k = 0; k < 4; k++) sum += counts[k][path.states[k]];
    EXPECT_EQ(path.sum, best);
    // The states must add up to the reported sum, otherwise the path and its score would not
    // belong together.
    EXPECT_EQ(sum, best);
  }
  constexpr KInt32 equal[4][3] = {};
  // When all counts are equal, the order of preference in the rules decides: state 1 first, then
  // no change.
  EXPECT_TRUE(std::ranges::equal(KemPath(equal, rules).states, std::array{1, 1, 1, 1}));
}

TEST(KemMatchingTest, FeaturesAddToTheScore) {
  const auto recordWith = [](KUInt8 values) {
    KRef<KERecord> record;
    EXPECT_EQ(KERecordCreate(640, 480, 0, record.Out()), 0);
    EXPECT_EQ(record->AddExtension(kerMatchingSupplement, 1, std::vector<KUInt8>(128, values)), 0);
    return record;
  };
  const KRef<KERecord> low = recordWith(0x44), high = recordWith(0xBB), code = Encode(KDrawEye(1, 1));
  // Each byte holds two values, and 256 * 49 / 2 = 6272. In the record with 0xBB they are all 7,
  // so the product with -7 turns negative and the score is 0.
  const KInt32 alike = Match(*low, *low).final;  // 256 values of -7, so that half the product is 6272
  EXPECT_EQ(alike, KMNormalizeCountScore(2, 115));
  EXPECT_EQ(Match(*low, *high).final, 0);  // the opposite
  EXPECT_EQ(Match(*low, *code).final, 0);
  const KRef<KERecord> both = Reload(code);
  K_OK(both->AddExtension(kerMatchingSupplement, 1, std::vector<KUInt8>(128, 0x44)));
  // The supplement is added to the score of the code before the sum is normalized, not afterwards.
  EXPECT_EQ(Match(*both, *both).final, KMNormalizeCountScore(2, 115 + Match(*code, *code).final));
}
