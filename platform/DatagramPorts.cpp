#include "platform/DatagramPorts.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

namespace platform {

namespace {

struct LocalAddress {
  sockaddr_storage storage{};
  socklen_t size = sizeof storage;

  sockaddr* Get() { return reinterpret_cast<sockaddr*>(&storage); }
  in_port_t& Port() {  // of both families at the same place
    static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));
    return reinterpret_cast<sockaddr_in*>(&storage)->sin_port;
  }
};

Error Bind(LocalAddress& address, int* pSocket) {
  *pSocket = socket(address.storage.ss_family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (*pSocket < 0) return LastError();
  const int roomForLargePictures = 4 << 20;  // the system may give less
  setsockopt(*pSocket, SOL_SOCKET, SO_RCVBUF, &roomForLargePictures, sizeof roomForLargePictures);
  if (bind(*pSocket, address.Get(), address.size) != 0 ||
      getsockname(*pSocket, address.Get(), &address.size) != 0)
    return LastError();
  return 0;
}

Error OpenPair(LocalAddress address, DatagramPorts* pPorts) {
  address.Port() = 0;  // any
  if (const Error error = Bind(address, &pPorts->sockets[0])) return error;
  pPorts->first = ntohs(address.Port());
  if (pPorts->first % 2 != 0) return FromErrno(EADDRINUSE);
  address.Port() = htons(std::uint16_t(pPorts->first + 1));
  return Bind(address, &pPorts->sockets[1]);
}

}  // namespace

Error OpenDatagramPorts(const Connection* pConnection, DatagramPorts** ppPorts) {
  LocalAddress address;
  if (getsockname(pConnection->socket, address.Get(), &address.size) != 0) return LastError();
  for (int attemptsLeft = 100;; attemptsLeft--) {
    std::unique_ptr<DatagramPorts, decltype(&CloseDatagramPorts)> ports(new DatagramPorts,
                                                                        CloseDatagramPorts);
    const Error error = OpenPair(address, ports.get());
    if (error == 0) *ppPorts = ports.release();
    if (error != FromErrno(EADDRINUSE) || attemptsLeft == 0) return error;
  }
}

void CloseDatagramPorts(DatagramPorts* pPorts) {
  for (const int socket : pPorts->sockets)
    if (socket >= 0) close(socket);
  delete pPorts;
}

Error WaitForFirst(const Connection* pConnection, const DatagramPorts* pPorts, std::int32_t milliseconds) {
  pollfd waited[] = {{pConnection->ended, POLLIN, 0},
                     {pConnection->socket, POLLIN, 0},
                     {pPorts ? pPorts->sockets[0] : -1, POLLIN, 0},
                     {pPorts ? pPorts->sockets[1] : -1, POLLIN, 0}};
  const int count = poll(waited, std::size(waited), milliseconds);
  if (count < 0 && errno != EINTR) return LastError();
  if (count <= 0) return TimedOut;
  return waited[0].revents ? Error(Canceled) : 0;
}

Error ReceiveDatagram(const DatagramPorts* pPorts, int index, void* pBuffer, std::size_t size,
                      std::size_t* pReceived) {
  const ssize_t count = recv(pPorts->sockets[index], pBuffer, size, 0);
  if (count < 0) return errno == EAGAIN || errno == EINTR ? Error(TimedOut) : LastError();
  *pReceived = std::size_t(count);
  return 0;
}

}  // namespace platform
