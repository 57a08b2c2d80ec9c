// Where a host can be reached. For the sources that open sockets.

#pragma once

#include <netdb.h>

#include <cstdint>
#include <memory>

#include "platform/SystemError.h"

namespace platform {

using SocketAddresses = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

Error FindAddresses(const char* host, std::uint16_t port, int socketType, SocketAddresses* pAddresses);

}  // namespace platform
