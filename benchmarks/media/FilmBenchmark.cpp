// Reading the pictures of a film beside the ffmpeg program, which also takes them to RGB24 with all
// processors. The argument is the height of the pictures.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>

#include "media/capture/mediafoundation/MFFramework.h"
#include "media/image/KImage.h"
#include "platform/Thread.h"

namespace {

// Times the decoding of a generated H.264 film, once by running the ffmpeg program and once
// through the media framework. A Film writes its file when it is constructed and removes it when
// destroyed, so it has to outlive the loop that reads it. ReadAll opens the file from scratch on
// each call, and so its set-up is timed, as is the start of the ffmpeg process.
class Film {
 public:
  explicit Film(KInt64 height)
      : path(std::filesystem::temp_directory_path() /
             ("film" + std::to_string(platform::CurrentProcessId()) + ".mp4")) {
    // Multiplied before dividing, to stay exact: 360 gives 640x360 and 1080 gives 1920x1080.
    const std::string size = std::to_string(height * 16 / 9) + "x" + std::to_string(height);
    // 20 seconds at 25 pictures each make 500 pictures.
    Run("-f lavfi -i testsrc2=size=" + size + ":rate=25:duration=20 -c:v libx264 -preset veryfast " + path);
  }
  ~Film() { std::filesystem::remove(path); }

  static void Run(const std::string& arguments) {
    // Ends the whole program on failure, since without the film there is nothing to measure.
    if (std::system(("ffmpeg -v error -nostdin -y " + arguments).c_str()) != 0) std::abort();
  }

  // The process id in the name keeps two simultaneous runs from writing the same file.
  const std::string path;
};

KResult ReadAll(const std::string& path, KInt64* pCount) {
  KRef<KMediaFramework> framework;
  KRef<KMediaSource> source;
  KRef<KMediaReader> reader;
  K_TRY(MFFrameworkCreate(framework.Out()));
  K_TRY(KMediaFrameworkCreateFileSource(framework, path, 0, source.Out()));
  K_TRY(KMediaFrameworkCreateReader(framework, source, KMediaType::Video, 0, reader.Out()));
  K_TRY(KMediaReaderStart(reader));
  for (*pCount = 0;; ++*pCount) {
    KRef<KImage> image;
    K_TRY(KMediaReaderReadVideoSample(reader, nullptr, nullptr, image.Out()));
    // Success without an image marks the end of the film; errors have already left through K_TRY.
    if (!image) return 0;
  }
}

}  // namespace

static void ReadFilmWithFfmpeg(benchmark::State& state) {
  const Film film(state.range(0));
  for (auto _ : state) Film::Run("-i " + film.path + " -pix_fmt rgb24 -f rawvideo /dev/null");
}

static void ReadFilm(benchmark::State& state) {
  const Film film(state.range(0));
  KInt64 count = 0;
  for (auto _ : state)
    if (ReadAll(film.path, &count) < 0) state.SkipWithError("The film can't be read");
  // ReadAll starts counting from 0, so this is the count of the last run and not a total.
  state.counters["pictures"] = double(count);
}

// Real time, because ffmpeg works in another process, whose processor time isn't counted here.
BENCHMARK(ReadFilmWithFfmpeg)->Arg(360)->Arg(1080)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(ReadFilm)->Arg(360)->Arg(1080)->Unit(benchmark::kMillisecond)->UseRealTime();
