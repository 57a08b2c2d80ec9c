/*
 * Builds, checks and describes the 32-bit sample format codes. KSampleFormatCreate checks each
 * part and packs it, and the functions that derive a related format unpack a code and send it
 * through there again, so they refuse what it refuses. KSampleFormatIsValid answers the same
 * question for a finished code, without an error report. Row and palette sizes share the rounding
 * in KSampleFormatCalcRowSize.
 */
#include "media/image/KSampleFormat.h"

#include <bit>

#include "core/base/KFormat.h"
#include "core/object/KType.h"

K_ENUM_TYPE(KExtraChannel)
K_ENUM_TYPE(KChannelFormat)
K_TYPE_GETTER(KSampleFormat, .kind = ktkBasic, .baseTypeOf = KUInt32TypeOf, .moduleOf = K_MODULE,
              .value = &KValueOperationsOf<KSampleFormat>, .abilities = ktaEquatable | ktaComparable)

bool KSampleFormatIsValid(KSampleFormat format) {
  // The fields of a code can hold more than is allowed, such as a channel width of 2^15 bits, so
  // each is tested by itself. The sample type is not judged. Code 0 fails because its channel
  // count is 0.
  const KExtraChannel extraChannel = KSampleFormatGetExtraChannel(format);
  const KInt32 channelCount = KSampleFormatGetChannelCount(format);
  const KChannelFormat channelFormat = KSampleFormatGetChannelFormat(format);
  const KInt32 bits = KSampleFormatGetBitsPerChannel(format);
  const bool isIndexed = KSampleFormatIsIndexed(format);
  // Channels narrower than a byte are accepted only for a single unsigned channel without a
  // palette.
  const KInt32 leastBits = channelFormat == KChannelFormat::FloatingPoint ? 32
                           : channelFormat == KChannelFormat::SignedInteger || channelCount > 1 || isIndexed
                               ? 8
                               : 1;
  return KEnumIsValid(extraChannel) && KEnumIsValid(channelFormat) && channelCount >= 1 &&
         (channelCount > 1 || extraChannel == KExtraChannel::None) && bits >= leastBits && bits <= 64 &&
         KSampleFormatGetBitsPerIndex(format) <= 8 &&
         (!KSampleFormatIsSeparated(format) || (!isIndexed && channelCount > 1));
}

