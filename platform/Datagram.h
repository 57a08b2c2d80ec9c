// Datagrams to one receiver: each write to the file sends one. They may get lost.

#pragma once

#include "platform/File.h"

namespace platform {

Error OpenDatagrams(const char* host, std::uint16_t port, File** ppFile);

}  // namespace platform
