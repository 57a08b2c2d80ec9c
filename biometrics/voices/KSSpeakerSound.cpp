/*
 * Reduces a recording to its band of speech at 8000 Hz. Init designs the band-pass for the input's
 * rate: an analogue low-pass is turned into a band-pass, then into a digital filter, and its roots
 * are paired into sections. KSGetSpeakerSound filters at the original rate and only then
 * interpolates, since frequencies above 4000 Hz would otherwise fold back into the band.
 */
#include "biometrics/voices/KSSpeakerSound.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

using Complex = std::complex<KDouble>;
using Roots = std::vector<Complex>;

constexpr KInt32 speakerRate = 8000;
constexpr KDouble stopBand = 60;  // decibels
constexpr KDouble lowEdge = 65;   // Hz: all from there on is as weak

struct Design {
  KInt32 sampleRate, order;
  KDouble highEdge;
};
// The band-pass has as many sections as the order says, so an order above maxSectionCount would
// overrun them. At 8000 Hz the edge stays below 4000, where the tangent in `warp` has its pole.
constexpr Design designs[] = {{8000, 6, 3980},  {11025, 6, 4000}, {16000, 6, 4000}, {22050, 6, 4000},
                              {32000, 6, 4000}, {44100, 5, 4000}, {48000, 5, 4000}};

// The zeros and poles of a low-pass filter of Chebyshev's second kind with the edge at 1.
void MakeLowPass(KInt32 order, Roots& zeros, Roots& poles) {
  const KDouble ripple = std::sqrt(std::pow(10, stopBand / 10) - 1), width = std::asinh(ripple) / order;
  for (KInt32 m = 1 - order; m < order; m += 2) {
    const KDouble angle = m * std::numbers::pi / (2 * order);
    // An odd order has its middle zero at infinity, so order 5 gives four zeros and five poles.
    // Init makes up for the missing one.
    if (m != 0) zeros.emplace_back(0, 1 / std::sin(angle));
    poles.push_back(-1. / Complex(std::sinh(width) * std::cos(angle), std::cosh(width) * std::sin(angle)));
  }
}

// The factor that brings the filter's response to 1 at this point. The roots come in conjugates or
// are real, so the imaginary part is only rounding.
KDouble GetGain(const Roots& zeros, const Roots& poles, KDouble at) {
  Complex gain = 1;
  for (const Complex& pole : poles) gain *= at - pole;
  for (const Complex& zero : zeros) gain /= at - zero;
  return gain.real();
}

// Moves the edge to both edges of the band.
void MakeBandPass(Roots& roots, KDouble low, KDouble high) {
  Roots moved;
  // Each root r becomes the two solutions of s * s - r * (high - low) * s + low * high = 0, which
  // doubles the order.
  for (const Complex& root : roots) {
    const Complex middle = root * (high - low) / 2., distance = std::sqrt(middle * middle - low * high);
    moved.insert(moved.end(), {middle + distance, middle - distance});
  }
  roots = std::move(moved);
}

// Each with its conjugate or, where there is none, with another real one.
std::vector<KSBandPass::Section> Pair(Roots roots) {
  std::vector<KSBandPass::Section> pairs;
  KDouble waiting = 0;
  bool isWaiting = false;
  // Roots of similar size thereby land in sections of the same index, as Init joins numerators and
  // denominators by position.
  std::ranges::sort(roots, {}, [](const Complex& root) { return std::abs(root); });
  for (const Complex& root : roots) {
    if (std::abs(root.imag()) > 1e-12) {
      // Its conjugate is skipped, as this one section stands for both.
      if (root.imag() > 0) pairs.push_back({1, -2 * root.real(), std::norm(root)});
    } else if (std::exchange(isWaiting, !isWaiting)) {
      // Real roots 1 and -1 give the section 1, 0, -1. The number of real roots has to be even, or
      // the last one is lost.
      pairs.push_back({1, -waiting - root.real(), waiting * root.real()});
    } else {
      waiting = root.real();
    }
  }
  return pairs;
}

}  // namespace

