#include "biometrics/faces/documents/KleTokenImage.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "biometrics/faces/points/KLImagePart.h"
#include "biometrics/faces/points/KLUnmirrored.h"
#include "biometrics/faces/points/KleColors.h"
#include "biometrics/faces/points/KleCrop.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageRotateScale.h"

namespace {

constexpr KInt32 greatestWidth = 24000;

struct Eyes {  // the first one is the right one, or in a mirror the left one
  KPoint first, second;

  static Eyes Of(const KLAttributes& a) {
    const KPoint right{a.rightEyeCenter.x, a.rightEyeCenter.y}, left{a.leftEyeCenter.x, a.leftEyeCenter.y};
    return a.originalImage && KLIsMirrored(*a.originalImage) ? Eyes{left, right} : Eyes{right, left};
  }

  KInt32 Dx() const { return second.x - first.x; }
  KInt32 Dy() const { return second.y - first.y; }
  KDouble Distance() const { return std::hypot(Dx(), Dy()); }
  KDouble Angle() const { return std::atan2(Dy(), Dx()); }
};

bool IsInside(const KPoint& eye, const KImage& image) {
  return eye.x >= 0 && eye.y >= 0 && KUInt32(eye.x) < image.width && KUInt32(eye.y) < image.height;
}

// ---- In colours ----

KResult CreateColorImage(HKImage hImage, const Eyes& eyes, KInt32 width, KInt32 background,
                         KleTokenRegion* pRegion, HKImage* phTokenImage) {
  const KDouble distance = eyes.Distance();
  const KInt32 dx = eyes.Dx(), dy = eyes.Dy();
  *pRegion = {.angle = eyes.Angle(),
              .center = {eyes.first.x + (2 * dx - dy + 2) / 4, eyes.first.y + (dx + 2 * dy + 2) / 4},
              .halfSize = {KInt32(2 * distance + 0.5), KInt32(8 * distance / 3 + 0.5)}};
  const auto& [angle, center, halfSize] = *pRegion;
  return KleCropRotatedPlanes(hImage, center.x, center.y, angle, halfSize.width, halfSize.height,
                              background < 0, KUInt32(background) * 0x10101, KUInt32(width),
                              KUInt32((4 * width + 1) / 3), phTokenImage);
}

struct Hsl {
  KDouble hue, saturation, lightness;  // the hue in whole degrees
};

Hsl FromRgb(KUInt8 red, KUInt8 green, KUInt8 blue) {
  const KDouble r = red / 255., g = green / 255., b = blue / 255.;
  const auto [min, max] = std::minmax({r, g, b});
  const KDouble sum = max + min, range = max - min;
  if (range == 0) return {0, 0, sum / 2};
  const auto degrees = [range](KDouble difference) { return std::trunc(difference * 60 / range + 0.5); };
  const KDouble hue = r > g && r > b    ? std::fmod(degrees(g - b), 360)
                      : g >= r && g > b ? degrees(b - r) + 120
                                        : degrees(r - g) + 240;
  return {hue, range / (sum <= 1 ? sum : 2 - sum), sum / 2};
}

void KleHslToRgb(const Hsl& color, KUInt8* const (&rgb)[3]) {
  const auto& [hue, s, l] = color;
  const KDouble q = l < 0.5 ? l * (1 + s) : l + s - l * s, p = 2 * l - q;
  KDouble place = hue / 360 + 1 / 3.;
  for (KUInt8* const pChannel : rgb) {
    const KDouble h = place < 0 ? place + 1 : place > 1 ? place - 1 : place;
    const KDouble value = h < 1 / 6.   ? p + (q - p) * 6 * h
                          : h < 1 / 2. ? q
                          : h < 2 / 3. ? p + (q - p) * 6 * (2 / 3. - h)
                                       : p;
    *pChannel = KUInt8(std::clamp(value, 0., 1.) * 255 + 0.5);
    place -= 1 / 3.;
  }
}

// ---- In the "DliaBlik" style ----

struct Oval {
  KDouble halfWidth, halfHeight;

