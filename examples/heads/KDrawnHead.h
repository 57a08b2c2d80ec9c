// Heads that belong to nobody, as a camera would see them, and where the points of their faces are. The same
// picture gives the same head again.
//
//   KDrawnHead head;
//   K_TRY(KDrawHead({.yaw = 20}, &head));  // a good portrait, but for the turned head

#pragma once

#include "biometrics/model/FpHead.h"
#include "examples/prints/KDrawnFinger.h"
#include "media/image/KImage.h"

struct KDrawnColor {
  double red, green, blue;
};

struct KHeadPicture {  // what is drawn: by default, a good portrait
  KInt32 width = 480, height = 640;
  double eyesX = 240, eyesY = 288;  // the middle between the eyes
  double eyeDistance = 120;         // as seen from the front

  KInt32 proportions = 0;               // one of FpHead::count heads
  double yaw = 0, pitch = 0, roll = 0;  // in degrees: the nose to the image's left, up, and clockwise
  double gazeYaw = 0, gazePitch = 0;    // how far the eyes look past the camera
  double eyeOpening = 1, mouthOpening = 0;

  KDrawnColor skin{206, 152, 124}, hair{62, 44, 34}, iris{76, 106, 128}, pupil{14, 12, 12}, lips{168, 92, 88};
  KDrawnColor clothes{52, 62, 88}, background{226, 229, 233};  // {205, 30, 70} are the pupils of a near flash

  double light = 1;
  double blur = 0;   // of the lens: the deviation, in pixels
  double noise = 3;  // of the sensor, in grey levels at most
  KUInt64 seed = 1;  // of the noise
};

struct KDrawnHead {
  KRef<KImage> image;                      // 24-bit RGB
  KDrawnPoint points[FpHead::pointCount];  // in pixels; also those that the head hides
};

KResult KDrawHead(const KHeadPicture& picture, KDrawnHead* pHead);
