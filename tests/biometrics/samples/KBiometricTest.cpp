#include "biometrics/samples/KBiometric.h"

#include <fstream>

#include "core/services/streams/KFileStream.h"
#include "media/image/KImageWriter.h"
#include "tests/biometrics/samples/Samples.h"

namespace {

KRef<KBuffer> NewBuffer(const void* pData, KSizeType size) {
  KRef<KBuffer> buffer;
  EXPECT_EQ(KBufferCreate(size, buffer.Out()), 0);
  EXPECT_EQ(KBufferCopyFrom(buffer, 0, pData, size), 0);
  return buffer;
}

std::string ErrorOf(HKBiometric hSample) {
  KRef<KError> error;
  EXPECT_EQ(KBiometricGetError(hSample, error.Out()), 0);
  if (!error) return "none";
  std::string text = std::to_string(error->code) + " " + KTestText(error->message);
  for (const KRef<KError>& inner : error->innerErrors) text += " < " + std::to_string(inner->code);
  return text;
}

// The status that reading the sample's source ends with; the sample has the same.
KInt32 Read(HKBiometric hSample, KRef<KImage>* pImage = nullptr) {
  KBiometricStatus status;
  KRef<KImage> image;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KBiometricCreateSampleImage(hSample, &status, image.Out()));
  EXPECT_EQ(hSample->status, status);
  EXPECT_EQ(image != nullptr, status == KBiometricStatus::Ok);
  if (pImage) *pImage = image;
  return KInt32(status);
}

}  // namespace

TEST(KBiometricTest, ReadsItsImageFromFilesAndBuffers) {
  const KRef<KImage> original = NewImage();
  original->Row(7)[9] = 200;
  KRef<KBuffer> png;
  K_OK(KImageSaveToMemory(original, nullptr, nullptr, 0, png.Out()));
  const std::string path = testing::TempDir() + "finger.png";
  const auto bytes = KBufferBytes(png);
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));

  const KRef<KFinger> finger = NewFinger();
  KRef<KImage> image;
  EXPECT_EQ(Read(finger), 9);
  EXPECT_EQ(ErrorOf(finger), "-10 Source missing");
  K_OK(KBiometricSetFileName(finger, path + "x"));
  EXPECT_EQ(Read(finger), 501);
  EXPECT_EQ(ErrorOf(finger), "-10 Source not found");
  K_OK(KBiometricSetFileName(finger, path));
  EXPECT_EQ(Read(finger, &image), 1);
  EXPECT_EQ(ErrorOf(finger), "none");
  EXPECT_EQ(image->Row(7)[9], 200);
  {
    KRef<KFileStream> writer;  // keeps others from the file
    K_OK(KFileStreamCreateWithShare(path, KFileMode::Open, KFileAccess::ReadWrite, KFileShare::None,
                                    writer.Out()));
    EXPECT_EQ(Read(finger), 996);
    EXPECT_EQ(ErrorOf(finger), "-24 Device or resource busy < -91");
  }

  K_OK(KBiometricSetSampleBuffer(finger, NewBuffer("", 0)));
  EXPECT_EQ(Read(finger), 502);
  K_OK(KBiometricSetSampleBuffer(finger, NewBuffer("no image", 8)));
  EXPECT_EQ(Read(finger), 502);
  EXPECT_EQ(ErrorOf(finger), "-10 Incompatible source");
  K_OK(KBiometricSetSampleBuffer(finger, NewBuffer(bytes.data(), bytes.size() - 30)));
  EXPECT_EQ(Read(finger), 502);
  EXPECT_EQ(ErrorOf(finger), "-10 Incompatible source < -90");
  K_OK(KBiometricSetSampleBuffer(finger, png));
  EXPECT_EQ(Read(finger, &image), 1);
  K_OK(KFrictionRidgeSetImage(finger, image));
  std::remove(path.c_str());
}

TEST(KBiometricTest, ANewStatusHasAnErrorOfItsOwn) {
  const KRef<KFinger> finger = NewFinger();
  K_OK(KBiometricSetStatus(finger, KBiometricStatus::CaptureError));
  EXPECT_EQ(ErrorOf(finger), "-14 Capture error");
  K_OK(KBiometricSetStatus(finger, KBiometricStatus::InvalidId));
  EXPECT_EQ(ErrorOf(finger), "-10 Invalid id");
  K_OK(KBiometricSetStatus(finger, KBiometricStatus::Ok));
  EXPECT_EQ(ErrorOf(finger), "none");
  K_FAILS("-10 value is invalid (value)", KBiometricSetStatus(finger, KBiometricStatus(50)));
  K_FAILS("-12 value is less than minus one (value)", KBiometricSetSessionId(finger, -2));
  K_FAILS("-16 value is an invalid enum value (value)",
          KBiometricSetCaptureOptions(finger, KBiometricCaptureOptions(4)));
}

TEST(KBiometricTest, KnowsWhatWasMadeOfTheSamplesOfASession) {
  const KRef<KFinger> slap = NewSlap(), finger = NewFinger();
  KBoolean isResult;
  K_OK(KBiometricAttributesSetChild(ObjectOf(slap), finger, true));
  K_OK(KBiometricUpdateIsGeneralizationResult(finger, &isResult));
  EXPECT_FALSE(isResult);
  K_OK(KBiometricSetSessionId(slap, 3));
  K_OK(KBiometricUpdateIsGeneralizationResult(finger, &isResult));
  EXPECT_TRUE(isResult);
  EXPECT_TRUE(finger->isGeneralizationResult);
  K_OK(KBiometricSetSessionId(finger, 3));
  K_OK(KBiometricUpdateIsGeneralizationResult(finger, &isResult));
  EXPECT_FALSE(isResult);
}
