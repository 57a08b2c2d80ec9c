/*
 * Checks the predicates and tables for finger positions and impression types. Whole ranges of
 * codes are run through the predicates and compared with written lists, and positions are split
 * into their parts and checked against the same predicates. The rest covers lists of supported
 * values, where a general entry stands for more specific ones, and which positions, impression
 * types and pattern classes fit together.
 */
#include "biometrics/model/KFPosition.h"

#include <vector>

#include "biometrics/model/KETypes.h"
#include "tests/KTest.h"

namespace {

using Position = KFPosition;
using Impression = KFImpressionType;

// Collects the codes a predicate accepts. The range starts below zero and ends far above the
// highest code expected, so that numbers without a meaning are tried as well and must be refused.
template <class T>
std::vector<KInt32> Codes(bool (*predicate)(T)) {
  std::vector<KInt32> codes;
  for (KInt32 code = -70; code < 300; code++)
    if (predicate(T(code))) codes.push_back(code);
  return codes;
}

// Asks about a list with a single entry. Here the entry comes before the value, while the function
// called takes the value first.
template <class T>
bool Supports(KResult (*isSupported)(T, const T*, KInt32, KBoolean*), T entry, T value) {
  KBoolean result;
  EXPECT_EQ(isSupported(value, &entry, 1, &result), 0);
  return result;
}

}  // namespace

// The friction ridge position codes and impression type codes of ANSI/NIST-ITL.
TEST(KFPositionTest, CodesAreThePublishedOnes) {
  using Codes32 = std::vector<KInt32>;
  EXPECT_EQ(Codes(KFPositionIsPalm),
            (Codes32{20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33, 34, 35, 36}));
  EXPECT_EQ(Codes(KFPositionIsLeft),
            (Codes32{6, 7, 8, 9, 10, 12, 14, 23, 24, 27, 28, 30, 34, 35, 36, 43, 44, 45, 49, 50}));
  EXPECT_EQ(Codes(KFPositionIsRight),
            (Codes32{1, 2, 3, 4, 5, 11, 13, 21, 22, 25, 26, 29, 31, 32, 33, 40, 41, 42, 47, 48}));
  // 15 and 46 are in neither of the two lists above, so the check of sides below passes them over.
  EXPECT_EQ(Codes(KFPositionIsTwoFingers), (Codes32{-2, 15, 40, 41, 42, 43, 44, 45, 46}));
  EXPECT_EQ(Codes(KFImpressionTypeIsLatent), (Codes32{4, 5, 6, 7, 12, 13, 14, 15}));
  EXPECT_EQ(Codes(KFImpressionTypeIsRolled), (Codes32{1, 3, 21, 23, 25, 27, 41}));
  EXPECT_EQ(Codes(KFImpressionTypeIsContactless), (Codes32{9, 24, 25, 26, 27, 41, 42}));
  for (KInt32 code = -10; code < 60; code++)  // a hand is left or right, and what it consists of lies on it
    if (const Position position{code}; KFPositionIsValid(position)) {
      EXPECT_FALSE(KFPositionIsLeft(position) && KFPositionIsRight(position)) << code;
      Position parts[6];
      const KResult count = KFPositionGetParts(position, nullptr, 0, parts, 6);
      // A negative count would be an error code, so the test stops before it reads any parts.
      ASSERT_GT(count, 0);
      // These comparisons work both ways: a position with two parts must be a two-finger position,
      // and the reverse.
      EXPECT_EQ(count == 2, KFPositionIsTwoFingers(position)) << code;
      EXPECT_EQ(count == 3, KFPositionIsThreeFingers(position)) << code;
      EXPECT_EQ(count == 4, KFPositionIsFourFingers(position)) << code;
      for (KInt32 i = 0; i < count; i++)
        if (KFPositionIsLeft(position) || KFPositionIsRight(position)) {
          EXPECT_EQ(KFPositionIsLeft(parts[i]), KFPositionIsLeft(position)) << code;
        }
    }
}