  KDouble PlaceOf(KDouble x, KDouble y) const {
    return std::hypot(x / halfWidth, y / halfHeight);
  }  // 1: on it
};

void FadeToWhite(HKImage hImage, const Oval& inner, const Oval& outer) {
  const KDouble centerX = hImage->width / 2., centerY = hImage->height / 2.;
  KLEachPixel(KLWholeOf(*hImage), [&](KInt32 x, KInt32 y) {
    const KDouble right = x - centerX, down = y - centerY, beyondInner = inner.PlaceOf(right, down),
                  beyondOuter = outer.PlaceOf(right, down);
    if (beyondInner <= 1) return;
    const KDouble share =  // of the pixel: 1 at the inner oval, and 0 at the outer one
        beyondOuter < 1 ? (1 / beyondOuter - 1) / (1 / beyondOuter - 1 / beyondInner) : 0;
    KUInt8& pixel = hImage->Row(KUInt32(y))[x];
    pixel = KUInt8(255 - KInt32(share * (255 - pixel) + 0.5));
  });
}

void StretchContrast(HKImage hImage, KInt32 marginX, KInt32 marginY) {
  KInt32 low = 255, high = 0;
  for (KInt32 y = marginY; y < KInt32(hImage->height) - marginY; y++)
    for (KInt32 x = marginX; x < KInt32(hImage->width) - marginX; x++) {
      const KInt32 pixel = hImage->Row(KUInt32(y))[x];
      low = std::min(low, pixel);
      high = std::max(high, pixel);
    }
  if (high <= low) return;
  for (KUInt32 y = 0; y < hImage->height; y++)
    for (KUInt8& pixel : std::span(hImage->Row(y), hImage->width))
      pixel = KUInt8(std::clamp((510 * pixel - 511 * low + high) / (2 * (high - low)), 0, 255));
}

KResult CreateBlikImage(const KLTokenImageParams& params, HKImage hImage, const Eyes& eyes,
                        KleTokenRegion* pRegion, HKImage* phTokenImage) {
  const KInt32 blikWidth = params.blikWidth, blikHeight = params.blikHeight;
  const KDouble blikBlendWidth = params.blikBlendWidth;
  K_IN_RANGE(blikWidth, 1, greatestWidth);
  K_IN_RANGE(blikHeight, 1, 2 * greatestWidth);
  K_IN_RANGE(blikBlendWidth, 0, 1);
  const KInt32 eyeLine = KInt32(0.6 * blikWidth + 0.5);
  K_VALID(blikHeight >= 2 * eyeLine, blikHeight);  // else the image would begin above what is cut out

  // The eyes are in the middle of what is cut out, whose lower part is the image.
  const KInt32 cutHeight = 2 * (blikHeight - eyeLine);
  const KDouble radius = 2.3 * eyes.Distance() / 1.25, angle = eyes.Angle();
  const KPoint center{(eyes.first.x + eyes.second.x + 1) / 2, (eyes.first.y + eyes.second.y + 1) / 2};
  const KSize halfSize{KInt32(radius + 0.5), KInt32(cutHeight * radius / blikWidth + 0.5)};
  KRef<KImage> gray, cut, token;
  K_TRY(KImageCreateFromImage(kpfGrayscale8U, 0, hImage, 0, gray.Out()));
  K_TRY(KImageRotateScale(gray, center.x, center.y, angle, halfSize.width, halfSize.height, -1,
                          KUInt32(blikWidth), KUInt32(cutHeight), 0, cut.Out()));
  K_TRY(KImageCrop(cut, 0, KUInt32(cutHeight - blikHeight), KUInt32(blikWidth), KUInt32(blikHeight),
                   token.Out()));

  const auto margin = [](KDouble share, KInt32 length) { return KInt32(share * length / 2 + 0.5); };
  const auto ovalWithin = [&](KInt32 marginX, KInt32 marginY) {
    return Oval{std::max(blikWidth / 2. - marginX, 0.5), std::max(blikHeight / 2. - marginY, 0.5)};
  };
  const KInt32 innerX = margin(0.375 * blikBlendWidth + 0.125, blikWidth),
               innerY = margin(0.35 * blikBlendWidth + 0.05, blikHeight);
  if (params.tokenImageNormalizeLightness) StretchContrast(token, innerX, innerY);
  FadeToWhite(token, ovalWithin(innerX, innerY),
              ovalWithin(margin(0.125, blikWidth), margin(0.05, blikHeight)));

  const KDouble pixelSize = 2. * halfSize.height / cutHeight,
                down = pixelSize * (cutHeight - blikHeight) / 2;  // from the eyes to the image's centre
  *pRegion = {.angle = angle,
              .center = {KInt32(std::lround(center.x - down * std::sin(angle))),
                         KInt32(std::lround(center.y + down * std::cos(angle)))},
              .halfSize = {halfSize.width, KInt32(std::lround(pixelSize * blikHeight / 2))}};
  *phTokenImage = token.Detach();
  return 0;
}

}  // namespace

