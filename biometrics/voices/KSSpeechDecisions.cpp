/*
 * Finds the frames of speech by how strongly the energy changes from frame to frame, seen against
 * a quiet level taken from the lowest tenth of the energies. KSDetectHighEnergyFrames does this
 * for a whole sound without knowing about voices. The other way takes two calls:
 * KSDetectPitchBlocks widens the voiced runs into blocks, and KSDetectSpeechFrames judges each
 * block against its own voiced frames, then trims the result. The steps of the latter share one
 * list of energies, which MarkSpeech alters in place, so the limits applied after it refer to the
 * altered values.
 */
#include "biometrics/voices/KSSpeechDecisions.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

using Energies = KListOf<KSingle>;

constexpr KInt32 frameLength = 200;
// A floor for silent frames: it keeps the logarithms in GetChange finite, and MarkSpeech knows
// silence by it.
constexpr KSingle leastEnergy = 1.9287e-22f;

KResult GetEnergies(std::span<const KSingle> sound, KInt32 frameCount, Energies* pEnergies) {
  K_TRY(pEnergies->SetCount(frameCount));
  for (KInt32 i = 0; i < frameCount; i++) {
    // Frames may run past the end of the sound: with 1000 samples frame 11 starts at 880 and has
    // 120 left, while frame 13 would start at 1040, gets an empty span and so the floor.
    const KSizeType start = std::min(KSizeType(i) * ksVadHop, sound.size());
    const auto frame = sound.subspan(start, std::min<KSizeType>(frameLength, sound.size() - start));
    (*pEnergies)[i] =
        std::max(leastEnergy, std::inner_product(frame.begin(), frame.end(), frame.begin(), 0.f));
  }
  return 0;
}

// The value that `rank` others are not above.
KResult GetRanked(std::span<const KSingle> values, KInt32 rank, KSingle* pValue) {
  // Works on a copy, as nth_element reorders what it searches. The rank has to be below the number
  // of values.
  KListOf<KSingle> sorted;
  K_TRY(sorted.AddRange(values));
  std::nth_element(sorted.begin(), sorted.begin() + rank, sorted.end());
  *pValue = sorted[rank];
  return 0;
}

// Changes count for more in what is far above the quiet.
KSingle GetChange(const Energies& energies, KInt32 i, KSingle quiet) {
  // Energy at or below the quiet level gives 0, however much it changes. With quiet at 0.01, a
  // step from 0.5 to 1 has loudness 2 and gives sqrt(0.5 * 2) = 1. The frame before is read too,
  // so i starts at 1.
  const KDouble loudness = std::max(0., std::log10(KDouble(energies[i])) - std::log10(KDouble(quiet)));
  return KSingle(std::sqrt(std::abs(energies[i] - energies[i - 1]) * loudness));
}

// Beyond the ends the first and the last value go on.
KSingle SumAround(std::span<const KSingle> values, KInt32 middle, KInt32 before, KInt32 after) {
  KSingle sum = 0;
  for (KInt32 i = middle - before; i <= middle + after; i++)
    sum += values[KSizeType(std::clamp(i, 0, KInt32(values.size()) - 1))];
  return sum;
}

KInt32 CountSet(const KSFrameFlags& flags, KInt32 first, KInt32 last) {
  return KInt32(std::count(&flags[first], &flags[last] + 1, 1));
}

// Only the upper end is clipped, so callers keep `first` from going below 0. A range that ends
// before it starts changes nothing.
void Set(KSFrameFlags& flags, KInt32 first, KInt32 last, KUInt8 value) {
  for (KInt32 i = first; i <= std::min(last, flags.count - 1); i++) flags[i] = value;
}

// The first and the last voiced frame from `first` to `last`; without one, those beyond the ends.
KInt32 FindFirst(const KSFrameFlags& voiced, KInt32 first, KInt32 last) {
  while (first <= last && !voiced[first]) first++;
  return first;
}
KInt32 FindLast(const KSFrameFlags& voiced, KInt32 first, KInt32 last) {
  while (last >= first && !voiced[last]) last--;
  return last;
}

KSingle GetSum(const Energies& energies, KInt32 first, KInt32 last) {
  return std::accumulate(&energies[first], &energies[last] + 1, 0.f);
}
KSingle GetMean(const Energies& energies, KInt32 first, KInt32 last) {
  return GetSum(energies, first, last) / KSingle(last - first + 1);
}

