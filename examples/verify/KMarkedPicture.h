// A picture with marks on it that show what was found there:
//
//   KMarkedPicture picture;
//   K_TRY(picture.Init(hImage));
//   picture.Box(face.x, face.y, face.x + face.width, face.y + face.height, kMarkBlue);
//   K_TRY(picture.Save("out/face.png"));

#pragma once

#include "media/image/KImage.h"

struct KMarkColor {
  KUInt8 red, green, blue;
};
inline constexpr KMarkColor kMarkRed{220, 30, 30}, kMarkBlue{30, 60, 230}, kMarkGreen{20, 160, 40};

class KMarkedPicture {
 public:
  KResult Init(HKImage hImage);  // the image itself stays as it is
  void Line(double fromX, double fromY, double toX, double toY, KMarkColor color);
  void Box(double left, double top, double right, double bottom, KMarkColor color);
  void BoxAround(double x, double y, double reach, KMarkColor color);
  KResult Save(const KText& fileName) const;

 private:
  void Dot(double x, double y, KMarkColor color);

  KRef<KImage> image;
  KInt32 lineWidth = 1;  // large pictures are looked at from further away
};

KResult KPictureSave(HKImage hImage, const KText& fileName);  // as PNG