KResult KleCreateTokenFaceImage(const KLTokenImageParams* pCreate, HKImage hImage, const KPoint* pFirstEye,
                                const KPoint* pSecondEye, KBoolean removeBackground, KleTokenRegion* pRegion,
                                HKImage* phTokenFaceImage) {
  K_NOT_NULL(pCreate);
  K_NOT_NULL(pFirstEye);
  K_NOT_NULL(pSecondEye);
  K_NOT_NULL(phTokenFaceImage);
  K_NOT_NULL(hImage);
  const KPoint firstEye = *pFirstEye, secondEye = *pSecondEye;
  K_ARGUMENT(IsInside(firstEye, *hImage), firstEye, keArgumentOutOfRange, "is out of range");
  K_ARGUMENT(IsInside(secondEye, *hImage), secondEye, keArgumentOutOfRange, "is out of range");
  if (firstEye == secondEye) return KErrorReportW(keArgument, u"Both eyes are at the same place");

  KRef<KImage> token;
  KleTokenRegion region;
  const Eyes eyes{firstEye, secondEye};
  if (pCreate->dliaBlik) {
    K_TRY(CreateBlikImage(*pCreate, hImage, eyes, &region, token.Out()));
  } else {
    const KInt32 tokenImageWidth = pCreate->tokenImageWidth,
                 tokenImageExtrapolationColor = removeBackground ? -1 : pCreate->tokenImageExtrapolationColor;
    K_IN_RANGE(tokenImageWidth, 1, greatestWidth);
    K_IN_RANGE(tokenImageExtrapolationColor, -1, 255);
    K_TRY(
        CreateColorImage(hImage, eyes, tokenImageWidth, tokenImageExtrapolationColor, &region, token.Out()));
    if (pCreate->tokenImageNormalizeLightness) K_TRY(KleNormalizeTokenLightness(token));
  }
  if (pRegion) *pRegion = region;
  *phTokenFaceImage = token.Detach();
  return 0;
}

bool KleHasTokenImage(const KLAttributes& attributes) {
  const auto& [first, second] = Eyes::Of(attributes);
  const HKImage hImage = attributes.originalImage;
  return hImage && IsInside(first, *hImage) && IsInside(second, *hImage) && first != second;
}

KResult KleCreateTokenAttributes(const KLTokenImageParams* pCreate, HKLAttributes hAttributes,
                                 KBoolean removeBackground, HKLAttributes* phTokenAttributes) {
  K_NOT_NULL(pCreate);
  K_NOT_NULL(hAttributes);
  K_NOT_NULL(phTokenAttributes);
  const KLAttributes& source = *hAttributes;
  KLUnmirrored unmirrored;
  K_TRY(unmirrored.Begin(hAttributes));
  const auto& [firstEye, secondEye] = Eyes::Of(source);
  KleTokenRegion region;
  KRef<KImage> image;
  KRef<KLAttributes> token;
  K_TRY(KleCreateTokenFaceImage(pCreate, source.originalImage, &firstEye, &secondEye, removeBackground,
                                &region, image.Out()));
  K_TRY(KLAttributesCreate(token.Out()));
  K_TRY(KLAttributesSetOriginalImage(token, image, nullptr));
  const auto map = [&](const KLFeaturePoint& point) {
    return KleMapPointToTokenImage(point, region, image->width, image->height);
  };
  for (const auto center : {&KLAttributes::rightEyeCenter, &KLAttributes::bothEyesCenter,
                            &KLAttributes::leftEyeCenter, &KLAttributes::noseTip, &KLAttributes::mouthCenter})
    (*token).*center = map(source.*center);
  for (const auto points : {&KLAttributes::featurePoints, &KLAttributes::internalFeaturePoints}) {
    K_TRY(((*token).*points).CopyFrom(source.*points));
    std::ranges::transform((*token).*points, ((*token).*points).begin(), map);
  }
  token->yaw = source.yaw;
  token->pitch = source.pitch;
  KleTokenFaceRect(&token->boundingRect, token->rightEyeCenter, token->leftEyeCenter, source.yaw);
  *phTokenAttributes = token.Detach();
  return 0;
}

