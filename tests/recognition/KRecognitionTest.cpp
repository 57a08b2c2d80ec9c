// Whoever is enrolled, by whichever way, is known again, and nobody else.
//
// Three tables: makers turn people into templates, ways take these somewhere and back, and judges say how
// alike two are. Each template goes each way and meets each judge. What is new takes a row, and is tried with
// all.

#include "biometrics/fingers/identification/KfmGallerySearch.h"
#include "tests/recognition/Ways.h"

namespace {

KResult Verify(const Template& known, const Template& shown, KInt32* pScore) {
  KRef<KMatcher> matcher;
  K_TRY(KMCreate(matcher.Out()));
  return KMVerify(matcher, shown.data(), shown.size(), known.data(), known.size(), nullptr, pScore);
}

KResult SearchGallery(const Template& known, const Template& shown, KInt32* pScore) {  // for any finger
  KFMatchingParams params;
  KfmGalleryStore store;
  Prints gallery, probes;
  KFMatchingParamsApplySpeed(&params);
  K_TRY(Unpack(known, &gallery));
  K_TRY(Unpack(shown, &probes));
  for (const Print& print : gallery) {
    KfmTurboRecord turbo;
    KfmGalleryRecord record;
    K_TRY(KfmTurboRecordFromRecord(params, print, {}, &turbo));
    K_TRY(KfmGalleryRecordCreate(params, turbo, &record));
    K_TRY(KfmGalleryStoreAdd(&store, &record, KInt32(gallery.size()), KInt32(&print - gallery.data())));
  }
  *pScore = 0;
  for (const Print& print : probes) {
    std::unique_ptr<KfmTurboData> probe;
    KListOf<KfmSearchResult> results;
    K_TRY(KfmTurboDataPrepare(params, print, {}, &probe));
    K_TRY(KfmGalleryStoreIdentify(store, params, *probe, 0, 1, &results));
    for (const KfmSearchResult& result : results) *pScore = std::max(*pScore, result.score);
  }
  return 0;
}

KResult MergeBoth(const Template& known, const Template& shown, KInt32* pScore) {  // strangers don't merge
  Prints prints, others;
  K_TRY(Unpack(known, &prints));
  K_TRY(Unpack(shown, &others));
  *pScore = 0;
  prints.resize(std::min(prints.size(), others.size()));
  for (KSizeType i = 0; i < prints.size(); i++) {
    Print merged;
    K_TRY(Merge({prints[i], others[i]}, 0, merged.Out()));
    if (!merged) return 0;
    prints[i] = merged;
  }
  return Identify(known, Pack(prints), pScore);
}

constexpr struct {
  const char* name;
  KResult (*compare)(const Template& known, const Template& shown, KInt32* pScore);
  const char* refusals[3] = {};  // of each content that it isn't made for
} judges[] = {
    {"KMVerify", Verify, {nullptr, noFingers, noFingers}},
    {"KMCoreIdentifyNext", Identify},
    {"the gallery store",
     SearchGallery,
     {nullptr, "-10 Passed palm KFRecord to finger KFMatcher or vice versa", noFingers}},
    {"merging", MergeBoth, {nullptr, "-10 One of elements in arhRecords is invalid", noFingers}},
};

void Meet(const std::string& road, const Template& known, const Template& shown, bool isSame) {
  for (const auto& judge : judges) {
    KInt32 score = -1;
    if (const char* const refusal = judge.refusals[ContentOf(known)]) {
      K_FAILS(refusal, judge.compare(known, shown, &score)) << road << judge.name;
    } else {
      K_EXPECT_OK(judge.compare(known, shown, &score)) << road << judge.name;
      EXPECT_EQ(score >= 48, isSame) << road << judge.name << ": " << score;
    }
  }
}

}  // namespace

TEST(KRecognitionTest, WhoeverIsEnrolledIsKnownAgainAndNobodyElse) {
  std::vector<Template> others;  // the stranger, by all makers so far
  for (const auto& [name, enrol] : makers) {
    const Template known = enrol({somebody, 0}), again = enrol({somebody, 1}), other = enrol({stranger, 0});
    std::string road = std::string(name) + " > ";
    Meet(road, known, again, true);
    others.push_back(other);
    for (const Template& shown : others)
      if (ContentOf(shown) == ContentOf(known)) Meet(road, known, shown, false);
    for (const Way& way : ways) {
      road = std::string(name) + " > " + way.name + " > ";
      Template sent, sentAgain, sentOther;
      if (!Arrives(road, known, way, &sent) || !Arrives(road, again, way, &sentAgain) ||
          !Arrives(road, other, way, &sentOther))
        continue;
      for (const Template& shown : {again, sentAgain}) Meet(road, sent, shown, true);
      for (const Template& shown : {other, sentOther}) Meet(road, sent, shown, false);
    }
  }
}

TEST(KRecognitionTest, PrintsMayGoOnAnyOtherWay) {
  for (const auto& enrol : {Fingers<Quickly>, Fingers<ByEngine>}) {
    const Template known = enrol({somebody, 0}), again = enrol({somebody, 1}), other = enrol({stranger, 0});
    for (const Way& first : ways)
      for (const Way& next : ways) {
        const std::string road = std::string(first.name) + " > " + next.name + " > ";
        Template sent, sentOn;
        if (!Arrives(road, known, first, &sent) || !Arrives(road, sent, next, &sentOn)) continue;
        Meet(road, sentOn, again, true);
        Meet(road, sentOn, other, false);
      }
  }
}

TEST(KRecognitionTest, BothSearchesGiveTheSameScore) {
  for (const auto& enrol : {Fingers<Quickly>, Fingers<ByEngine>}) {
    const Template known = enrol({somebody, 0}), again = enrol({somebody, 1});
    KInt32 score = -1, galleryScore = -2;
    K_OK(Identify(known, again, &score));
    K_OK(SearchGallery(known, again, &galleryScore));
    EXPECT_EQ(score, galleryScore);
  }
}
