#include "platform/SocketAddress.h"

#include <cerrno>
#include <string>

namespace platform {

Error FindAddresses(const char* host, std::uint16_t port, int socketType, SocketAddresses* pAddresses) {
  addrinfo wanted{};
  wanted.ai_socktype = socketType;
  addrinfo* found;
  if (const int failure = getaddrinfo(host, std::to_string(port).c_str(), &wanted, &found))
    return failure == EAI_SYSTEM ? LastError() : FromErrno(EHOSTUNREACH);
  pAddresses->reset(found);
  return 0;
}

}  // namespace platform
