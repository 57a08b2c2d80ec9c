#include "examples/prints/KDrawnFinger.h"

#include <algorithm>

#include "examples/prints/KDrawing.h"

namespace {

constexpr KInt32 width = KDrawnFinger::width, height = KDrawnFinger::height;

struct Flow {  // ridge orientation as a vector of twice its angle, which has no jumps
  double x, y;

  void Turn(double cosine, double sine) { *this = {x * cosine - y * sine, x * sine + y * cosine}; }
  void Turn(double turns) { Turn(KDrawingCosine(turns), KDrawingSine(turns)); }
  void TurnAround(const KDrawnPoint& centre, const KDrawnPoint& p, double sense) {
    const double dx = p.x - centre.x, dy = p.y - centre.y, length = std::sqrt(dx * dx + dy * dy);
    if (length > 0) Turn(dx / length, sense * dy / length);
  }
};

void PlaceSingularPoints(KDrawnFinger& finger, KDrawingRandom& random) {
  const KDrawnPoint middle{random.Around(width / 2, 16), random.Around(height * 0.45, 30)};
  const auto core = [&](double dx, double dy) { finger.cores.push_back({middle.x + dx, middle.y + dy}); };
  const auto delta = [&](double dx, double spread) {  // below the cores
    const double x = middle.x + random.Around(dx, spread);
    finger.deltas.push_back({x, middle.y + random.Around(95, 40)});
  };
  switch (finger.pattern) {
    case KDrawnPattern::Arch:
      break;
    case KDrawnPattern::TentedArch:
      core(0, 0);
      delta(0, 6);
      break;
    case KDrawnPattern::LeftLoop:
      core(0, 0);
      delta(92, 40);
      break;
    case KDrawnPattern::RightLoop:
      core(0, 0);
      delta(-92, 40);
      break;
    case KDrawnPattern::Whorl:
    case KDrawnPattern::DoubleLoop: {
      const bool isWhorl = finger.pattern == KDrawnPattern::Whorl;
      const double dx = isWhorl ? random.Around(0, 6) : random.Around(0, 26);
      const double dy = isWhorl ? random.Between(12, 26) : random.Between(28, 38);
      core(-dx, -dy);
      core(dx, dy);
      delta(-92, 40);
      delta(92, 40);
    }
  }
}

class Field {
 public:
  Field(const KDrawnFinger& f, KDrawingRandom& random)
      : finger(f), bend(random, width, height, 110), roundness(random.Between(0.12, 0.30)) {
    const double steepness = random.Between(0.24, 0.48), rise = random.Between(0.40, 0.68);
    if (finger.pattern == KDrawnPattern::Arch) hump = rise;
    if (finger.pattern == KDrawnPattern::LeftLoop) lean = -steepness;
    if (finger.pattern == KDrawnPattern::RightLoop) lean = steepness;
    for (const KDrawnPoint& core : finger.cores) openings.push_back(Around(core));
  }

  Flow At(const KDrawnPoint& p) const {
    Flow flow = Around(p);
    for (KSizeType i = 0; i < openings.size(); i++) flow.Turn(Narrowing(finger.cores[i], openings[i], p));
    return flow;
  }

 private:
  Flow Around(const KDrawnPoint& p) const {
    Flow flow{1, 0};
    for (const KDrawnPoint& core : finger.cores) flow.TurnAround(core, p, 1);
    for (const KDrawnPoint& delta : finger.deltas) flow.TurnAround(delta, p, -1);
    // Ridges rise towards the middle and fall behind it, the more so the nearer they are to the tip.
    const double across = 2 * p.x / width - 1, down = p.y / height;
    flow.Turn(across * roundness * (1 - down) + 0.06 * bend.At(p.x, p.y) +
              (lean * (1 - across * across) + hump * KDrawingSine(across / 2)) * down * (1 - down));
    return flow;
  }

