#include "biometrics/faces/points/KLFaceWarp.h"

#include <algorithm>
#include <cmath>

#include "core/object/KError.h"

static KResult Cut(HKImage hImage, const KLPlace (&from)[3], const KLPlace (&to)[3], KUInt32 width,
                   KUInt32 height, KLAffine* pTransform, HKImage* phCut) {
  KLAffine back;
  KRef<KImage> cut;
  K_TRY(KLAffineFromPoints(from, to, pTransform));
  K_TRY(KLAffineFromPoints(to, from, &back));
  K_TRY(KImageCreate(hImage->pixelFormat, width, height, 0, 0, cut.Out()));
  K_TRY(KLImageWarpAffine(hImage, back, cut));
  *phCut = cut.Detach();
  return 0;
}

KResult KLAffineFromPoints(const KLPlace (&arScr)[3], const KLPlace (&arDst)[3], KLAffine* arTrans) {
  K_NOT_NULL(arTrans);
  const auto& [p, q, r] = arScr;
  const double qx = double(q.x) - p.x, qy = double(q.y) - p.y, rx = double(r.x) - p.x, ry = double(r.y) - p.y;
  const double area = qx * ry - rx * qy;
  K_VALID(std::isfinite(area) && area != 0, arScr);
  const auto solve = [&](double atP, double atQ, double atR, KSingle* row) {
    const double x = ((atQ - atP) * ry - (atR - atP) * qy) / area,
                 y = ((atR - atP) * qx - (atQ - atP) * rx) / area;
    row[0] = KSingle(x);
    row[1] = KSingle(y);
    row[2] = KSingle(atP - x * p.x - y * p.y);
  };
  solve(arDst[0].x, arDst[1].x, arDst[2].x, &arTrans->m[0]);
  solve(arDst[0].y, arDst[1].y, arDst[2].y, &arTrans->m[3]);
  return 0;
}

KResult KLImageWarpAffine(HKImage hInputImage, const KLAffine& transform, HKImage pTransformedImage) {
  K_NOT_NULL(hInputImage);
  K_NOT_NULL(pTransformedImage);
  const KImage &from = *hInputImage, &to = *pTransformedImage;
  K_ARGUMENT(from.pixelFormat == kpfGrayscale8U || from.pixelFormat == kpfRgb8U, hInputImage, keArgument,
             "type is not the one that is expected");
  K_PIXEL_FORMAT(pTransformedImage, from.pixelFormat);
  const KSizeType pixelSize = KSizeType(KSampleFormatGetBytesPerPixel(from.pixelFormat));
  const KSingle right = KSingle(from.width) - 1, bottom = KSingle(from.height) - 1;
  for (KUInt32 y = 0; y < to.height; y++) {
    KUInt8* pPixel = to.Row(y);
    for (KUInt32 x = 0; x < to.width; x++, pPixel += pixelSize) {
      const auto [sx, sy] = transform.Apply({KSingle(x), KSingle(y)});
      if (!(sx >= 0 && sx < right && sy >= 0 && sy < bottom)) {
        std::fill_n(pPixel, pixelSize, KUInt8(0));
        continue;
      }
      const KUInt32 left = KUInt32(sx), top = KUInt32(sy);
      const KSingle dx = sx - KSingle(left), dy = sy - KSingle(top);
      const KUInt8 *const p = from.Row(top) + left * pixelSize, *const pBelow = p + from.stride;
      for (KSizeType i = 0; i < pixelSize; i++) {
        const auto mix = [&](const KUInt8* pair) { return (1 - dx) * pair[i] + dx * pair[i + pixelSize]; };
        pPixel[i] = KUInt8((1 - dy) * mix(p) + dy * mix(pBelow));
      }
    }
  }
  return 0;
}

KResult KLFaceNormalize(HKImage hImage, const KLPlace* arCentres, std::span<const KLPlace> inputPoints,
                        KLPlace* arOutputPoints, HKImage* phNormalized) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(arCentres);
  K_NOT_NULL(arOutputPoints);
  K_NOT_NULL(phNormalized);
  const KLPlace face[] = {arCentres[klgRightBrow], arCentres[klgLeftBrow], arCentres[klgNoseBottom]};
  constexpr KLPlace places[] = {{75, 82.5f}, {125, 82.5f}, {100, 117.5f}};
  KLAffine transform;
  K_TRY(Cut(hImage, face, places, 200, 200, &transform, phNormalized));
  for (const KLPlace& point : inputPoints) *arOutputPoints++ = transform.Apply(point);
  return 0;
}

KResult KLEyeCrop(HKImage hImage, const KLPlace* arInputEyePoints, HKImage* phEyeImage) {
  K_NOT_NULL(hImage);
  K_NOT_NULL(arInputEyePoints);
  K_NOT_NULL(phEyeImage);
  const KLPlace corner = arInputEyePoints[0], other = arInputEyePoints[3];
  const KSingle dx = corner.x - other.x, dy = corner.y - other.y;
  const KLPlace eye[] = {corner, other, {corner.x + (dx - dy) / 2, corner.y + (dy + dx) / 2}};
  constexpr KLPlace places[] = {{33.333336f, 25}, {66.666664f, 25}, {16.666672f, 8.333336f}};
  KLAffine transform;
  return Cut(hImage, eye, places, 100, 50, &transform, phEyeImage);
}
