#include "platform/Datagram.h"

#include <sys/socket.h>
#include <unistd.h>

#include "platform/SocketAddress.h"

namespace platform {

Error OpenDatagrams(const char* host, std::uint16_t port, File** ppFile) {
  SocketAddresses addresses(nullptr, freeaddrinfo);
  Error error = FindAddresses(host, port, SOCK_DGRAM, &addresses);
  for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
    const int descriptor = socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (descriptor >= 0 && connect(descriptor, address->ai_addr, address->ai_addrlen) == 0)
      return WrapDescriptor(descriptor, true, ppFile);
    error = LastError();
    if (descriptor >= 0) close(descriptor);
  }
  return error;
}

}  // namespace platform
