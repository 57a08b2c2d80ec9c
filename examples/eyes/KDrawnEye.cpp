#include "examples/eyes/KDrawnEye.h"

#include <algorithm>

#include "examples/prints/KDrawing.h"

namespace {

constexpr KInt32 width = KDrawnEye::width, height = KDrawnEye::height;

// What makes an iris one person's: fibres and furrows of several sizes, in shares of the turn and of the way
// from the pupil to the white.
class Texture {
 public:
  explicit Texture(KDrawingRandom& random) : collar(random.Between(0.25, 0.4)) {
    for (const Layer& layer : layers) {
      noises.emplace_back(random, layer.around, layer.outwards, 1);
      noises.back().Join(layer.around);
    }
  }

  double At(double turns, double outwards) const {  // about -1 to 1
    double sum = 0;
    for (KSizeType i = 0; i < noises.size(); i++)
      sum += layers[i].strength * noises[i].At(turns * layers[i].around, outwards * layers[i].outwards);
    const double toCollar = (outwards - collar) / 0.06;
    return sum + 0.3 / (1 + toCollar * toCollar) - 0.3 * outwards * outwards;
  }

 private:
  struct Layer {
    KInt32 around, outwards;
    double strength;
  };
  static constexpr Layer layers[] = {{80, 18, 0.8}, {110, 20, 1}, {150, 24, 1}, {210, 28, 0.8}};

  std::vector<KDrawingNoise> noises;
  double collar;
};

struct Oval {
  double x, y, radius;
  double stretch, axis;  // by how much the radius changes, and where it is the longest

  double RadiusAt(double turns) const { return radius * (1 + stretch * KDrawingCosine(2 * (turns - axis))); }
  KDrawnEye::Edge Edge() const {
    KDrawnEye::Edge edge;
    for (KInt32 i = 0; i < KDrawnEye::pointCount; i++) {
      const double turns = -double(i) / KDrawnEye::pointCount, r = RadiusAt(turns);
      edge[KSizeType(i)] = {x + r * KDrawingCosine(turns), y + r * KDrawingSine(turns)};
    }
    return edge;
  }
};

struct RingPlace {
  double turns;     // 0 to 1, from the right downwards
  double outwards;  // 0 at the pupil's edge, 1 at the white
  double gap;       // pixels from the pupil to the white
};

RingPlace Find(const Oval& pupil, const Oval& iris, double x, double y) {
  RingPlace place{0, 0.5, 1};
  for (int i = 0; i < 4; i++) {  // the middle moves from that of the pupil to that of the iris
    const double part = std::clamp(place.outwards, 0.0, 1.0);
    const double dx = x - pupil.x - part * (iris.x - pupil.x), dy = y - pupil.y - part * (iris.y - pupil.y);
    const double angle = KDrawingLineAngle(dx, dy) / 256,
                 turns = dy < 0 || (dy == 0 && dx < 0) ? angle + 0.5 : angle;
    const double inner = pupil.RadiusAt(turns);
    place.turns = turns - std::floor(turns);
    place.gap = iris.RadiusAt(turns) - inner;
    place.outwards = (std::sqrt(dx * dx + dy * dy) - inner) / place.gap;
  }
  return place;
}

class Lids {
 public:
  Lids(const KEyeLook& look, KDrawingRandom& random)
      : eye(look),
        cosine(KDrawingCosine(look.turns)),
        sine(KDrawingSine(look.turns)),
        peak(random.Around(0, 0.25)) {}

  // In pixels, how far a place is inside the opening.
  double At(double x, double y) const {
    const double dx = (x - eye.x) * cosine + (y - eye.y) * sine,
                 dy = (y - eye.y) * cosine - (x - eye.x) * sine;
    const double across = dx / eye.radius - peak, bow = 1 - across * across / 5.5;
    return std::min(dy + eye.upperLid * eye.radius * bow, eye.lowerLid * eye.radius * bow - dy);
  }

 private:
  const KEyeLook& eye;
  double cosine, sine, peak;
};

// Dark lines that hang from the upper lid.
void DrawLashes(const KEyeLook& look, const Lids& lids, KDrawingRandom& random, std::vector<float>& grey) {
  for (int i = 0; i < 40; i++) {
    double x = look.x + look.radius * random.Around(0, 1.8), y = look.y - look.radius * look.upperLid;
    while (y < look.y && lids.At(x, y) < 0) y++;
    const double lean = (x - look.x) / look.radius * 0.5 + random.Around(0, 0.3),
                 length = random.Between(0.05, 0.3);
    for (KInt32 step = 0; step < length * look.radius; step++, x += lean, y++) {
      const KInt32 column = KInt32(x), row = KInt32(y);
      if (column < 1 || row < 0 || column >= width || row >= height) break;
      for (float* const pixel :
           {&grey[KSizeType(row * width + column)], &grey[KSizeType(row * width + column - 1)]})
        *pixel = std::min(*pixel, 70.0f);
    }
  }
}

void Smooth(std::vector<float>& grey) {
  const std::vector<float> sharp = grey;
  for (KInt32 i = width + 1; i < width * (height - 1) - 1; i++) {
    const auto row = [&](KInt32 at) {
      return sharp[KSizeType(at) - 1] + 2 * sharp[KSizeType(at)] + sharp[KSizeType(at) + 1];
    };
    grey[KSizeType(i)] = (row(i - width) + 2 * row(i) + row(i + width)) / 16;
  }
}

double Mix(double from, double to, double part) { return from + (to - from) * std::clamp(part, 0.0, 1.0); }

}  // namespace

