#include "biometrics/faces/detection/KLFaceDetector.h"

#include <algorithm>
#include <cmath>

#include "biometrics/faces/detection/KLFaceVerification.h"
#include "biometrics/model/KTrainedModel.h"
#include "core/base/KFormat.h"
#include "knet/KBlobImages.h"
#include "knet/KBlobStorage.h"
#include "knet/KNet.h"
#include "media/image/KImageResample.h"
#include "media/image/KImages.h"

namespace {

using Faces = KListOf<KDetectedFace>;
constexpr const KWChar* missingModel = u"Faces detection model file is missing";

KSingle ThresholdOf(const KLDetectionParams& params) {  // many that fail it would be faces at a second look
  return std::max(params.confidenceThreshold / 100.f, 0.1f) * 0.5f - 0x1p-23f;
}

KInterpolationMode ModeOf(const KLDetectionParams& params) {
  return params.useBoxSampling ? kimReduced : KInterpolationMode::Bilinear;
}

KResult Finish(HKImage hImage, const KLDetectionParams& params, KInt32 quarterTurns, KSize imageSize,
               Faces* pFaces) {
  KleSuppressOverlappingFaces(kleMaximalOverlap, pFaces);
  K_TRY(KleVerifyDetectedFaces(hImage, &params, quarterTurns, pFaces));
  KleRankDetectedFaces(imageSize, params.favorLargestFace, pFaces);
  return 0;
}

// What a network says of each cell of a grid: some planes of values.
struct Planes {
  const KSingle* values;
  KInt32 cellCount;

