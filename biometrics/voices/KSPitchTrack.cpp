#include "biometrics/voices/KSPitchTrack.h"

#include <algorithm>
#include <cmath>

#include "biometrics/voices/KSPitchCandidates.h"
#include "biometrics/voices/KSSpacing.h"

namespace {

// One of the bells that together tell how common a loudness and a clarity of the pitch are.
struct Component {
  KSingle constant, mean[2], matrix[4], offset[2];

  KSingle Get(KSingle power, KSingle clarity) const {
    return (matrix[0] * power + matrix[1] * clarity - offset[0]) * (power - mean[0]) +
           (matrix[2] * power + matrix[3] * clarity - offset[1]) * (clarity - mean[1]) + constant;
  }
};

// Both were learnt from speech whose voiced frames are known.
constexpr Component unvoiced[] = {
    {2.6154096f, 0.2220388f, 0.4067706f, -37.017982f, 6.9592f, 6.9592f, -29.301f, -5.38863f, -10.37364f},
    {3.6083188f, 0.04567656f, 0.4016914f, -539.7123f, 9.810691f, 9.810691f, -14.78943f, -20.71133f,
     -5.492668f},
    {2.1833365f, 0.8415278f, 0.3192158f, -4.13369f, 2.319942f, 2.319942f, -66.57187f, -2.73805f, -19.2985f},
    {3.268618f, 0.2194808f, 0.1910079f, -33.108074f, 42.880707f, 42.8807f, -367.05435f, 0.923967f,
     -60.698788f},
    {-0.516322f, 1.6347f, 0.5819833f, -0.454064f, 0.56904f, 0.56904f, -87.90568f, -0.411086f, -50.22943f},
    {-0.28137f, 1.181519f, 0.6996485f, -0.912984f, -0.02941f, -0.029409f, -8.835188f, -1.099284f, -6.21627f},
};
constexpr Component voiced[] = {
    {1.5499268f, 1.208656f, 0.3365564f, -8.348173f, 5.4392424f, 5.439242f, -113.957184f, -8.259458f,
     -31.778847f},
    {0.8771478f, 1.216643f, 0.59719f, -1.742437f, 0.9303964f, 0.930396f, -19.12405f, -1.564298f, -10.28876f},
    {-1.0376011f, 4.08585f, 1.240948f, -0.20012f, -0.060306f, -0.060306f, -4.569507f, -0.892498f, -5.91692f},
    {-2.7389796f, 8.322102f, 1.349939f, -0.035534f, -0.04007f, -0.04007f, -6.303592f, -0.34981f, -8.842936f},
    {0.11028541f, 1.734108f, 1.168643f, -0.9472129f, -0.6708492f, -0.6708492f, -4.983856f, -2.42655f,
     -6.987673f},
    {0.7509992f, 0.5107205f, 0.940308f, -8.396768f, 0.354551f, 0.3545509f, -3.8337207f, -3.95501f, -3.4238f},
};

KDouble GetLogLikelihood(const Component (&mixture)[6], KSingle power, KSingle clarity) {
  KSingle values[6];
  std::ranges::transform(mixture, values, [&](const Component& c) { return c.Get(power, clarity); });
  const KSingle most = *std::ranges::max_element(values);
  KDouble sum = 0;
  for (const KSingle value : values) sum += std::exp(KDouble(value) - most);
  return std::log(sum) + most;
}

KSingle GetVoicing(const KSPitchCandidates& frame) {
  const KSingle power = frame.power * 1e-6f;
  const KSingle clarity =
      KSingle((frame.amplitudes[0] + frame.amplitudes[1] + frame.amplitudes[2]) / power / 1e9);
  return KSingle(
      1 /
      (std::exp(GetLogLikelihood(unvoiced, power, clarity) - GetLogLikelihood(voiced, power, clarity)) + 1));
}

// The usual pitch where the sound begins, of the frames that are surely voiced; 0: none is voiced at all.
KResult GetUsualPitch(const KListOf<KSPitchCandidates>& frames, const KListOf<KSPitchFrame>& track,
                      KSingle* pPitch) {
  constexpr KInt32 mostFrames = 200;
  KListOf<KSingle> pitches;
  for (const KDouble least : {0.6, 0.5, 0.4, 0.3}) {
    for (KInt32 t = 0; t < std::min(frames.count, mostFrames); t++)
      if (track[t].voicing > least) K_TRY(pitches.Add(frames[t].frequencies[0]));
    if (pitches.count > 0) break;
  }
  *pPitch = pitches.count > 0 ? KSGetMedian(pitches.Span()) : 0;
  return 0;
}

constexpr KInt32 candidateCount = KSPitchCandidates::count;

struct Step {  // the cheapest way to each candidate of a frame
  KSingle costs[candidateCount];
  KInt32 previous[candidateCount];  // the candidate before it
};

KSingle GetJumpCost(KSingle from, KSingle to) {
  constexpr KSingle weight = 0.01868f, most = 0.006773f, offset = 0.4238f;
  const KSingle jump = 200 * (to - from) / (from + to) + offset;
  return weight * std::min(most, jump * jump);  // in this order: without both pitches it is no number
}

Step GetStep(const KSPitchCandidates& frame, const KSPitchCandidates* pPrevious, const Step* pBefore,
             KSingle usualPitch) {
  constexpr KSingle noCandidate = 98.9f, usualPitchWeight = 0.825f;
  Step step{};
  for (KInt32 j = 0; j < candidateCount; j++) {
    const KSingle pitch = frame.frequencies[j],
                  own = frame.amplitudes[0] > 0 ? -frame.amplitudes[j] / frame.amplitudes[0] : noCandidate;
    step.costs[j] = own;
    if (!pPrevious) continue;
    KSingle ways[candidateCount];
    for (KInt32 i = 0; i < candidateCount; i++)
      ways[i] = pBefore->costs[i] + GetJumpCost(pPrevious->frequencies[i], pitch);
    const KSingle* const best = std::ranges::min_element(ways);
    const KSingle unusual = usualPitch > 0 ? std::abs(pitch - usualPitch) / usualPitch : 0;
    step.previous[j] = KInt32(best - ways);
    step.costs[j] = usualPitchWeight * unusual + *best + own;
  }
  return step;
}

}  // namespace

KResult KSTrackPitch(HKSRobustVadModel hModel, std::span<const KSingle> sound,
                     KListOf<KSPitchFrame>* pTrack) {
  KListOf<KSPitchCandidates> frames;
  K_TRY(KSFindPitchCandidates(hModel, sound, &frames));
  K_TRY(pTrack->SetCount(frames.count));
  if (frames.count == 0) return 0;
  std::ranges::transform(frames, pTrack->begin(), [](const auto& frame) {
    return KSPitchFrame{GetVoicing(frame), 0};
  });
  KSingle usualPitch;
  K_TRY(GetUsualPitch(frames, *pTrack, &usualPitch));
  KListOf<Step> steps;
  K_TRY(steps.SetCount(frames.count));
  for (KInt32 t = 0; t < frames.count; t++)
    steps[t] = t == 0 ? GetStep(frames[t], nullptr, nullptr, usualPitch)
                      : GetStep(frames[t], &frames[t - 1], &steps[t - 1], usualPitch);
  const Step& last = steps[steps.count - 1];
  KInt32 best = KInt32(std::ranges::min_element(last.costs) - last.costs);
  for (KInt32 t = frames.count - 1; t >= 0; t--) {
    (*pTrack)[t].pitch = frames[t].frequencies[best];
    best = steps[t].previous[best];
  }
  return 0;
}
