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

KSizeType KCharacterCount(const std::string& text);
// Of the column with their names, in characters.
KSizeType KNameWidth(std::ranges::input_range auto&& images) {
  KSizeType width = 0;
  for (const KNamedImage& image : images) width = std::max(width, KCharacterCount(image.name));
  return width;
}
std::string KInColumn(const std::string& name, KSizeType width);

int KFail(const std::string& what, const char* why);                       // also says the last error
void KTellRefusedResolution(const std::string& name, KSingle resolution);  // 0: none was
double KMillisecondsOf(HKStopwatch hStopwatch);
