#include "examples/verify/KPrintPicture.h"

#include <cmath>

#include "media/image/KImageFormat.h"
#include "media/image/KImageWriter.h"
#include "media/image/KImages.h"

namespace {

struct Color {
  KUInt8 red, green, blue;
};
constexpr Color ridgeEnd{220, 30, 30}, ridgeFork{30, 60, 230}, singularPoint{20, 160, 40};

struct Picture {
  const KImage& image;
  double scaleX, scaleY;  // records count in 500ths of an inch

  void Dot(KInt32 x, KInt32 y, Color color) const {
    if (x < 0 || y < 0 || x >= KInt32(image.width) || y >= KInt32(image.height)) return;
    KUInt8* pixel = image.Row(KUInt32(y)) + 3 * x;
    pixel[0] = color.red;
    pixel[1] = color.green;
    pixel[2] = color.blue;
  }
  template <class Point>
  void Box(const Point& p, KInt32 radius, Color color) const {
    const KInt32 x = KInt32(p.x * scaleX), y = KInt32(p.y * scaleY);
    for (KInt32 i = -radius; i <= radius; i++) {
      for (const KInt32 side : {-radius, radius}) {
        Dot(x + i, y + side, color);
        Dot(x + side, y + i, color);
      }
    }
  }
  void Direction(const KFMinutia& m, KInt32 from, KInt32 to, Color color) const {
    const double angle = m.angle * M_PI / 128;
    for (KInt32 i = from; i < to; i++)
      Dot(KInt32(m.x * scaleX + i * std::cos(angle)), KInt32(m.y * scaleY + i * std::sin(angle)), color);
  }
};

}  // namespace

KResult KPrintImageSave(HKImage hImage, const KText& fileName) {
  KRef<KImageFormat> png;
  KRef<KImageWriter> writer;
  K_TRY(KImageFormatGetPng(png.Out()));
  K_TRY(KImageWriterCreateToFile(png, fileName, 0, writer.Out()));
  K_TRY(KImageWriterWrite(writer, hImage, nullptr, 0));
  return writer.Release();
}

KResult KPrintPictureSave(HKImage hImage, HKFRecord hRecord, const KText& fileName) {
  KRef<KImage> color;
  K_TRY(KImagesConvert(hImage, kpfRgb8U, nullptr, nullptr, color.Out()));
  const Picture picture{*color, hImage->horzResolution / 500.0, hImage->vertResolution / 500.0};
  constexpr KInt32 small = 3, large = 6;
  for (const KFMinutia& m : hRecord->subRecords[0]->minutiae) {
    const Color own = m.type == KFMinutiaType::End ? ridgeEnd : ridgeFork;
    picture.Box(m, small, own);
    picture.Direction(m, small, 3 * small, own);
  }
  for (const KFCore& core : hRecord->cores) picture.Box(core, large, singularPoint);
  for (const KFDoubleCore& core : hRecord->doubleCores) picture.Box(core, large, singularPoint);
  for (const KFDelta& delta : hRecord->deltas) picture.Box(delta, large, singularPoint);
  return KPrintImageSave(color, fileName);
}
