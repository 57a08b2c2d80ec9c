// The forms in which patron formats write what a record says. Each is described once for a CbeffReader and a
// BdifWriter, like the bytes of other records (BdifBytes.h).

#pragma once

#include "core/object/KProperty.h"
#include "standards/iso/common/BdifObject.h"
#include "standards/iso/containers/CbeffPatron.h"

struct CbeffReader {  // as BdifReader, from a stream of which nothing behind the record is read
  HKBinaryReader reader;
  KUInt32 flags;
  KInt32 level = 0;  // of the record in those that hold it

  KResult operator()(auto&&... values) {
    KUInt8 bytes[32];
    const KSizeType size = KSizeType((0 + ... + BdifWidth(values)));
    K_TRY(KBinaryReaderReadBytes(reader, bytes, size, true, nullptr));
    return BdifReader(bytes, size, flags)(values...);
  }
  KResult Data(KSizeType size, KRef<KBuffer>& data) {
    return KBinaryReaderReadNewBuffer(reader, size, true, data.Out());
  }
  KResult Rest(KRef<KBuffer>& data) {
    return KBinaryReaderReadNewBuffer(reader, K_MAX_BLOCK_SIZE, false, data.Out());
  }
};

template <class Io>
inline constexpr bool CbeffIsReading = !std::is_same_v<Io, BdifWriter>;

// What must hold behind a value that was read.
template <class Io>
KResult CbeffRequire(const Io&, bool isValid, KInt32 code, const KWChar* message) {
  return isValid || !CbeffIsReading<Io> ? KResult(0) : KErrorReportW(code, message);
}

// ---- Places ----

auto CbeffOption(auto& value) {  // one that may be missing; 0 is written then
  using T = typename std::remove_cvref_t<decltype(value)>::value_type;
  return BdifPlace{BdifWidth(T()), [&] { return value ? BdifGet(*value) : 0; },
                   [&](auto stored) { BdifSet(value, stored); }};
}
template <KInt32 width>
auto CbeffTypes(auto& value) {  // biometric types: the highest bit is one of them, no sign
  return BdifPlace{width, [&] { return KUInt64(KUInt32(value)); },
                   [&](auto stored) { BdifSet(value, stored); }};
}
auto CbeffLevel(auto& value) {  // 3 is written for processed data, and 4 read as well
  using enum CbeffProcessedLevel;
  return BdifPlace{1, [&] { return value == Processed ? 3 : BdifGet(value); },
                   [&](auto stored) { BdifSet(value, stored == 3 ? KUInt64(Processed) : stored); }};
}

// ---- Fields whose presence the bits of a mask tell ----

struct CbeffMask {
  KUInt32 bits = 0;

  // Each as field(io, bit, value, how), where how(io, value) does the bytes. Without a bit it has no place.
  KResult operator()(CbeffReader& io, KUInt32 bit, auto& value, auto how) const {
    return bits & bit ? how(io, value) : KResult(0);
  }
  KResult operator()(BdifWriter& io, KUInt32 bit, const auto& value, auto how) {
    return bit && CbeffIsPresent(value) ? Always(io, bit, value, how) : KResult(0);
  }
  KResult Always(CbeffReader& io, KUInt32 bit, auto& value, auto how) const {  // which writers do
    return (*this)(io, bit, value, how);
  }
  KResult Always(BdifWriter& io, KUInt32 bit, const auto& value, auto how) {
    bits |= bit;
    return how(io, value);
  }
};
template <KInt32 width>
KResult CbeffMasked(CbeffReader& io, auto fields) {
  CbeffMask mask;
  K_TRY(io(BdifIn<width>(mask.bits)));
  return fields(mask);
}
template <KInt32 width>
KResult CbeffMasked(BdifWriter& io, auto fields) {
  CbeffMask mask;
  const KSizeType start = io.size;
  io.Put(0, width);
  K_TRY(fields(mask));
  const KSizeType end = std::exchange(io.size, start);
  io.Put(mask.bits, width);
  io.size = end;
  return 0;
}

inline constexpr auto CbeffNumber = [](auto& io, auto& value) {
  if constexpr (requires { value.has_value(); })
    return io(CbeffOption(value));
  else
    return io(value);
};
inline constexpr auto CbeffTypesIn3 = [](auto& io, auto& value) { return io(CbeffTypes<3>(value)); };
inline constexpr auto CbeffLevelCode = [](auto& io, auto& value) { return io(CbeffLevel(value)); };

