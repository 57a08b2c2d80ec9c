// libpng over a KStream.

#pragma once

#include <png.h>

#include "media/formats/KLibraryStream.h"

class PngStream final : public KLibraryStream {
 public:
  using KLibraryStream::KLibraryStream;
  ~PngStream();

  KResult OpenForReading();
  KResult OpenForWriting();

  png_structp png = nullptr;
  png_infop info = nullptr;

 private:
  static void Read(png_structp png, png_bytep pData, std::size_t size);
  static void Write(png_structp png, png_bytep pData, std::size_t size);
  static void Flush(png_structp png);
  [[noreturn]] static void OnError(png_structp png, png_const_charp message);
  void Check(KResult result, const char* message);

  bool isReading = false;
};
