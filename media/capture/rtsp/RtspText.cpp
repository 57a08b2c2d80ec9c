#include "media/capture/rtsp/RtspText.h"

#include <algorithm>
#include <charconv>

#include "core/base/KCharacters.h"

KUInt32 RtspReadNumber(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  KUInt32 number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

std::string_view RtspCut(std::string_view& text, std::string_view separator) {
  const KSizeType length = text.find(separator);
  const std::string_view part = text.substr(0, length);
  text = length == text.npos ? std::string_view() : text.substr(length + separator.size());
  return part;
}

bool RtspStartsWith(std::string_view text, std::string_view start) {
  return std::ranges::equal(text.substr(0, start.size()), start, {}, KACharToUpper, KACharToUpper);
}
