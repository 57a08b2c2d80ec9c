/*
 * Works out how dark a finger's touch leaves each pixel. Trace::ShadeAt brings the parts together:
 * it compares the relief at the pixel's place on the finger with the height up to which skin
 * touches, then fills, cuts and fades the shade that follows. Apart from the pores, all that is
 * random is drawn from one shared Chance while the objects are built, so reordering members or
 * draws changes the prints; the methods that run per pixel are const and draw nothing more from
 * it.
 */
#include "models/fingers/training/Trace.h"

// Bends first, then turns and scales about the middle. With a scale above 1 neighbouring pixels
// lie further apart on the finger, which makes the ridges finer.
KDrawnPoint Placement::At(double x, double y) const {
  const double dx = x - middleX + stretch * stretchX.At(x, y) + bump * bumpX.At(x, y),
               dy = y - middleY + stretch * stretchY.At(x, y) + bump * bumpY.At(x, y);
  return {KDrawnFinger::width * 0.5 + dx * cosine - dy * sine,
          KDrawnFinger::height * 0.48 + dx * sine + dy * cosine};
}

double Contact::DepthAt(double px, double py) const {
  const double ex = (px - x) / radiusX, ey = (py - y) / radiusY;
  return 1 - ex * ex - ey * ey;
}

// ---- Moisture ----

double Moisture::LevelAt(double x, double y, double depth) const {
  const double thin = 1 - Share(2.2 * depth);
  const double swelling = Share(sweatSharpness * (drops.At(x, y) + 0.6 * places.At(x, y) - sweatLimit));
  return wetness + pressureReach * pressure.At(x, y) + unevenReach * uneven.At(x, y) -
         rimThinning * thin * thin + sweat * swelling;
}

double Moisture::Fill(double shade, double x, double y, double relief) const {
  const double wet = places.At(x, y);
  // Taking the largest means that wetness can darken a place but not lighten it.
  shade = std::max(
      {shade, filling * Share(4 * (wet - 0.2)), Share(9 * (drops.At(x, y) + 0.4 * wet - blobLimit))});
  if (relief <= 0.7) return shade;
  return std::max(shade, bridges * Share(4 * (relief - 0.7) * (0.5 + 2 * grain.At(x, y) + wet)));
}

double Pools::Fill(double shade, double x, double y, double relief) const {
  if (!areThere) return shade;
  const double depth = 6 * (drops.At(x, y) + 0.7 * places.At(x, y) - limit);
  // Relief shifts the threshold: on a ridge (-1) water shows from depth 0, in a valley (1) from
  // depth 1.
  return std::max(shade, Share(sharpness * (depth - 0.5 - 0.5 * relief)));
}

// ---- Dryness ----

Beads::Beads(Chance& chance)
    : cell(chance.Between(4.5, 9)),
      strength(chance.Sometimes(0.55, 1.4)),
      spread(chance.Between(0, 1)),
      gap(chance.Between(0.8, 3.2)),
      columns(KInt32(KDrawnFinger::width / cell) + 4),
      places(chance.Noise(80)) {
  // The grid starts one cell before the finger, and its spare rows and columns let GapAt read
  // three by three cells at the far edge too.
  points.resize(KSizeType(columns * (KInt32(KDrawnFinger::height / cell) + 4)));
  for (KSizeType i = 0; i < points.size(); i++)
    points[i] = {cell * (KInt32(i) % columns - 1 + chance.Between(0.1, 0.9)),
                 cell * (KInt32(i) / columns - 1 + chance.Between(0.1, 0.9))};
}

// Compares the distances to the two nearest points: where they are equal runs the border between
// two beads. The argument is 1.5 there and 0 once they differ by 1.5 gaps.
double Beads::GapAt(KDrawnPoint p) const {
  const KInt32 column = KInt32(p.x / cell), row = KInt32(p.y / cell);
  double nearest = 1e9, second = 1e9;  // squared distances
  for (KInt32 i = row; i < row + 3; i++)
    for (KInt32 j = column; j < column + 3; j++) {
      const KDrawnPoint& q = points[KSizeType(i * columns + j)];
      const double distance = (q.x - p.x) * (q.x - p.x) + (q.y - p.y) * (q.y - p.y);
      // Must come before nearest changes: with 4 and 9 so far, a distance of 1 makes second 4,
      // then nearest 1. The other way round both would be 1.
      second = std::min(second, std::max(nearest, distance));
      nearest = std::min(nearest, distance);
    }
  return Share(1.5 - (std::sqrt(second) - std::sqrt(nearest)) / gap);
}

double Beads::Break(double shade, double x, double y, KDrawnPoint onFinger) const {
  // With spread 0 ridges break evenly, with spread 1 just where the noise is above 0.
  const double reach = strength * (1 - spread + 2.5 * spread * places.At(x, y));
  return shade > 0 && reach > 0 ? shade * Share(1 - reach * GapAt(onFinger)) : shade;
}

double Dryness::GrainAt(double x, double y) const {
  return 2 * (grainMix * grain.At(x, y) + (1 - grainMix) * coarseGrain.At(x, y));
}

double Dryness::RoughnessAt(double x, double y) const {
  const double here = std::clamp(1 - roughSpread - 2 * roughSpread * places.At(x, y), 0.0, 1.5);
  return roughness * here * GrainAt(x, y);
}