// The checks run in a fixed order that decides which error is reported when several arguments are
// bad. The result pointer is tested last, and nothing is written unless all checks pass.
KResult KSampleFormatCreate(KInt32 sampleType, KExtraChannel extraChannel, KInt32 channelCount,
                            KChannelFormat channelFormat, KInt32 bitsPerChannel, KInt32 bitsPerIndex,
                            KBoolean separated, KSampleFormat* pValue) {
  K_VALID(sampleType >= 0 && sampleType <= 0xFF, sampleType);
  K_VALID_ENUM(extraChannel);
  K_ARGUMENT(channelCount >= 1, channelCount, keArgumentOutOfRange, "is less than one");
  // The count has four bits in the code, so 15 is the most it can hold.
  K_IN_RANGE(channelCount, 1, K_MAX_CHANNEL_COUNT);
  if (extraChannel != KExtraChannel::None && channelCount == 1)
    return KErrorReportW(keArgument,
                         u"Pixel format with extra channel and only one channel is not supported");
  K_VALID_ENUM(channelFormat);
  K_ARGUMENT(bitsPerChannel >= 1, bitsPerChannel, keArgumentOutOfRange, "is less than one");
  if (bitsPerChannel > 64)
    return KErrorReportW(keNotSupported, u"More than 64 bitsPerChannel are not supported");
  // Only the logarithm is stored, so other widths could not be read back.
  K_ARGUMENT(std::has_single_bit(KUInt32(bitsPerChannel)), bitsPerChannel, keArgument, "must be power of 2");
  if (channelCount > 1 && bitsPerChannel < 8)
    return KErrorReportW(keNotSupported,
                         u"Less than 8 bitsPerChannnel is not supported with channelCount greater than one");
  K_NOT_NEGATIVE(bitsPerIndex);
  K_IN_RANGE(bitsPerIndex, 0, 8);
  K_ARGUMENT(bitsPerIndex == 0 || std::has_single_bit(KUInt32(bitsPerIndex)), bitsPerIndex, keArgument,
             "must be power of 2");
  if (bitsPerIndex && bitsPerChannel < 8)
    return KErrorReportW(keNotSupported,
                         u"Less than 8 bitsPerChannnel is not supported with indexed sample format");
  if (channelFormat == KChannelFormat::FloatingPoint && bitsPerChannel < 32)
    return KErrorReportW(keNotSupported,
                         u"Less than 32 bitsPerChannnel are not supported for floating-point channels");
  if (channelFormat == KChannelFormat::SignedInteger && bitsPerChannel < 8)
    return KErrorReportW(keNotSupported,
                         u"Less than 8 bitsPerChannnel are not supported for signed integer channels");
  if (separated && bitsPerIndex)
    return KErrorReportW(keArgument, u"Separated indexed pixel format is not supported");
  if (separated && channelCount == 1)
    return KErrorReportW(keArgument, u"Separated pixel format with only one channel is not supported");
  K_NOT_NULL(pValue);
  // Sample type 1 with three unsigned channels of 8 bits gives 0x00303001, the upper 3 being log2
  // of 8. With 4 bits per index, bit_width gives 3 and the code becomes 0x03303001; the getter
  // turns that back into 1 << 2 = 4. An index width of 0 stays 0, which marks a format without a
  // palette. The bool cast keeps any non-zero flag within bit 28.
  pValue->code = KUInt32(sampleType) | KUInt32(extraChannel) << 8 | KUInt32(channelCount) << 12 |
                 KUInt32(channelFormat) << 16 | KUInt32(std::countr_zero(KUInt32(bitsPerChannel))) << 20 |
                 KUInt32(std::bit_width(KUInt32(bitsPerIndex))) << 24 | KUInt32(bool(separated)) << 28;
  return 0;
}

// Keeps all parts but the index width and the separation. An invalid code is therefore reported as
// an error and not passed on.
static KResult GetVariant(KSampleFormat format, KInt32 bitsPerIndex, bool separated, KSampleFormat* pValue) {
  return KSampleFormatCreate(KSampleFormatGetSampleType(format), KSampleFormatGetExtraChannel(format),
                             KSampleFormatGetChannelCount(format), KSampleFormatGetChannelFormat(format),
                             KSampleFormatGetBitsPerChannel(format), bitsPerIndex, separated, pValue);
}

// The separated bit is cleared as well, so a format with a plane for each channel comes back with
// all of them in one plane.
KResult KSampleFormatGetUnindexedFormat(KSampleFormat format, KSampleFormat* pValue) {
  return GetVariant(format, 0, false, pValue);
}

KResult KSampleFormatGetUnseparatedFormat(KSampleFormat format, KSampleFormat* pValue) {
  return GetVariant(format, KSampleFormatGetBitsPerIndex(format), false, pValue);
}

KResult KSampleFormatGetSeparatedFormat(KSampleFormat format, KSampleFormat* pValue) {
  // Indexed and one-channel formats cannot be separated; asking for it would make the creation
  // fail. They come back unseparated, without an error.
  const bool canSeparate = !KSampleFormatIsIndexed(format) && KSampleFormatGetChannelCount(format) > 1;
  return GetVariant(format, KSampleFormatGetBitsPerIndex(format), canSeparate, pValue);
}

// Rounds the bits of a row up to whole alignment units. Five samples of 24 bits with alignment 4
// take 120 bits, so 4 units of 32 bits and 16 bytes. A length of 0 gives 0.
KResult KSampleFormatCalcRowSize(KUInt32 bitsPerSample, KUInt32 length, KUInt32 alignment,
                                 KSizeType* pValue) {
  K_ARGUMENT(bitsPerSample, bitsPerSample, keArgument, "is zero");
  K_ARGUMENT(alignment, alignment, keArgument, "is zero");
  K_NOT_NULL(pValue);
  const KUInt64 unitBits = 8 * KUInt64(alignment), bits = KUInt64(bitsPerSample) * length;
  // Keeps the padded bit count within 32 bits. The unit is tested first because the subtraction in
  // the second test would wrap for a larger one.
  if (unitBits > K_UINT_MAX || bits > K_UINT_MAX + 1ull - unitBits) return KErrorReportW(keOverflow);
  *pValue = alignment * ((bits + unitBits - 1) / unitBits);
  return 0;
}