  KSingle operator()(KInt32 plane, KInt32 cell) const { return values[plane * cellCount + cell]; }
};

KResult AddFace(KSingle x, KSingle y, KSingle width, KSingle height, KSingle confidence, Faces* pFaces) {
  KDetectedFace face;
  face.x = x;
  face.y = y;
  face.width = width;
  face.height = height;
  face.confidence = confidence;
  face.fromDetector = true;
  return face.IsPlausible() ? pFaces->Add(face) : KResult(0);
}

// The faces that the anchors at one place in each cell have seen.
KResult FindAnchoredFaces(const KleDetectionMeta& meta, const KleDetectionMeta::Level& level, KInt32 anchor,
                          const Planes& boxes, const Planes& logits, KSingle threshold, KSize imageSize,
                          Faces* pFaces) {
  enum { OffsetY, OffsetX, Height, Width };
  constexpr KInt32 faceLogit = 1;
  const KSingle length = level.anchorSize * KSingle(std::min(meta.inputWidth, meta.inputHeight)),
                anchorWidth = length / KSingle(meta.inputWidth),
                anchorHeight = length / KSingle(meta.inputHeight);
  const KSingle imageWidth = KSingle(imageSize.width), imageHeight = KSingle(imageSize.height);
  const auto centerOf = [&](KInt32 cell, KInt32 part, KInt32 count) {
    return (KSingle(cell * level.density + part) + 0.5f) / KSingle(count * level.density);
  };
  for (KInt32 cell = 0; cell < boxes.cellCount; cell++) {
    const KSingle score = 1 / (1 + std::exp(-logits(faceLogit, cell)));
    if (!(score > threshold)) continue;
    const KSingle centerX = centerOf(cell % level.columns, anchor % level.density, level.columns),
                  centerY = centerOf(cell / level.columns, anchor / level.density, level.rows);
    const KSingle width = anchorWidth * std::exp(boxes(Width, cell) / 5) * imageWidth,
                  height = anchorHeight * std::exp(boxes(Height, cell) / 5) * imageHeight;
    const KSingle x = (centerX + boxes(OffsetX, cell) / 10 * anchorWidth) * imageWidth - width / 2,
                  y = (centerY + boxes(OffsetY, cell) / 10 * anchorHeight) * imageHeight - height / 2;
    const bool isInImage = x + width > -1 && x > -1.5f && x < imageWidth - 0.5f && y + height > -1 &&
                           y > -1.5f && y < imageHeight - 0.5f;
    if (isInImage) K_TRY(AddFace(x, y, width, height, score, pFaces));
  }
  return 0;
}

// The faces whose centres a canvas shows, of which the image takes `usedSize`.
KResult FindCenteredFaces(const KRef<KBlob> (&maps)[3], KSingle threshold, KSize usedSize, KSize imageSize,
                          Faces* pFaces) {
  constexpr KSingle cellSize = 4;
  const KInt32 columns = maps[0]->shape[3], cellCount = maps[0]->shape.Count();
  const Planes heats{maps[0]->data, cellCount}, sizes{maps[1]->data, cellCount},
      offsets{maps[2]->data, cellCount};
  const KSingle scaleX = KSingle(imageSize.width) / KSingle(usedSize.width),
                scaleY = KSingle(imageSize.height) / KSingle(usedSize.height);
  for (KInt32 cell = 0; cell < cellCount; cell++) {
    const KSingle heat = heats(0, cell);
    if (!(heat > threshold)) continue;
    const KSingle width = sizes(0, cell), height = sizes(1, cell);
    const KSingle x = (KSingle(cell % columns) + offsets(0, cell) - width / 2) * cellSize,
                  y = (KSingle(cell / columns) + offsets(1, cell) - height / 2) * cellSize;
    if (x < KSingle(usedSize.width) && y < KSingle(usedSize.height))
      K_TRY(AddFace(x * scaleX, y * scaleY, width * cellSize * scaleX, height * cellSize * scaleY, heat,
                    pFaces));
  }
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KleDetectionMeta, KObject)

KInt32 KleDetectionMeta::GetAnchorCount() const {
  constexpr KInt32 most = 0x1000;  // in each direction, so that no product overflows
  KInt64 count = 0;
  for (const Level& level : levels) {
    const auto [least, greatest] = std::minmax({level.rows, level.columns, level.density});
    if (least < 1 || greatest > most) return 0;
    count += KInt64(level.rows) * level.columns * level.density * level.density;
    if (count > K_INT_MAX / 4) return 0;
  }
  return KInt32(count);
}

KResult KleReadDetectionMeta(HKBinaryReader hReader, KUInt32 recordSize, HKleDetectionMeta* phMeta) {
  using Level = KleDetectionMeta::Level;
  KRef<KBinaryReader> model;
  KRef<KleDetectionMeta> meta;
  KInt32 levelCount;
  K_TRY(KModelOpen(hReader, recordSize, model.Out()));
  K_TRY(KCreate(meta.Out()));
  K_TRY(KBinaryReaderReadNumber(model, &meta->inputHeight));
  K_TRY(KBinaryReaderReadNumber(model, &meta->inputWidth));
  K_TRY(KModelReadCount(model, sizeof(Level), &levelCount));
  K_TRY(meta->levels.SetCount(levelCount));
  const auto readAll = [&](auto field) {
    for (Level& level : meta->levels) K_TRY(KBinaryReaderReadNumber(model, &(level.*field)));
    return KResult(0);
  };
  K_TRY(readAll(&Level::rows));
  K_TRY(readAll(&Level::columns));
  K_TRY(readAll(&Level::anchorSize));
  K_TRY(readAll(&Level::density));
  *phMeta = meta.Detach();
  return 0;
}

KResult KleDetectFacesWithAnchors(HKImage hImage, const KLDetectionParams* pParams, KInt32 quarterTurns,
                                  KListOf<KDetectedFace>* pFaces) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pParams);
  K_NOT_NULL(pFaces);
  KRef<KNet> net;
  KRef<KleDetectionMeta> meta;
  KRef<KString> metaId;
  const KUInt16 version = pParams->detectModelVersion;
  K_TRY(KStringFormatW(metaId.Out(), u"{NS}/meta", HKString(pParams->detectModelId)));
  K_TRY(KLoadModel(pParams->detectModelId, version, KNetCreateFromReader, missingModel, net.Out()));
  K_TRY(KLoadModel(metaId, version, KleReadDetectionMeta, missingModel, meta.Out()));

  KRef<KImage> image, resampled;
  KRef<KBlob> input, outputs[2];
  KSize size;  // of what the network sees
  K_TRY(KImagesConvert(hImage, kpfRgb8U, nullptr, nullptr, image.Out()));
  K_TRY(KImageResizeRgb(image, 0, 0, KInt32(image->width), KInt32(image->height), meta->inputWidth,
                        meta->inputHeight, ModeOf(*pParams), resampled.Out(), &size.width, &size.height));
  K_TRY(KleCreateDetectionInput(resampled, input.Out()));
  K_TRY(KNetRun(net, input, {-2, -1}, outputs));
  const KInt32 anchorCount = meta->GetAnchorCount();
  const bool isExpected = anchorCount > 0 && outputs[0]->shape == KBlobShape{1, 4 * anchorCount} &&
                          outputs[1]->shape == KBlobShape{1, 2 * anchorCount};
  if (!isExpected) return KErrorReportW(keFailed);
  K_TRY(pFaces->Clear());
  const KSingle *pBoxes = outputs[0]->data, *pLogits = outputs[1]->data;
  for (const KleDetectionMeta::Level& level : meta->levels) {
    const KInt32 cellCount = level.rows * level.columns;
    for (KInt32 anchor = 0; anchor < level.density * level.density; anchor++) {
      K_TRY(FindAnchoredFaces(*meta, level, anchor, {pBoxes, cellCount}, {pLogits, cellCount},
                              ThresholdOf(*pParams), size, pFaces));
      pBoxes += 4 * cellCount;
      pLogits += 2 * cellCount;
    }
  }
  return Finish(image, *pParams, quarterTurns, size, pFaces);
}

