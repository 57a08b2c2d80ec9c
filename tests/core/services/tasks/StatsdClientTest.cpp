#include "core/services/tasks/StatsdClient.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include "core/services/tasks/KTaskProcessor.h"
#include "tests/KTest.h"

// Gives a socket that receives at the port, 0 standing for a free one, which is told.
static int Listen(KUInt16* pPort) {
  const int server = socket(AF_INET, SOCK_DGRAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(*pPort);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t length = sizeof address;
  EXPECT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), length), 0);
  EXPECT_EQ(getsockname(server, reinterpret_cast<sockaddr*>(&address), &length), 0);
  *pPort = ntohs(address.sin_port);
  return server;
}

TEST(StatsdClientTest, NobodyNeedsToListen) {
  KUInt16 port = 0;
  close(Listen(&port));
  KRef<StatsdClient> client;
  K_OK(StatsdClientCreate("127.0.0.1", port, client.Out()));
  for (int i = 0; i < 3; i++) K_OK(StatsdClientSendTiming(client, "lost", i));
  const int server = Listen(&port);
  K_OK(StatsdClientSendTiming(client, "heard", 7));
  char line[64] = {};
  EXPECT_GT(recv(server, line, sizeof line - 1, MSG_DONTWAIT), 0);
  EXPECT_STREQ(line, "heard:7|ms");
  close(server);
}

TEST(StatsdClientTest, HearsOfNamedTasks) {
  KUInt16 port = 0;
  const int server = Listen(&port);
  KRef<StatsdClient> client;
  KRef<KTaskProcessor> processor;
  KRef<KTask> task;
  KRef<KAsyncOperation> operation;
  K_OK(StatsdClientCreate("127.0.0.1", port, client.Out()));
  K_OK(KTaskProcessorCreate(1, processor.Out()));
  K_OK(KTaskProcessorSetStatsdClient(processor, client));
  K_OK(KTaskCreate([](HKTask) { return KThreadSleep(20); }, -1, nullptr, task.Out()));
  K_OK(KTaskSetMetricsName(task, "match"));
  K_OK(KTaskProcessorStartAsync(processor, task, operation.Out()));
  K_OK(KAsyncOperationWait(operation));

  char line[64] = {};
  ASSERT_GT(recv(server, line, sizeof line - 1, 0), 0);
  close(server);
  int milliseconds = 0;
  char end = 0;
  EXPECT_EQ(std::sscanf(line, "match.response_time:%d|m%c", &milliseconds, &end), 2) << line;
  EXPECT_GE(milliseconds, 20);
  EXPECT_EQ(end, 's');
}