// The size is that of a row in one plane: indexed pixels count by their index, separated ones by a
// single channel.
KResult KSampleFormatGetRowSize(KSampleFormat format, KUInt32 length, KUInt32 alignment, KSizeType* pValue) {
  return KSampleFormatCalcRowSize(KUInt32(KSampleFormatGetBitsPerPlanePixel(format)), length, alignment,
                                  pValue);
}

// Palette entries are whole colours packed without padding, so 16 entries of three 8-bit channels
// take 48 bytes. A format without a palette accepts only length 0.
KResult KSampleFormatGetPaletteSize(KSampleFormat format, KInt32 length, KSizeType* pValue) {
  K_NOT_NEGATIVE(length);
  K_NOT_NULL(pValue);
  if (KSampleFormatIsIndexed(format)) {
    const KInt32 bits = KSampleFormatGetChannelCount(format) * KSampleFormatGetBitsPerChannel(format);
    return KSampleFormatCalcRowSize(KUInt32(bits), KUInt32(length), 1, pValue);
  }
  if (length) return KErrorReportW(keArgument, u"length is not zero");
  *pValue = 0;
  return 0;
}

KResult KSampleFormatGetChannelType(KSampleFormat format, HKType* phType) {
  static constexpr KTypeOfProc types[][4] = {// by channel format and width
                                             {KUInt8TypeOf, KUInt16TypeOf, KUInt32TypeOf, KUInt64TypeOf},
                                             {KInt8TypeOf, KInt16TypeOf, KInt32TypeOf, KInt64TypeOf},
                                             {nullptr, nullptr, KSingleTypeOf, KDoubleTypeOf}};
  // Has to come before the table is used: it keeps both subscripts in range and rules out the
  // empty places for floating-point channels under 32 bits.
  if (!KSampleFormatIsValid(format))
    return KErrorReportW(keArgument, u"One of sampleFormat elements is invalid", u"sampleFormat");
  // Log2 of the bytes: channels of 1 to 8 bits use column 0, those of 64 bits column 3.
  const int width = std::countr_zero(KUInt32(KSampleFormatGetBytesPerChannel(format)));
  return types[KInt32(KSampleFormatGetChannelFormat(format))][width](phType);
}

KResult KSampleFormatToString(KSampleFormat format, const KText& name, HKString* phString) {
  K_NOT_NULL(phString);
  if (!format) return KStringCreateW(u"Undefined", -1, phString);
  // The name is needed even for sample type 0, whose text does not contain it; otherwise the code
  // is written in hexadecimal.
  if (KStringIsNullOrEmpty(name)) return KStringFormatW(phString, u"0x{UI:H8}", format.code);
  const auto extraChannel = KUInt32(KSampleFormatGetExtraChannel(format));
  const auto channelFormat = KUInt32(KSampleFormatGetChannelFormat(format));
  // The code has not been validated, so unknown values become question marks and do not index past
  // the lists.
  const char* szExtra = extraChannel < 3 ? std::array{"", "A", "PA"}[extraChannel] : "?";
  const char letter = channelFormat < 3 ? "USF"[channelFormat] : '?';
  const KInt32 bits = KSampleFormatGetBitsPerChannel(format);
  const std::string index =
      KSampleFormatIsIndexed(format) ? "Indexed" + std::to_string(KSampleFormatGetBitsPerIndex(format)) : "";
  if (KSampleFormatGetSampleType(format))
    return KStringFormatW(phString, u"{NS}{S}{I}{C}{S}", HKString(name), szExtra, bits, letter, index);
  // Sample type 0 is described by its channel count, as in 3Channel8U.
  return KStringFormatW(phString, u"{I}Channel{S}{I}{C}{S}", KSampleFormatGetChannelCount(format), szExtra,
                        bits, letter, index);
}