  // Around a core alone the ridges would be parabolas; a loop's legs are nearly parallel.
  static double Narrowing(const KDrawnPoint& core, const Flow& opening, const KDrawnPoint& p) {
    const double dx = p.x - core.x, dy = p.y - core.y, square = dx * dx + dy * dy;
    if (square == 0) return 0;
    return 0.14 * (opening.y * dx - opening.x * dy) / std::sqrt(square) / (1 + square / 6400);
  }

  const KDrawnFinger& finger;
  KDrawingNoise bend;
  double roundness, hump = 0, lean = 0;  // in turns of the flow
  std::vector<Flow> openings;            // the direction in which each core's ridges leave it
};

void DrawOrientation(KDrawnFinger& finger, KDrawingRandom& random) {
  const Field field(finger, random);
  KUInt8* orientation = finger.orientation.data();
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      const Flow flow = field.At({double(x), double(y)});
      // Half the angle: the direction between the vector and the x axis.
      const double length = std::sqrt(flow.x * flow.x + flow.y * flow.y);
      *orientation++ = flow.x > 0 ? KDrawingOrientation(flow.x + length, flow.y)
                                  : KDrawingOrientation(flow.y, length - flow.x);
    }
}

// Ridges grow out of noise where filters that know the local orientation and period are applied again and
// again; where two growths meet out of step, a ridge ends or forks, as in nature. Growing first at half the
// scale, with filters that reach further, leaves as few of these places as a finger has. Strong filters fix
// them soon: with time they would drift to where the flow wants them, which is alike in many fingers.
class Growth {
 public:
  Growth(const KDrawnFinger& finger, const std::vector<float>& periodOf, KInt32 scale, double reachInPeriods)
      : scale(scale),
        columns(width / scale),
        rows(height / scale),
        stride(columns + taps),
        plane(stride * (rows + 2 * reach)),
        next(plane.size()),
        filterOf(columns * rows) {
    for (KInt32 i = 0; i < directions; i++)
      for (KInt32 j = 0; j < periods; j++) filters.push_back(Filter(i, j, reachInPeriods));
    for (KInt32 i = 0; i < columns * rows; i++) {
      const KInt32 at = i / columns * scale * width + i % columns * scale;
      const KInt32 direction = finger.orientation[at] / 2;
      const KInt32 period = KInt32((periodOf[at] - shortest) * periods / (longest - shortest));
      filterOf[i] = KUInt16(direction * periods + std::clamp(period, 0, periods - 1));
    }
  }

  void Scatter(KDrawingRandom& random) {
    for (KInt32 y = 0; y < rows; y++)
      for (KInt32 x = 0; x < columns; x++) *At(x, y) = KInt16(random.Below(65) - 32);
  }

  void Enlarge(Growth& coarse) {
    for (KInt32 y = 0; y < rows; y++)
      for (KInt32 x = 0; x < columns; x++)
        *At(x, y) = *coarse.At(x * scale / coarse.scale, y * scale / coarse.scale);
  }

  void Apply(int times) {
    for (; times > 0; times--) {
      for (KInt32 y = 0; y < rows; y++) {
        const KInt16* in = At(-reach, y - reach);
        KInt16* out = &next[At(0, y) - plane.data()];
        for (KInt32 x = 0; x < columns; x++) out[x] = Response(in + x, filters[filterOf[y * columns + x]]);
      }
      plane.swap(next);
    }
  }

  KInt16* At(KInt32 x, KInt32 y) { return &plane[(y + reach) * stride + x + reach]; }

 private:
  static constexpr KInt32 reach = 11, taps = 24;  // one tap too many, so that a row fills whole vectors
  static constexpr KInt32 directions = 64, periods = 8;
  static constexpr double shortest = 8, longest = 11;

  struct Weights {
    KInt16 rows[2 * reach + 1][taps];
  };

