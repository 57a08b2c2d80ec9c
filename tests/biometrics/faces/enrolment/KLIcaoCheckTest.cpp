/*
 * Checks which warnings a portrait gets when one thing about it is wrong. A head is drawn with
 * known points and angles, the models answer with fixed numbers, and the check writes its warnings
 * into the attributes, from which they are compared by name. The starting portrait passes with no
 * warning, so whatever appears comes from the change a test makes. Token images, grey photos, eyes
 * without extent and models that are not there have tests of their own.
 */
#include "biometrics/faces/enrolment/KLIcaoCheck.h"

#include "biometrics/faces/documents/KleEyes.h"
#include "biometrics/faces/documents/KleTokenImage.h"
#include "tests/biometrics/faces/documents/KLTestPortraits.h"

namespace {

using Warnings = KIcaoWarnings;

// Goes through the type of the enum, so several warnings come out as one list and no warning as
// "None".
std::string NamesOf(Warnings warnings) {
  KRef<KType> type;
  KRef<KString> text;
  EXPECT_GE(KIcaoWarningsTypeOf(type.Out()), 0);
  EXPECT_GE(KTypeValueToString(type, &warnings, sizeof warnings, nullptr, text.Out()), 0);
  return KTestText(text);
}

// Runs the whole extraction on the image of hFace, using the points and angles already in it. The
// warnings are left in hFace, where callers may look at them again; a failure gives its message
// instead.
std::string Check(HKLAttributes hFace, const KLIcaoParams& params = {.checkIcaoCompliance = true},
                  bool isToken = false) {
  KRef<KFace> sample;
  KRef<KLTemplate> faceTemplate;
  KBiometricStatus status;
  const KLExtractionParams extraction;
  EXPECT_GE(KFaceCreate(sample.Out()), 0);
  EXPECT_GE(KFaceSetImage(sample, hFace->originalImage), 0);
  EXPECT_GE(KFaceSetIsTokenImage(sample, isToken), 0);
  if (KLExtractWithIcaoCheck(sample, hFace, &params, &extraction, &status, faceTemplate.Out()) < 0)
    return KTestLastError();
  return NamesOf(hFace->icaoWarnings);
}

// The eyes are centred and 120 pixels apart, which makes a token region 480 wide and leaves room
// on all sides. Tests change one or two of these numbers.
KHeadPicture Portrait() {
  return {.width = 900, .height = 1000, .eyesX = 450, .eyesY = 450, .eyeDistance = 120, .noise = 5};
}

// Four eye distances of 240 are 960 pixels, more than the 900 of the picture, so the face crosses
// its borders too.
constexpr const char* tooNear = "TooNear, TooNorth, TooSouth, TooEast, TooWest";

}  // namespace

