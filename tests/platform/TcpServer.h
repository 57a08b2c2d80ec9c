// A server on this machine that speaks with one client at a time, for tests of what connects.

#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <functional>
#include <string_view>
#include <thread>
#include <utility>

class TcpServer {
 public:
  // `serve` talks through the descriptor; the connection ends with it.
  explicit TcpServer(std::function<void(int client)> serve) : listener(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof address;
    bind(listener, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener, 8);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    thread = std::thread([this, serve = std::move(serve)] {
      for (int client; (client = accept(listener, nullptr, nullptr)) >= 0; close(client)) serve(client);
    });
  }
  ~TcpServer() {
    shutdown(listener, SHUT_RDWR);
    thread.join();
    close(listener);
  }

  std::uint16_t port;

  static void Write(int client, std::string_view bytes) {
    (void)!send(client, bytes.data(), bytes.size(), MSG_NOSIGNAL);
  }

 private:
  int listener;
  std::thread thread;
};
