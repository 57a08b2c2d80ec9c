#include "biometrics/faces/points/KLHeatMaps.h"

#include <algorithm>
#include <cmath>

#include "biometrics/model/FpHead.h"
#include "biometrics/model/KTrainedModel.h"
#include "knet/KBlobImages.h"
#include "knet/KNet.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageResample.h"
#include "media/image/KImageRotateFlip.h"

namespace {

constexpr KInt32 cropSize = 128, mapSize = 64;

struct Spot {  // of a map, in cells
  KSingle x = 0, y = 0, heat = 0;
};

struct Crop {  // the square around a face, as the network wants it
  KInt32 left, top, side;
  KRef<KImage> image;
  KInt32 width, height;  // what it shows of the source
  KImageRotateFlipType turn = KImageRotateFlipType::RotateNone;

  KResult Place(const KRect& face) {
    const KDouble half = std::max(face.width, face.height) * 0.5 * 1.1;
    constexpr KDouble farthest = 1 << 28;
    const KDouble x = std::round(face.x + face.width * 0.5 - half),
                  y = std::round(face.y + face.height * 0.5 - half);
    if (half < 0.5 || std::max({half, std::abs(x), std::abs(y)}) > farthest)
      return KErrorReportW(keArgument, u"pFaceRect is invalid", u"pFaceRect");
    left = KInt32(x);
    top = KInt32(y);
    side = KInt32(std::round(2 * half));
    return 0;
  }

  KResult Take(HKImage hImage, KSingle roll) {
    K_TRY(KImageResizeRgb(hImage, left, top, side, side, cropSize, cropSize, kimReduced, image.Out(), &width,
                          &height));
    constexpr KSingle mostTurned = 1 << 24;
    const KInt32 angle = std::abs(roll) < mostTurned ? (KInt32(roll) + 360) % 360 : 0;
    turn = angle < 46 || angle > 315 ? KImageRotateFlipType::RotateNone
           : angle <= 135            ? KImageRotateFlipType::Rotate270
           : angle <= 225            ? KImageRotateFlipType::Rotate180
                                     : KImageRotateFlipType::Rotate90;
    if (turn == KImageRotateFlipType::RotateNone) return 0;
    const KRef<KImage> upright = image;
    return KImageRotateFlip(upright, turn, image.Out());
  }

  void Locate(const Spot& spot, KLFeaturePoint* pPoint) const {
    KSingle x = spot.x, y = spot.y;
    if (turn == KImageRotateFlipType::Rotate270) {
      x = mapSize - spot.y;
      y = spot.x;
    } else if (turn == KImageRotateFlipType::Rotate180) {
      x = mapSize - spot.x;
      y = mapSize - spot.y;
    } else if (turn == KImageRotateFlipType::Rotate90) {
      x = spot.y;
      y = mapSize - spot.x;
    }
    pPoint->x = KLFeaturePointCoordinate(x * KSingle(width) / mapSize + KSingle(left));
    pPoint->y = KLFeaturePointCoordinate(y * KSingle(height) / mapSize + KSingle(top));
    pPoint->confidence = KUInt8(spot.heat * 100 + 0.5f);
  }
};

Spot FindWarmest(const KSingle* pMap) {
  KInt32 best = 0;
  KSingle heat = 0;
  for (KInt32 i = 0; i < mapSize * mapSize; i++)
    if (pMap[i] > heat) {
      heat = pMap[i];
      best = i;
    }
  const KInt32 column = best % mapSize, row = best / mapSize;
  Spot spot{KSingle(column) + 0.5f, KSingle(row) + 0.5f, std::min(heat, 1.f)};
  if (column > 0 && column < mapSize - 1 && row > 0 &&
      row < mapSize - 1) {  // it lies towards the warmer side
    constexpr KSingle step = 0.25f;
    spot.x += pMap[best + 1] >= pMap[best - 1] ? step : -step;
    spot.y += pMap[best + mapSize] >= pMap[best - mapSize] ? step : -step;
  }
  return spot;
}

KResult GetMaps(HKNet hNet, HKImage hCrop, HKBlob* phMaps) {
  constexpr KInt32 order[] = {0, 1, 2};
  constexpr KSingle add[] = {0, 0, 0}, scale[] = {1 / 255.f, 1 / 255.f, 1 / 255.f};
  KRef<KBlob> input, maps;
  K_TRY(KBlobFromImages(hCrop, 3, order, add, scale, input.Out()));
  K_TRY(KNetGetActivations(hNet, input, -1, maps.Out()));
  const KBlobShape& shape = maps->shape;
  if (shape.dimensionCount != 4 || shape[1] < FpHead::pointCount || shape[2] != mapSize ||
      shape[3] != mapSize)
    return KErrorReportW(keFailed);
  *phMaps = maps.Detach();
  return 0;
}

}  // namespace

KResult KleDetectFeaturePoints(HKImage hImage, const KRect* pFaceRect, KInt32 featurePointCount, KSingle roll,
                               KLFeaturePoint* pFeaturePts) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pFaceRect);
  K_NOT_NULL(pFeaturePts);
  K_VALID(featurePointCount == FpHead::pointCount, featurePointCount);
  KRef<KNet> net;
  K_TRY(KLoadModel(u"faces/detect-segments/feature-points/ibug-detect", 0x300, KNetCreateFromReader,
                   u"Faces feature points detector model file is missing", net.Out()));
  KRef<KImage> rgb(hImage);
  if (hImage->pixelFormat != kpfRgb8U) K_TRY(KImageCreateFromImage(kpfRgb8U, 0, hImage, 0, rgb.Out()));
  Crop crop;
  KRef<KBlob> maps;
  K_TRY(crop.Place(*pFaceRect));
  K_TRY(crop.Take(rgb, roll));
  K_TRY(GetMaps(net, crop.image, maps.Out()));
  for (KInt32 i = 0; i < featurePointCount; i++)
    crop.Locate(FindWarmest(maps->data + i * mapSize * mapSize), &pFeaturePts[i]);
  return 0;
}