TEST(KLIcaoCheckTest, FindsWhatIsWrongWithAPhoto) {
  const KLTestPortraitModels models;
  struct Case {
    const char* warnings;
    void (*change)(KHeadPicture& picture);
    KImageRotateFlipType transform = KImageRotateFlipType::None;
  };
  using enum KImageRotateFlipType;
  constexpr Case cases[] = {
      {"None", [](KHeadPicture&) {}},
      {"RollRight", [](KHeadPicture& p) { p.roll = 12; }},
      {"YawLeft", [](KHeadPicture& p) { p.yaw = -12; }},
      {"PitchUp", [](KHeadPicture& p) { p.pitch = 12; }},
      {"TooFar", [](KHeadPicture& p) { p.eyeDistance = 55; }},
      {tooNear, [](KHeadPicture& p) { p.eyeDistance = 240, p.noise = 12; }},
      {"TooEast", [](KHeadPicture& p) { p.eyesX = 235; }},
      {"Sharpness", [](KHeadPicture& p) { p.blur = 2; }},
      {"FaceDarkness", [](KHeadPicture& p) { p.light = 0.53; }},
      {"RedEye",
       [](KHeadPicture& p) {
         p.pupil = {205, 30, 70};
       }},
      {"LookingAway", [](KHeadPicture& p) { p.gazeYaw = 25; }},

      // Stored turned or mirrored.
      {"None", [](KHeadPicture& p) { p.roll = 90; }, Rotate270},
      {"None", [](KHeadPicture& p) { p.roll = 180; }, Rotate180},
      {"RollLeft", [](KHeadPicture& p) { p.roll = 168; }, Rotate180},
      {"RollLeft", [](KHeadPicture& p) { p.roll = 12; }, FlipX},
      {"TooWest", [](KHeadPicture& p) { p.eyesX = 235; }, FlipX},
      {"TooNorth", [](KHeadPicture& p) { p.eyesX = 290, p.roll = -90; }, Rotate90},
  };
  // The transform is set after drawing, so the points still refer to the stored pixels while the
  // warnings must speak of the upright view. A roll of 168 seen after a half turn is 168 - 180 =
  // -12, and a mirrored 12 is -12 as well: both are RollLeft. Mirroring also moves eyes at 235 to
  // 665, so TooEast becomes TooWest.
  for (const auto& [warnings, change, transform] : cases) {
    KHeadPicture picture = Portrait();
    change(picture);
    const KRef<KLAttributes> face = KLTestPortraitOf(picture);
    face->originalImage->info->transform = transform;
    EXPECT_EQ(Check(face), warnings);
  }
}

TEST(KLIcaoCheckTest, CallsUnfitWhatItCannotMeasure) {
  const KLTestPortraitModels models;
  const KRef<KLAttributes> face = KLTestPortraitOf(Portrait());
  // Puts the six points of each eye on one spot. An eye without extent can't be measured, and the
  // three checks that need it must then warn rather than pass.
  for (const KInt32 eye : {36, 42}) std::fill_n(&face->featurePoints[eye], 6, face->featurePoints[eye]);
  EXPECT_EQ(Check(face), "LookingAway, RedEye, GlassesReflection");
  K_OK(face->featurePoints.Clear());
  EXPECT_EQ(Check(face), "-10 ICAO checks need the feature points of the face");
}

TEST(KLIcaoCheckTest, FindsWhatThePersonDoes) {
  const KRef<KLAttributes> face = KLTestPortraitOf(Portrait());
  // Differs from kltNoTraits in four numbers, which are enough for five warnings.
  const KLTestPortraitModels models({3, 0, 5, -8, -8, 8, 5, 0, 0});
  EXPECT_EQ(Check(face), "Expression, DarkGlasses, Blink, MouthOpen, GlassesReflection");
  // The filter names the warnings to leave out, not those to keep.
  const KLIcaoParams filtered{.checkIcaoCompliance = true,
                              .icaoWarningsFilter = Warnings::Expression | Warnings::Blink};
  EXPECT_EQ(Check(face, filtered), "DarkGlasses, MouthOpen, GlassesReflection");
}

TEST(KLIcaoCheckTest, AsksNoColorsOfGrayPhotos) {
  const KLTestPortraitModels models;
  KHeadPicture picture = Portrait();
  picture.pupil = {205, 30, 70};
  const KRef<KLAttributes> face = KLTestPortraitOf(picture);
  // The pupils were drawn red, but in grey this can't be seen: no warning may come, and the
  // confidence has to say unknown rather than a number.
  face->originalImage = face->grayImage;
  EXPECT_EQ(Check(face), "None");
  EXPECT_EQ(face->redEyeConfidence, kbqUnknown);

  const KLIcaoParams icao;
  const KLExtractionParams extraction;
  const KLTokenImageParams tokenImage;  // which is in colours
  KRef<KLAttributes> token;
  K_OK(KleCreateTokenAttributes(&tokenImage, face, false, token.Out()));
  // The token has three colour planes although its photo was grey, so the check has to go by the
  // photo given as the last argument.
  K_OK(KLIcaoCheckToken(&icao, &extraction, token, face));
  EXPECT_EQ(NamesOf(token->icaoWarnings), "None");
}

