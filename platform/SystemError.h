// Errors of the operating system, under the numbers that the core's table of result codes knows.

#pragma once

#include <cstdint>
#include <string>

namespace platform {

using Error = std::int32_t;  // 0 is success

enum : Error {
  FileNotFound = 2,
  PathNotFound = 3,
  TooManyOpenFiles = 4,
  AccessDenied = 5,
  InvalidHandle = 6,
  NotEnoughMemory = 8,
  WriteProtected = 19,
  ReadFault = 30,
  SharingViolation = 32,
  NotSupported = 50,
  FileExists = 80,
  InvalidParameter = 87,
  BrokenPipe = 109,
  DiskFull = 112,
  ModuleNotFound = 126,
  ProcedureNotFound = 127,
  BadModuleFormat = 193,
  NameTooLong = 206,
  FileTooLarge = 223,
  NotOwner = 288,
  TooManyPosts = 298,
  ArithmeticOverflow = 534,
  Canceled = 1223,
  TimedOut = 1460,
  SocketErrors = 11000,  // and the system's own number; none of these sums means anything else
  OtherErrors = 20000,   // and the system's own number
};

Error FromErrno(int number);
Error LastError();  // what the calling thread's last failed system call left behind
std::string ErrorText(Error error);

}  // namespace platform