KResult KSBandPass::Init(KInt32 sampleRate) {
  const Design* const design = std::ranges::find(designs, sampleRate, &Design::sampleRate);
  if (design == std::end(designs))
    return KErrorReportW(keArgumentOutOfRange, u"Unsupported sampling frequency");
  Roots zeros, poles;
  MakeLowPass(design->order, zeros, poles);
  KDouble gain = GetGain(zeros, poles, 0);

  constexpr KDouble scale = 2;  // of frequencies, so that their tangents are those of the digital filter
  const auto warp = [&](KDouble frequency) {
    return scale * std::tan(std::numbers::pi * frequency / sampleRate);
  };
  const KDouble low = warp(lowEdge), high = warp(design->highEdge);
  const KSizeType missing = poles.size() - zeros.size();
  MakeBandPass(zeros, low, high);
  MakeBandPass(poles, low, high);
  // A zero at infinity splits in a band-pass: one part goes to 0 and the other stays at infinity.
  // The gain needs the first part, so it is added before.
  zeros.insert(zeros.end(), missing, 0);
  gain *= std::pow(high - low, KDouble(missing)) / GetGain(zeros, poles, scale);
  // Maps 0 to 1, which is 0 Hz, and infinity to -1, half the sampling rate. The latter can't go
  // through this formula and is appended afterwards.
  for (Roots* roots : {&zeros, &poles})
    for (Complex& root : *roots) root = (scale + root) / (scale - root);
  zeros.insert(zeros.end(), missing, -1);

  const std::vector<Section> numerators = Pair(zeros), denominators = Pair(poles);
  sectionCount = KInt32(denominators.size());
  for (KInt32 i = 0; i < sectionCount; i++) {
    const Section &n = numerators[KSizeType(i)], &d = denominators[KSizeType(i)];
    // The sections run in series, so the gain belongs in one of them only.
    const KDouble g = i == 0 ? gain : 1;
    sections[i] = {g, g * n.b1, g * n.b2, d.b1, d.b2};
  }
  return 0;
}

// Each section works in place on the output of the one before. The memories start at zero with
// each call, so a sound has to be filtered in one piece.
void KSBandPass::Filter(std::span<KDouble> samples) const {
  for (const Section& s : std::span(sections, KSizeType(sectionCount))) {
    KDouble memory1 = 0, memory2 = 0;
    for (KDouble& sample : samples) {
      const KDouble x = sample, y = s.b0 * x + memory1;
      memory1 = s.b1 * x - s.a1 * y + memory2;
      memory2 = s.b2 * x - s.a2 * y;
      sample = y;
    }
  }
}

// Four points make a curve between the two in the middle.
KResult KSGetSpeakerSound(KInt32 sampleRate, std::span<const KInt16> samples, KListOf<KSingle>* pSound) {
  KSBandPass filter;
  K_TRY(filter.Init(sampleRate));
  const KInt32 count = KInt32(samples.size());
  KListOf<KDouble> y;
  K_TRY(y.SetCount(count));
  std::ranges::transform(samples, y.begin(), [](KInt16 value) { return value / 32768.; });
  filter.Filter(y.Span());
  K_TRY(pSound->SetCount(KInt32(KInt64(count) * speakerRate / sampleRate)));
  for (KInt32 m = 0; m < pSound->count; m++) {
    const KDouble position = KDouble(m) * sampleRate / speakerRate;
    const KInt32 i0 = KInt32(position), i1 = KInt32(std::ceil(position));
    KSingle& value = (*pSound)[m];
    value = m < 2 ? KSingle(y[m]) : 0;
    // The curve needs a neighbour on each side, so values too near the end stay 0. At 8000 Hz that
    // is the last one.
    if (m < 2 || i1 + 1 >= count) continue;
    // A whole position makes i0 and i1 equal and t -0.5, and the curve then yields y[i0] itself.
    const KDouble t = position - i0 - 0.5, inner = y[i0] + y[i1], step = y[i1] - y[i0],
                  outer = y[i0 - 1] + y[i1 + 1], slope = y[i1 + 1] - y[i0 - 1];
    value = KSingle((slope / 6 - step / 2) * t * t * t + (outer - inner) / 4 * t * t +
                    (1.125 * step - slope / 24) * t + 0.5625 * inner - 0.0625 * outer);
  }
  return 0;
}
