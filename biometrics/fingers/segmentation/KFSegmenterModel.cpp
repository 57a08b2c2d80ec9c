#include "biometrics/fingers/segmentation/KFSegmenterModel.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/fingers/segmentation/KFModel.h"
#include "biometrics/fingers/segmentation/KFSlapClassifiers.h"
#include "knet/KBlobImages.h"
#include "knet/KClassScore.h"
#include "media/image/KImageRotateScale.h"

namespace {

using Flags = KFSegmentationFlags;

struct Answer {
  enum { Cosine, Sine, Box, Class, MapCount };

  KFNetMap maps[MapCount];

  KResult Find(HKImage hCanvas) {
    static constexpr KInt32 channelCounts[MapCount] = {3, 3, 12, 6};
    KRef<KNet> net;
    KRef<KBlob> input;
    K_TRY(KFLoadModel(u"fingers/segment/data", 0x102, u"Segmenter model file is missing", net.Out(),
                      KNetCreateFromReader));
    K_TRY(KImageToNetInput(hCanvas, {}, 127.5f, 1, input.Out()));
    K_TRY(KFRunModel(net, input, channelCounts, maps));
    return KFCheckGrids(maps);
  }

  KSingle GetScore(KInt32 anchor, KInt32 row, KInt32 column) const {
    const KSingle scores[] = {maps[Class](2 * anchor, row, column), maps[Class](2 * anchor + 1, row, column)};
    return KSingle(KSoftmax(scores).probability);
  }

  // Numbers that no finger of the canvas can have are no detection.
  bool GetDetection(KInt32 anchor, KInt32 row, KInt32 column, KSingle longestSide,
                    KFSegmentDetection* pDetection) const {
    constexpr KSingle cellLength = 32, length = 132, root = std::numbers::sqrt2_v<KSingle>;
    static constexpr KSingle sizes[][2] = {
        {length, length}, {length * root, length / root}, {length / root, length * root}};
    const auto [anchorWidth, anchorHeight] = sizes[anchor];
    const auto box = [&](KInt32 i) { return maps[Box](4 * anchor + i, row, column); };
    const KSingle x = KSingle(column) * cellLength + box(0) * anchorWidth * 0.11f + 0.5f,
                  y = KSingle(row) * cellLength + box(1) * anchorHeight * 0.11f + 0.5f,
                  width = std::exp(0.2f * box(2)) * anchorWidth,
                  height = std::exp(0.2f * box(3)) * anchorHeight,
                  angle = std::atan2(maps[Sine](anchor, row, column), maps[Cosine](anchor, row, column)) *
                          180 / std::numbers::pi_v<KSingle>;
    const auto isNear = [=](KSingle place) { return std::abs(place) <= 2 * longestSide; };
    if (!(width <= longestSide && height <= longestSide && isNear(x) && isNear(y) && std::isfinite(angle)))
      return false;
    *pDetection = KFSegmentDetection::Create(x, y, width, height, angle < 0 ? angle + 360 : angle,
                                             GetScore(anchor, row, column));
    return true;
  }
};

KResult Detect(HKImage hCanvas, KSingle scoreThreshold, KListOf<KFSegmentDetection>* pDetections) {
  constexpr KInt32 anchorCount = 3;
  Answer answer;
  K_TRY(answer.Find(hCanvas));
  const KSingle longestSide = KSingle(std::max(hCanvas->width, hCanvas->height));
  for (KInt32 row = 0; row < answer.maps[0].Height(); row++)
    for (KInt32 column = 0; column < answer.maps[0].Width(); column++)
      for (KInt32 anchor = 0; anchor < anchorCount; anchor++) {
        KFSegmentDetection detection;
        if (!(answer.GetScore(anchor, row, column) > scoreThreshold) ||
            !answer.GetDetection(anchor, row, column, longestSide, &detection))
          continue;
        detection.index = pDetections->count;
        K_TRY(pDetections->Add(detection));
      }
  return 0;
}

KResult CutOut(HKImage hImage, const KFSegmentDetection& detection, HKFSegment hSegment) {
  const auto toLength = [](KSingle value) { return std::max(1, KInt32(value + 0.5f)); };
  const KSize size{toLength(detection.width), toLength(detection.height)};
  const KPoint center{KInt32(std::lround(detection.centerX)), KInt32(std::lround(detection.centerY))};
  const KDouble rotation = KDouble(detection.angle) / 180 * std::numbers::pi;
  KRef<KImage> image;
  K_TRY(KImageRotateScale(hImage, center.x, center.y, std::numbers::pi / 2 - rotation, size.width / 2.0,
                          size.height / 2.0, 255, KUInt32(size.width), KUInt32(size.height), 0, image.Out()));
  image->horzResolution = hImage->horzResolution;
  image->vertResolution = hImage->vertResolution;
  hSegment->image = std::move(image);
  hSegment->center = center;
  hSegment->size = size;
  hSegment->rotation = rotation;
  std::ranges::copy(detection.corners, hSegment->corners);
  return 0;
}

Flags CheckRotation(KSingle handAngle) {
  constexpr KSingle greatestTurn = 67.5f;
  return std::abs(std::remainder(handAngle - 90, 360.f)) > greatestTurn ? Flags::HandTooRotated : Flags::None;
}

}  // namespace

KResult KFSegmentRunSegmenterModel(HKImage hImage, KFPosition position, std::span<const HKFSegment> segments,
                                   KSingle scoreThreshold, KSingle nmsThreshold, bool* pTooMany,
                                   Flags* pFlags) {
  *pTooMany = false;
  const KInt32 fingerCount = KInt32(segments.size());
  KRef<KImage> canvas;
  KListOf<KFSegmentDetection> candidates, fingers;
  K_TRY(KFImageAtResolution(hImage, kfSlapResolution, canvas.Out()));
  K_TRY(Detect(canvas, scoreThreshold, &candidates));
  K_TRY(KFSegmentSuppressOverlaps(candidates, nmsThreshold, fingerCount + 1, &fingers));
  *pTooMany = fingers.count > fingerCount;
  if (*pTooMany) K_TRY(fingers.SetCount(fingerCount));

  const std::span<KFSegmentDetection> detections = fingers.Span();
  const KSingle handAngle = KFSegmentMeanAngle(detections);
  KFSegmentScaleDetections(detections, KSingle(hImage->width) / KSingle(canvas->width),
                           KSingle(hImage->height) / KSingle(canvas->height));
  KFSegmentOrderDetections(detections, handAngle);
  for (KSizeType i = 0; i < detections.size(); i++) K_TRY(CutOut(hImage, detections[i], segments[i]));

  const std::span<const HKFSegment> found = segments.first(detections.size());
  *pFlags = *pFlags | KFSegmentCheckOutsideImage(found, *hImage) |
            (fingers.count == fingerCount ? Flags::None : Flags::SegmentCountMismatch) |
            KFSegmentCheckFingerOrder(found, detections, position) |
            KFSegmentCheckLength(found, hImage->horzResolution) | CheckRotation(handAngle);
  return 0;
}