// Sets the flags of one block, both ends included. The limit comes from the block's own voiced
// frames, so a soft voice in one block isn't measured by a loud one in another. The doubled
// energies stay in the list for the steps that follow.
KResult MarkSpeech(Energies& energies, const KSFrameFlags& voiced, KInt32 first, KInt32 last,
                   KSingle threshold, KSFrameFlags& flags) {
  constexpr KInt32 before = 17, after = 18;
  constexpr KSingle weight = 2;  // in a block energies count twice: the least ones were chosen for that
  const KInt32 count = last - first + 1;
  if (count < 2) return 0;  // nothing changes
  for (KInt32 i = first; i < last; i++)
    if (energies[i] > leastEnergy) energies[i] *= weight;
  // The loop above leaves the last energy as it was; next to a doubled neighbour it would look
  // like a sudden change.
  energies[last] = energies[last - 1];
  KSingle quiet;
  // In a block of 50 frames the rank is 5, which picks the sixth lowest energy.
  K_TRY(GetRanked(energies.Span().subspan(KSizeType(first), KSizeType(count)), count / 10, &quiet));
  KListOf<KSingle> changes, smooth;
  K_TRY(changes.SetCount(count));
  K_TRY(smooth.SetCount(count));
  for (KInt32 i = 1; i < count - 1; i++) changes[i] = GetChange(energies, first + i, quiet);
  changes[0] = changes[1];
  KSingle voicedSum = 0;
  for (KInt32 i = 0; i < count; i++) {
    smooth[i] = SumAround(changes.Span(), i, before, after);
    if (voiced[first + i]) voicedSum += smooth[i];
  }
  const KInt32 voicedCount = CountSet(voiced, first, last);
  // Without a voiced frame there is no mean to compare with, and the division below would be by
  // zero.
  if (voicedCount == 0) return 0;
  // With a mean of 10 over the voiced frames and a threshold of 0.05, a frame needs more than 10 *
  // 0.05 * 4 = 2.
  const KSingle least = voicedSum / KSingle(voicedCount) * threshold * 4;
  for (KInt32 i = 0; i < count; i++) flags[first + i] = smooth[i] > least;
  return 0;
}

// Speech goes on a little around its voiced frames, and not for long.
void FitToVoice(const KSFrameFlags& voiced, const KSFrameFlags& flags, const Energies& energies,
                KSFrameFlags& speech) {
  constexpr KInt32 mostBefore = 34, mostAfter = 48, leastBefore = 5, leastAfter = 12;
  constexpr KInt32 fewestVoiced = 3, manyVoiced = 5;
  constexpr KSingle leastMeanEnergy = 0.001f;
  // Runs are read from `flags`, which stays as it is, while `speech` changes. In a run from 100 to
  // 300 with voices from 150 to 200, this clears 100 to 116 and 248 to 300.
  KSForEachRun(flags, [&](KInt32 first, KInt32 last) {
    Set(speech, first, std::max(FindFirst(voiced, first, last) - mostBefore, 1), 0);
    Set(speech, FindLast(voiced, first, last) + mostAfter, last, 0);
  });
  // The padding may go beyond the run: voices from 150 to 200 make sure of 145 to 149 and 201 to
  // 212. The check for quiet or nearly voiceless runs comes after it, so within the run clearing
  // wins.
  KSForEachRun(flags, [&](KInt32 first, KInt32 last) {
    const KInt32 voicedCount = CountSet(voiced, first, last);
    if (voicedCount >= manyVoiced) {
      const KInt32 start = FindFirst(voiced, first, last), end = FindLast(voiced, first, last);
      Set(speech, std::max(start - leastBefore, 1), start - 1, 1);
      Set(speech, end + 1, end + leastAfter, 1);
    }
    if (GetMean(energies, first, last) < leastMeanEnergy || voicedCount < fewestVoiced)
      Set(speech, first, last, 0);
  });
}

// Drops the runs whose mean energy is below a twentieth of the mean over all runs. Without any
// speech that mean is 0 / 0, but then there is no run to compare with it.
void DropQuietRuns(const Energies& energies, KSFrameFlags& speech) {
  constexpr KSingle leastShare = 0.05f;
  KSingle total = 0;
  KSForEachRun(speech, [&](KInt32 first, KInt32 last) { total += GetSum(energies, first, last); });
  const KSingle least = total / KSingle(std::ranges::count(speech, 1)) * leastShare;
  KSForEachRun(speech, [&](KInt32 first, KInt32 last) {
    if (GetMean(energies, first, last) < least) Set(speech, first, last, 0);
  });
}

}  // namespace

