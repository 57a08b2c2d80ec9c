// What a finger leaves when it touches: turned and stretched, dry or wet, worn, and seldom whole.

#pragma once

#include "examples/prints/KDrawnFinger.h"
#include "models/fingers/training/Chance.h"

struct Placement {  // where on the finger the pixels are
  Chance& chance;
  double leastScale, mostScale;

  KDrawingNoise stretchX = chance.Noise(130), stretchY = chance.Noise(130), bumpX = chance.Noise(35),
                bumpY = chance.Noise(35);
  double turns = chance.Around(0, 0.09), scale = chance.Between(leastScale, mostScale),
         stretch = chance.Between(1, 9), bump = chance.Between(0, 1.5);
  double cosine = scale * KDrawingCosine(turns), sine = scale * KDrawingSine(turns);
  double middleX = chance.Around(width / 2, 30), middleY = chance.Around(height / 2, 35);

  KDrawnPoint At(double x, double y) const;
};

struct Contact {  // the part of the skin that touches
  Chance& chance;

  bool isPartial = chance.Happens(0.45);
  double x = chance.Around(width / 2, isPartial ? 70 : 20),
         y = chance.Around(height / 2, isPartial ? 90 : 25);
  double radiusX = chance.Between(isPartial ? 55 : 115, 175),
         radiusY = chance.Between(isPartial ? 65 : 145, 220);
  double sharpness = chance.Between(3, 14), roughness = chance.Between(0.05, 0.35);
  KDrawingNoise rim = chance.Noise(24);

  double DepthAt(double px, double py) const;  // 1 in the middle, 0 at the rim
  double At(double px, double py) const {
    return Share((DepthAt(px, py) + roughness * rim.At(px, py)) * sharpness);
  }
};

// Each of these changes how dark a place is: 0 where no skin touches, 1 where all does.

struct Moisture {
  Chance& chance;

  KDrawingNoise pressure = chance.Noise(70), uneven = chance.Noise(14), places = chance.Noise(50),
                drops = chance.Noise(chance.Between(8, 30)), grain = chance.Noise(5);
  double wetness = chance.Around(0.02, 0.4), pressureReach = chance.Between(0.05, 0.55),
         unevenReach = chance.Between(0, 0.3), rimThinning = chance.Sometimes(0.6, 2.5);
  // Sweat leaves thin valleys, or none.
  double sweat = chance.Sometimes(0.4, 1.1), sweatLimit = chance.Between(-0.1, 0.35),
         sweatSharpness = chance.Between(1.5, 8);
  double blobLimit = chance.Happens(0.25) ? chance.Between(0.1, 0.45) : 2, filling = chance.Sometimes(0.3, 1),
         bridges = chance.Sometimes(0.15, 0.8);

  double LevelAt(double x, double y, double depth) const;  // up to which height ridges touch
  double Fill(double shade, double x, double y, double relief) const;
};

// Water between ridges that hardly touch: dark pools, cut off where it ended.
struct Pools {
  Chance& chance;

  bool areThere = chance.Happens(0.15);
  KDrawingNoise drops = chance.Noise(chance.Between(9, 18)), places = chance.Noise(60);
  double limit = chance.Between(0, 0.35), sharpness = chance.Between(2, 6),
         thinning = chance.Between(0.3, 1.2);

  double Thinning() const { return areThere ? thinning : 0; }
  double Fill(double shade, double x, double y, double relief) const;
};

class Beads {  // into which dry ridges fall apart: gaps between neighbouring points of an uneven grid
 public:
  explicit Beads(Chance& chance);
  double Break(double shade, double x, double y, KDrawnPoint onFinger) const;

 private:
  double GapAt(KDrawnPoint p) const;  // 1 in a gap, 0 in a bead

  double cell, strength, spread, gap;
  KInt32 columns;
  KDrawingNoise places;
  std::vector<KDrawnPoint> points;
};

// So much sweat that valleys are thin, and fall apart like dry ridges.
struct Flood {
  Chance& chance;

  bool isThere = chance.Happens(0.12);
  double height = isThere ? chance.Between(0.2, 0.95) : 0;
  Beads bridges{chance};

  double Fill(double shade, double x, double y, KDrawnPoint onFinger) const {
    return 1 - bridges.Break(1 - shade, x, y, onFinger);
  }
};

struct Dryness {
  Chance& chance;

  KDrawingNoise grain = chance.Noise(2.2), coarseGrain = chance.Noise(5), places = chance.Noise(60),
                fading = chance.Noise(45), holes = chance.Noise(55);
  double grainMix = chance.Between(0, 1), dryness = chance.Sometimes(0.75, 1.3),
         spread = chance.Between(0, 1), roughness = chance.Sometimes(0.7, 1.3),
         roughSpread = chance.Between(0, 1), fadingReach = chance.Sometimes(0.55, 1.25),
         holeLimit = chance.Happens(0.12) ? chance.Between(0.3, 0.6) : 2;
  Beads beads{chance};

  double GrainAt(double x, double y) const;
  double RoughnessAt(double x, double y) const;  // of the height of ridges
  double Fade(double shade, double x, double y, KDrawnPoint onFinger) const;
};

struct Crease {
  double x, y, dx, dy, length, width, bend;
  double At(double px, double py) const;  // 1 in the crease, 0 away from it
};

struct Damage {
  explicit Damage(Chance& chance);

  KDrawnPoint Tear(double x, double y, KDrawnPoint onFinger) const;
  double Cut(double shade, double x, double y, double relief, KDrawnPoint onFinger, KUInt64 finger) const;

 private:
  KDrawingNoise tornX, tornY, torn;
  double tornness, tornLimit, pores;
  std::vector<Crease> creases;
};

struct Trace {
  Chance& chance;
  const KDrawnFinger& finger;
  double leastScale, mostScale;

  Placement placement{chance, leastScale, mostScale};
  Contact contact{chance};
  Moisture moisture{chance};
  Pools pools{chance};
  Flood flood{chance};
  Dryness dryness{chance};
  Damage damage{chance};
  double hardness = chance.Between(0.8, 4), skinTone = chance.Between(0, 0.25);

  double ReliefAt(KDrawnPoint onFinger) const;  // -1 on a ridge to 1 in a valley
  double ShadeAt(double x, double y, KDrawnPoint onFinger) const;
};
