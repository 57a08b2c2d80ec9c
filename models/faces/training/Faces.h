// Faces cut out of photos, all at one size: what everything here is trained on. A failure ends the program.

#pragma once

#include <string>
#include <vector>

#include "biometrics/model/FpHead.h"
#include "media/image/KImage.h"

constexpr int pointCount = FpHead::pointCount;

struct Point {
  float x = 0, y = 0;
};
using Points = std::vector<Point>;

struct Face {  // in colours
  static constexpr int side = 288;
  static constexpr float eyeDistance = 56;  // when seen from the front

  KRef<KImage> image;
  Points points;
};

struct KnownFace : Face {
  std::string photo;    // in which it was, with a "+" for each face before it there
  std::string glasses;  // "clear", "dark" or none
  Points eyes;          // of each the left corner, the pupil, the right corner, the upper and the lower lid
};
constexpr std::size_t eyePointCount = 5;

float Between(float low, float high);  // the same ones in each run
bool Chance(float share);

void Check(KResult result, const char* what);

KRef<KImage> ReadPhoto(const std::string& name);              // none: it isn't one
std::vector<KnownFace> ReadFaces(const std::string& folder);  // as label.cpp and eyes.py write them

KRef<KImage> NewImage(KUInt32 width, KUInt32 height);
KRef<KImage> CopyOf(const KImage& image);

// A square that reaches `half` to each side, turned by some degrees, as an image of `side` pixels.
KRef<KImage> Cut(HKImage hImage, Point center, float half, int side, float degrees = 0);

// The three colours between the pixels at a place within the image.
void ColorsAt(const KImage& image, float x, float y, KUInt8* arColors);

float EyeDistance(const Points& points);  // from middle to middle, calculated from the outer corners
Points Mirrored(const Points& points, float width);
