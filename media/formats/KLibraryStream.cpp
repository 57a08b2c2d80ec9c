/*
 * Keeps the message of a failed library call across the jump, so that Report can still put it in
 * the error.
 */
#include "media/formats/KLibraryStream.h"

#include <cstdio>

#include "core/object/KError.h"

void KLibraryStream::Fail(const char* text) {
  // A longer message is cut to fit the array, and its end stays zero-terminated.
  std::snprintf(message, sizeof message, "%s", text);
  std::longjmp(place, 1);
}

KResult KLibraryStream::Report() const {
  return KErrorReportN(keExternal, message, nullptr, 0, nullptr, hasStreamFailed * kefKeepPrevious);
}
