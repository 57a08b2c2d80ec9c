#include "models/faces/training/Faces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <numbers>
#include <random>
#include <sstream>

#include "biometrics/faces/points/KleCrop.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageFormat.h"
#include "media/image/KImageReader.h"

namespace {

// Which point each one becomes in a mirror.
constexpr std::array<std::size_t, pointCount> MirroredPoints() {
  constexpr std::size_t turned[][2] = {{0, 16}, {17, 26}, {31, 35}, {48, 54}, {55, 59}, {60, 64}, {65, 67}};
  std::array<std::size_t, pointCount> order{};
  for (std::size_t i = 0; i < order.size(); i++) order[i] = i;
  for (const auto& [first, last] : turned)
    for (std::size_t i = first; i <= last; i++) order[i] = first + last - i;
  constexpr std::size_t eyes[] = {45, 44, 43, 42, 47, 46, 39, 38, 37, 36, 41, 40};
  std::ranges::copy(eyes, &order[36]);
  return order;
}

KRef<KImage> ReadPixels(const std::string& name) {
  constexpr int headingLineCount = 3;
  std::ifstream file(name, std::ios::binary);
  std::string heading;
  for (int i = 0; i < headingLineCount; i++) std::getline(file, heading);
  const KRef<KImage> image = NewImage(Face::side, Face::side);
  for (KUInt32 y = 0; y < Face::side; y++) file.read(reinterpret_cast<char*>(image->Row(y)), 3 * Face::side);
  return file ? image : nullptr;
}

}  // namespace

float Between(float low, float high) {
  static std::mt19937 random(1);
  return std::uniform_real_distribution<float>(low, high)(random);
}
bool Chance(float share) { return Between(0, 1) < share; }

void Check(KResult result, const char* what) {
  if (result >= 0) return;
  std::fprintf(stderr, "%s: error %d\n", what, int(result));
  std::exit(1);
}

KRef<KImage> ReadPhoto(const std::string& name) {
  KRef<KImageReader> reader;
  KRef<KImage> image, rgb;
  if (KImageFormatCreateReaderFromFile(nullptr, name, 0, reader.Out()) < 0 || !reader ||
      KImageReaderRead(reader, 0, nullptr, image.Out()) < 0)
    return {};
  Check(KImageCreateFromImage(kpfRgb8U, 0, image, 0, rgb.Out()), "colours");
  return rgb;
}

std::vector<KnownFace> ReadFaces(const std::string& folder) {
  std::vector<KnownFace> faces;
  std::map<std::string, std::string> glasses;
  std::ifstream list(folder + "/points.txt"), eyes(folder + "/eyes.txt"), worn(folder + "/glasses.txt");
  for (std::string kind, photo; worn >> kind >> photo;) glasses[photo] = kind;
  for (std::string line; std::getline(list, line);) {
    std::istringstream words(line);
    std::string name;
    KnownFace face;
    words >> name >> face.photo;
    face.glasses = glasses[face.photo];
    face.points.resize(pointCount);
    face.eyes.resize(2 * eyePointCount);
    for (Point& p : face.points) words >> p.x >> p.y;
    for (Point& p : face.eyes) eyes >> p.x >> p.y;
    face.image = ReadPixels(folder + "/" + name);
    if (words && eyes && face.image) faces.push_back(face);
  }
  return faces;
}

KRef<KImage> NewImage(KUInt32 width, KUInt32 height) {
  KRef<KImage> image;
  Check(KImageCreate(kpfRgb8U, width, height, 0, 0, image.Out()), "image");
  return image;
}

KRef<KImage> CopyOf(const KImage& image) {
  const KRef<KImage> copy = NewImage(image.width, image.height);
  for (KUInt32 y = 0; y < image.height; y++) std::copy_n(image.Row(y), 3 * image.width, copy->Row(y));
  return copy;
}

KRef<KImage> Cut(HKImage hImage, Point center, float half, int side, float degrees) {
  const float angle = degrees * std::numbers::pi_v<float> / 180;
  KRef<KImage> cut;
  Check(KleCropRotatedColor(hImage, center.x, center.y, angle, half, half, true, 0, KUInt32(side),
                            KUInt32(side), 0, cut.Out()),
        "cut");
  return cut;
}

void ColorsAt(const KImage& image, float x, float y, KUInt8* arColors) {
  x = std::clamp(x, 0.f, float(image.width) - 1.01f);
  y = std::clamp(y, 0.f, float(image.height) - 1.01f);
  const int column = int(x), row = int(y);
  const float u = x - float(column), v = y - float(row);
  const KUInt8 *above = image.Row(KUInt32(row)) + 3 * column,
               *below = image.Row(KUInt32(row + 1)) + 3 * column;
  for (int i = 0; i < 3; i++)
    arColors[i] = KUInt8((1 - v) * ((1 - u) * above[i] + u * above[i + 3]) +
                         v * ((1 - u) * below[i] + u * below[i + 3]) + 0.5f);
}

float EyeDistance(const Points& points) {
  constexpr float share = 0.75f;
  return std::hypot(points[36].x - points[45].x, points[36].y - points[45].y) * share;
}

Points Mirrored(const Points& points, float width) {
  static constexpr auto order = MirroredPoints();
  Points mirrored;
  for (const std::size_t i : order) mirrored.push_back({width - points[i].x, points[i].y});
  return mirrored;
}
