#include "media/formats/jpeg2000/Jpeg2KCodec.h"

#include <cstdio>
#include <cstring>

#include "core/object/KError.h"
#include "media/formats/jpeg2000/Jpeg2KLimits.h"

namespace {

class Codec {
 public:
  explicit Codec(opj_codec_t* pCodec) : codec(pCodec, opj_destroy_codec) {
    if (codec) opj_set_error_handler(codec.get(), KeepMessage, this);
  }
  Codec(const Codec&) = delete;
  Codec& operator=(const Codec&) = delete;

  operator opj_codec_t*() const { return codec.get(); }
  KResult Report(KInt32 code, const char* usualMessage) const {
    return message[0] ? KErrorReportN(code, message) : KErrorReportN(keFailed, usualMessage);
  }

 private:
  static void KeepMessage(const char* text, void* pCodec) {  // the first one is the cause of all others
    auto& message = static_cast<Codec*>(pCodec)->message;
    if (!message[0]) std::snprintf(message, sizeof message, "%.*s", int(std::strcspn(text, "\n")), text);
  }

  std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)> codec;
  char message[200] = "";  // no exception may go through OpenJPEG, and memory may be out
};

using Stream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;

OPJ_SIZE_T Read(void* pBytes, OPJ_SIZE_T size, void* pStream) {
  constexpr OPJ_SIZE_T end = OPJ_SIZE_T(-1);
  KSizeType sizeRead;
  return static_cast<HKStream>(pStream)->Read(pBytes, size, &sizeRead) < 0 || sizeRead == 0 ? end : sizeRead;
}

OPJ_SIZE_T Write(void* pBytes, OPJ_SIZE_T size, void* pStream) {
  return static_cast<HKStream>(pStream)->Write(pBytes, size) < 0 ? OPJ_SIZE_T(-1) : size;
}

OPJ_OFF_T Skip(OPJ_OFF_T size, void* pStream) {
  return static_cast<HKStream>(pStream)->Seek(size, KSeekOrigin::Current) < 0 ? -1 : size;
}

OPJ_BOOL Seek(OPJ_OFF_T position, void* pStream) {
  return static_cast<HKStream>(pStream)->SetPosition(position) >= 0;
}

Stream Open(HKStream hStream, bool isInput) {
  Stream stream(opj_stream_default_create(isInput), opj_stream_destroy);
  if (!stream) return stream;
  KInt64 length = 0;
  (void)hStream->GetLength(&length);
  opj_stream_set_user_data(stream.get(), hStream, nullptr);
  opj_stream_set_user_data_length(stream.get(), length);
  opj_stream_set_read_function(stream.get(), Read);
  opj_stream_set_write_function(stream.get(), Write);
  opj_stream_set_skip_function(stream.get(), Skip);
  opj_stream_set_seek_function(stream.get(), Seek);
  return stream;
}

}  // namespace

KResult Jpeg2KDecode(std::span<const KUInt8> codeStream, Jpeg2KComponents* pComponents) {
  K_TRY(Jpeg2KCheckLimits(codeStream));
  KRef<KMemoryStream> memory;
  K_TRY(KMemoryStreamCreateFromMemory(const_cast<KUInt8*>(codeStream.data()), codeStream.size(),
                                      KFileAccess::Read, false, memory.Out()));
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  const Codec codec(opj_create_decompress(OPJ_CODEC_J2K));
  if (!codec || !opj_setup_decoder(codec, &parameters))
    return codec.Report(keFailed, "Could not initialize JPEG 2000 decoder");
  const Stream stream = Open(memory, true);
  if (!stream) return KErrorReportW(keFailed, u"Could not open JPEG 2000 code stream");
  opj_image_t* pImage = nullptr;
  const bool isRead = opj_read_header(stream.get(), codec, &pImage);
  pComponents->reset(pImage);
  return isRead && opj_decode(codec, stream.get(), pImage) && opj_end_decompress(codec, stream.get())
             ? KResult(0)
             : codec.Report(keFormat, "Could not decode JPEG 2000 code stream");
}

KResult Jpeg2KEncode(opj_cparameters_t& parameters, opj_image_t* pComponents, HKMemoryStream hCodeStream) {
  const Codec codec(opj_create_compress(OPJ_CODEC_J2K));
  const Stream stream = Open(hCodeStream, false);
  return codec && stream && opj_setup_encoder(codec, &parameters, pComponents) &&
                 opj_start_compress(codec, pComponents, stream.get()) && opj_encode(codec, stream.get()) &&
                 opj_end_compress(codec, stream.get())
             ? KResult(0)
             : codec.Report(keFailed, "Could not encode JPEG 2000 code stream");
}
