#include "media/capture/rtsp/RtspLogin.h"

#include <algorithm>

#include "core/base/KBase64.h"
#include "core/services/streams/KMd5.h"
#include "media/capture/rtsp/RtspText.h"

namespace {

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
