/*
 * Estimates what a face shows, such as glasses, a smile, gender, age, emotions and liveness, from
 * crops and activations that must already be in the attributes' workingData. The traits table
 * drives two ways to the same fields: KLAttributesNetEstimate asks one network for all traits at
 * once, while KLAttributesFeatureEstimate scores the wanted traits that are still unknown, each by
 * a linear model of its own. A trait's flag or value is set along with its confidence.
 * KLAreTraitsWanted and KLAreEstimatesMissing tell a caller whether there is anything to estimate.
 */
#include "biometrics/faces/detection/KLAttributeEstimation.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "biometrics/faces/liveness/KLPassiveNet.h"
#include "biometrics/faces/points/KLFaceNetwork.h"

namespace {

constexpr KInt32 linearWeightCount = 2048;

using Params = KLExtractionParams;
using Attributes = KLAttributes;
using SetTrait = void (*)(Attributes& a, bool isSeen, bool isCertain);

struct Scale {  // of a model's scores
  KSingle middle, range;

  // The distance from the middle counts alike on either side. With the network's scale for gender,
  // {-0.12, 15.1618}, a score of 7.4609 lies 7.5809 away and gives 50.
  KSingle PercentOf(KSingle score) const { return std::abs(score - middle) * 100 / range; }
};

// One row of the table: which parameters switch the trait on and judge it, which field takes the
// confidence, and how the scores of the network and of the linear model are read.
struct Trait {
  bool Params::*isWanted;
  KUInt8 Params::*threshold;
  KUInt8 Attributes::*confidence;
  SetTrait set;
  bool isBelow;  // its scores lie below the middle, not above

  KSizeType output;  // of the network
  Scale scale;
  const KWChar* linearId;
  Scale linearScale;

