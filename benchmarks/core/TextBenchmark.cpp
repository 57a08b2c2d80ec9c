// Numbers and messages as text, beside the standard library's counterpart.

#include <benchmark/benchmark.h>

#include <charconv>
#include <random>

#include "core/base/KFloatText.h"
#include "core/base/KFormat.h"

// Times two jobs in this library and in the standard one: a double to text and back, and a message
// with a number, a string and a fraction. Both double benchmarks draw on the same 1024 values,
// since the generator starts from a fixed seed. A digitCount above 0 rounds each value to that
// many significant digits by way of text, which makes the texts shorter.
static std::vector<double> Doubles(int digitCount) {  // 0: with all their bits
  std::mt19937_64 random(1);
  std::vector<double> values(1024);
  for (double& value : values) {
    value = std::uniform_real_distribution<>(-1000, 1000)(random);
    if (digitCount) {
      char text[32];
      *std::to_chars(text, std::end(text), value, std::chars_format::general, digitCount).ptr = 0;
      // strtod needs the zero that was put at the end pointer, as to_chars writes none. With 6
      // digits, 123.456789 becomes 123.457.
      value = std::strtod(text, nullptr);
    }
  }
  return values;
}

static void DoubleThroughCharconv(benchmark::State& state) {
  const auto values = Doubles(int(state.range(0)));
  for (std::size_t i = 0; auto _ : state) {
    char text[32];
    // Without a precision, to_chars writes the shortest text that reads back as the same double.
    // The index wraps round, so the values repeat after 1024 iterations.
    const auto end = std::to_chars(text, std::end(text), values[i++ % values.size()]).ptr;
    double value;
    benchmark::DoNotOptimize(std::from_chars(text, end, value).ec);
    benchmark::DoNotOptimize(value);
  }
}
BENCHMARK(DoubleThroughCharconv)->Arg(6)->Arg(15)->Arg(0);

static void DoubleThroughKDouble(benchmark::State& state) {
  const auto values = Doubles(int(state.range(0)));
  for (std::size_t i = 0; auto _ : state) {
    KWChar text[32];
    // The returned length goes straight into the parser, as the end pointer does in the charconv
    // version.
    const KInt32 length = KDoubleToStringW(values[i++ % values.size()], nullptr, text, 32);
    KDouble value;
    benchmark::DoNotOptimize(KDoubleParseW(text, length, nullptr, &value).code);
    benchmark::DoNotOptimize(value);
  }
}
BENCHMARK(DoubleThroughKDouble)->Arg(6)->Arg(15)->Arg(0);

static void FormatWithSnprintf(benchmark::State& state) {
  const std::string name = "thumb";
  for (int i = 0; auto _ : state) {
    char text[100];
    i++;
    const int length = std::snprintf(text, sizeof text, "%d %s %g", i, name.c_str(), i * 0.25);
    // A string object is built because the placeholder version also ends with one.
    benchmark::DoNotOptimize(std::string(text, std::size_t(length)));
  }
}
BENCHMARK(FormatWithSnprintf);

static void FormatWithPlaceholders(benchmark::State& state) {
  KRef<KString> name;
  if (KStringCreateW(u"thumb", -1, name.Out()) < 0) return;
  for (int i = 0; auto _ : state) {
    // Declared inside the loop, so that releasing the string is timed too.
    KRef<KString> text;
    i++;
    benchmark::DoNotOptimize(KStringFormatW(text.Out(), u"{I} {NS} {D}", i, name, i * 0.25).code);
    benchmark::DoNotOptimize(text);
  }
}
BENCHMARK(FormatWithPlaceholders);
