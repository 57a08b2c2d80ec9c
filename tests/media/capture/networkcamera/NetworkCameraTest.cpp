#include "media/capture/KVideoFormat.h"
#include "media/capture/directshow/DSFramework.h"
#include "media/capture/directshow/DSRtspSourceFilter.h"
#include "media/capture/mediafoundation/MFFramework.h"
#include "media/capture/mediafoundation/MFRtspMediaSource.h"
#include "media/capture/rtsp/KLiveMedia.h"
#include "media/image/KImage.h"
#include "tests/media/capture/Films.h"

// In place of a camera: the pictures of a file, each a frame.
namespace {

std::vector<std::string> frames;
KSizeType frameIndex;
const char* codecName;
KUInt32 probedWidth;

}  // namespace

K_OBJECT_TYPE(KLiveMedia, KObject)

KResult KLiveMediaCreate(const KText&, HKLiveMedia* phLiveMedia) { return KCreate(phLiveMedia); }
KResult KLiveMediaShareTimeLimit(HKLiveMedia, KBoolean) { return 0; }
KResult KLiveMediaGetStreamCount(HKLiveMedia, KInt32* pCount) {
  *pCount = 1;
  return 0;
}
KResult KLiveMediaGetStreamInfo(HKLiveMedia, KInt32, HKString* phCodecName, KUInt32* pWidth, KUInt32* pHeight,
                                KUInt32* pFps) {
  *pWidth = *pHeight = *pFps = 0;
  return phCodecName ? KStringCreate(codecName, phCodecName) : KResult(0);
}
KResult KLiveMediaSelectStream(HKLiveMedia, KInt32) { return 0; }
KResult KLiveMediaProbe(HKLiveMedia, KInt32, KUInt32* pWidth, KUInt32* pHeight) {
  *pWidth = probedWidth;
  *pHeight = probedWidth * 3 / 4;
  return 0;
}
KResult KLiveMediaStart(HKLiveMedia) {
  frameIndex = 0;
  return 0;
}
KResult KLiveMediaStop(HKLiveMedia) { return 0; }
KResult KLiveMediaReadFrame(HKLiveMedia, void* pDstBuffer, KSizeType dstBufferSize, KSizeType* pDstBufferUsed,
                            KTimeSpan* pStartTime, KTimeSpan*) {
  if (frameIndex == frames.size()) return KErrorReportW(keEndOfStream);
  const std::string& frame = frames[frameIndex];
  *pDstBufferUsed = frame.size();
  if (!pDstBuffer) return 0;
  EXPECT_GE(dstBufferSize, frame.size());
  frame.copy(static_cast<char*>(pDstBuffer), frame.size());
  *pStartTime = KInt64(frameIndex++) * KTicksPerSecond / 25;
  return 0;
}

static void Serve(const std::string& path, const std::string& start) {  // a frame begins with each start
  const std::string bytes = Films::Read(path);
  frames.clear();
  for (KSizeType at = 0, next; at < bytes.size(); at = next) {
    next = std::min(bytes.find(start, at + 1), bytes.size());
    frames.push_back(bytes.substr(at, next - at));
    if (frames.size() % 3 == 0) frames.emplace_back();  // a packet that completes nothing
  }
}

TEST(NetworkCameraTest, GivesThePicturesOfACamera) {
  const std::string source = "-f lavfi -i testsrc2=size=640x480:rate=25:duration=1 ";
  const Films films;
  const struct {
    const char *codec, *arguments, *start;
    KUInt32 probedWidth;
    const char *format, *formatOfDirectShow;
  } cameras[] = {
      {"H264", "-c:v libx264 -slices 4 -bf 0 -f h264", "\0\0\1", 640, "H264, 640x480, 25 fps, 0:0",
       "AVC1, 640x480p, 25 fps, 0:0"},
      {"JPEG", "-c:v mjpeg -q:v 1 -f mjpeg", "\xFF\xD8\xFF", 0, "MJPG, 320x240, 25 fps, 0:0",
       "MJPG, 320x240p, 25 fps, 0:0"},
  };
  for (const auto& camera : cameras) {
    codecName = camera.codec;
    probedWidth = camera.probedWidth;
    Serve(films.Make("film", source + camera.arguments), std::string(camera.start, 3));
    for (const bool isDirectShow : {false, true}) {
      std::unique_ptr<KMediaStream> stream;
      K_OK((isDirectShow ? DSRtspSourceFilterCreate : MFRtspMediaSourceCreate)(u"rtsp://camera", &stream));
      ASSERT_EQ(stream->formats.size(), 1);
      KRef<KString> text;
      K_OK(KObjectToStringN(stream->formats[0], nullptr, text.Out()));
      EXPECT_EQ(KTestText(text), isDirectShow ? camera.formatOfDirectShow : camera.format);
      KMediaSample sample;
      int count = -1;
      do K_OK(stream->Read(&sample));
      while (count++, sample.data);
      EXPECT_EQ(count, 25) << camera.codec;
      EXPECT_EQ(static_cast<HKVideoFormat>(HKMediaFormat(stream->format))->width, 640);
    }
  }
  codecName = "H265";
  std::unique_ptr<KMediaStream> stream;
  K_FAILS("-5 Specified codec support is not implemented",
          MFRtspMediaSourceCreate(u"rtsp://camera", &stream));
  frames.assign(1000, "");
  K_FAILS("-1 Failed to preroll data", DSRtspSourceFilterCreate(u"rtsp://camera", &stream));
}

TEST(NetworkCameraTest, IsReadAgainAfterItsPicturesHaveChanged) {
  const Films films;
  codecName = "JPEG";
  for (const auto create : {DSFrameworkCreate, MFFrameworkCreate}) {
    KRef<KMediaFramework> framework;
    KRef<KMediaSource> source;
    KRef<KMediaReader> reader;
    K_OK(create(framework.Out()));
    K_OK(KMediaFrameworkCreateUrlSource(framework, u"rtsp://camera", 0, source.Out()));
    for (const KUInt32 width : {640, 320}) {
      probedWidth = width;
      Serve(films.Make("film", "-f lavfi -i testsrc2=size=" + std::to_string(width) +
                                   "x48:rate=25:duration=1 -c:v mjpeg -f mjpeg"),
            "\xFF\xD8\xFF");
      if (!reader) K_OK(KMediaFrameworkCreateReader(framework, source, KMediaType::Video, 0, reader.Out()));
      K_OK(KMediaReaderStart(reader));
      KRef<KImage> image;
      K_OK(KMediaReaderReadVideoSample(reader, nullptr, nullptr, image.Out()));
      ASSERT_TRUE(image);
      EXPECT_EQ(image->width, width);
      K_OK(KMediaReaderStop(reader));
    }
  }
}
