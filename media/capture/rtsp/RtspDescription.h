// What a camera tells of its streams (SDP, RFC 4566).

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/KTypes.h"

struct RtspStream {
  std::string codecName;      // "H264", "JPEG" ...
  std::string parameterSets;  // of H.264, in Base64
  std::string url;            // that its requests name
  KInt32 payloadType = 0, clockRate = 90000;
  KUInt32 width = 0, height = 0, framesPerSecond = 0;  // 0: not told
};

struct RtspDescription {
  std::string name;
  std::string url;                  // for requests that mean all streams
  std::vector<RtspStream> streams;  // of pictures
  KInt32 mediumCount = 0;           // with sound and others
};

RtspDescription RtspReadDescription(std::string_view text, const std::string& baseUrl);
