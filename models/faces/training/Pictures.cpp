// Makes what one of the networks learns from:
//
//   pictures blink|looks|covers OUT FOLDER...
//
// The folders are those of label.cpp and eyes.py. For the looks they also have "glasses.txt", which tells of
// the photos whose people wear some: "clear NAME" or "dark NAME".

#include "models/faces/training/Pictures.h"

#include <algorithm>
#include <cstdio>
#include <string_view>

std::vector<KLPlace> Places(const Points& points, float shift, float error) {
  const float dx = Between(-shift, shift), dy = Between(-shift, shift);
  std::vector<KLPlace> places;
  for (const Point& p : points)
    places.push_back({p.x + dx + Between(-error, error), p.y + dy + Between(-error, error)});
  return places;
}

void Pictures::Add(const KImage& picture, std::initializer_list<float> answers) {
  for (KUInt32 y = 0; y < picture.height; y++)
    file.write(reinterpret_cast<const char*>(picture.Row(y)), 3 * picture.width);
  for (const float answer : answers) file.put(char(KUInt8(255 * std::clamp(answer, 0.f, 1.f))));
}

int main(int argc, char** argv) {
  const std::string_view kind = argc > 3 ? argv[1] : "";
  const auto write = kind == "blink"    ? WriteBlinks
                     : kind == "looks"  ? WriteLooks
                     : kind == "covers" ? WriteCovers
                                        : nullptr;
  if (!write) return std::fprintf(stderr, "Usage: pictures blink|looks|covers OUT FOLDER...\n"), 2;
  Pictures pictures(argv[2]);
  for (int i = 3; i < argc; i++) write(ReadFaces(argv[i]), pictures);
}