KResult KSDetectHighEnergyFrames(std::span<const KSingle> sound, KInt32 frameCount, KSFrameFlags* pFlags) {
  constexpr KInt32 mostInBlock = 200, reach = 10;
  constexpr KSingle leastShare = 0.25f;
  K_TRY(pFlags->SetCount(frameCount));
  // A change needs two frames; changes[1] is read below.
  if (frameCount < 2) return 0;
  Energies energies;
  KListOf<KSingle> changes, smooth;
  K_TRY(GetEnergies(sound, frameCount, &energies));
  K_TRY(changes.SetCount(frameCount));
  K_TRY(smooth.SetCount(frameCount));
  const KInt32 blockLength = std::min(frameCount, mostInBlock);
  KSingle quiet = 0;
  // With 450 frames the blocks start at 0, 200 and 400. The last has only 50 frames, so its quiet
  // level is ranked over 200 to 449, though changes are computed for its own frames alone.
  for (KInt32 start = 0; start < frameCount; start += blockLength) {
    const KInt32 end = std::min(start + blockLength, frameCount),
                 from = end - start < blockLength ? start - blockLength : start;  // a short rest looks back
    KSingle value;
    K_TRY(GetRanked(energies.Span().subspan(KSizeType(from), KSizeType(end - from)),
                    std::max((end - from) / 10 - 1, 0), &value));
    // The level follows slowly, a tenth of the way per block, so that a block full of speech can't
    // lift it much.
    quiet = start == 0 ? value : 0.9f * quiet + 0.1f * value;
    for (KInt32 i = std::max(start, 1); i < end; i++) changes[i] = GetChange(energies, i, quiet);
  }
  changes[0] = changes[1];
  for (KInt32 i = 0; i < frameCount; i++) smooth[i] = SumAround(changes.Span(), i, reach, reach);
  KSingle most = 0;
  for (KInt32 i = 0; i < frameCount; i++) {
    // The peak is renewed only where a whole block follows. Of 450 frames, those from 400 on are
    // still compared with the peak of 200 to 399.
    if (i % blockLength == 0 && i + blockLength <= frameCount)
      most = *std::max_element(&smooth[i], &smooth[i] + blockLength);
    (*pFlags)[i] = smooth[i] > leastShare * most;
  }
  return 0;
}

KResult KSDetectPitchBlocks(const KSFrameFlags& voiced, std::span<const KSingle> pitch,
                            KSFrameFlags* pBlocks) {
  constexpr KInt32 reach = 60, fewestOfTone = 9;
  K_TRY(pBlocks->Clear());
  K_TRY(pBlocks->AddRange(voiced.Span()));
  // Tones are cleared before anything is widened: the other way round, this would also clear
  // frames that a voice nearby had claimed.
  KSForEachRun(voiced, [&](KInt32 first, KInt32 last) {
    const auto run = pitch.subspan(KSizeType(first), KSizeType(last - first + 1));
    const KSingle mean = std::accumulate(run.begin(), run.end(), 0.f) / KSingle(run.size());
    // True if the distance from the mean rounds to 0: around a mean of 100, 99.6 and 100.4 pass
    // and 100.6 doesn't.
    const auto isMean = [=](KSingle value) { return std::floor(value - mean + 0.499999f) == 0; };
    if (run.size() >= fewestOfTone && std::ranges::all_of(run, isMean)) Set(*pBlocks, first, last, 0);
  });
  // Goes by the voiced runs, not by the blocks being written, so what is added doesn't grow again.
  // A run from 100 to 130 adds 40 to 99 and 131 to 190.
  KSForEachRun(voiced, [&](KInt32 first, KInt32 last) {
    const KInt32 end = std::min(last + 1, voiced.count - 1);
    Set(*pBlocks, std::max(first - reach, 0), first - 1, 1);
    Set(*pBlocks, end, end + reach - 1, 1);
  });
  return 0;
}

KResult KSDetectSpeechFrames(std::span<const KSingle> sound, const KSFrameFlags& voiced,
                             const KSFrameFlags& blocks, KSingle threshold, KSFrameFlags* pSpeech) {
  Energies energies;
  KSFrameFlags flags;
  K_TRY(GetEnergies(sound, voiced.count, &energies));
  K_TRY(flags.SetCount(voiced.count));
  // The action can't return from this function, so the first failure is kept here and the blocks
  // after it are skipped.
  KResult result = 0;
  KSForEachRun(blocks, [&](KInt32 first, KInt32 last) {
    if (result >= 0) result = MarkSpeech(energies, voiced, first, last, threshold, flags);
  });
  K_TRY(result);
  K_TRY(pSpeech->Clear());
  K_TRY(pSpeech->AddRange(flags.Span()));
  FitToVoice(voiced, flags, energies, *pSpeech);
  DropQuietRuns(energies, *pSpeech);
  return 0;
}
