#include "biometrics/irises/segmentation/KEIrisBoxDetection.h"

#include <array>
#include <cmath>

#include "biometrics/irises/images/KImageWarp.h"
#include "biometrics/irises/segmentation/KEIrisDetector.h"

namespace {

constexpr KSingle aspect = KSingle(4) / 3;  // of what the networks see
constexpr KInt32 inputWidth = 96, inputHeight = 72;

struct Detector {
  KEFpBBoxDetector kind;
  KUInt16 version;
  KLightMode light;
  KUInt8 fill;                    // beyond the image
  std::array<KSingle, 3> scales;  // of the closer looks; 0: none
  KRectF (*boxOf)(const KSingle* arOutputs);
};
constexpr Detector detectors[] = {
    {KEFpBBoxDetector::NN,
     0x100,
     KLightMode::Plain,
     0,
     {1.9f, 1.5f, 1.2f},
     [](const KSingle* o) {
       return KRectF{o[0] - o[2], o[1] - o[3], 2 * o[2], 2 * o[3]};
     }},
    {KEFpBBoxDetector::NNv2, 0x200, KLightMode::Even, 128, {1.5f, 1.2f, 0}, [](const KSingle* o) {
       return KRectF{o[2], o[3], o[4] - o[2], o[5] - o[3]};
     }}};

const Detector* FindDetector(KEFpBBoxDetector kind) {  // NULL: there is none
  const auto found = std::ranges::find(detectors, kind, &Detector::kind);
  return found != std::end(detectors) ? found : nullptr;
}

KRect WholeImage(KSize size) {  // wider or higher where it hasn't the networks' shape
  const KSingle ratio = KSingle(size.width) / KSingle(size.height);
  if (std::abs(ratio - aspect) <= 0.05f) return {0, 0, size.width, size.height};
  if (ratio > aspect) {
    const KInt32 height = KInt32(KSingle(size.width) / aspect);
    return {0, -((height - size.height) / 2), size.width, height};
  }
  const KInt32 width = KInt32(KSingle(size.height) * aspect);
  return {-((width - size.width) / 2), 0, width, size.height};
}

}  // namespace

KRect KEIrisCropAroundBox(const KRectF& box, KSize imageSize, KSingle scale) {
  const KSingle side = (box.width + box.height) / 2 * scale;
  KInt32 width = KInt32(side * aspect), height = KInt32(side);
  if (width > imageSize.width && height > imageSize.height) {
    const bool isTooWide = KSingle(width - imageSize.width) * aspect > KSingle(height - imageSize.height);
    const KSingle unit = isTooWide ? KSingle(imageSize.width) / aspect : KSingle(imageSize.height);
    width = KInt32(unit * aspect);
    height = KInt32(unit);
  }
  return {KInt32(box.x + box.width / 2 - KSingle(width / 2)),
          KInt32(box.y + box.height / 2 - KSingle(height / 2)), width, height};
}

KResult KEIrisDetectBox(HKImage hImage, const KRect& region, KEFpBBoxDetector kind, KRectF* pBox) {
  K_NOT_NULL(pBox);
  const Detector* const pDetector = FindDetector(kind);
  K_VALID_AS(pDetector, u"pSegment");
  KRef<KImage> input;
  KRef<KBlob> output;
  K_TRY(KEIrisResampleRegion(hImage, region, inputWidth, inputHeight, pDetector->fill, input.Out()));
  K_TRY(KEIrisRunDetector(u"irises/segment/bbox", pDetector->version, kEIrisNoSegmentModel, input,
                          pDetector->light, 6, output.Out()));
  const KRectF box = pDetector->boxOf(output->data);
  const KSingle scaleX = KSingle(region.width) / inputWidth, scaleY = KSingle(region.height) / inputHeight;
  *pBox = {box.x * scaleX + KSingle(region.x), box.y * scaleY + KSingle(region.y), box.width * scaleX,
           box.height * scaleY};
  return 0;
}

KResult KEIrisDetectBoxRefined(const KEIrisDetectorParams& params, HKImage hImage, KRectF* pBox) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(pBox);
  const Detector* const pDetector = FindDetector(params.bBoxDetector);
  K_VALID_AS(pDetector, u"pSegment");
  const KSize size{KInt32(hImage->width), KInt32(hImage->height)};
  K_TRY(KEIrisDetectBox(hImage, WholeImage(size), pDetector->kind, pBox));
  for (const KSingle scale : pDetector->scales) {
    if (scale == 0 || !KEIrisBoxIsSound(*pBox, hImage)) break;
    K_TRY(KEIrisDetectBox(hImage, KEIrisCropAroundBox(*pBox, size, scale), pDetector->kind, pBox));
  }
  return 0;
}
