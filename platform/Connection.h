// Connections over TCP. Any thread may shut one down, also while it is being opened: what waits on it then
// ends with Canceled, and so does all that is asked of it later.
//
// Time-outs are in milliseconds; -1 waits without limit.

#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/SystemError.h"

namespace platform {

struct Connection {
  int socket = -1;
  int ended = -1;  // readable from the shut-down on
};

Error CreateConnection(Connection** ppConnection);  // to nobody yet
void CloseConnection(Connection* pConnection);      // once no other thread uses it

// Tries each address of the host, with the time-out for all of them. Looking up a name has the system's own.
Error Connect(Connection* pConnection, const char* host, std::uint16_t port, std::int32_t milliseconds);
Error Send(Connection* pConnection, const void* pData, std::size_t size, std::int32_t milliseconds);  // all

// Gives what has come, at least a byte; 0 when the other side has ended the connection.
Error Receive(Connection* pConnection, void* pBuffer, std::size_t size, std::int32_t milliseconds,
              std::size_t* pReceived);
// Gives exactly `size` bytes; a connection that ends before is BrokenPipe.
Error ReceiveAll(Connection* pConnection, void* pBuffer, std::size_t size, std::int32_t milliseconds);

void ShutDown(Connection* pConnection);

}  // namespace platform
