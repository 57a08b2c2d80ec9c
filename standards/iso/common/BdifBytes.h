// The bytes of an interchange record, described once for reading, writing and measuring:
//
//   KResult SizeBytes(auto& io, auto& view) { return io(view.sizeX, view.sizeY); }
//
// A BdifReader fills the values. A BdifWriter is given constant ones, so that saving changes nothing; without
// memory it measures. Numbers are big-endian and as wide as their type; an enumeration or a boolean takes one
// byte. A value that doesn't fit its place is refused, not cut. What is read in another way than it is
// written has an overload of the describing function for each.

#pragma once

#include <cstring>

#include "core/object/KBuffer.h"
#include "core/object/KError.h"
#include "core/services/lists/KList.h"
#include "standards/iso/common/BdifTypes.h"

// ---- Places: a value, or something that stands for one ----

template <class T>
constexpr KInt32 BdifWidth(const T&) {
  return std::is_enum_v<T> || std::is_same_v<T, KBoolean> ? 1 : sizeof(T);
}
template <class T>
KUInt64 BdifGet(const T& value) {  // a negative one fits nowhere
  if constexpr (std::is_enum_v<T> || std::is_signed_v<T>)
    return KUInt64(KInt64(value));
  else
    return KUInt64(value);
}
template <class T>
void BdifSet(T& value, KUInt64 stored) {
  value = T(stored);
}
constexpr bool BdifFits(KUInt64 number, KInt32 bits) { return bits >= 64 || number >> bits == 0; }

template <class Get, class Set>
struct BdifPlace {  // for values that are stored in another form
  KInt32 width;
  Get get;
  Set set;

  friend KInt32 BdifWidth(const BdifPlace& place) { return place.width; }
  friend KUInt64 BdifGet(const BdifPlace& place) { return place.get(); }
  friend void BdifSet(BdifPlace& place, KUInt64 stored) { place.set(stored); }
};

inline constexpr KUInt64 bdifTooWide = ~KUInt64(0);

template <KInt32... bits>  // values that share whole bytes, from the highest bits on
auto BdifBits(auto&&... values) {
  const auto get = [&] {
    KUInt64 stored = 0;
    bool fits = true;
    ((fits = fits && BdifFits(BdifGet(values), bits), stored = stored << bits | BdifGet(values)), ...);
    return fits ? stored : bdifTooWide;
  };
  const auto set = [&](auto stored) {
    KInt32 rest = (0 + ... + bits);
    ((rest -= bits, BdifSet(values, stored >> rest & ((KUInt64(1) << bits) - 1))), ...);
  };
  return BdifPlace{(0 + ... + bits) / 8, get, set};
}

template <auto a, auto b>  // of two codes, each is stored as the other
auto BdifSwap(auto& value) {
  constexpr auto swap = [](KUInt64 code) {
    return code == KUInt64(a) ? KUInt64(b) : code == KUInt64(b) ? KUInt64(a) : code;
  };
  return BdifPlace{BdifWidth(value), [&] { return swap(BdifGet(value)); },
                   [&](auto stored) { BdifSet(value, swap(stored)); }};
}

template <KInt32 width>  // in fewer or more bytes than the value has
auto BdifIn(auto&& value) {
  return BdifPlace{width, [&] { return BdifGet(value); }, [&](auto stored) { BdifSet(value, stored); }};
}

// ---- Reading ----

struct BdifReader {
  const KUInt8 *at, *end;
  KUInt32 flags = 0;

  BdifReader(const void* pData, KSizeType size, KUInt32 f)
      : at(static_cast<const KUInt8*>(pData)), end(at + size), flags(f) {}

  bool IsLenient() const { return flags & BDIF_LENIENT_READ; }
  KSizeType Rest() const { return KSizeType(end - at); }

  KResult operator()(auto&&... values) {
    K_TRY(Need(KUInt64((0 + ... + BdifWidth(values)))));
    (BdifSet(values, Take(BdifWidth(values))), ...);
    return 0;
  }
  KResult Need(KUInt64 size) const { return size <= Rest() ? KResult(0) : KErrorReportW(keEndOfStream); }
  KUInt64 Take(KInt32 width) {
    KUInt64 number = 0;
    while (width-- > 0) number = number << 8 | *at++;
    return number;
  }

