#include "biometrics/faces/detection/KLFaceTracking.h"

#include <algorithm>
#include <cmath>

#include "biometrics/faces/points/KLFaceNetwork.h"
#include "media/image/KImageResample.h"

KResult KleTrackFace(const KLStreamParams* pParams, HKLAttributes hAttributes) {
  constexpr KInt32 inputSize = 32, layers[] = {-3, -2, -1};
  constexpr KSingle cellSize = 4;
  K_NOT_NULL(pParams);
  K_NOT_NULL(hAttributes);
  KRef<KNet> net;
  K_TRY(KLoadModel(u"faces/detect-segments/bbox", 0x100, KNetCreateFromReader,
                   u"Faces tracking model file is missing", net.Out()));

  const KRect& face = hAttributes->boundingRect;
  constexpr KInt32 farthest = 1 << 24;
  K_VALID(face.width > 0 && face.height > 0 && std::max(face.width, face.height) <= farthest &&
              std::max(std::abs(face.x), std::abs(face.y)) <= farthest,
          hAttributes);
  const KSingle half = KSingle(std::max(face.width, face.height)) * 0.5f * pParams->trackingRectScale;
  const KInt32 left = KInt32(std::round(KSingle(face.x) + KSingle(face.width) / 2 - half)),
               top = KInt32(std::round(KSingle(face.y) + KSingle(face.height) / 2 - half)),
               side = KInt32(2 * half + 0.5f);
  KRef<KImage> crop;
  KRef<KBlob> answers[3];
  KInt32 shownWidth, shownHeight;
  K_TRY(KImageResizeRgb(hAttributes->originalImage, left, top, side, side, inputSize, inputSize, kimReduced,
                        crop.Out(), &shownWidth, &shownHeight));
  K_TRY(KLRunFaceNetwork(net, crop, KLReversedColorInput(-127.5f, 0.0078431f), layers, answers));

  const KBlobShape& shape = answers[0]->shape;
  const KInt32 cellCount = shape.Count();
  const bool isExpected = shape.dimensionCount == 4 && cellCount > 0 && shape[2] * shape[3] == cellCount &&
                          answers[1]->shape == KBlobShape{1, 2, shape[2], shape[3]} &&
                          answers[2]->shape == answers[1]->shape;
  if (!isExpected) return KErrorReportW(keFailed);
  const std::span scores = KBlobValues(answers[0]);
  const KInt32 cell = KInt32(std::ranges::max_element(scores) - scores.begin());
  const KSingle *pSize = answers[1]->data + cell, *pOffset = answers[2]->data + cell;
  const KSingle unitX = cellSize / inputSize * KSingle(shownWidth),
                unitY = cellSize / inputSize * KSingle(shownHeight);
  const KSingle width = pSize[0], height = pSize[cellCount];
  const auto round = [](KSingle value) { return KInt32(std::round(std::clamp(value, -0x1p24f, 0x1p24f))); };
  return KLAttributesSetBoundingRect(
      hAttributes,
      {round((KSingle(cell % shape[3]) + pOffset[0] - width / 2) * unitX + KSingle(left)),
       round((KSingle(cell / shape[3]) + pOffset[cellCount] - height / 2) * unitY + KSingle(top)),
       round(width * unitX), round(height * unitY)});
}
