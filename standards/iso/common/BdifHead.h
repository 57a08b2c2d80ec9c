// What all records begin with: what they are, the version of their standard, and their length.

#pragma once

#include "core/object/KVersion.h"
#include "standards/iso/common/BdifBytes.h"

struct BdifHead {
  KUInt32 identifier;  // three letters and a 0
  const KWChar *otherIdentifier, *invalidVersion;
  const KWChar *tooShort, *beyondBuffer, *tooLong;  // said of the length; NULL: the error's own message
};

// What makes an object from memory: read(io) does. *pSize tells how far it came, also when it failed.
KResult BdifReadMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                       auto read) {
  BdifReader io(pBuffer, bufferSize, flags);
  const KResult result = read(io);
  if (pSize) *pSize = KSizeType(io.at - static_cast<const KUInt8*>(pBuffer));
  return result;
}

// The version has three digits. `blank` may stand for the first one when that is 0.
KResult BdifHeadBytes(BdifReader& io, const BdifHead& head, KAChar blank, KVersion& version);
KResult BdifHeadBytes(BdifWriter& io, const BdifHead& head, KAChar blank, const KVersion& version);

// What is left of a record that began at `pStart`. Afterwards, and after a failure, the reader stands where
// the body's reader came to.
KResult BdifReadBody(BdifReader& io, const BdifHead& head, const KUInt8* pStart, KUInt64 length, auto body) {
  const KUInt64 headSize = KUInt64(io.at - pStart);
  K_TRY(io.Require(length >= headSize, head.tooShort));
  if (length - headSize > io.Rest()) return KErrorReportW(keEndOfStream, head.beyondBuffer);
  BdifReader rest(io.at, KSizeType(length - headSize), io.flags);
  const KResult result = body(rest);
  io.at = rest.at;
  K_TRY(result);
  return io.Require(rest.Rest() == 0 || io.flags & bdifFirstGroupOnly, head.tooLong);
}
