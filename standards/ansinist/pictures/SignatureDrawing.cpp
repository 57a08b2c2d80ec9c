#include "standards/ansinist/pictures/SignatureDrawing.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "biometrics/fingers/pixels/KRowImage.h"
#include "media/image/KImageCopy.h"

namespace {

constexpr KInt32 resolution = 500, brushSize = resolution / 100, margin = resolution / 5;
constexpr KInt32 maxDotSize = brushSize * 2;
constexpr KInt64 maxLength = 1 << 22;  // of all strokes: more than two hundred metres

constexpr KInt32 ToPixels(KInt32 thousandths) { return thousandths * resolution / 1000; }

KInt32 StepsBetween(KFPixel from, KFPixel to) {
  return std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
}

struct Dot {
  KFPixel at;
  KInt32 gray, size;
};

KResult CheckEnd(std::span<const ANPenVector> vectors) {
  if (vectors.empty()) return KErrorReportW(keInvalidOperation, u"Type-8 record has no pen vectors");
  if (vectors.back().pressure != anEndOfVectors)
    return KErrorReportW(keInvalidOperation, u"Vectors contain no end-of-list vector at the end of the list");
  const auto isEnd = [](const ANPenVector& vector) { return vector.pressure == anEndOfVectors; };
  return std::ranges::any_of(vectors.first(vectors.size() - 1), isEnd)
             ? KErrorReportW(keInvalidOperation,
                             u"Vectors contain end-of-list vector in the middle of the list")
             : KResult(0);
}

// The paper begins at x = 0 and ends a margin behind the largest coordinates, whether the pen was down there
// or not; only the part with ink is drawn.
struct Paper {
  KInt32 width = 0, height = 0;
  KFBox ink{K_INT_MAX, K_INT_MAX, -1, -1};  // with the margin

  explicit Paper(std::span<const ANPenVector> vectors) {
    for (const ANPenVector& vector : vectors) {
      width = std::max(width, ToPixels(vector.x) + brushSize + margin);
      height = std::max(height, ToPixels(vector.y) + brushSize + margin);
    }
  }
  Dot DotOf(const ANPenVector& vector) const {
    const KDouble pressure = vector.pressure;
    return {{ToPixels(vector.x), height - ToPixels(vector.y)},
            std::max(254 - KInt32(pressure / 0.75), 0),
            brushSize + KInt32(std::lround((pressure / 254 * 2 - 1) * brushSize * 0.3))};
  }
  void Cover(KFPixel at) {
    constexpr KInt32 room = maxDotSize + margin;
    ink = {std::max(std::min(ink.left, at.x - room), 0), std::max(std::min(ink.top, at.y - room), 0),
           std::min(std::max(ink.right, at.x + room), width - 1),
           std::min(std::max(ink.bottom, at.y + room), height - 1)};
  }
};

// The dot that it leads to belongs to the stroke that follows.
void DrawStroke(KFWorkImage& image, const Dot& from, const Dot& to) {
  const KInt32 dx = to.at.x - from.at.x, dy = to.at.y - from.at.y, steps = StepsBetween(from.at, to.at);
  KFPixel at = from.at;
  KInt32 i = 0;
  KFWalkSpoke(from.at, dx, dy, [&](KFPixel next) {
    KFDrawDisc(image, KUInt8(from.gray + (to.gray - from.gray) * i++ / steps), at, to.size);
    at = next;
  });
}

KFBox FindInk(const KFWorkImage& image) {
  KFBox box{K_INT_MAX, K_INT_MAX, -1, -1};
  for (KInt32 y = 0; y < image.Height(); y++)
    for (KInt32 x = 0; x < image.Width(); x++)
      if (image[y][x] != 255)
        box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x), std::max(box.bottom, y)};
  return box;
}

KResult CutOut(KFWorkImage& image, HKImage* phImage) {
  const KFBox box = FindInk(image);
  const KInt32 left = std::max(box.left - margin, 0), top = std::max(box.top - margin, 0);
  const KInt32 right = std::min(box.right + margin + 1, image.Width());
  const KInt32 bottom = std::min(box.bottom + margin + 1, image.Height());
  KRef<KImage> whole, part;
  K_TRY(KRowImageAsImage(image, whole.Out()));
  K_TRY(KImageCreateFromImageEx(kpfGrayscale8U, 0, whole, KUInt32(left), KUInt32(top), KUInt32(right - left),
                                KUInt32(bottom - top), 0, part.Out()));
  part->horzResolution = part->vertResolution = resolution;
  *phImage = part.Detach();
  return 0;
}

constexpr KMember fields[] = {KFieldOf<&ANPenVector::x>(u"X"), KFieldOf<&ANPenVector::y>(u"Y"),
                              KFieldOf<&ANPenVector::pressure>(u"Pressure")};

}  // namespace

K_STRUCT_TYPE(ANPenVector, .fields = fields)

KResult SignatureDrawingDraw(const ANPenVector* pPenVectors, KInt32 count, HKImage* phImage) {
  K_NOT_NEGATIVE(count);
  if (count > 0) K_NOT_NULL(pPenVectors);
  K_NOT_NULL(phImage);
  const std::span<const ANPenVector> vectors(pPenVectors, KSizeType(count));
  K_TRY(CheckEnd(vectors));
  const auto strokes = vectors.first(vectors.size() - 1);

  Paper paper(vectors);
  KInt64 length = 0;
  for (KSizeType i = 0; i < strokes.size(); i++) {
    if (strokes[i].pressure == 0) continue;
    const KFPixel at = paper.DotOf(strokes[i]).at;
    paper.Cover(at);
    if (i > 0 && strokes[i - 1].pressure > 0) length += StepsBetween(paper.DotOf(strokes[i - 1]).at, at);
  }
  const KFBox& ink = paper.ink;
  if (ink.right < 0) return KErrorReportW(keInvalidOperation, u"Type-8 record has no pen vectors");
  const KInt32 width = ink.right - ink.left + 1, height = ink.bottom - ink.top + 1;
  if (std::max(width, height) > kfMaxWorkLength || length > maxLength)
    return KErrorReportW(keNotSupported, u"The signature is too large to be drawn");

  KFWorkImage image;
  K_TRY(KFWorkImageCreate(width, height, &image));
  std::ranges::fill(image, 255);
  Dot last;
  bool isDown = false;
  for (const ANPenVector& vector : strokes) {
    Dot dot = paper.DotOf(vector);
    dot.at = {dot.at.x - ink.left, dot.at.y - ink.top};
    if (vector.pressure > 0 && isDown)
      DrawStroke(image, last, dot);
    else if (vector.pressure > 0)
      KFDrawDisc(image, KUInt8(dot.gray), dot.at, dot.size);
    isDown = vector.pressure > 0;
    last = dot;
  }
  return CutOut(image, phImage);
}
