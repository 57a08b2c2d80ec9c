#include "models/fingers/training/Sensor.h"

Sensor::Sensor(Chance& c, const Contact& touched)
    : chance(c),
      contact(touched),
      isWhite(c.Happens(0.4)),
      paper(isWhite ? c.Between(245, 285) : c.Between(110, 240)),
      ink(paper * (c.Happens(0.15) ? c.Between(0.12, 0.4) : c.Between(isWhite ? 0.6 : 0.25, 1))),
      lightReach(isWhite ? 0 : c.Between(0, 35)),
      residue(c.Sometimes(0.4, 0.25)),
      light(c.Noise(200)),
      dirtyPlaces(c.Noise(50)),
      uneven(c.Noise(14)),
      grain(c.Noise(2.2)) {}

double Sensor::GreyAt(double x, double y, double shade) const {
  const double left = residue * Share(3 * (dirtyPlaces.At(x, y) - 0.15) + uneven.At(x, y) + grain.At(x, y));
  return paper + lightReach * light.At(x, y) - ink * std::max(shade, left);
}

// ---- What goes wrong ----

void Sensor::Spot(Plane& grey, KInt32 x, KInt32 y, KInt32 radius, double change) const {
  if (x < radius || y < radius || x >= width - radius || y >= height - radius) return;
  for (KInt32 v = -radius; v <= radius; v++)
    for (KInt32 h = -radius; h <= radius; h++)
      if (h * h + v * v <= radius * radius) grey[KSizeType((y + v) * width + x + h)] += float(change);
}

void Sensor::AddDirt(Plane& grey) const {
  for (KInt32 n = chance.Happens(0.5) ? chance.Below(120) : 0; n > 0; n--)
    Spot(grey, chance.Below(width), chance.Below(height), chance.Below(3), chance.Around(0, 90));
}

void Sensor::AddDrops(Plane& grey) const {
  for (KInt32 n = chance.Happens(0.35) ? chance.Below(500) : 0; n > 0; n--) {
    const double turns = chance.Between(0, 1), far = chance.Between(0.85, 1.35);
    Spot(grey, KInt32(contact.x + far * contact.radiusX * KDrawingCosine(turns)),
         KInt32(contact.y + far * contact.radiusY * KDrawingSine(turns)), chance.Below(2),
         -ink * chance.Between(0.1, 0.6));
  }
}

void Blur(Plane& image) {
  const Plane in = image;
  for (KInt32 i = width + 1; i < size - width - 1; i++) {
    const auto row = [&](KInt32 at) {
      const float* p = &in[KSizeType(at)];
      return p[-1] + 2 * p[0] + p[1];
    };
    image[KSizeType(i)] = (row(i - width) + 2 * row(i) + row(i + width)) / 16;
  }
}

Plane MeansAround(const Plane& values, KInt32 radius) {
  std::vector<double> sums((width + 1) * (height + 1));  // of all above and to the left
  const auto sum = [&](KInt32 y, KInt32 x) -> double& { return sums[KSizeType(y * (width + 1) + x)]; };
  Plane means(size);
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++)
      sum(y + 1, x + 1) = sum(y, x + 1) + sum(y + 1, x) - sum(y, x) + values[KSizeType(y * width + x)];
  for (KInt32 y = 0; y < height; y++)
    for (KInt32 x = 0; x < width; x++) {
      const KInt32 left = std::max(0, x - radius), right = std::min(width, x + radius + 1),
                   top = std::max(0, y - radius), bottom = std::min(height, y + radius + 1);
      const double here = sum(bottom, right) - sum(top, right) - sum(bottom, left) + sum(top, left);
      means[KSizeType(y * width + x)] = float(here / ((right - left) * (bottom - top)));
    }
  return means;
}

void Sensor::FlattenLight(Plane& grey) const {
  const Plane means = MeansAround(grey, 6 + chance.Below(12));
  const double gain = chance.Between(1, 3.5), middle = chance.Between(90, 160);
  for (KSizeType i = 0; i < grey.size(); i++) grey[i] = float(middle + gain * (grey[i] - means[i]));
}

void Sensor::AddColumnNoise(Plane& grey) const {
  const double reach = chance.Sometimes(0.15, 10);
  for (KInt32 x = 0; x < width && reach > 0; x++) {
    const double change = chance.Around(0, reach);
    for (KInt32 i = x; i < size; i += width) grey[KSizeType(i)] += float(change);
  }
}

std::vector<KUInt8> Sensor::Photograph(Plane grey) const {
  AddDirt(grey);
  AddDrops(grey);
  for (KInt32 n = chance.Below(3); n > 0; n--) Blur(grey);
  if (chance.Happens(0.2)) FlattenLight(grey);
  AddColumnNoise(grey);
  const double noise = chance.Between(0, 14);
  std::vector<KUInt8> pixels(size);
  for (KSizeType i = 0; i < pixels.size(); i++)
    pixels[i] = KUInt8(std::clamp(grey[i] + chance.Around(0, noise), 0.0, 255.0));
  return pixels;
}

std::vector<bool> Sensor::CutEdges(std::vector<KUInt8>& pixels) const {
  std::vector<bool> isCut(size);
  for (KInt32 n = chance.Happens(0.5) ? 1 + chance.Below(3) : 0; n > 0; n--) {
    const double turns = chance.Below(4) / 4.0 + chance.Around(0, chance.Happens(0.5) ? 0.005 : 0.04),
                 limit = chance.Between(90, 210), dx = KDrawingCosine(turns), dy = KDrawingSine(turns);
    const KUInt8 value = KUInt8(chance.Happens(0.25) ? 0 : chance.Happens(0.5) ? 255 : chance.Below(256));
    for (KInt32 i = 0; i < size; i++) {
      if ((i % width - width / 2) * dx + (i / width - height / 2) * dy <= limit) continue;
      pixels[KSizeType(i)] = value;
      isCut[KSizeType(i)] = true;
    }
  }
  return isCut;
}
