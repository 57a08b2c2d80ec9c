// Lines of text from a file, beside the standard library's.

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <fstream>
#include <string>

#include "core/services/streams/KFileStream.h"
#include "core/services/text/KStreamReader.h"

namespace {

// Times reading a text file line by line, once with getline and once with the stream reader. Both
// benchmarks read the file that Path writes when first called, and open it anew in every turn.
// Each counts its lines against this number, so a reader that loses or splits lines fails instead
// of looking fast.
constexpr KInt64 lineCount = 100000;

const std::string& Path() {  // of a file whose lines have 1 to 120 characters
  static const std::string path = [] {
    const char* folder = std::getenv("TMPDIR");
    // The process number keeps programs that run at the same time from writing to one file.
    std::string name = (folder ? folder : "/tmp") + std::string("/k-lines-") + std::to_string(getpid());
    std::ofstream file(name);
    // The lengths jump about: 1, 38, 75, 112, 29 and so on. As 37 and 120 have no common factor,
    // each length comes once in every 120 lines.
    for (KInt64 i = 0; i < lineCount; i++) file << std::string(KSizeType(1 + i * 37 % 120), 'x') << '\n';
    std::atexit([] { unlink(Path().c_str()); });
    return name;
  }();
  return path;
}

void ReadLinesWithGetline(benchmark::State& state) {
  for (auto _ : state) {
    std::ifstream file(Path());
    std::string line;
    KInt64 count = 0;
    while (std::getline(file, line)) count++;
    if (count != lineCount) return state.SkipWithError("lines are missing");
  }
  state.SetItemsProcessed(state.iterations() * lineCount);
}
BENCHMARK(ReadLinesWithGetline)->Unit(benchmark::kMillisecond);

void ReadLinesWithStreamReader(benchmark::State& state) {
  for (auto _ : state) {
    KRef<KFileStream> stream;
    KRef<KStreamReader> reader;
    if (KFileStreamCreate(Path(), KFileMode::Open, stream.Out()) < 0 ||
        KStreamReaderCreate(stream, reader.Out()) < 0)
      return state.SkipWithError("no file");
    KInt64 count = 0;
    // An empty reference marks the end of the text and a negative result an error. Both end the
    // loop, and the count below exposes an error that came too early.
    for (KRef<KString> line; KTextReaderReadLine(reader, line.Out()) >= 0 && line;) count++;
    if (count != lineCount) return state.SkipWithError("lines are missing");
  }
  state.SetItemsProcessed(state.iterations() * lineCount);
}
BENCHMARK(ReadLinesWithStreamReader)->Unit(benchmark::kMillisecond);

}  // namespace
