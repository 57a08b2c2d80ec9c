// Sends measurements to a server that gathers them: one line of text in a datagram, "name:value|ms". Nobody
// waits for an answer, and lines may get lost: that is no failure.

#pragma once

#include "core/object/KObject.h"
#include "platform/File.h"

struct StatsdClient final : KObject {
  platform::File* datagrams = nullptr;  // NULL: nowhere

  ~StatsdClient() override;
};
using HStatsdClient = StatsdClient*;
K_DECLARE_TYPE(StatsdClient);

KResult StatsdClientCreate(const KText& host, KUInt16 port, HStatsdClient* phStatsdClient);
KResult StatsdClientSendTiming(HStatsdClient hStatsdClient, const KText& name, KInt64 milliseconds);
