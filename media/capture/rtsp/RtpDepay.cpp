/*
 * Chooses a depayloader by the codec's name and hands each packet on to it. A caller creates one,
 * then gives it a packet with a buffer, or first without one to learn the length and then again.
 * The size of the pictures stays 0 until the depayloader has learned it. Two helpers serve the
 * depayloaders: one picks a value out of the format parameters, the other joins pieces in the
 * caller's buffer.
 */
#include "media/capture/rtsp/RtpDepay.h"

#include <algorithm>

#include "core/object/KError.h"
#include "core/object/KType.h"
#include "media/capture/rtsp/RtpH264Depay.h"
#include "media/capture/rtsp/RtpJpegDepay.h"

K_OBJECT_TYPE(RtpDepay, KObject, .upperName = u"RTP_Depay")

KResult RtpDepayCreate(const KText& decoder, const KText& params, HRtpDepay* phDepay) {
  K_ARGUMENT_AS(!KStringIsNullOrEmpty(decoder), u"hDecoder", keArgument, "is NULL or an empty string");
  K_NOT_NULL(phDepay);
  const std::string_view name = KStringViewA(decoder);
  if (name == "H264") {
    KRef<RtpH264Depay> depay;
    K_TRY(RtpH264DepayCreate(params, depay.Out()));
    *phDepay = depay.Detach();
  } else if (name == "JPEG") {
    KRef<RtpJpegDepay> depay;
    K_TRY(RtpJpegDepayCreate(params, depay.Out()));
    *phDepay = depay.Detach();
  } else {
    return KErrorReportW(keNotSupported, u"Stream format is currently not supported");
  }
  return 0;
}

KResult RtpDepayProcess(HRtpDepay hDepay, const void* pPacket, KSizeType packetSize, void* pDstBuffer,
                        KSizeType dstBufferSize, KSizeType* pDstBufferUsed) {
  // Zeroed before all else, because the H.264 depayloader returns without setting it when a packet
  // completes no unit.
  if (pDstBufferUsed) *pDstBufferUsed = 0;
  K_NOT_NULL(hDepay);
  K_NOT_NULL(pPacket);
  if (dstBufferSize > 0) K_NOT_NULL(pDstBuffer);
  K_NOT_NULL(pDstBufferUsed);
  return hDepay->Process({static_cast<const KUInt8*>(pPacket), packetSize},
                         {static_cast<KUInt8*>(pDstBuffer), dstBufferSize}, pDstBufferUsed);
}

KResult RtpDepayGetSize(HRtpDepay hDepay, KInt32* pWidth, KInt32* pHeight) {
  K_NOT_NULL(hDepay);
  K_NOT_NULL(pWidth);
  K_NOT_NULL(pHeight);
  *pWidth = hDepay->width;
  *pHeight = hDepay->height;
  return 0;
}

KResult RtpDepayGetCodecName(HRtpDepay hDepay, HKString* phName) {
  K_NOT_NULL(hDepay);
  K_NOT_NULL(phName);
  return KStringCreate(hDepay->CodecName(), phName);
}

KResult RtpGetFormatParameter(const KText& params, const KAChar* szParamName, HKString* phParam,
                              KBoolean* pResult) {
  K_NOT_NULL(szParamName);
  K_NOT_NULL(phParam);
  K_NOT_NULL(pResult);
  *pResult = false;
  const std::string_view text = KStringViewA(params);
  const KSizeType name = text.find(szParamName);
  if (!text.empty() && name == text.npos) return 0;
  // In "a=1;b=2" the name b is found at 4 and its equals sign at 5, so the value is what follows
  // up to the next semicolon or the end. Empty parameters give an empty string, but the result
  // stays false.
  const KSizeType equals = text.find('=', name);
  if (text.empty() || equals == text.npos) return KStringGetEmpty(phParam);
  const std::string_view rest = text.substr(equals + 1);
  K_TRY(KStringCreate(rest.substr(0, rest.find(';')), phParam));
  *pResult = true;
  return 0;
}

KResult RtpDeliver(std::span<const std::span<const KUInt8>> pieces, std::span<KUInt8> destination,
                   KSizeType* pUsed) {
  KSizeType length = 0;
  for (const auto& piece : pieces) length += piece.size();
  *pUsed = length;
  // The length is already told here, so a caller whose buffer turns out too small still learns how
  // much is needed.
  if (!destination.data()) return 0;
  const KSizeType dstBufferSize = destination.size();
  K_ARGUMENT(dstBufferSize >= length, dstBufferSize, keArgument, "is insufficient");
  KUInt8* p = destination.data();
  for (const auto& piece : pieces) p = std::ranges::copy(piece, p).out;
  return 0;
}
