#include "media/capture/rtsp/RtspAddress.h"

#include <algorithm>
#include <charconv>

#include "core/base/KBase64.h"
#include "core/services/streams/KMd5.h"
#include "media/capture/rtsp/RtspDescription.h"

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

std::string Parameter(std::string_view challenge, std::string_view name) {  // name="value"
  while (!challenge.empty()) {
    challenge.remove_prefix(std::min(challenge.find_first_not_of(" ,"), challenge.size()));
    const std::string_view found = RtspCut(challenge, "=");
    const bool isQuoted = challenge.starts_with('"');
    if (isQuoted) challenge.remove_prefix(1);
    const std::string_view value = RtspCut(challenge, isQuoted ? "\"" : ",");
    if (found.size() == name.size() && RtspStartsWith(found, name)) return std::string(value);
  }
  return {};
}

std::string ToBase64(const std::string& text) {
  std::u16string encoded((text.size() + 2) / 3 * 4, 0);
  KSizeType length = encoded.size();
  if (KBase64EncodeToWide(text.data(), text.size(), false, encoded.data(), &length) < 0) return {};
  return {encoded.begin(), encoded.end()};
}

}  // namespace

KResult RtspParseAddress(const KText& url, RtspAddress* pAddress) {
  constexpr std::string_view scheme = "rtsp://";
  std::string_view text = KStringViewA(url);
  const auto isControl = [](char c) { return KUInt8(c) <= ' ' || c == '\x7F'; };
  K_VALID(RtspStartsWith(text, scheme) && std::ranges::none_of(text, isControl), hUrl);
  text.remove_prefix(scheme.size());
  const KSizeType hostEnd = std::min(text.find_first_of("/?"), text.size());
  std::string_view host = text.substr(0, hostEnd);
  RtspAddress address;
  if (const KSizeType at = host.rfind('@'); at != host.npos) {
    std::string_view login = host.substr(0, at);
    address.user = Decode(RtspCut(login, ":"));
    address.password = Decode(login);
    host.remove_prefix(at + 1);
  }
  K_VALID(std::ranges::none_of(address.user, isControl), hUrl);
  address.url = std::string(scheme) + std::string(host) + std::string(text.substr(hostEnd));
  const bool isNumeric6 = host.starts_with('[');  // [::1]:554
  if (isNumeric6) host.remove_prefix(1);
  address.host = RtspCut(host, isNumeric6 ? "]" : ":");
  if (isNumeric6 && host.starts_with(':')) host.remove_prefix(1);
  if (!host.empty()) {
    const auto [end, error] = std::from_chars(host.data(), host.data() + host.size(), address.port);
    K_VALID(error == std::errc() && end == host.data() + host.size() && address.port > 0, hUrl);
  }
  K_VALID(!address.host.empty(), hUrl);
  *pAddress = std::move(address);
  return 0;
}

bool RtspLogin::Accept(std::string_view headers) {
  bool offersBasic = false;
  while (!headers.empty() && !user.empty()) {
    std::string_view challenge = RtspCut(headers, "\r\n");
    if (!RtspStartsWith(RtspCut(challenge, ":"), "WWW-Authenticate")) continue;
    challenge.remove_prefix(std::min(challenge.find_first_not_of(' '), challenge.size()));
    const std::string_view scheme = RtspCut(challenge, " ");
    if (RtspStartsWith(scheme, "Digest") && AcceptDigest(challenge)) return true;
    offersBasic |= RtspStartsWith(scheme, "Basic");
  }
  if (!offersBasic || isDigest || isBasic) return false;
  return isBasic = true;
}

bool RtspLogin::AcceptDigest(std::string_view challenge) {
  const std::string algorithm = Parameter(challenge, "algorithm"), newNonce = Parameter(challenge, "nonce");
  const bool isKnown = algorithm.empty() || (algorithm.size() == 3 && RtspStartsWith(algorithm, "MD5"));
  if (!isKnown || (isDigest && newNonce == nonce)) return false;
  isDigest = true;
  isBasic = false;
  nonce = newNonce;
  realm = Parameter(challenge, "realm");
  opaque = Parameter(challenge, "opaque");
  return true;
}

std::string RtspLogin::Header(const std::string& method, const std::string& url) const {
  if (isBasic) return "Authorization: Basic " + ToBase64(user + ":" + password) + "\r\n";
  if (!isDigest) return {};
  const std::string who = KMd5ToText(user + ":" + realm + ":" + password),
                    what = KMd5ToText(method + ":" + url);
  return "Authorization: Digest username=\"" + user + "\", realm=\"" + realm + "\", nonce=\"" + nonce +
         "\", uri=\"" + url + "\", response=\"" + KMd5ToText(who + ":" + nonce + ":" + what) + "\"" +
         (opaque.empty() ? "" : ", opaque=\"" + opaque + "\"") + "\r\n";
}
