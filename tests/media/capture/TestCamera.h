// A camera for tests: grey pictures, each a little lighter than the one before, one each millisecond.

#pragma once

#include <cstring>
#include <thread>

#include "media/capture/KMediaStream.h"
#include "media/capture/KVideoFormat.h"
#include "media/image/KVideoSample.h"

struct TestCamera final : KMediaStream {
  int count = 0;

  TestCamera() {
    for (const KUInt32 width : {640, 320}) {
      KRef<KVideoFormat> offered;
      (void)KVideoFormatCreate(offered.Out());
      offered->mediaSubtype = kvsNV12;  // what the samples are made from
      offered->width = width;
      offered->height = width * 3 / 4;
      offered->frameRate = {30, 1};
      formats.push_back(offered);
    }
    (void)Choose(0);
  }

  KResult Choose(KInt32 formatIndex) override {
    K_INDEX(formatIndex, KInt32(formats.size()));
    K_TRY(KMediaFormatCopy(formats[KSizeType(formatIndex)], format.Out()));
    return KMediaFormatSetMediaSubtype(format, kvsRgb24);
  }

  KResult Read(KMediaSample* pSample) override {
    const auto& video = *static_cast<HKVideoFormat>(HKMediaFormat(format));
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    K_TRY(KBufferCreate(KSizeType(video.width) * video.height * 3, pSample->data.Out()));
    std::memset(pSample->data->ptr, count, pSample->data->size);
    pSample->duration = KTicksPerSecond / 30;
    pSample->timeStamp = count++ * pSample->duration.ticks;
    return 0;
  }

  static platform::Device Device(const std::string& path) {
    return {.path = path,
            .name = "Test camera",
            .kind = platform::DeviceKind::Camera,
            .interfacePath = path + "#{65E8773D-8F56-11D0-A3B9-00A0C9223196}",
            .openStream = [](std::unique_ptr<platform::CaptureStream>* pStream) {
              *pStream = std::make_unique<TestCamera>();
              return platform::Error(0);
            }};
  }
};