  bool IsMissing(const Params& params, const Attributes& a) const {
    return params.*isWanted && a.*confidence == kbqUnknown;
  }
  // The confidence is written first because the call of set reads it: a trait whose confidence
  // comes out as kbqFailed counts as uncertain. A score right at the middle isn't below it, so it
  // means seen, except for traits with isBelow.
  void Set(const Params& params, Attributes& a, KSingle score, const Scale& by) const {
    a.*confidence = KLCertainPercentOf(by.PercentOf(score), params.*threshold);
    set(a, isBelow == (score < by.middle), a.*confidence != kbqFailed);
  }
};

// An uncertain trait clears the flag as well, so that an earlier estimate doesn't linger.
template <KLProperties flag>
void SetFlag(Attributes& a, bool isSeen, bool isCertain) {
  a.properties = isSeen && isCertain ? a.properties | flag : a.properties & ~flag;
}
void SetSmile(Attributes& a, bool isSeen, bool isCertain) {
  a.expression = isSeen && isCertain ? KLExpression::Smile : KLExpression::Unknown;
}
// Set passes here whether the trait is seen: the row for gender has isBelow false, so scores from
// the middle upwards are male.
void SetGender(Attributes& a, bool isMale, bool isCertain) {
  a.gender = !isCertain ? KGender::Unknown : isMale ? KGender::Male : KGender::Female;
}

// clang-format off
#define KL_TRAIT(switch, name) \
  &Params::switch, &Params::name##ConfidenceThreshold, &Attributes::name##Confidence
// Blink and beard are the two traits seen below the middle. The rows use outputs 0 to 8 of the
// network once each, and their number is passed along when it is asked, so rows and outputs have
// to change together.
constexpr Trait traits[] = {
  {KL_TRAIT(detectBlink, blink), SetFlag<KLProperties::Blink>, true,
   7, {4.21f, 8.172099f}, u"faces/detect-segments/blink", {6.239f, 257.39307f}},
  {KL_TRAIT(detectDarkGlasses, darkGlasses), SetFlag<KLProperties::DarkGlasses>, false,
   5, {-3.74f, 15.6179f}, u"faces/detect-segments/dark-glasses", {39.796f, 739.8927f}},
  {KL_TRAIT(recognizeExpression, expression), SetSmile, false,
   6, {0.09f, 9.4428f}, u"faces/detect-segments/smile", {0.003f, 9.24173f}},
  {KL_TRAIT(determineGender, gender), SetGender, false,
   8, {-0.12f, 15.1618f}, u"faces/detect-segments/gender", {-0.139f, 8.75312f}},
  {KL_TRAIT(detectGlasses, glasses), SetFlag<KLProperties::Glasses>, false,
   4, {-2.53f, 17.9248f}, u"faces/detect-segments/glasses", {-0.529f, 20.80407f}},
  {KL_TRAIT(detectMouthOpen, mouthOpen), SetFlag<KLProperties::MouthOpen>, false,
   0, {-0.11f, 9.8852f}, u"faces/detect-segments/mouth-open", {-0.126f, 4.90986f}},
  {KL_TRAIT(detectBeard, beard), SetFlag<KLProperties::Beard>, true,
   2, {1, 10.6525f}, u"faces/detect-segments/beard", {0.464f, 2.61759f}},
  {KL_TRAIT(detectMustache, mustache), SetFlag<KLProperties::Mustache>, false,
   1, {-3.19f, 8.0528f}, u"faces/detect-segments/mustache", {-0.614f, 2.42021f}},
  {KL_TRAIT(detectHat, hat), SetFlag<KLProperties::Hat>, false,
   3, {-3.52f, 10.2946f}, u"faces/detect-segments/hat", {-1.832f, 10.66004f}},
};
#undef KL_TRAIT
// clang-format on

using Confidence = KUInt8 Attributes::*;
// These stand in the order of the network's outputs, as SetPercents pairs them by index.
constexpr Confidence emotions[] = {
    &Attributes::emotionNeutralConfidence,  &Attributes::emotionAngerConfidence,
    &Attributes::emotionContemptConfidence, &Attributes::emotionDisgustConfidence,
    &Attributes::emotionFearConfidence,     &Attributes::emotionHappinessConfidence,
    &Attributes::emotionSadnessConfidence,  &Attributes::emotionSurpriseConfidence};

// This is 1 / 255, which brings bytes into the range from 0 to 1.
constexpr KSingle ofByte = 0.003921569f;
constexpr KLNetworkInput byteInput{3, {0, 1, 2}, {}, {ofByte, ofByte, ofByte}};

// There must be at least as many scores as fields; both callers check that first.
void SetPercents(Attributes& a, std::span<const Confidence> fields, std::span<const KSingle> scores) {
  for (KSizeType i = 0; i < fields.size(); i++) a.*fields[i] = KLPercentOf(scores[i]);
}

// Dark glasses are glasses, too. When glasses were asked for but not seen, they get their flag and
// take over the confidence of the dark ones. Both traits must be settled by then, so this comes
// after the loop over the table.
void AddGlassesToDarkOnes(const Params& params, Attributes& a) {
  const bool areMissed = params.detectGlasses && KHas(a.properties, KLProperties::DarkGlasses) &&
                         !KHas(a.properties, KLProperties::Glasses);
  if (!areMissed) return;
  a.properties = a.properties | KLProperties::Glasses;
  a.glassesConfidence = a.darkGlassesConfidence;
}

KResult EstimateAge(Attributes& a, std::span<const KSingle> features) {  // of how likely each year is
  KRef<KNet> net;
  KRef<KBlob> input, answer;
  K_TRY(KLLoadFaceModel(u"faces/detect-segments/age", 0x300, KNetCreateFromReader,
                        u"Faces age model file is missing", net.Out(), keArgument));
  K_TRY(KBlobCreate({1, KInt32(features.size())}, input.Out()));
  std::ranges::copy(features, input->data);
  K_TRY(KNetGetActivations(net, input, -1, answer.Out()));
  KSingle age = 0, year = 0;
  // The mean of the years, weighted by likelihood and counted from 0: half on 30 and half on 32
  // gives 31, which goes on as the fraction 0.31.
  for (const KSingle likelihood : KBlobValues(answer)) age += year++ * likelihood;
  a.age = KLPercentOf(age / 100);
  return 0;
}

}  // namespace

KResult KLAttributesNetEstimate(const KLExtractionParams* pParams, HKLAttributes hAttributes) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(hAttributes);
  KRef<KBlob> answer;
  K_TRY(KLAskFaceNetwork(u"faces/detect-segments/attributes", 0x300,
                         u"Required face attributes model file is missing",
                         hAttributes->workingData.attributeCrop, KLReversedColorInput(-127.5f, 0x1p-7f),
                         std::size(traits), answer.Out()));
  // Wanted traits are set even if they had a confidence before.
  for (const Trait& trait : traits)
    if (pParams->*trait.isWanted)
      trait.Set(*pParams, *hAttributes, KBlobValues(answer)[trait.output], trait.scale);
  AddGlassesToDarkOnes(*pParams, *hAttributes);
  return 0;
}