double Dryness::Fade(double shade, double x, double y, KDrawnPoint onFinger) const {
  const double dry = dryness * std::clamp(1 - spread + 2 * spread * places.At(x, y), 0.0, 1.5);
  shade = beads.Break(shade, x, y, onFinger);
  shade *= Share(1 - dry * std::max(0.0, 0.25 + 1.2 * GrainAt(x, y)));
  shade *= Share(1 - fadingReach * std::max(0.0, 1.6 * fading.At(x, y)));
  return shade * (1 - Share(8 * (holes.At(x, y) - holeLimit)));
}

// ---- Damage ----

double Crease::At(double px, double py) const {
  // The direction has length 1, so along runs from -1 to 1 over a crease twice as long as its
  // field says. Bend moves the line most at the ends, where the width tapers off.
  const double ax = px - x, ay = py - y, along = (ax * dx + ay * dy) / length;
  if (std::fabs(along) > 1) return 0;
  const double across = std::fabs(ay * dx - ax * dy + bend * along * along);
  return Share(1.5 * (width * (1 - along * along) + 0.4 - across));
}

Damage::Damage(Chance& chance)
    : tornX(chance.Noise(6)),
      tornY(chance.Noise(6)),
      torn(chance.Noise(45)),
      tornness(chance.Sometimes(0.35, 7)),
      tornLimit(chance.Between(0.1, 0.4)),
      pores(chance.Sometimes(0.6, 0.8)),
      creases(KSizeType(chance.Happens(0.6) ? chance.Below(chance.Happens(0.2) ? 40 : 9) : 0)) {
  const double main = chance.Between(0, 1);  // most run alike
  for (Crease& c : creases) {
    const double turns = main + chance.Around(0, chance.Happens(0.6) ? 0.04 : 0.25);
    c = {chance.Between(30, width - 30),
         chance.Between(30, height - 30),
         KDrawingCosine(turns),
         KDrawingSine(turns),
         chance.Between(15, 110),
         chance.Between(0.3, 2.8),
         chance.Around(0, 8)};
  }
}

KDrawnPoint Damage::Tear(double x, double y, KDrawnPoint onFinger) const {
  const double reach = tornness * Share(6 * (torn.At(x, y) - tornLimit));
  return {onFinger.x + reach * tornX.At(x, y), onFinger.y + reach * tornY.At(x, y)};
}

// Each cell of 8 by 8 has one pore, drawn afresh from the finger's seed and the cell's number. So
// it comes back at the same place in every trace of the finger, with nothing stored.
bool IsInPore(KDrawnPoint onFinger, KUInt64 finger) {
  constexpr KInt32 cell = 8;
  const KInt32 column = KInt32(onFinger.x) / cell, row = KInt32(onFinger.y) / cell;
  KDrawingRandom place(finger + KUInt64(row * KDrawnFinger::width + column));
  const double x = onFinger.x - column * cell - place.Between(1, 7),
               y = onFinger.y - row * cell - place.Between(1, 7);
  return x * x + y * y < 1.4;
}

double Damage::Cut(double shade, double x, double y, double relief, KDrawnPoint onFinger,
                   KUInt64 finger) const {
  if (pores > 0 && relief < -0.75 && IsInPore(onFinger, finger)) shade *= 1 - pores;
  for (const Crease& c : creases) shade *= 1 - c.At(x, y);
  return shade;
}

// ---- All together ----

double Trace::ReliefAt(KDrawnPoint p) const {
  // Stops short of the last column and row, so that the neighbours c[1] and c[w] exist; places
  // beyond the edge repeat it.
  const double px = std::clamp(p.x, 0.0, KDrawnFinger::width - 1.001),
               py = std::clamp(p.y, 0.0, KDrawnFinger::height - 1.001);
  const KInt32 x = KInt32(px), y = KInt32(py), w = KDrawnFinger::width;
  const KInt16* c = &finger.relief[KSizeType(y * w + x)];
  const double h = px - x, v = py - y, above = c[0] + h * (c[1] - c[0]), below = c[w] + h * (c[w + 1] - c[w]);
  return (above + v * (below - above)) / KDrawnFinger::highest;
}

double Trace::ShadeAt(double x, double y, KDrawnPoint onFinger) const {
  const double touch = contact.At(x, y);
  if (touch <= 0) return 0;
  const double relief = ReliefAt(damage.Tear(x, y, onFinger)),
               level = moisture.LevelAt(x, y, contact.DepthAt(x, y)) - pools.Thinning() + flood.height;
  // Half dark where relief equals level; hardness sets how fast that changes with height.
  double shade = Share(0.5 - hardness * (relief - level + dryness.RoughnessAt(x, y)));
  shade = moisture.Fill(shade, x, y, relief);
  shade = damage.Cut(shade, x, y, relief, onFinger, finger.seed);
  // Flood takes the place of fading. Pools come last, so that water also covers creases, pores and
  // dry gaps.
  shade = flood.isThere ? flood.Fill(shade, x, y, onFinger) : dryness.Fade(shade, x, y, onFinger);
  shade = pools.Fill(shade, x, y, relief);
  return (skinTone + (1 - skinTone) * shade) * touch;
}
