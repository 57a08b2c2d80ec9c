// libpng over a KStream. libpng leaves a failed call by a jump: that jump ends in PngCalls, and what runs
// there must own nothing.

#pragma once

#include <png.h>

#include <csetjmp>

#include "core/services/streams/KStream.h"

class PngStream {
 public:
  explicit PngStream(HKStream stream) : hStream(stream) {}
  ~PngStream();
  PngStream(const PngStream&) = delete;
  PngStream& operator=(const PngStream&) = delete;

  KResult OpenForReading();
  KResult OpenForWriting();

  // Runs calls of libpng. A failed one ends them all and is reported.
  template <class Calls>
  KResult Run(Calls calls) {
    static_assert(std::is_trivially_destructible_v<Calls>);
    return Jumps(calls) ? Report() : KResult(0);
  }

  png_structp png = nullptr;
  png_infop info = nullptr;

 private:
  template <class Calls>
  bool Jumps(const Calls& calls) {
    if (setjmp(png_jmpbuf(png))) return true;
    calls();
    return false;
  }
  KResult Report() const;

  static void Read(png_structp png, png_bytep pData, std::size_t size);
  static void Write(png_structp png, png_bytep pData, std::size_t size);
  static void Flush(png_structp png);
  [[noreturn]] static void Fail(png_structp png, png_const_charp message);

  HKStream hStream;
  bool isReading = false;
  bool hasStreamFailed = false;  // its error is the thread's last one
  char message[128] = "";
};
