// What all parts of this program need: images with the names under which their results are written, and a way
// to end with a failure.

#pragma once

#include <algorithm>
#include <ranges>
#include <string>
#include <vector>

#include "core/services/system/KStopwatch.h"
#include "media/image/KImage.h"

struct KNamedImage {
  std::string name;
  KRef<KImage> image;
};

// Of the column with their names.
int KNameWidth(std::ranges::input_range auto&& images) {
  KSizeType width = 0;
  for (const KNamedImage& image : images) width = std::max(width, image.name.size());
  return int(width);
}

int KFail(const std::string& what, const char* why);  // also says the last error
double KMillisecondsOf(HKStopwatch hStopwatch);
