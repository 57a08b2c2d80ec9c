#include "biometrics/faces/enrolment/KLIcaoCheck.h"

#include <cmath>
#include <numbers>

#include "biometrics/faces/documents/KleIcaoMeasures.h"
#include "biometrics/faces/documents/KlePortraitQuality.h"
#include "biometrics/faces/documents/KleTokenImage.h"
#include "biometrics/faces/enrolment/KLExtraction.h"
#include "biometrics/faces/points/KLImagePart.h"
#include "biometrics/faces/points/KLUnmirrored.h"
#include "biometrics/faces/points/KleColors.h"
#include "media/image/KImageCopy.h"

namespace {

using Warnings = KIcaoWarnings;

Warnings With(Warnings warnings, Warnings warning, bool isSo) {
  return isSo ? warnings | warning : warnings & ~warning;
}

// ---- What is measured ----

struct Measure {
  KUInt8 KLAttributes::*field;
  KResult (*set)(HKLAttributes hAttributes, KUInt8 value);
  KUInt8 KLIcaoParams::*threshold;
  Warnings warning;
  bool isOfColors = false;
};
#define KL_MEASURE(Name, field, setting, ...) \
  { &KLAttributes::field, KLAttributesSet##Name, &KLIcaoParams::setting##Threshold, __VA_ARGS__ }
constexpr Measure measures[] = {
    KL_MEASURE(Sharpness, sharpness, icaoSharpness, Warnings::Sharpness),
    KL_MEASURE(BackgroundUniformity, backgroundUniformity, icaoBackgroundUniformity,
               Warnings::BackgroundUniformity),
    KL_MEASURE(GrayscaleDensity, grayscaleDensity, icaoGrayscaleDensity, Warnings::GrayscaleDensity),
    KL_MEASURE(Saturation, saturation, icaoSaturation, Warnings::Saturation),
    KL_MEASURE(LookingAwayConfidence, lookingAwayConfidence, icaoLookingAway, Warnings::LookingAway),
    KL_MEASURE(PixelationConfidence, pixelationConfidence, icaoPixelation, Warnings::Pixelation),
    KL_MEASURE(SkinReflectionConfidence, skinReflectionConfidence, icaoSkinReflection,
               Warnings::SkinReflection),
    KL_MEASURE(GlassesReflectionConfidence, glassesReflectionConfidence, icaoGlassesReflection,
               Warnings::GlassesReflection),
    KL_MEASURE(RedEyeConfidence, redEyeConfidence, icaoRedEye, Warnings::RedEye, true),
    KL_MEASURE(FaceDarknessConfidence, faceDarknessConfidence, icaoFaceDarkness, Warnings::FaceDarkness,
               true),
    KL_MEASURE(UnnaturalSkinToneConfidence, unnaturalSkinToneConfidence, icaoUnnaturalSkinTone,
               Warnings::UnnaturalSkinTone, true),
    KL_MEASURE(WashedOutConfidence, washedOutConfidence, icaoWashedOut, Warnings::WashedOut, true),
};
#undef KL_MEASURE

struct Trait {
  KUInt8 KLAttributes::*confidence;
  KLProperties property;
  Warnings warning;
};
constexpr Trait traits[] = {
    {&KLAttributes::darkGlassesConfidence, KLProperties::DarkGlasses, Warnings::DarkGlasses},
    {&KLAttributes::blinkConfidence, KLProperties::Blink, Warnings::Blink},
    {&KLAttributes::mouthOpenConfidence, KLProperties::MouthOpen, Warnings::MouthOpen},
};

constexpr Warnings places =
    Warnings::TooNear | Warnings::TooNorth | Warnings::TooSouth | Warnings::TooEast | Warnings::TooWest;

// ---- Where the face is ----

Warnings WarningsOfPlace(const KLAttributes& a, KDouble width, KDouble height) {
  constexpr KDouble margin = 5, leastEyeDistance = 60;
  const KRect& rect = a.tokenImageRect;
  if (rect.width <= 0 || rect.height <= 0) return Warnings::None;
  const KDouble angle = a.roll * std::numbers::pi / 180, cosine = std::abs(std::cos(angle)),
                sine = std::abs(std::sin(angle)), centerX = rect.x + rect.width / 2.,
                centerY = rect.y + rect.height / 2.,
                halfWidth = (rect.width * cosine + rect.height * sine) / 2,
                halfHeight = (rect.width * sine + rect.height * cosine) / 2;
  const bool isBeyondLeft = centerX - halfWidth < margin;
  const bool isBeyondRight = centerX + halfWidth > width - margin;
  const bool isBeyondTop = centerY - halfHeight < margin;
  const bool isBeyondBottom = centerY + halfHeight > height - margin;
  const KDouble eyeDistance =
      std::hypot(a.rightEyeCenter.x - a.leftEyeCenter.x, a.rightEyeCenter.y - a.leftEyeCenter.y);
  const struct {
    bool isSo;
    Warnings warning;
  } found[] = {{isBeyondLeft, Warnings::TooEast},
               {isBeyondRight, Warnings::TooWest},
               {isBeyondTop, Warnings::TooNorth},
               {isBeyondBottom, Warnings::TooSouth},
               {(isBeyondTop && isBeyondBottom) || 2 * halfHeight > height - 2 * margin ||
                    (isBeyondLeft && isBeyondRight) || 2 * halfWidth > width - 2 * margin,
                Warnings::TooNear},
               {eyeDistance < leastEyeDistance, Warnings::TooFar}};
  Warnings warnings = Warnings::None;
  for (const auto& [isSo, warning] : found) warnings = With(warnings, warning, isSo);
  return warnings;
}

// What is said of one side of the image goes to the side where it is after the turn.
Warnings Turn(Warnings warnings, KInt32 quarterTurns) {
  constexpr Warnings sides[] = {Warnings::TooNorth, Warnings::TooWest, Warnings::TooSouth, Warnings::TooEast};
  Warnings turned = warnings;
  for (KInt32 i = 0; i < 4; i++)
    turned = With(turned, sides[(i + quarterTurns) % 4], KHas(warnings, sides[i]));
  return turned;
}

Warnings Mirror(Warnings warnings) {
  constexpr Warnings pairs[][2] = {{Warnings::TooWest, Warnings::TooEast},
                                   {Warnings::RollLeft, Warnings::RollRight},
                                   {Warnings::YawLeft, Warnings::YawRight}};
  Warnings mirrored = warnings;
  for (const auto& [one, other] : pairs)
    mirrored = With(With(mirrored, one, KHas(warnings, other)), other, KHas(warnings, one));
  return mirrored;
}

// ---- One photo ----

// What is cut out of a photo, or the image itself where it is a token image already.
KResult CreateToken(HKFace hFace, HKLAttributes hAttributes, HKLAttributes* phToken) {
  constexpr KLTokenImageParams defaults;
  if (!hFace->isTokenImage) return KleCreateTokenAttributes(&defaults, hAttributes, false, phToken);
  const HKImage hImage = hAttributes->originalImage;
  KRef<KImage> image;
  KRef<KLAttributes> token;
  K_TRY(KImageCreateFromImage(KleIsInColors(*hImage) ? kpfRgb8UPlanes : kpfGrayscale8U, 0, hImage, 0,
                              image.Out()));
  K_TRY(KLAttributesCreate(token.Out()));
  K_TRY(KLAttributesSetOriginalImage(token, image, hAttributes->grayImage));
  K_TRY(KLAttributesCopyFrom(token, hAttributes, false));
  *phToken = token.Detach();
  return 0;
}

KResult MeasurePhoto(HKFace hFace, HKLAttributes hAttributes) {
  KRef<KLAttributes> token;
  if (!hFace->isTokenImage) {
    K_TRY(KleSetTokenImageRect(hAttributes));
    if (!KleHasTokenImage(*hAttributes)) {  // the border cuts the face: nothing is known of it
      K_TRY(KLAttributesCreate(token.Out()));
      return KLIcaoCopyMeasures(hAttributes, token);
    }
  }
  K_TRY(CreateToken(hFace, hAttributes, token.Out()));
  return KLIcaoMeasure(token, hAttributes);
}

KResult SetWarnings(const KLIcaoParams& icao, bool isToken, const KImage& photo, HKLAttributes hAttributes) {
  Warnings warnings;
  K_TRY(KLIcaoComputeWarnings(&icao, isToken, KleIsInColors(photo), hAttributes, &warnings));
  return KLAttributesSetIcaoWarnings(hAttributes, warnings);
}

}  // namespace

KResult KLIcaoQualityWarnings(const KLIcaoParams* pIcao, KBoolean isColor, HKLAttributes hAttributes,
                              KIcaoWarnings* pValue) {
  K_NOT_NULL(pIcao);
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(pValue);
  const KLAttributes& a = *hAttributes;
  Warnings warnings = *pValue;
  const auto warn = [&](Warnings warning, bool isSo) { warnings = With(warnings, warning, isSo); };
  const bool isExpressive = a.expression != KLExpression::Unspecified &&
                            a.expression != KLExpression::Neutral && a.expression != KLExpression::Unknown;
  warn(Warnings::Expression, a.expressionConfidence > 100 || (isExpressive && a.expressionConfidence != 0));
  for (const auto& [confidence, property, warning] : traits)
    warn(warning, a.*confidence > 100 || (KHas(a.properties, property) && a.*confidence != 0));
  for (const auto& [field, set, threshold, warning, isOfColors] : measures) {
    const KUInt8 value = a.*field;
    warn(warning, value > 100 ? isColor || !isOfColors : value < pIcao->*threshold);
  }
  *pValue = warnings & ~pIcao->icaoWarningsFilter;
  return 0;
}

KResult KLIcaoPoseWarnings(const KLIcaoParams* pIcao, KImageRotateFlipType orientation,
                           HKLAttributes hAttributes, KUInt32 width, KUInt32 height, KIcaoWarnings* pValue) {
  K_NOT_NULL(pIcao);
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(pValue);
  const KLAttributes& a = *hAttributes;
  const struct {
    KDouble angle, most;
    Warnings below, above;
  } angles[] = {
      {KLUprightRoll(a.roll, orientation), pIcao->icaoMaximalRoll, Warnings::RollLeft, Warnings::RollRight},
      {a.yaw, pIcao->icaoMaximalYaw, Warnings::YawLeft, Warnings::YawRight},
      {a.pitch, pIcao->icaoMaximalPitch, Warnings::PitchDown, Warnings::PitchUp}};
  Warnings warnings = Turn(WarningsOfPlace(a, width, height), KLUprightTurns(orientation));
  for (const auto& [angle, most, below, above] : angles) {
    warnings = With(With(warnings, below, angle <= -most), above, angle >= most);
  }
  if (KHas(KImageRotateFlipTypeNormalize(orientation), KImageRotateFlipType::FlipX))
    warnings = Mirror(warnings);
  constexpr Warnings own{0x1FFE};
  *pValue = ((*pValue & ~own) | warnings) & ~pIcao->icaoWarningsFilter;
  return 0;
}

KResult KLIcaoComputeWarnings(const KLIcaoParams* pIcao, KBoolean isToken, KBoolean isColor,
                              HKLAttributes hAttributes, KIcaoWarnings* pWarnings) {
  K_NOT_NULL(pIcao);
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(pWarnings);
  const HKImage hImage = hAttributes->originalImage;
  K_NOT_NULL(hImage);
  Warnings warnings = Warnings::None;
  K_TRY(KLIcaoQualityWarnings(pIcao, isColor, hAttributes, &warnings));
  K_TRY(KLIcaoPoseWarnings(pIcao, hImage->info->transform, hAttributes, hImage->width, hImage->height,
                           &warnings));
  *pWarnings = isToken ? warnings & ~places : warnings;
  return 0;
}

KResult KLIcaoCopyMeasures(HKLAttributes hDst, HKLAttributes hSrc) {
  K_NOT_NULL(hDst);
  K_NOT_NULL(hSrc);
  for (const Measure& measure : measures) K_TRY(measure.set(hDst, hSrc->*measure.field));
  K_TRY(KLAttributesSetContrast(hDst, hSrc->contrast));
  return KLAttributesSetNoise(hDst, hSrc->noise);
}

KResult KLIcaoMeasure(HKLAttributes hTokenAttributes, HKLAttributes hAttributes) {
  K_NOT_NULL(hTokenAttributes);
  K_NOT_NULL(hAttributes);
  KLAttributes& token = *hTokenAttributes;
  KlePortraitQuality quality;
  K_TRY(KleTestFaceQuality(token.originalImage, &quality));
  K_TRY(KLIcaoCopyMeasures(hTokenAttributes, hAttributes));
  token.properties = hAttributes->properties;
  token.sharpness = quality.sharpness;
  token.backgroundUniformity = quality.backgroundUniformity;
  token.grayscaleDensity = quality.grayscaleDensity;
  token.saturation = quality.saturation;
  token.contrast = quality.contrast;
  token.noise = quality.noise;
  K_TRY(KleMeasureFace(hTokenAttributes, hAttributes));
  return KLIcaoCopyMeasures(hAttributes, hTokenAttributes);
}

KResult KLExtractWithIcaoCheck(HKFace hFace, HKLAttributes hAttributes, const KLIcaoParams* pParamsIcao,
                               const KLExtractionParams* pParamsExtract, KBiometricStatus* pStatus,
                               HKLTemplate* phTemplate) {
  K_NOT_NULL(hFace);
  K_NOT_NULL(pParamsIcao);
  K_NOT_NULL(pParamsExtract);
  K_NOT_NULL(phTemplate);
  *phTemplate = nullptr;
  const KLIcaoParams& icao = *pParamsIcao;
  KLExtractionParams params;
  KRef<KLTemplate> faceTemplate;
  K_TRY(KLExtractParamsCopy(pParamsExtract, &params));
  if (icao.checkIcaoCompliance && !icao.icaoManualParams) KLDetectWhatIcaoWarnsOf(icao, &params);
  K_TRY(KLExtractTemplateFromAttributes(hAttributes, &params, pStatus, faceTemplate.Out()));
  if (icao.checkIcaoCompliance) {
    KLUnmirrored unmirrored;
    K_TRY(unmirrored.Begin(hAttributes));
    K_TRY(MeasurePhoto(hFace, hAttributes));
    K_TRY(SetWarnings(icao, hFace->isTokenImage, *hAttributes->originalImage, hAttributes));
  }
  *phTemplate = faceTemplate.Detach();
  return 0;
}

KResult KLIcaoCheckToken(const KLIcaoParams* pParams, const KLExtractionParams* pExtract,
                         HKLAttributes hTokenAttributes, HKLAttributes hAttributes) {
  K_NOT_NULL(pParams);
  K_NOT_NULL(pExtract);
  K_NOT_NULL(hTokenAttributes);
  K_NOT_NULL(hAttributes);
  KLExtractionParams params;
  K_TRY(KLExtractParamsForIcao(pParams, pExtract, &params));
  const KUpdating updating(hAttributes), updatingToken(hTokenAttributes);
  KLUnmirrored unmirrored;
  K_TRY(unmirrored.Begin(hAttributes));
  K_TRY(KLDetectQuality(&params, hAttributes));
  K_TRY(KLDetectAttributes(&params, hAttributes));
  K_TRY(KLIcaoMeasure(hTokenAttributes, hAttributes));
  K_TRY(KLAttributesCopyFrom(hTokenAttributes, hAttributes, true));
  K_TRY(KBiometricAttributesSetQuality(hTokenAttributes, hAttributes->quality));
  for (const HKLAttributes hChecked : {hTokenAttributes, hAttributes}) {
    K_TRY(KleSetTokenImageRect(hChecked));
    K_TRY(SetWarnings(*pParams, hChecked == hTokenAttributes, *hAttributes->originalImage, hChecked));
  }
  return 0;
}
