#include "media/capture/rtsp/RtspDescription.h"

#include <algorithm>

#include "core/base/KCharacters.h"
#include "core/base/KString.h"
#include "media/capture/rtsp/RtpDepay.h"
#include "media/capture/rtsp/RtspText.h"

namespace {

std::string Resolve(const std::string& baseUrl, std::string_view control) {
  if (control.empty() || control == "*") return baseUrl;
  if (control.find("://") != control.npos) return std::string(control);
  const bool hasSlash = baseUrl.ends_with('/') || control.starts_with('/');
  return baseUrl + (hasSlash ? "" : "/") + std::string(control);
}

void ReadAttribute(std::string_view attribute, const std::string& baseUrl, RtspStream& stream) {
  std::string_view value = attribute;
  const std::string_view name = RtspCut(value, ":");
  const auto isOfPayload = [&] { return KInt32(RtspReadNumber(RtspCut(value, " "))) == stream.payloadType; };
  if (name == "control") {
    stream.url = Resolve(baseUrl, value);
  } else if (name == "rtpmap" && isOfPayload()) {
    stream.codecName = RtspCut(value, "/");
    std::ranges::transform(stream.codecName, stream.codecName.begin(), KACharToUpper);
    const KUInt32 rate = RtspReadNumber(value);
    if (rate > 0 && rate <= KUInt32(K_INT_MAX)) stream.clockRate = KInt32(rate);
  } else if (name == "fmtp" && isOfPayload()) {
    KRef<KString> parameterSets;
    KBoolean isThere;
    if (RtpGetFormatParameter(value, "sprop-parameter-sets", parameterSets.Out(), &isThere) >= 0 && isThere)
      stream.parameterSets = KStringViewA(parameterSets);
  } else if (name == "x-dimensions") {
    stream.width = RtspReadNumber(RtspCut(value, ",")) & 0xFFFF;
    stream.height = RtspReadNumber(value) & 0xFFFF;
  } else if (name == "framerate" || name == "x-framerate") {
    stream.framesPerSecond = RtspReadNumber(value);
  }
}

}  // namespace

RtspDescription RtspReadDescription(std::string_view text, const std::string& baseUrl) {
  RtspDescription description{.url = baseUrl};
  RtspStream* stream = nullptr;
  while (!text.empty()) {
    std::string_view line = RtspCut(text, "\n");
    if (line.ends_with('\r')) line.remove_suffix(1);
    std::string_view value = line;
    const std::string_view type = RtspCut(value, "=");
    if (type == "m") {
      description.mediumCount++;
      stream = nullptr;
      if (RtspCut(value, " ") != "video") continue;
      RtspCut(value, " ");  // the port
      RtspCut(value, " ");  // and the protocol
      stream = &description.streams.emplace_back();
      stream->url = baseUrl;
      stream->payloadType = KInt32(RtspReadNumber(value) & 0x7F);
      if (stream->payloadType == 26) stream->codecName = "JPEG";
    } else if (type == "s" && !stream) {
      description.name = value;
    } else if (type == "a" && stream) {
      ReadAttribute(value, baseUrl, *stream);
    } else if (type == "a" && description.mediumCount == 0 && value.starts_with("control:")) {
      description.url = Resolve(baseUrl, value.substr(8));
    }
  }
  return description;
}
