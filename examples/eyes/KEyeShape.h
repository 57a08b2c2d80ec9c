// Where everything is in the picture of a drawn eye, and how the picture is taken.

#pragma once

#include <algorithm>
#include <array>

#include "examples/prints/KDrawing.h"
#include "examples/prints/KDrawnPoint.h"

inline constexpr KInt32 kEyeWidth = 640, kEyeHeight = 480;  // of pictures, if a look says nothing else

struct KEyeLook {                           // how an eye is seen, with sizes in pixels
  KUInt64 seed = 0;                         // of all that is not said here
  double x = 320, y = 240, radius = 110;    // of the iris
  double pupil = 0.4;                       // its part of the iris' radius
  double turns = 0;                         // by which the head leans, clockwise as seen
  double aside = 0;                         // by which the eye looks past the camera, in radians
  double upperLid = 0.85, lowerLid = 1.05;  // how far they are from the middle, in radii
  double corners = 1;                       // how far those of the eye are, of what is usual
  double blur = 1, noise = 1;               // deviations, the latter in grey levels
  double texture = 1;                       // how strong that of the iris is; as in life
  double white = 1;                         // how much lighter it is than the iris, of what is usual
  double wear = 0;         // up to 1: long lashes, glasses, weak and uneven light, as with bad cameras
  bool isInfrared = true;  // else dark irises are dark, and all is soft
  KInt32 width = kEyeWidth, height = kEyeHeight;
};

struct KEyeConditions {  // under which pictures are taken
  double wear = 0.5, texture = 1;
  double tilt = 0.012;  // at most, of heads, in turns
  double lying = 0;     // part of the pictures in which the head is turned anyhow
  double daylight = 0;  // part that is taken without infrared light
  double heldOpen = 0;  // part in which fingers or clamps keep the lids away from the iris
  bool isAnySize = false, isShut = false;
};
// What networks learn from.
inline constexpr KEyeConditions kAnyCamera{
    .wear = 1, .tilt = 0.05, .lying = 0.1, .daylight = 0.2, .heldOpen = 0.3, .isAnySize = true};

KEyeLook KChooseEyeLook(KUInt64 eyeSeed, KUInt64 pictureSeed, const KEyeConditions& conditions = {});

struct KEyeRing {  // an edge round a middle, with 2 to 4 waves
  double x = 0, y = 0, radius = 0;
  std::array<double, 3> waves{}, phases{};

  double RadiusAt(double angle) const;
  KDrawnPoint At(double angle) const;  // clockwise from the right
  void AddOval(double strength, double axis);
};

class KEyeLids {  // in radii from the middle of the iris, in a head that stands upright
 public:
  KEyeLids(KDrawingRandom& random, const KEyeLook& look);

  double UpperAt(double x) const { return Read(upper, x); }
  double LowerAt(double x) const { return Read(lower, x); }
  double BeyondCorners(double x) const { return std::max({0.0, x - right, -x - left}); }

 private:
  static constexpr double reach = 5;
  using Line = std::array<float, 801>;
  static double Read(const Line& line, double x);

  double left, right;  // corners
  Line upper, lower;
};

struct KEyeShape {
  KEyeRing pupil, iris;
  double cosine, sine;  // of the turn of the head
  KEyeLids lids;

  KEyeShape(KUInt64 eyeSeed, const KEyeLook& look);
  KDrawnPoint InHead(double x, double y) const;     // from pixels to what lids are measured in
  KDrawnPoint InPicture(double x, double y) const;  // and back
  double OpenAt(double x, double y) const;          // how far a pixel is inside the opening, in radii
};