KResult KleDetectMoreFaces(HKImage hImage, const KLDetectionParams* pParams, KInt32 quarterTurns,
                           KListOf<KDetectedFace>* pFaces) {
  constexpr KInt32 canvasSize = 512, step = 32;
  constexpr KInt32 order[] = {2, 1, 0};
  constexpr KSingle add[] = {-127.5f, -127.5f, -127.5f}, scale[] = {1 / 127.5f, 1 / 127.5f, 1 / 127.5f};
  K_NOT_NULL(hImage);
  K_NOT_NULL(pParams);
  K_NOT_NULL(pFaces);
  KRef<KNet> net;
  K_TRY(KLoadModel(u"faces/detect/more", 0x100, KNetCreateFromReader, missingModel, net.Out()));

  KRef<KImage> image, canvas;
  KRef<KBlob> input, outputs[3];
  KSize size;  // of what the network sees
  K_TRY(KImagesConvert(hImage, kpfRgb8U, nullptr, nullptr, image.Out()));
  const KInt64 longerSide = std::max(image->width, image->height);
  const auto shareOf = [=](KUInt32 side) {  // of the canvas
    return KInt32((side * KInt64(canvasSize / step) + longerSide - 1) / longerSide) * step;
  };
  const KSize usedSize{shareOf(image->width), shareOf(image->height)};
  K_TRY(KImageCreate(kpfRgb8U, canvasSize, canvasSize, 0, 0, canvas.Out()));
  K_TRY(KImageResizeRgbInto(image, 0, 0, KInt32(image->width), KInt32(image->height), canvas, 0, 0,
                            usedSize.width, usedSize.height, ModeOf(*pParams), &size.width, &size.height));
  K_TRY(KBlobFromImages(canvas, 3, order, add, scale, input.Out()));
  K_TRY(KNetRun(net, input, {-5, -4, -3}, outputs));
  const KBlobShape& heats = outputs[0]->shape;
  const bool isExpected = heats.dimensionCount == 4 && heats == KBlobShape{1, 1, heats[2], heats[3]} &&
                          outputs[1]->shape == KBlobShape{1, 2, heats[2], heats[3]} &&
                          outputs[2]->shape == outputs[1]->shape;
  if (!isExpected) return KErrorReportW(keFailed);

  K_TRY(pFaces->Clear());
  K_TRY(FindCenteredFaces(outputs, ThresholdOf(*pParams), usedSize, size, pFaces));
  return Finish(image, *pParams, quarterTurns, size, pFaces);
}