KResult KleSetTokenImageRect(HKLAttributes hAttributes) {
  K_NOT_NULL(hAttributes);
  const Eyes eyes = Eyes::Of(*hAttributes);
  const KPoint first = eyes.first;
  const KSingle dx = KSingle(eyes.Dx()), dy = KSingle(eyes.Dy()), distance = KSingle(eyes.Distance());
  const auto round = [](KSingle value) { return KInt32(std::round(value)); };
  const KUpdating updating(hAttributes);  // it tells nothing new of the face
  return KLAttributesSetTokenImageRect(hAttributes, {round(first.x + dx / 2 - dy / 4 - 2 * distance),
                                                     round(first.y + dy / 2 + dx / 4 - 8 * distance / 3),
                                                     round(4 * distance), round(16 * distance / 3)});
}

KLFeaturePoint KleMapPointToTokenImage(const KLFeaturePoint& point, const KleTokenRegion& region,
                                       KUInt32 tokenWidth, KUInt32 tokenHeight) {
  const auto& [angle, center, halfSize] = region;
  if (halfSize.width <= 0 || halfSize.height <= 0) return point;
  const KDouble right = (point.x - center.x) / (2. * halfSize.width) * tokenWidth,
                down = (point.y - center.y) / (2. * halfSize.height) * tokenHeight, cosine = std::cos(angle),
                sine = std::sin(angle);
  return {point.code, KLFeaturePointCoordinate(right * cosine + down * sine + tokenWidth / 2.),
          KLFeaturePointCoordinate(down * cosine - right * sine + tokenHeight / 2.), point.confidence};
}

void KleTokenFaceRect(KRect* pRect, const KLFeaturePoint& firstEye, const KLFeaturePoint& secondEye,
                      KDouble yaw) {
  const KDouble dx = secondEye.x - firstEye.x, dy = secondEye.y - firstEye.y, distance = std::hypot(dx, dy),
                offset = yaw * 2 * distance / 180 - distance;
  const KInt32 size = KInt32(std::lround(2 * distance));
  *pRect = {KInt32(std::lround(firstEye.x + (dx - dy) / 2 + offset)),
            KInt32(std::lround(firstEye.y + (dx + dy) / 2 + offset)), size, size};
}

KResult KleNormalizeTokenLightness(HKImage hImage) {
  K_PIXEL_FORMAT(hImage, kpfRgb8UPlanes);
  const auto eachPixel = [&](auto act) {
    KLEachPixel(KLWholeOf(*hImage), [&](KInt32 x, KInt32 y) {
      KUInt8* rgb[3];
      for (KInt32 plane = 0; plane < 3; plane++) rgb[plane] = hImage->Row(KUInt32(y), plane) + x;
      act(rgb, FromRgb(*rgb[0], *rgb[1], *rgb[2]));
    });
  };
  KDouble least = 1, greatest = 0;
  eachPixel([&](auto&, const Hsl& color) {
    least = std::min(least, color.lightness);
    greatest = std::max(greatest, color.lightness);
  });
  if (greatest <= least) return 0;
  eachPixel([&](auto& rgb, const Hsl& color) {
    KleHslToRgb({color.hue, color.saturation, (color.lightness - least) / (greatest - least)}, rgb);
  });
  return 0;
}
