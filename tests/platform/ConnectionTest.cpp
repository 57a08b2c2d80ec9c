#include "platform/Connection.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "platform/Thread.h"
#include "tests/platform/TcpServer.h"

namespace platform {
namespace {

using ConnectionPointer = std::unique_ptr<Connection, decltype(&CloseConnection)>;

ConnectionPointer Create() {
  Connection* connection = nullptr;
  EXPECT_EQ(CreateConnection(&connection), 0);
  return {connection, CloseConnection};
}

void WaitForEnd(int client) {
  char byte;
  while (recv(client, &byte, 1, 0) > 0) continue;
}

TEST(ConnectionTest, CarriesMoreThanOneSendTakes) {
  TcpServer echo([](int client) {
    char buffer[5000];
    for (ssize_t count; (count = recv(client, buffer, sizeof buffer, 0)) > 0;)
      TcpServer::Write(client, {buffer, std::size_t(count)});
  });
  const auto connection = Create();
  ASSERT_EQ(Connect(connection.get(), "localhost", echo.port, 5000), 0);
  std::string sent(3'000'000, 0), received(sent.size(), 0);
  for (std::size_t i = 0; i < sent.size(); i++) sent[i] = char(i * i >> 7);
  std::thread sender([&] { EXPECT_EQ(Send(connection.get(), sent.data(), sent.size(), -1), 0); });
  EXPECT_EQ(ReceiveAll(connection.get(), received.data(), received.size(), -1), 0);
  sender.join();
  EXPECT_TRUE(sent == received);
}

TEST(ConnectionTest, AnEndInTheMiddleIsAnError) {
  TcpServer server([](int client) { TcpServer::Write(client, "abc"); });
  const auto connection = Create();
  ASSERT_EQ(Connect(connection.get(), "127.0.0.1", server.port, -1), 0);
  char buffer[8];
  EXPECT_EQ(ReceiveAll(connection.get(), buffer, sizeof buffer, 5000), BrokenPipe);
  std::size_t count = 1;
  EXPECT_EQ(Receive(connection.get(), buffer, sizeof buffer, 5000, &count), 0);
  EXPECT_EQ(count, 0u);
}

TEST(ConnectionTest, ASilentServerEndsNoWaitButTheLimitDoes) {
  TcpServer server(WaitForEnd);
  const auto connection = Create();
  ASSERT_EQ(Connect(connection.get(), "127.0.0.1", server.port, -1), 0);
  char byte;
  std::size_t count;
  EXPECT_EQ(Receive(connection.get(), &byte, 1, 20, &count), TimedOut);
  EXPECT_EQ(Receive(connection.get(), &byte, 1, 0, &count), TimedOut);
}

TEST(ConnectionTest, AnotherThreadEndsAWait) {
  TcpServer server(WaitForEnd);
  const auto connection = Create();
  ASSERT_EQ(Connect(connection.get(), "127.0.0.1", server.port, -1), 0);
  std::thread other([&] {
    SleepFor(20);
    ShutDown(connection.get());
  });
  char byte;
  std::size_t count;
  EXPECT_EQ(Receive(connection.get(), &byte, 1, -1, &count), Canceled);
  other.join();
  EXPECT_EQ(Send(connection.get(), "x", 1, -1), Canceled);
}

TEST(ConnectionTest, NobodyThereIsAnError) {
  const auto connection = Create();
  char byte;
  std::size_t count;
  EXPECT_EQ(Receive(connection.get(), &byte, 1, -1, &count), InvalidHandle);
  std::uint16_t port;
  {
    port = TcpServer([](int) {}).port;
  }
  EXPECT_EQ(Connect(connection.get(), "127.0.0.1", port, 5000), SocketErrors + ECONNREFUSED);
  EXPECT_NE(Connect(connection.get(), "no-such-host.invalid", port, 5000), 0);
}

}  // namespace
}  // namespace platform
