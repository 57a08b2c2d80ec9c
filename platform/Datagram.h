// Datagrams to one receiver: each write to the file sends one, and never waits. They may get lost; that
// nobody received one is told by a later write, which then sends nothing.

#pragma once

#include "platform/File.h"

namespace platform {

Error OpenDatagrams(const char* host, std::uint16_t port, File** ppFile);

}  // namespace platform
