#include "platform/Connection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "platform/Deadline.h"
#include "platform/SocketAddress.h"

namespace platform {

namespace {

Error WaitFor(const Connection* pConnection, short events, const Deadline& deadline) {
  pollfd waited[] = {{pConnection->ended, POLLIN, 0}, {pConnection->socket, events, 0}};
  for (;;) {
    const int count = poll(waited, 2, deadline.Left());
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return LastError();
    if (count == 0) return TimedOut;
    return waited[0].revents ? Error(Canceled) : 0;
  }
}

// Repeats a call that doesn't wait until it has done something.
template <class Call>
Error Transfer(const Connection* pConnection, short events, const Deadline& deadline, Call call,
               std::size_t* pCount) {
  if (pConnection->socket < 0) return InvalidHandle;
  for (;;) {
    if (const Error error = WaitFor(pConnection, events, deadline)) return error;
    const ssize_t count = call();
    if (count >= 0) {
      *pCount = std::size_t(count);
      return 0;
    }
    if (errno != EINTR && errno != EAGAIN) return LastError();
  }
}

Error Receive(Connection* pConnection, void* pBuffer, std::size_t size, const Deadline& deadline,
              std::size_t* pReceived) {
  return Transfer(
      pConnection, POLLIN, deadline, [=] { return recv(pConnection->socket, pBuffer, size, 0); }, pReceived);
}

Error ConnectTo(Connection* pConnection, const addrinfo* address, const Deadline& deadline) {
  pConnection->socket =
      socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, address->ai_protocol);
  if (pConnection->socket < 0) return LastError();
  if (connect(pConnection->socket, address->ai_addr, address->ai_addrlen) == 0) return 0;
  if (errno != EINPROGRESS) return LastError();
  if (const Error error = WaitFor(pConnection, POLLOUT, deadline)) return error;
  int number = 0;
  socklen_t size = sizeof number;
  getsockopt(pConnection->socket, SOL_SOCKET, SO_ERROR, &number, &size);
  return FromErrno(number);
}

void Disconnect(Connection* pConnection) {
  if (pConnection->socket >= 0) close(pConnection->socket);
  pConnection->socket = -1;
}

}  // namespace

Error CreateConnection(Connection** ppConnection) {
  auto connection = std::make_unique<Connection>();
  connection->ended = eventfd(0, EFD_CLOEXEC);
  if (connection->ended < 0) return LastError();
  *ppConnection = connection.release();
  return 0;
}

void CloseConnection(Connection* pConnection) {
  Disconnect(pConnection);
  close(pConnection->ended);
  delete pConnection;
}

Error Connect(Connection* pConnection, const char* host, std::uint16_t port, std::int32_t milliseconds) {
  const Deadline deadline(milliseconds);
  SocketAddresses addresses(nullptr, freeaddrinfo);
  Error error = FindAddresses(host, port, SOCK_STREAM, &addresses);
  for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
    Disconnect(pConnection);
    error = ConnectTo(pConnection, address, deadline);
    if (error == 0) {
      const int yes = 1;  // requests are small, and their answers are waited for
      setsockopt(pConnection->socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
      return 0;
    }
    if (error == Canceled) break;
  }
  Disconnect(pConnection);
  return error;
}

Error Send(Connection* pConnection, const void* pData, std::size_t size, std::int32_t milliseconds) {
  const Deadline deadline(milliseconds);
  const char* data = static_cast<const char*>(pData);
  while (size > 0) {
    std::size_t count = 0;
    const auto send = [=] { return ::send(pConnection->socket, data, size, MSG_NOSIGNAL); };
    if (const Error error = Transfer(pConnection, POLLOUT, deadline, send, &count)) return error;
    data += count;
    size -= count;
  }
  return 0;
}

Error Receive(Connection* pConnection, void* pBuffer, std::size_t size, std::int32_t milliseconds,
              std::size_t* pReceived) {
  return Receive(pConnection, pBuffer, size, Deadline(milliseconds), pReceived);
}

Error ReceiveAll(Connection* pConnection, void* pBuffer, std::size_t size, std::int32_t milliseconds) {
  const Deadline deadline(milliseconds);
  char* buffer = static_cast<char*>(pBuffer);
  while (size > 0) {
    std::size_t count = 0;
    if (const Error error = Receive(pConnection, buffer, size, deadline, &count)) return error;
    if (count == 0) return BrokenPipe;
    buffer += count;
    size -= count;
  }
  return 0;
}

void ShutDown(Connection* pConnection) {
  const std::uint64_t once = 1;
  (void)!write(pConnection->ended, &once, sizeof once);
}

}  // namespace platform