  Weights Filter(KInt32 direction, KInt32 periodStep, double reachInPeriods) const {
    const double period = (shortest + (longest - shortest) * (periodStep + 0.5) / periods) / scale;
    const double turns = (direction + 0.25) / (2 * directions), radius = reachInPeriods * period;
    double wave[2 * reach + 1][taps] = {}, window[2 * reach + 1][taps] = {};
    double waveSum = 0, windowSum = 0, size = 0;
    for (KInt32 y = -reach; y <= reach; y++)
      for (KInt32 x = -reach; x <= reach; x++) {
        const double r = (x * x + y * y) / (radius * radius);
        if (r >= 1) continue;
        const double w = (1 - r) * (1 - r) * (1 - r) * (1 - r);
        const double across = y * KDrawingCosine(turns) - x * KDrawingSine(turns);
        windowSum += window[y + reach][x + reach] = w;
        waveSum += wave[y + reach][x + reach] = w * KDrawingCosine(across / period);
      }
    const double level = waveSum / windowSum;  // even areas must not answer
    for (KInt32 i = 0; i <= 2 * reach; i++)
      for (KInt32 j = 0; j < taps; j++) size += std::fabs(wave[i][j] -= level * window[i][j]);
    Weights weights;
    for (KInt32 i = 0; i <= 2 * reach; i++)
      for (KInt32 j = 0; j < taps; j++)
        weights.rows[i][j] = KInt16(std::floor(wave[i][j] * 524288 / size + 0.5));
    return weights;
  }

  // Nearly all the time goes here, so the sanitizers have to leave it alone.
  KInt16 Response
      [[gnu::no_sanitize("address", "thread", "undefined")]] (const KInt16* in, const Weights& filter) const {
    KInt32 sum = 0;
    for (const auto& row : filter.rows) {
      for (KInt32 i = 0; i < taps; i++) sum += in[i] * row[i];
      in += stride;
    }
    return KInt16(std::clamp(sum >> 16, -KDrawnFinger::highest, KDrawnFinger::highest));
  }

  KInt32 scale, columns, rows, stride;
  std::vector<KInt16> plane, next;
  std::vector<KUInt16> filterOf;
  std::vector<Weights> filters;
};

void GrowRidges(KDrawnFinger& finger, KDrawingRandom& random) {
  const KDrawingNoise stretch(random, width, height, 90);
  const double period = random.Between(8.7, 9.8);
  std::vector<float> periodOf;
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++)
      periodOf.push_back(float(period + 0.7 * stretch.At(x, y) + 1.2 * (double(y) / height - 0.5)));
  Growth coarse(finger, periodOf, 2, 2.5), fine(finger, periodOf, 1, 1.25);
  coarse.Scatter(random);
  coarse.Apply(1);
  fine.Enlarge(coarse);
  fine.Apply(4);
  for (KInt32 y = 0; y < height; y++) std::copy_n(fine.At(0, y), width, &finger.relief[y * width]);
}

}  // namespace

KDrawnFinger KDrawFinger(KUInt64 seed) {
  using enum KDrawnPattern;
  static constexpr KDrawnPattern frequent[] = {Arch,      TentedArch, LeftLoop,  LeftLoop, LeftLoop, LeftLoop,
                                               RightLoop, RightLoop,  RightLoop, Whorl,    Whorl,    Whorl,
                                               Whorl,     DoubleLoop, LeftLoop,  RightLoop};
  return KDrawFinger(seed, frequent[KDrawingRandom(~seed).Below(std::size(frequent))]);
}

KDrawnFinger KDrawFinger(KUInt64 seed, KDrawnPattern pattern) {
  KDrawnFinger finger;
  finger.seed = seed;
  finger.pattern = pattern;
  finger.orientation.resize(width * height);
  finger.relief.resize(width * height);
  KDrawingRandom random(seed);
  PlaceSingularPoints(finger, random);
  DrawOrientation(finger, random);
  GrowRidges(finger, random);
  return finger;
}
