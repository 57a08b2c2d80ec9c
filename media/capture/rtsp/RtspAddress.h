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
