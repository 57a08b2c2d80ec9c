#include "media/capture/windows/WindowsMediaFramework.h"

#include "media/capture/KMediaLibraries.h"
#include "media/capture/VlcFramework.h"
#include "media/capture/windows/WindowsMediaSource.h"
#include "tests/media/capture/ReaderTest.h"

namespace {

struct WindowsMediaFrameworkTest : ReaderTest {
  void SetUp() override { K_OK(WindowsMediaFrameworkCreate(framework.Out())); }

  static std::string NameOf(const WindowsMediaSource::Choice& choice) {
    KRef<KType> type;
    if (!choice.source || KObjectGetType(choice.source, type.Out()) < 0) return "none";
    return KToNarrow(type->declaration.name);
  }
  std::string Choices() const {
    const auto& chosen = dynamic_cast<const WindowsMediaSource&>(*source);
    return NameOf(chosen.primary) + ", " + NameOf(chosen.secondary);
  }
};

}  // namespace

TEST_F(WindowsMediaFrameworkTest, ChoosesByTheFlags) {
  const struct {
    const char* url;  // NULL: a file
    KUInt32 flags;
    const char* choices;
  } cases[] = {
      {nullptr, 0, "MFFileSource, DSUrlSource"},
      {nullptr, kwmDirectShowFirst, "DSUrlSource, MFFileSource"},
      {nullptr, kwmNoDirectShow, "MFFileSource, none"},
      {nullptr, kwmNoMediaFoundation, "DSUrlSource, none"},
      {nullptr, kwmNoDirectShow | kwmNoMediaFoundation, "VlcFileSource, none"},
      {nullptr, kwmVlcFirst, "VlcFileSource, none"},
      {nullptr, kwmVlcFirst | kwmNoVlc, "MFFileSource, DSUrlSource"},
      {"http://camera/live", 0, "VlcUrlSource, none"},
      {"http://camera/live", kwmNoVlc, "MFUrlSource, DSUrlSource"},
      {"RTSP://camera/live", 0, "MFUrlSource, DSUrlSource"},
  };
  for (const auto& [url, flags, choices] : cases) {
    K_OK(url ? KMediaFrameworkCreateUrlSource(framework, url, flags, source.Out())
             : KMediaFrameworkCreateFileSource(framework, "film.mkv", flags, source.Out()));
    EXPECT_EQ(Choices(), choices) << (url ? url : "file") << " " << flags;
  }
  constexpr KUInt32 noStack = kwmNoDirectShow | kwmNoMediaFoundation | kwmNoVlc;
  K_FAILS("-10 flags is invalid (flags)",
          KMediaFrameworkCreateFileSource(framework, "film.mkv", noStack, source.Out()));
}

TEST_F(WindowsMediaFrameworkTest, ReadsFilesAndCameras) {
  K_OK(Open(films.Make("film.mkv", "-f lavfi -i testsrc=rate=25:duration=1 -c:v mpeg4"), KMediaType::Video));
  K_OK(KMediaReaderStart(reader));
  EXPECT_EQ(ReadPictures().size(), 25);
  KTimeSpan length;
  K_OK(KMediaReaderGetLength(reader, &length));
  EXPECT_EQ(length, KTicksPerSecond);
  K_FAILS("-21 No such file or directory", Open(films.Path("missing.mkv"), KMediaType::Video));

  K_OK(OpenCamera(TestCamera::Device("camera")));
  K_OK(KMediaReaderStart(reader));
  KRef<KImage> image;
  K_OK(KMediaReaderReadVideoSample(reader, nullptr, nullptr, image.Out()));
  EXPECT_TRUE(image);
  platform::RemoveDevice("camera");
}

TEST_F(WindowsMediaFrameworkTest, TakesWhatTheMachineHas) {
  constexpr const char* libraries[] = {"combase.dll", "quartz.dll", "mfplat.dll"};
  for (const char* library : libraries) KMediaLibrarySetIsThere(library, false);
  SetUp();
  K_OK(KMediaFrameworkCreateFileSource(framework, "film.mkv", 0, source.Out()));
  EXPECT_EQ(Choices(), "VlcFileSource, none");
  platform::AddDevice(TestCamera::Device("camera"));
  for (const char* library : {"none", "mfplat.dll", "quartz.dll", "combase.dll"}) {
    KMediaLibrarySetIsThere(library, true);
    SetUp();
    HKMediaSource* arhCameras;
    KInt32 count;
    K_OK(KMediaFrameworkGetSources(framework, KMediaType::Video, 0, &arhCameras, &count));
    EXPECT_EQ(count, library == std::string("none") ? 0 : 1) << library;
    K_OK(KObjectFreeArray(arhCameras, count));
  }
  platform::RemoveDevice("camera");
}

TEST_F(WindowsMediaFrameworkTest, DoesWithoutALibVlcThatFails) {
  KRef<KString> parameter;
  KRef<KArray> parameters;
  K_OK(KStringCreate("--no-such-option", parameter.Out()));
  const HKString hParameter = parameter;
  K_OK(KArrayCreateFromStrings(&hParameter, 1, KAttributes::None, parameters.Out()));
  framework = nullptr;  // libVLC forgets its parameters at its end
  K_OK(VlcFrameworkSetInitParameter(parameters));
  SetUp();
  ASSERT_TRUE(framework);
  K_OK(KMediaFrameworkCreateFileSource(framework, "film.mkv", kwmVlcFirst, source.Out()));
  EXPECT_EQ(Choices(), "MFFileSource, DSUrlSource");
}
