// Cursors over the bytes of stored templates, which are little-endian.

#pragma once

#include <bit>
#include <cstring>
#include <span>
#include <utility>

#include "core/base/KResult.h"

static_assert(std::endian::native == std::endian::little);

template <class T>
T KFBytesAt(const KUInt8* p) {
  T value;
  std::memcpy(&value, p, sizeof value);
  return value;
}

struct KFByteWriter {  // whoever writes has computed the size
  KUInt8* at;

  template <class T>
  void Put(std::type_identity_t<T> value) {
    std::memcpy(at, &value, sizeof value);
    at += sizeof value;
  }
  void Put(std::span<const KUInt8> bytes) { at = std::copy(bytes.begin(), bytes.end(), at); }
};

struct KFByteReader {  // whoever reads asks for the room first
  const KUInt8 *at, *end;

  KResult Need(KInt64 size, const KWChar* message, KInt32 code = keFormat) const {
    return end - at >= size ? KResult(0) : KErrorReportW(code, message);
  }
  template <class T>
  T Get() {
    const T value = KFBytesAt<T>(at);
    at += sizeof value;
    return value;
  }
  const KUInt8* Take(KInt64 size) { return std::exchange(at, at + size); }
};
