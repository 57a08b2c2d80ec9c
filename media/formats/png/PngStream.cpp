#include "media/formats/png/PngStream.h"

#include <cstdio>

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
  png = png_create_read_struct(PNG_LIBPNG_VER_STRING, this, Fail, IgnoreWarning);
  info = png ? png_create_info_struct(png) : nullptr;
  if (!info) return KErrorReportW(keFailed);
  png_set_read_fn(png, this, Read);
  return 0;
}

KResult PngStream::OpenForWriting() {
  png = png_create_write_struct(PNG_LIBPNG_VER_STRING, this, Fail, IgnoreWarning);
  info = png ? png_create_info_struct(png) : nullptr;
  if (!info) return KErrorReportW(keFailed);
  png_set_write_fn(png, this, Write, Flush);
  return 0;
}

KResult PngStream::Report() const {
  return KErrorReportN(keExternal, message, nullptr, 0, nullptr, hasStreamFailed * kefKeepPrevious);
}

void PngStream::Fail(png_structp png, png_const_charp text) {
  const auto pStream = static_cast<PngStream*>(png_get_error_ptr(png));
  std::snprintf(pStream->message, sizeof pStream->message, "%s", text);
  png_longjmp(png, 1);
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
  if (result >= 0) return;
  pStream->hasStreamFailed = true;
  png_error(png, result == keEndOfStream ? "PNG file ends too early" : "KStream read failed");
}

void PngStream::Write(png_structp png, png_bytep pData, std::size_t size) {
  const auto pStream = static_cast<PngStream*>(png_get_io_ptr(png));
  if (pStream->hStream->Write(pData, size) >= 0) return;
  pStream->hasStreamFailed = true;
  png_error(png, "KStream write failed");
}

void PngStream::Flush(png_structp png) {
  const auto pStream = static_cast<PngStream*>(png_get_io_ptr(png));
  if (pStream->hStream->Flush() >= 0) return;
  pStream->hasStreamFailed = true;
  png_error(png, "KStream flush failed");
}
