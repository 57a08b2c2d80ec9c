#include "media/capture/rtsp/RtspAddress.h"

#include <algorithm>
#include <charconv>

#include "media/capture/rtsp/RtspText.h"

namespace {

std::string Decode(std::string_view text) {  // %40 is @
  std::string decoded;
  for (KSizeType i = 0; i < text.size(); i++) {
    KUInt8 value = 0;
    const char* digits = text.data() + i + 1;
    const bool isCode = text[i] == '%' && i + 2 < text.size() &&
                        std::from_chars(digits, digits + 2, value, 16).ptr == digits + 2;
    decoded += isCode ? char(value) : text[i];
    if (isCode) i += 2;
  }
  return decoded;
}

}  // namespace

KResult RtspParseAddress(const KText& url, RtspAddress* pAddress) {
  constexpr std::string_view scheme = "rtsp://";
  std::string_view text = KStringViewA(url);
  const auto isControl = [](char c) { return KUInt8(c) <= ' ' || c == '\x7F'; };
  K_VALID_AS(RtspStartsWith(text, scheme) && std::ranges::none_of(text, isControl), u"hUrl");
  text.remove_prefix(scheme.size());
  RtspAddress address;
  if (const KSizeType at = text.substr(0, text.find('/')).rfind('@'); at != text.npos) {
    std::string_view login = text.substr(0, at);
    address.user = Decode(RtspCut(login, ":"));
    address.password = Decode(login);
    text.remove_prefix(at + 1);
  }
  K_VALID_AS(std::ranges::none_of(address.user, isControl), u"hUrl");
  address.url = std::string(scheme) + std::string(text);
  std::string_view host = text.substr(0, text.find_first_of("/?"));
  const bool isNumeric6 = host.starts_with('[');  // [::1]:554
  if (isNumeric6) host.remove_prefix(1);
  address.host = RtspCut(host, isNumeric6 ? "]" : ":");
  if (isNumeric6 && host.starts_with(':')) host.remove_prefix(1);
  if (!host.empty()) {
    const auto [end, error] = std::from_chars(host.data(), host.data() + host.size(), address.port);
    K_VALID_AS(error == std::errc() && end == host.data() + host.size() && address.port > 0, u"hUrl");
  }
  K_VALID_AS(!address.host.empty(), u"hUrl");
  *pAddress = std::move(address);
  return 0;
}
