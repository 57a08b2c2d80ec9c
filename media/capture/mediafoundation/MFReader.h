// Reads a source as fast as it is asked to; a file that is read as live plays in real time.

#pragma once

#include "media/capture/KCaptureDevice.h"
#include "media/capture/KMediaPlayer.h"
#include "media/capture/mediafoundation/MFFramework.h"

struct KError;

struct MFReader final : KMediaReader {
  struct Track {
    KMediaType mediaType;
    KMediaSink sink = {};
    std::vector<KRef<KMediaFormat>> formats = {};
    KRef<KMediaFormat> format = nullptr;  // the current one; NULL: the track isn't wanted
    bool hasEnded = false;                // and was read to its end
  };

  std::mutex control;                    // one start or stop at a time; taken before the lock
  std::unique_ptr<KMediaPlayer> player;  // NULL: the source isn't open
  KTimeSpan seekPosition = -1;           // where the next start begins; -1: at the beginning
  KCaptureDeviceWatch watch;

  std::mutex lock;  // of what follows
  Track video{KMediaType::Video}, audio{KMediaType::Audio};
  KMediaState state = KMediaState::Stopped;
  KTimeSpan length = -1, position = -1;
  bool isSpent = false;  // the next start opens the source anew
  KInt32 run = 0;        // changes with each start and seek
  KRef<KError> failure;  // for the next one who reads

  KResult Close() override;
  KResult GetMediaFormats(KMediaType mediaType, HKMediaFormat** parhMediaFormats,
                          KInt32* pFormatCount) override;
  KResult GetCurrentMediaFormat(KMediaType mediaType, HKMediaFormat* phMediaFormat) override;
  KResult SetCurrentMediaFormat(KMediaType mediaType, HKMediaFormat hMediaFormat) override;
  KResult GetLength(KTimeSpan* pValue) override;
  KResult GetPosition(KTimeSpan* pValue) override;
  KResult SetPosition(KTimeSpan value) override;
  KResult Start() override;
  KResult ReadVideoSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKImage* phImage) override;
  KResult ReadAudioSample(KTimeSpan* pTimeStamp, KTimeSpan* pDuration, HKSoundBuffer* phSoundBuffer) override;
  KResult Stop() override;
  KResult GetState(KMediaState* pValue) override;  // pausing isn't supported
};
using HKMFReader = MFReader*;
K_DECLARE_TYPE(MFReader);

KResult MFReaderCreate(MFSource* hSource, KMediaType mediaType, KUInt32 flags, HKMediaReader* phReader);
