#include "media/formats/png/PngStream.h"

#include "core/object/KError.h"

PngStream::~PngStream() {
  if (isReading)
    png_destroy_read_struct(&png, &info, nullptr);
  else
    png_destroy_write_struct(&png, &info);
}

static void IgnoreWarning(png_structp, png_const_charp) {}

KResult PngStream::OpenForReading() {
  isReading = true;
  K_TRY(Run([this] {
    png = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, OnError, IgnoreWarning);
    info = png ? png_create_info_struct(png) : nullptr;
  }));
  if (!info) return KErrorReportW(keFailed);
  png_set_read_fn(png, this, Read);
  return 0;
}

KResult PngStream::OpenForWriting() {
  K_TRY(Run([this] {
    png = png_create_write_struct(PNG_LIBPNG_VER_STRING, this, OnError, IgnoreWarning);
    info = png ? png_create_info_struct(png) : nullptr;
  }));
  if (!info) return KErrorReportW(keFailed);
  png_set_write_fn(png, this, Write, Flush);
  return 0;
}

void PngStream::OnError(png_structp png, png_const_charp text) {
  static_cast<PngStream*>(png_get_error_ptr(png))->Fail(text);
}

void PngStream::Check(KResult result, const char* text) {
  if (result >= 0) return;
  hasStreamFailed = true;
  Fail(text);
}

static KResult ReadFully(HKStream hStream, KUInt8* pData, KSizeType size) {
  while (size > 0) {
    KSizeType sizeRead;
    K_TRY(hStream->Read(pData, size, &sizeRead));
    if (sizeRead == 0) return KErrorReportW(keEndOfStream);
    pData += sizeRead;
    size -= sizeRead;
  }
  return 0;
}

void PngStream::Read(png_structp png, png_bytep pData, std::size_t size) {
  const auto pStream = static_cast<PngStream*>(png_get_io_ptr(png));
  const KResult result = ReadFully(pStream->hStream, pData, size);
  pStream->Check(result, result == keEndOfStream ? "PNG file ends too early" : "KStream read failed");
}

void PngStream::Write(png_structp png, png_bytep pData, std::size_t size) {
  const auto pStream = static_cast<PngStream*>(png_get_io_ptr(png));
  pStream->Check(pStream->hStream->Write(pData, size), "KStream write failed");
}

void PngStream::Flush(png_structp png) {
  const auto pStream = static_cast<PngStream*>(png_get_io_ptr(png));
  pStream->Check(pStream->hStream->Flush(), "KStream flush failed");
}
