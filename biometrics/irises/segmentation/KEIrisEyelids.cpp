#include "biometrics/irises/segmentation/KEIrisEyelids.h"

#include <cmath>
#include <vector>

#include "biometrics/irises/images/KImageWarp.h"
#include "biometrics/model/FpModelFit.h"
#include "biometrics/model/KTrainedModel.h"

namespace {

struct Opening {  // of the eye in a column: from `top` on, and before `bottom`
  KSingle top, bottom;
};

// The image in which the lids were found, unturned.
struct LidImage {
  const KEIrisEyelids& eyelids;

  Opening At(KSingle x) const {
    const KRectF& region = eyelids.region;
    const KSingle place = (x - region.x) / region.width;
    const auto heightOf = [&](const KSingle(&curve)[4]) {
      const KSingle height = curve[0] + place * (curve[1] + place * (curve[2] + place * curve[3]));
      return height * region.height + region.y;
    };
    return {heightOf(eyelids.upper), heightOf(eyelids.lower)};
  }
};

bool IsBeyondLids(KSingle y, const Opening& opening) { return y < opening.top || y >= opening.bottom; }

}  // namespace

KResult KEIrisDrawEyelids(const KEIrisEyelids& eyelids, KUInt8 value, HKImage hMask) {
  K_PIXEL_FORMAT(hMask, kpfGrayscale8U);
  if (!(eyelids.region.width > 0 && eyelids.region.height > 0)) return 0;  // no lids were looked for
  const LidImage image{eyelids};
  if (eyelids.rotation == 0) {
    for (KUInt32 x = 0; x < hMask->width; x++) {
      const Opening opening = image.At(KSingle(x));
      for (KUInt32 y = 0; y < hMask->height; y++)
        if (IsBeyondLids(KSingle(y), opening)) hMask->Row(y)[x] = value;
    }
    return 0;
  }
  const KInt32 width = KToPixel(eyelids.region.width), height = KToPixel(eyelids.region.height);
  std::vector<Opening> openings;
  for (KInt32 x = 0; x < width; x++) openings.push_back(image.At(KSingle(x)));
  const KPointF centre = eyelids.irisCentre;
  const KPointF toRegion{KSingle(width / 2) - centre.x, KSingle(height / 2) - centre.y};
  for (KUInt32 y = 0; y < hMask->height; y++)
    for (KUInt32 x = 0; x < hMask->width; x++) {
      const KPointF turned = KPointRotate({KSingle(x), KSingle(y)}, -eyelids.rotation, centre);
      const KSingle column = turned.x + toRegion.x, row = turned.y + toRegion.y;
      const bool isInRegion =
          column >= 0 && row >= 0 && column < KSingle(width - 1) && row < KSingle(height - 1);
      if (!isInRegion || IsBeyondLids(std::floor(row), openings[KSizeType(column)])) hMask->Row(y)[x] = value;
    }
  return 0;
}

KResult KEIrisSegmentEyelids(HKImage hImage, const KEIrisDetectorParams& params, const KRectF& irisBox,
                             KSingle angle, KEIrisEyelids* pEyelids) {
  constexpr KInt32 pointCount = std::size(KEIrisEyelids{}.points);
  constexpr KSingle mostTilt = 25, widthFactor = 1.6f, heightFactor = 1.2f;  // of the region, for the iris
  constexpr KUInt8 background = 128;
  K_PIXEL_FORMAT(hImage, kpfGrayscale8U);
  K_NOT_NULL(pEyelids);
  KRef<FpModel> model;
  K_TRY(KLoadModel(u"irises/segment/eyelids", 0x100, FpModelReadStream,
                   u"Eyelids segmentation model file is missing", model.Out()));
  const KCircleF iris = KCircleFromRect(irisBox);
  KEIrisEyelids eyelids;
  KRef<KImage> image(hImage);
  eyelids.irisCentre = {iris.x, iris.y};
  const KSingle tilt = std::min({360 - angle, angle, std::abs(angle - 180)});
  if (tilt > mostTilt) {
    const KInt32 width = std::max(KToPixel(widthFactor * irisBox.width), 1),
                 height = std::max(KToPixel(heightFactor * irisBox.height), 1);
    K_TRY(KImageRotateCrop(hImage, eyelids.irisCentre, width, height, angle, background, image.Out()));
    eyelids.region = {0, 0, KSingle(width), KSingle(height)};
    eyelids.rotation = angle;
  } else {
    eyelids.region = {iris.x - widthFactor * iris.radius, iris.y - heightFactor * iris.radius,
                      2 * widthFactor * iris.radius, 2 * heightFactor * iris.radius};
  }
  const auto& [x, y, width, height] = eyelids.region;
  KSingle points[2 * pointCount], confidences[pointCount], curves[8];
  K_TRY(FpModelFitShape(model, image, x, y, width, height, std::min(params.eyelidsInitCount, FpMaxStartCount),
                        pointCount, points, confidences, curves));
  for (KInt32 i = 0; i < pointCount; i++)
    eyelids.points[i] = {KToPixel(points[2 * i]), KToPixel(points[2 * i + 1])};
  std::copy_n(curves, 4, eyelids.upper);
  std::copy_n(curves + 4, 4, eyelids.lower);
  *pEyelids = eyelids;
  return 0;
}