KEyeLook KChooseEyeLook(KUInt64 eyeSeed, KUInt64 pictureSeed) {
  KDrawingRandom random(eyeSeed, pictureSeed);
  KEyeLook look{.seed = random.Bits()};
  look.x = random.Around(width / 2, 40);
  look.y = random.Around(height / 2, 30);
  look.radius = random.Between(95, 130);
  look.pupil = random.Between(0.25, 0.6);
  look.turns = random.Around(0, 0.012);
  look.upperLid = random.Between(0.45, 1.05);
  look.lowerLid = random.Between(0.7, 1.2);
  look.blur = random.Below(10) + 1;
  look.noise = random.Between(3, 14);
  return look;
}

KDrawnEye KDrawEye(KUInt64 eyeSeed, const KEyeLook& look) {
  KDrawingRandom ofEye(eyeSeed), random(eyeSeed, look.seed);
  const Texture texture(ofEye);
  const double tone = ofEye.Between(95, 140);
  const Oval iris{look.x, look.y, look.radius, ofEye.Between(0, 0.012), 0.25};
  const Oval pupil{look.x + look.radius * ofEye.Around(0, 0.04), look.y + look.radius * ofEye.Around(0, 0.03),
                   look.radius * look.pupil, ofEye.Between(0, 0.03), ofEye.Between(0, 0.5)};
  const Lids lids(look, random);
  const KDrawingNoise skin(random, width, height, 14), light(random, width, height, 260);
  const double stretch = 0.5 * (look.pupil - 0.42);  // inner parts give way more than outer ones
  const KDrawnPoint lamp{pupil.x + random.Around(0, 0.3) * pupil.radius,
                         pupil.y - random.Between(0, 0.3) * pupil.radius};

  KDrawnEye eye;
  eye.inner = pupil.Edge();
  eye.outer = iris.Edge();
  std::vector<float> grey;
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      const double open = lids.At(x, y), dx = x - iris.x, dy = y - iris.y;
      double shade = 195;  // of the white
      if (open > -1 && dx * dx + dy * dy < 1.1 * iris.radius * iris.radius) {
        const RingPlace p = Find(pupil, iris, x, y);
        const double part = std::clamp(p.outwards, 0.0, 1.0), turns = p.turns - look.turns;
        const double there = std::clamp(part + stretch * part * (1 - part), 0.0, 1.0);
        shade = tone + 26 * texture.At(turns - std::floor(turns), there);
        shade = Mix(shade, 195, (p.outwards - 1) * p.gap / 4 + 0.5);
        shade = Mix(35, shade, p.outwards * p.gap / 1.5 + 0.5);
        const double lampX = x - lamp.x, lampY = y - lamp.y,
                     toLamp = std::sqrt(lampX * lampX + lampY * lampY);
        shade = Mix(250, shade, toLamp - 0.06 * look.radius);
      }
      shade = Mix(150 + 18 * skin.At(x, y), shade, open + 0.5);
      grey.push_back(float(shade + 12 * light.At(x, y)));
      eye.covered.push_back(open < 0 ? 255 : 0);
    }
  DrawLashes(look, lids, random, grey);
  for (KInt32 i = 0; i < look.blur; i++) Smooth(grey);
  for (const float value : grey)
    eye.pixels.push_back(KUInt8(std::clamp(value + random.Around(0, look.noise), 0.0, 255.0)));
  return eye;
}

KDrawnEye KDrawEye(KUInt64 eyeSeed, KUInt64 pictureSeed) {
  return KDrawEye(eyeSeed, KChooseEyeLook(eyeSeed, pictureSeed));
}

KDrawnEye KMirrorEye(const KDrawnEye& eye) {
  KDrawnEye mirrored = eye;
  for (std::vector<KUInt8>* const pPlane : {&mirrored.pixels, &mirrored.covered})
    for (auto row = pPlane->begin(); row != pPlane->end(); row += width) std::reverse(row, row + width);
  const auto mirror = [](const KDrawnEye::Edge& edge, KDrawnEye::Edge& result) {
    constexpr KSizeType count = KDrawnEye::pointCount;
    for (KSizeType i = 0; i < count; i++) {
      const KDrawnPoint& p = edge[(count + count / 2 - i) % count];
      result[i] = {width - 1 - p.x, p.y};
    }
  };
  mirror(eye.inner, mirrored.inner);
  mirror(eye.outer, mirrored.outer);
  return mirrored;
}
