#include "media/capture/KMediaReader.h"

#include <thread>
#include <vector>

#include "media/capture/KMediaFramework.h"
#include "tests/KScarceMemory.h"
#include "tests/KTest.h"

namespace {

struct KTestSource final : KMediaSourceBase {};
struct KTestReader final : KMediaReader {};  // which can do nothing

}  // namespace

K_DECLARE_TYPE(KTestSource);
K_DECLARE_TYPE(KTestReader);
K_OBJECT_TYPE(KTestSource, KMediaSourceBase)
K_OBJECT_TYPE(KTestReader, KMediaReader)

TEST(KMediaReaderTest, OneReaderAtATimeUsesASource) {
  KRef<KTestSource> source;
  K_OK(KCreate(source.Out()));
  K_OK(KMediaSourceInitUrl(source, u"rtsp://user:p@ss@camera:554/live"));
  KMediaType mediaType;
  K_FAILS("-7 This operation is only available on KMediaSource inside KMediaReader",
          KMediaSourceGetMediaType(source, &mediaType));

  std::vector<std::thread> threads;
  std::vector<KRef<KTestReader>> readers(8);
  std::atomic<int> count = 0;
  for (KRef<KTestReader>& reader : readers)
    threads.emplace_back([&] {
      if (KCreate(reader.Out()) >= 0 && KMediaReaderInit(reader, "Test", source, KMediaType::Video, 1) >= 0)
        count++;
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(count, 1);
  K_OK(KMediaSourceGetMediaType(source, &mediaType));
  EXPECT_EQ(mediaType, KMediaType::Video);
  readers.clear();

  KRef<KTestReader> reader;
  K_OK(KCreate(reader.Out()));
  K_OK(KMediaReaderInit(reader, "Test", source, KMediaType::Video, 0));
}

TEST(KMediaReaderTest, ChecksWhatItIsAskedFor) {
  KRef<KTestSource> source;
  KRef<KTestReader> reader;
  K_OK(KCreate(source.Out()));
  K_OK(KCreate(reader.Out()));
  K_OK(KMediaSourceInitDevice(source, KMediaType::Audio, u"id", u"Microphone"));
  K_OK(KMediaReaderInit(reader, "Test", source, KMediaType::Audio, 0));
  HKMediaFormat hFormat;
  K_FAILS("-10 mediaType is invalid (mediaType)",
          KMediaReaderGetCurrentMediaFormat(reader, KMediaType::Video, &hFormat));
  K_FAILS("-16 mediaType is an invalid enum value (mediaType)",
          KMediaReaderGetCurrentMediaFormat(reader, KMediaType(4), &hFormat));
  K_OK(KMediaReaderGetCurrentMediaFormat(reader, KMediaType::Audio, &hFormat));
  EXPECT_EQ(hFormat, nullptr);
  KTimeSpan length;
  K_OK(KMediaReaderGetLength(reader, &length));
  EXPECT_EQ(length.ticks, -1);
}

TEST(KMediaSourceTest, ShowsNoLogin) {
  const std::pair<const KWChar*, const KWChar*> urls[] = {
      {u"rtsp://user:p@ss@camera:554/live", u"rtsp://camera:554/live"},
      {u"rtsp://user:p?s#s@camera/live", u"rtsp://camera/live"},
      {u"rtsp://user:p/ss@camera/live", u"rtsp://camera/live"},
      {u"rtsp://camera/live?to=a@b", u"rtsp://camera/live?to=a@b"},
      {u"rtsp://[::1]:554/a@b", u"rtsp://[::1]:554/a@b"},
      {u"http://me@host", u"http://host"},
      {u"video@home", u"video@home"},
  };
  for (const auto& [url, shown] : urls) EXPECT_EQ(KMediaUrlWithoutLogin(url), shown);
}

TEST(KMediaFrameworkTest, IsMadeAsSoonAsThereIsMemory) {
  K_OK(KTypeOfEnsureInitialized(KMediaFrameworkTypeOf));
  KRef<KMediaFramework> framework;
  allocationsLeft = 0;
  const KResult result = KMediaFrameworkGetDefault(framework.Out());
  allocationsLeft = -1;
  EXPECT_EQ(result, keOutOfMemory);
  K_OK(KMediaFrameworkGetDefault(framework.Out()));
  EXPECT_TRUE(framework);
}