KResult CbeffFixedByte(auto& io, KUInt8 value, const KWChar* message) {
  KUInt8 saved = value;
  K_TRY(io(saved));
  return CbeffRequire(io, saved == value, keArgumentFormat, message);
}
inline constexpr auto CbeffHeaderVersion = [](auto& io, auto& value) {
  return CbeffFixedByte(io, value, u"Saved patron header version is invalid for given patron format");
};
inline constexpr auto CbeffOwnVersion = [](auto& io, auto& value) {
  return CbeffFixedByte(io, value, u"Saved Cbeff version is invalid for given patron format");
};

// ---- Texts and blocks ----

KResult CbeffTextOf(std::span<const KUInt8> bytes, KRef<KString>* pText);  // up to a zero, if there is one
std::span<const KUInt8> CbeffBytesOf(const KRef<KString>& text);

// Behind their length, which counts itself.
template <class Length>
struct CbeffBlockIn {
  KResult operator()(CbeffReader& io, KRef<KBuffer>& data) const {
    Length length;
    K_TRY(io(length));
    if (length < sizeof length)
      return KErrorReportW(keFailed, u"Total field length is less than the length field");
    const KResult result = io.Data(length - sizeof length, data);
    return result == keEndOfStream ? KErrorReportW(keEndOfStream,
                                                   u"Buffer length is greater than the bytes count remaining "
                                                   u"until the end of the stream")
                                   : result;
  }
  KResult operator()(BdifWriter& io, const KRef<KBuffer>& data) const {
    return io.Part(Length(), 0, nullptr, [&](BdifWriter& to) { return to.Data(0, data); });
  }
  KResult operator()(CbeffReader& io, KRef<KString>& text) const {
    KRef<KBuffer> data;
    K_TRY((*this)(io, data));
    return CbeffTextOf(KBufferBytes(data), &text);
  }
  KResult operator()(BdifWriter& io, const KRef<KString>& text) const {
    return io.Part(Length(), 0, nullptr, [&](BdifWriter& to) { return to.Bytes(CbeffBytesOf(text)); });
  }
};

// ---- Biometric types as earlier editions number them: on cards, and in records of the PIV programme ----

KResult CbeffTypeFromCode(KUInt32 code, CbeffBiometricType* pType);
KResult CbeffTypeToCode(CbeffBiometricType type, KUInt32* pCode);

// ---- Properties that a record got beside the declared ones ----

template <class T>  // NULL: it has none
KResult CbeffGetAdded(const CbeffRecord& record, const KWChar* name, KRef<T>* pValue) {
  KBoolean hasValue;
  T* hValue = nullptr;
  K_TRY(KObjectGetProperty(const_cast<HCbeffRecord>(&record), name, &hValue, &hasValue));
  *pValue->Out() = hValue;
  return 0;
}

// ---- Dates ----

struct CbeffDateForm {
  bool isBcd;  // two decimal digits in a byte
  bool hasTime = true;
  bool hasEnd = false;  // a "Z"
};

struct CbeffDateParts {
  KInt32 numbers[7];  // century, year in it, month, day, hour, minute, second
};
KResult CbeffDateToParts(KDateTime date, CbeffDateParts* pParts);
KResult CbeffDateFromParts(const CbeffDateParts& parts, KDateTime* pDate);

template <class Io>
KResult CbeffDate(Io& io, auto& date, const CbeffDateForm& form) {
  CbeffDateParts parts = {};
  if constexpr (!CbeffIsReading<Io>) K_TRY(CbeffDateToParts(date, &parts));
  for (KInt32 i = 0; i < (form.hasTime ? 7 : 4); i++) {
    KInt32& number = parts.numbers[i];
    K_TRY(io(BdifPlace{1, [&] { return KUInt64(form.isBcd ? number / 10 << 4 | number % 10 : number); },
                       [&](auto stored) {
                         const KInt32 tens = KInt32(stored >> 4), ones = KInt32(stored & 15);
                         number = !form.isBcd ? KInt32(stored) : tens > 9 || ones > 9 ? -1 : 10 * tens + ones;
                       }}));
  }
  KUInt8 end = 'Z';
  if (form.hasEnd) K_TRY(io(end));
  K_TRY(CbeffRequire(io, end == 'Z', keArgumentFormat,
                     u"Date is not valid. The end of date must contain ASCII character Z"));
  if constexpr (CbeffIsReading<Io>) return CbeffDateFromParts(parts, &date);
  return 0;
}

struct CbeffDateIn {  // of dates and periods that may be missing
  CbeffDateForm form;

  KResult operator()(auto& io, auto& value) const {
    using Io = std::remove_reference_t<decltype(io)>;
    if constexpr (CbeffIsReading<Io>) value.emplace();
    if constexpr (requires { value->from; }) {
      K_TRY(CbeffDate(io, value->from, form));
      return CbeffDate(io, value->to, form);
    } else {
      return CbeffDate(io, *value, form);
    }
  }
};
