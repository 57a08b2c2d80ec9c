#include "platform/SystemError.h"

#include <cerrno>
#include <cstring>

namespace platform {

namespace {

struct Translation {
  int number;
  Error error;
};

// The first row with an error gives its text.
constexpr Translation translations[] = {{ENOENT, FileNotFound},
                                        {ENOTDIR, PathNotFound},
                                        {EACCES, AccessDenied},
                                        {EPERM, AccessDenied},
                                        {EISDIR, AccessDenied},
                                        {EBADF, InvalidHandle},
                                        {ENOMEM, NotEnoughMemory},
                                        {EIO, ReadFault},
                                        {EBUSY, SharingViolation},
                                        {ETXTBSY, SharingViolation},
                                        {EWOULDBLOCK, SharingViolation},
                                        {EOPNOTSUPP, NotSupported},
                                        {EEXIST, FileExists},
                                        {EINVAL, InvalidParameter},
                                        {EPIPE, BrokenPipe},
                                        {ENOSPC, DiskFull},
                                        {EDQUOT, DiskFull},
                                        {ENAMETOOLONG, NameTooLong},
                                        {EFBIG, FileTooLarge},
                                        {EOVERFLOW, ArithmeticOverflow},
                                        {ETIMEDOUT, TimedOut},
                                        {ECANCELED, Canceled},
                                        {EMFILE, TooManyOpenFiles},
                                        {ENFILE, TooManyOpenFiles},
                                        {EXDEV, 17},
                                        {EROFS, WriteProtected},
                                        {ESPIPE, 25},
                                        {ENOSYS, 120},
                                        {EPERM, NotOwner},
                                        {EOVERFLOW, TooManyPosts},
                                        {ENOENT, ModuleNotFound},
                                        {ENOENT, ProcedureNotFound},
                                        {ENOEXEC, BadModuleFormat}};

bool IsSocketError(int number) {
  return (number >= ENOTSOCK && number <= EHOSTUNREACH) || number == EALREADY || number == EINPROGRESS;
}

}  // namespace

Error FromErrno(int number) {
  if (number == 0) return 0;
  for (const Translation& t : translations)
    if (t.number == number) return t.error;
  return (IsSocketError(number) ? SocketErrors : OtherErrors) + number;
}

Error LastError() { return FromErrno(errno); }

std::string ErrorText(Error error) {
  int number = error >= OtherErrors ? error - OtherErrors : error - SocketErrors;
  for (const Translation& t : translations)
    if (t.error == error) {
      number = t.number;
      break;
    }
  if (number <= 0) return "System error " + std::to_string(error);
  char buffer[256];
  return strerror_r(number, buffer, sizeof buffer);
}

}  // namespace platform
