/*
 * Checks how extraction settings are derived from what the caller asked for, by the template size
 * or by an ICAO check. Two helpers set up the parameters, let the code under test fill a copy, and
 * turn the flags of that copy into a short text, so that each test compares one string.
 */
#include "biometrics/faces/points/KLParams.h"

#include "tests/KTest.h"

namespace {

std::string ModelsOf(KTemplateSize size) {
  KLParams params;
  params.extraction.templateSize = size;
  // Set on purpose so that it contradicts the size: Compact must come out with no model at all,
  // which shows that the flag isn't simply copied.
  params.extraction.useLargeModel = true;  // of another size
  KLExtractionParams copy;
  EXPECT_EQ(KLExtractParamsCopy(&params.extraction, &copy), 0);
  // A flag counts as 0 or 1 letters, so two models chosen at once would show as two letters.
  return std::string(copy.useSmallModel, 's') + std::string(copy.useMediumModel, 'm') +
         std::string(copy.useLargeModel, 'l');
}

std::string DetectedFor(KIcaoWarnings filter, bool isManual = false) {
  KLParams params;
  params.icao.icaoWarningsFilter = filter;
  params.icao.icaoManualParams = isManual;
  // Neither belongs to the ICAO check, so they show whether the caller's own choices survive.
  params.extraction.determineGender = params.extraction.detectHat = true;
  KLExtractionParams copy;
  EXPECT_EQ(KLExtractParamsForIcao(&params.icao, &params.extraction, &copy), 0);
  std::string text;
  for (const auto& [isDetected, name] : {std::pair(copy.detectProperties, "properties "),
                                         {copy.recognizeExpression, "expression "},
                                         {copy.detectGlasses, "glasses "},
                                         {copy.detectDarkGlasses, "dark "},
                                         {copy.detectBlink, "blink "},
                                         {copy.detectMouthOpen, "mouth "},
                                         {copy.determineGender, "gender "},
                                         {copy.detectHat, "hat "}})
    if (isDetected) text += name;
  return text;
}

}  // namespace

TEST(KLParamsTest, TheTemplateSizeChoosesTheModel) {
  EXPECT_EQ(ModelsOf(KTemplateSize::Compact), "");
  EXPECT_EQ(ModelsOf(KTemplateSize::Small), "s");
  EXPECT_EQ(ModelsOf(KLParams().extraction.templateSize), "m");
  EXPECT_EQ(ModelsOf(KTemplateSize::Large), "l");
  KLExtractionParams params, copy;
  params.templateSize = KTemplateSize(100);
  K_FAILS("-12 templateSize is out of range (templateSize)", KLExtractParamsCopy(&params, &copy));
}

TEST(KLParamsTest, AnIcaoCheckDetectsWhatItWarnsOf) {
  using Warnings = KIcaoWarnings;
  EXPECT_EQ(DetectedFor(Warnings::BackgroundUniformity), "properties expression glasses dark blink mouth ");
  // The filter names the warnings to leave out. Without these two, expression and blink are no
  // longer detected, nor are the properties.
  EXPECT_EQ(DetectedFor(Warnings::Blink | Warnings::Expression), "glasses dark mouth ");
  // With manual parameters the caller's settings stay as they are, and nothing is added for the
  // check.
  EXPECT_EQ(DetectedFor(Warnings::None, true), "gender hat ");
}