TEST(KFPositionTest, GivesThePartsLessTheMissingFingers) {
  struct Case {
    Position position;
    std::vector<Position> missing;
    std::vector<KInt32> parts;
  };
  // Missing fingers are left out and the others keep their order, so the right four fingers
  // without the middle one give 2, 4, 5. A position that is itself missing gives no parts, which
  // is not an error. Unknown fingers cannot be matched with a missing one, so all three stay as 0.
  // The left hand is listed downwards, from 10 to 7.
  const Case cases[] = {
      {Position::PlainRightFourFingers, {Position::RightMiddle}, {2, 4, 5}},
      {Position::RightFullPalm, {Position(1), Position(2), Position(3), Position(4), Position(5)}, {29}},
      {Position::LeftRing, {Position::LeftRing}, {}},
      {Position::UnknownThreeFingers, {Position::LeftRing}, {0, 0, 0}},
      {Position::PlainLeftFourFingers, {}, {10, 9, 8, 7}},
  };
  for (const Case& c : cases) {
    Position parts[6];
    const KResult count =
        KFPositionGetParts(c.position, c.missing.data(), KInt32(c.missing.size()), parts, 6);
    ASSERT_EQ(count, KInt32(c.parts.size()));
    for (KInt32 i = 0; i < count; i++) EXPECT_EQ(KInt32(parts[i]), c.parts[i]);
  }
  Position parts[2];
  const Position thumbs = Position::PlainRightThumb;
  K_FAILS("-16 value is an invalid enum value (value)",
          KFPositionGetParts(Position(16), nullptr, 0, parts, 2));
  // The code of a plain thumb is not accepted as a missing finger, although it names one finger.
  K_FAILS("-10 One of arMissingPositions elements is invalid (arMissingPositions)",
          KFPositionGetParts(Position::PlainThumbs, &thumbs, 1, parts, 2));
  // Four parts do not fit into two places, and the call fails rather than return the first two.
  K_FAILS("-10 resultsLength is insufficient (resultsLength)",
          KFPositionGetParts(Position::PlainRightFourFingers, nullptr, 0, parts, 2));
}

TEST(KFPositionTest, ListsCoverValues) {
  // An unknown entry covers single values of its kind but not combined ones: one thumb but not
  // both, the thenar but not the full palm, one eye but not two.
  EXPECT_TRUE(Supports(KFPositionIsSupported, Position::Unknown, Position::PlainLeftThumb));
  EXPECT_FALSE(Supports(KFPositionIsSupported, Position::Unknown, Position::PlainThumbs));
  EXPECT_TRUE(Supports(KFPositionIsSupported, Position::UnknownPalm, Position::RightThenar));
  EXPECT_FALSE(Supports(KFPositionIsSupported, Position::UnknownPalm, Position::LeftFullPalm));
  EXPECT_TRUE(Supports(KFPositionIsSupported, Position::UnknownTwoFingers, Position(46)));
  EXPECT_TRUE(Supports(KEPositionIsSupported, KEPosition::Unknown, KEPosition::Left));
  EXPECT_FALSE(Supports(KEPositionIsSupported, KEPosition::Unknown, KEPosition::Both));

  const auto covers = [](Impression entry, Impression value) {
    return Supports(KFImpressionTypeIsSupported, entry, value);
  };
  // A general entry covers the ways of capture that share its contact and its movement.
  // Contactless is wider and takes in a rolled type too.
  EXPECT_TRUE(covers(Impression::LiveScanPlain, Impression::LiveScanOpticalContactPlain));
  EXPECT_TRUE(covers(Impression::LiveScanRolled, Impression::LiveScanOpticalContactRolled));
  EXPECT_TRUE(covers(Impression::LiveScanContactless, Impression::LiveScanNonOpticalContactlessRolled));
  EXPECT_FALSE(covers(Impression::LiveScanPlain, Impression::LiveScanRolled));
  EXPECT_FALSE(covers(Impression::LiveScanPlain, Impression::LiveScanVerticalSwipe));
  EXPECT_FALSE(covers(Impression::LiveScanPlain, Impression::NonliveScanPlain));
  EXPECT_FALSE(covers(Impression::LiveScanContactless, Impression::LiveScanOpticalContactPlain));
  KBoolean result;
  // A null list is allowed if its length is 0, and then nothing is supported.
  K_OK(KFPositionIsSupported(Position::Unknown, nullptr, 0, &result));
  EXPECT_FALSE(result);
  K_FAILS("-11 arSupportedPositions is NULL (arSupportedPositions)",
          KFPositionIsSupported(Position::Unknown, nullptr, 1, &result));
}

TEST(KFPositionTest, KnowsWhatGoesTogether) {
  const auto goes = KFPositionIsCompatibleWithImpressionType;
  // Four fingers cannot be rolled at once, and a palm needs a palm impression. An unknown
  // impression goes with the palm as well.
  EXPECT_FALSE(goes(Position::PlainRightFourFingers, Impression::LiveScanRolled));
  EXPECT_TRUE(goes(Position::PlainRightFourFingers, Impression::LiveScanPlain));
  EXPECT_TRUE(goes(Position::RightThenar, Impression::LiveScanPalm));
  EXPECT_FALSE(goes(Position::RightThenar, Impression::LiveScanPlain));
  EXPECT_TRUE(goes(Position::RightThenar, Impression::Unknown));
  EXPECT_FALSE(KFPatternClassIsValidForPosition(KFPatternClass::Whorl, Position::RightThenar));
  EXPECT_TRUE(KFPatternClassIsValidForPosition(KFPatternClass::Whorl, Position::RightIndex));
  EXPECT_EQ(KFImpressionTypePalmToFinger(Impression::LatentPalmLift), Impression::LatentLift);
  // A rolled finger impression does not pass through unchanged but becomes a plain one.
  EXPECT_EQ(KFImpressionTypePalmToFinger(Impression::LiveScanRolled), Impression::LiveScanPlain);
}
