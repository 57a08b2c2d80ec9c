// Where a camera is, and who we are to it. The login stays apart from all that is shown or sent.

#pragma once

#include <string>
#include <string_view>

#include "core/base/KString.h"

struct RtspAddress {
  std::string url;  // without the login
  std::string host;
  KUInt16 port = 554;
  std::string user, password;
};

KResult RtspParseAddress(const KText& url, RtspAddress* pAddress);

// Answers a camera that asks who we are (RFC 2617).
class RtspLogin {
 public:
  explicit RtspLogin(const RtspAddress& address) : user(address.user), password(address.password) {}

  bool Accept(std::string_view headers);  // false: there is nothing new to try
  std::string Header(const std::string& method, const std::string& url) const;  // empty: not asked yet

 private:
  bool AcceptDigest(std::string_view challenge);

  std::string user, password;
  std::string realm, nonce, opaque;
  bool isDigest = false, isBasic = false;
};
