#include "platform/Datagram.h"

#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

namespace platform {

Error OpenDatagrams(const char* host, std::uint16_t port, File** ppFile) {
  addrinfo wanted{};
  wanted.ai_socktype = SOCK_DGRAM;
  addrinfo* found;
  if (const int failure = getaddrinfo(host, std::to_string(port).c_str(), &wanted, &found))
    return failure == EAI_SYSTEM ? LastError() : FromErrno(EHOSTUNREACH);
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> addresses(found, freeaddrinfo);
  Error error = 0;
  for (const addrinfo* address = found; address; address = address->ai_next) {
    const int descriptor = socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (descriptor >= 0 && connect(descriptor, address->ai_addr, address->ai_addrlen) == 0)
      return WrapDescriptor(descriptor, true, ppFile);
    error = LastError();
    if (descriptor >= 0) close(descriptor);
  }
  return error;
}

}  // namespace platform
