// Finds the phrase in a stream of frames at 8000 Hz: it begins where somebody speaks on, and ends with a long
// pause. Frame by frame, two period detectors tell whether there is a voice.

#pragma once

#include "biometrics/voices/KSParams.h"
#include "biometrics/voices/KSPeriodDetector.h"

struct KSPhraseDetector {
  static constexpr KInt32 sampleRate = 8000;

  // Samples, from the start of the stream.
  KInt64 position = 0;
  KInt64 phraseStart = 0, phraseEnd = 0;
  KInt64 pauseRun = 0;  // length of the current pause
  KUInt8 quality = 0, snr = 0;

  KResult Init(const KSParamsStream& newParams);  // and Reset
  void Reset();
  KResult Process(std::span<const KSingle> frame, bool* pHasEnded);  // with a phrase that is long enough
  KResult Finish(bool* pIsFound);                                    // at the end of the stream

 private:
  struct Frame {
    KSingle voicing, level;
  };

  KSParamsStream params;
  KSPeriodDetector spectral, plain;
  KInt64 inertia = 0, maximalPause = 0, minimalPhrase = 0, maximalPhrase = 0;  // samples
  bool isPausing = true, isPhraseOpen = false, hasEnded = false;
  KInt32 onsetCount = 0, offsetCount = 0;  // frames that speak for a voice, and against it
  KListOf<Frame> frames;

  void Listen(KSingle voicing, KSingle agreement);  // while somebody speaks
  void Wait(KSingle voicing, KSingle agreement);    // while nobody does
  bool ClosePhrase();
  KResult Rate();
};