TEST(KLIcaoCheckTest, TellsOfFacesThatTheBorderCuts) {
  const KLTestPortraitModels models;
  struct Case {
    Warnings side;
    void (*change)(KHeadPicture& picture);
  };
  // In the first case 30 pixels remain between the middle of the eyes and the border, less than
  // half the eye distance; in the second the eyes lie below the last row.
  constexpr Case cases[] = {{Warnings::TooWest, [](KHeadPicture& p) { p.eyesX = 870; }},
                            {Warnings::TooSouth, [](KHeadPicture& p) { p.eyesY = 1010; }}};
  for (const auto& [side, change] : cases) {
    KHeadPicture picture = Portrait();
    change(picture);
    const KRef<KLAttributes> face = KLTestPortraitOf(picture);
    // A value left from earlier must not be taken for this image, so the warning about sharpness
    // has to appear in spite of it.
    face->sharpness = 100;  // of another image
    const std::string warnings = Check(face);
    // Looks for single warnings, since a face that is cut off may well cause others.
    EXPECT_TRUE(KHas(face->icaoWarnings, side)) << warnings;
    EXPECT_TRUE(KHas(face->icaoWarnings, Warnings::Sharpness)) << warnings;
  }
}

TEST(KLIcaoCheckTest, TokenImagesMayBeFull) {
  const KLTestPortraitModels models;
  const KRef<KLAttributes> photo = KLTestPortraitOf({.noise = 5});
  // The same picture fails as a photo and passes once it is declared a token image, where a face
  // is expected to fill the frame.
  EXPECT_EQ(Check(photo), tooNear);
  EXPECT_EQ(Check(KLTestPortraitOf({.noise = 5}), {.checkIcaoCompliance = true}, true), "None");

  const KLIcaoParams icao;
  const KLExtractionParams extraction;
  const KLTokenImageParams tokenImage;
  for (const bool isRed : {false, true}) {
    KHeadPicture picture{.noise = 5};
    if (isRed) picture.pupil = {205, 30, 70};
    const KRef<KLAttributes> source = KLTestPortraitOf(picture);
    KRef<KLAttributes> token;
    K_OK(KleCreateTokenAttributes(&tokenImage, source, false, token.Out()));
    // Sets the warnings of both the token and its source.
    K_OK(KLIcaoCheckToken(&icao, &extraction, token, source));
    EXPECT_EQ(NamesOf(token->icaoWarnings), isRed ? "RedEye" : "None");
    // Warnings of the source inside this mask must be absent from the token, and those outside it
    // must be in the token as well.
    EXPECT_EQ(source->icaoWarnings & ~token->icaoWarnings, source->icaoWarnings & Warnings(0x1E80));
    EXPECT_TRUE(KHas(source->icaoWarnings, Warnings::TooNear));
    if (!isRed) continue;
    // Checking again after the repair must replace the old warnings, not add to them.
    K_OK(KleRemoveRedEye(token));
    K_OK(KLIcaoCheckToken(&icao, &extraction, token, source));
    EXPECT_EQ(NamesOf(token->icaoWarnings), "None");
  }
}

// Each round fails for want of one model and then adds just that one, so the messages must stand
// in the order of KLTestPortraitModel. The fifth is about the mask that goes with the background
// network.
TEST(KLIcaoCheckTest, AsksForOneModelAfterTheOther) {
  const KRef<KLAttributes> face = KLTestPortraitOf(Portrait());
  KFTestModels models;
  KInt32 next = 0;
  for (const char* const message :
       {"-21 Required face attributes model file is missing",
        "-21 Required face image quality model file is missing", "-21 Required face model file is missing",
        "-10 Portrait background uniformity model file is missing", "-10 Additional channel blob is missing",
        "-10 Liveness eye points detector model file is missing"}) {
    EXPECT_EQ(Check(face), message);
    KLTestAddPortraitModel(models, next++);
  }
  EXPECT_EQ(Check(face), "None");
}
