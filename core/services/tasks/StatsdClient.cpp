#include "core/services/tasks/StatsdClient.h"

#include "core/object/KError.h"
#include "core/object/KType.h"
#include "platform/Datagram.h"

namespace {

constexpr KMethod constructors[] = {KMethodOf<StatsdClientCreate>(u"StatsdClientCreate")};

}  // namespace

K_OBJECT_TYPE(StatsdClient, KObject, .constructors = constructors)

StatsdClient::~StatsdClient() {
  if (datagrams) (void)platform::CloseFile(datagrams);
}

KResult StatsdClientCreate(const KText& host, KUInt16 port, HStatsdClient* phStatsdClient) {
  K_NOT_NULL(host);
  K_NOT_NULL(phStatsdClient);
  KRef<StatsdClient> client;
  K_TRY(KCreate(client.Out()));
  if (const auto error =
          platform::OpenDatagrams(std::string(KStringViewA(host)).c_str(), port, &client->datagrams))
    return KErrorReportWin32W(error, nullptr, nullptr, u"   at connect\r\n");
  *phStatsdClient = client.Detach();
  return 0;
}

KResult StatsdClientSendTiming(HStatsdClient hStatsdClient, const KText& name, KInt64 milliseconds) {
  K_NOT_NULL(hStatsdClient);
  K_NOT_NULL(name);
  if (!hStatsdClient->datagrams) return 0;
  const std::string line = std::string(KStringViewA(name)) + ":" + std::to_string(milliseconds) + "|ms";
  const auto send = [&] {
    std::size_t written;
    return platform::WriteFile(hStatsdClient->datagrams, line.data(), line.size(), &written);
  };
  if (send() != 0) (void)send();  // the first one may only have told that an earlier line was lost
  return 0;
}