  // Plain bytes, as many as the caller has read or will write.
  KResult Data(KSizeType size, KRef<KBuffer>& data) {
    K_TRY(Need(size));
    K_TRY(KBufferCreate(size, data.Out()));
    if (size > 0) std::memcpy(data->ptr, at, size);
    at += size;
    return 0;
  }

  // What must hold behind a value that was read; a writer's values have been checked.
  KResult Require(bool isValid, const KWChar* message) const {
    return isValid ? KResult(0) : KErrorReportW(keFormat, message);
  }
  KResult Mend(bool isValid, auto& value, auto mended, const KWChar* message) const {  // in lenient reading
    if (!isValid && IsLenient()) value = mended;
    return Require(isValid || IsLenient(), message);
  }
  void Set(auto& value, auto read) const { value = read; }  // what follows from the bytes

  template <class Count, class T>  // begin with their count
  KResult Items(Count count, KListOf<T>& list, auto item) {
    K_TRY((*this)(count));
    K_TRY(Need(count));  // each takes a byte at least: no memory for what can't be there
    K_TRY(list.Reserve(KInt32(count)));
    for (; count > 0; count--) {
      T value;
      K_TRY(item(value));
      K_TRY(list.Add(value));
    }
    return 0;
  }

  template <class Length>  // begins with its length, which counts `others` bytes that don't belong to it
  KResult Part(Length length, KInt32 others, const KWChar* message, auto body) {
    K_TRY((*this)(length));
    const KInt64 rest = KInt64(length) - KInt64(sizeof length) - others;
    K_TRY(Require(rest >= 0, message));
    K_TRY(Need(KUInt64(rest)));
    BdifReader part(at, KSizeType(rest), flags);
    const KResult result = body(part);
    if (result == keEndOfStream) return Require(false, message);  // the bytes are there: the length is wrong
    K_TRY(result);
    at = part.end;
    return Require(part.at == part.end, message);
  }
};

// ---- Writing ----

struct BdifWriter {
  KUInt8* to = nullptr;  // NULL: only measures
  KUInt32 flags = 0;
  KSizeType size = 0;

  bool IsMeasuring() const { return !to; }
  bool IsLenient() const { return false; }
  KSizeType Rest() const { return 0; }  // to read

  KResult operator()(const auto&... values) {
    const bool fits = (BdifFits(BdifGet(values), BdifWidth(values) * 8) && ...);
    if (!fits) return KErrorReportW(keOverflow);
    (Put(BdifGet(values), BdifWidth(values)), ...);
    return 0;
  }
  void Put(KUInt64 number, KInt32 width) {
    for (; width-- > 0; size++)
      if (to) to[size] = KUInt8(number >> 8 * width);
  }

  KResult Data(KSizeType, const KRef<KBuffer>& data) { return Bytes(KBufferBytes(data)); }
  KResult Bytes(std::span<const KUInt8> bytes) {
    if (to && !bytes.empty()) std::memcpy(to + size, bytes.data(), bytes.size());
    size += bytes.size();
    return 0;
  }

  KResult Require(bool, const KWChar*) const { return 0; }
  KResult Mend(bool, const auto&, auto, const KWChar*) const { return 0; }
  void Set(const auto&, auto) const {}

  template <class Count, class T>
  KResult Items(Count, const KListOf<T>& list, auto item) {
    if (!BdifFits(KUInt64(list.count), sizeof(Count) * 8)) return KErrorReportW(keOverflow);
    K_TRY((*this)(Count(list.count)));
    for (const T& value : list) K_TRY(item(value));
    return 0;
  }

  template <class Length>
  KResult Part(Length, KInt32 others, const KWChar*, auto body) {
    const KSizeType start = size;
    K_TRY((*this)(Length()));
    K_TRY(body(*this));
    const KSizeType end = std::exchange(size, start), length = end - start + KSizeType(KInt64(others));
    if (length > std::numeric_limits<Length>::max()) return KErrorReportW(keOverflow);
    K_TRY((*this)(Length(length)));
    size = end;
    return 0;
  }
};