KResult KLAttributesFeatureEstimate(const KLExtractionParams* pParams, HKLAttributes pAttributes) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pAttributes);
  const KListOf<KSingle>& features = pAttributes->workingData.smallActivations[0];
  const KInt32 featureCount = features.count;
  // Both bounds are the same, so exactly 2048 features pass; a linear model has one weight for
  // each.
  K_IN_RANGE(featureCount, linearWeightCount, linearWeightCount);
  for (const Trait& trait : traits) {
    if (!trait.IsMissing(*pParams, *pAttributes)) continue;
    KSingle score;
    K_TRY(KLAttributeLinearScore(trait.linearId, 0x200, featureCount, features.begin(), &score));
    trait.Set(*pParams, *pAttributes, score, trait.linearScale);
  }
  AddGlassesToDarkOnes(*pParams, *pAttributes);
  return pParams->determineAge ? EstimateAge(*pAttributes, features.Span()) : KResult(0);
}

KResult KLAttributeLinearScore(const KText& szId, KUInt16 version, KInt32 featureCount,
                               const KSingle* arFeatures, KSingle* pScore) {
  K_NOT_NULL(szId);
  K_VALID(featureCount == linearWeightCount, featureCount);
  K_NOT_NULL(arFeatures);
  K_NOT_NULL(pScore);
  KRef<KBuffer> model;
  K_TRY(KLLoadFaceModel(szId, version, KBufferLoadFromDataRecord, u"Faces attribute model file is missing",
                        model.Out()));
  // The value after the 2048 weights is the bias, from which the sum of products starts.
  KSingle weights[linearWeightCount + 1];  // the last one stands alone
  std::memcpy(weights, KBufferBytes(model).data(), sizeof weights);
  *pScore = std::inner_product(arFeatures, arFeatures + featureCount, weights, weights[featureCount]);
  return 0;
}

KResult KLEmotionsEstimate(HKLAttributes hAttributes) {
  K_NOT_NULL(hAttributes);
  KRef<KBlob> answer;
  K_TRY(KLAskFaceNetwork(u"faces/detect-segments/emotions", 0x200,
                         u"Required face emotions model file is missing",
                         hAttributes->workingData.attributeSquare, byteInput, 0, answer.Out()));
  // Further outputs are ignored, unlike in KLEthnicityEstimate, which wants the exact number.
  if (KBlobValues(answer).size() < std::size(emotions)) return KErrorReportW(keFailed);
  SetPercents(*hAttributes, emotions, KBlobValues(answer));
  return 0;
}

KResult KLEthnicityEstimate(HKLAttributes hAttributes) {
  K_NOT_NULL(hAttributes);
  KRef<KBlob> answer;
  K_TRY(KLAskFaceNetwork(u"faces/detect-segments/ethnicity", 0x101,
                         u"Required face ethnicity model file is missing",
                         hAttributes->workingData.attributeCrop, byteInput, 0, answer.Out()));
  if (KBlobValues(answer).size() != std::size(klEthnicities))
    return KErrorReportW(keFailed, u"Unexpected feature count");
  SetPercents(*hAttributes, klEthnicities, KBlobValues(answer));
  return 0;
}

KResult KLPassiveLivenessConfidence(HKLAttributes hAttributes) {
  K_NOT_NULL(hAttributes);
  constexpr KSingle fullSize = 336;  // a smaller face tells less
  KSingle score;
  K_TRY(KLPassiveNetScore(hAttributes->workingData.livenessCrop, &score));
  const KRect& face = hAttributes->boundingRect;
  const KSingle size = (KSingle(face.width) + KSingle(face.height)) / 2;
  // A face with sides of 168 on average halves the score: 0.9 becomes 0.45. From 336 on, the score
  // counts in full.
  hAttributes->livenessConfidence = KLPercentOf(std::min(1.f, size / fullSize) * score);
  return 0;
}

bool KLAreTraitsWanted(const KLExtractionParams& params) {
  return std::ranges::any_of(traits, [&](const Trait& trait) { return params.*trait.isWanted; });
}

// One unknown field is enough, but just among estimates that are wanted. Age isn't looked at, so a
// missing age alone gives false.
bool KLAreEstimatesMissing(const KLExtractionParams& params, const KLAttributes& attributes) {
  const auto isUnknown = [&](Confidence field) { return attributes.*field == kbqUnknown; };
  return std::ranges::any_of(traits,
                             [&](const Trait& trait) { return trait.IsMissing(params, attributes); }) ||
         (params.recognizeEmotion && std::ranges::any_of(emotions, isUnknown)) ||
         (params.determineEthnicity && std::ranges::any_of(klEthnicities, isUnknown));
}
