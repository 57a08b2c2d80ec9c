#include "knet/KBlobImages.h"

#include "core/services/models/KDataFileManager.h"
#include "knet/KBlobStorage.h"
#include "tests/core/services/models/KTestDataFile.h"
#include "tests/media/image/Images.h"

namespace {

std::vector<KSingle> Values(HKBlob hBlob) { return {KBlobValues(hBlob).begin(), KBlobValues(hBlob).end()}; }

}  // namespace

TEST(KBlobImagesTest, HaveAPlaneForEachChannel) {
  const KRef<KImage> gray = ImageOf(kpfGrayscale8U, 3, 2, {0, 10, 20, 30, 40, 255}),
                     rgb = ImageOf(kpfRgb8U, 1, 2, {1, 2, 3, 101, 102, 103});
  const KInt32 order[] = {2, 0, 1}, wrongOrder[] = {0, 1, 3};
  const KSingle add[] = {-10, 1, 0}, scale[] = {0.5f, 1, 2};
  KRef<KBlob> blob;
  K_OK(KBlobFromImages(gray, 1, nullptr, add, scale, blob.Out()));
  EXPECT_EQ(blob->shape, (KBlobShape{1, 1, 2, 3}));
  EXPECT_EQ(Values(blob), (std::vector<KSingle>{-5, 0, 5, 10, 15, 122.5f}));
  K_OK(KBlobFromImages(rgb, 3, order, add, scale, blob.Out()));
  EXPECT_EQ(blob->shape, (KBlobShape{1, 3, 2, 1}));
  EXPECT_EQ(Values(blob), (std::vector<KSingle>{3, 103, 6, 206, -4.5f, 45.5f}));

  K_FAILS("-10 channelCount is invalid (channelCount)",
          KBlobFromImages(gray, 2, order, add, scale, blob.Out()));
  K_FAILS("-10 hImage is invalid (hImage)", KBlobFromImages(gray, 3, order, add, scale, blob.Out()));
  K_FAILS("-10 hImage is invalid (hImage)", KBlobFromImages(rgb, 1, nullptr, add, scale, blob.Out()));
  K_FAILS("-11 arChannelOrder is NULL (arChannelOrder)",
          KBlobFromImages(rgb, 3, nullptr, add, scale, blob.Out()));
  K_FAILS("-12 arChannelOrder is out of range (arChannelOrder)",
          KBlobFromImages(rgb, 3, wrongOrder, add, scale, blob.Out()));
}

TEST(KBlobImagesTest, HavePaddingAroundThem) {
  const KRef<KImage> image = ImageOf(kpfGrayscale8U, 2, 1, {0, 255});
  KRef<KBlob> blob;
  K_OK(KImageToNetInput(image, {}, 255, 1, blob.Out()));
  EXPECT_EQ(Values(blob), (std::vector<KSingle>{-1, 0}));
  K_OK(KImageToNetInput(image, {.left = 1, .right = 2, .bottom = 1, .value = 7}, 127.5f, 1, blob.Out()));
  EXPECT_EQ(blob->shape, (KBlobShape{1, 1, 2, 5}));
  EXPECT_EQ(Values(blob), (std::vector<KSingle>{7, -1, 1, 7, 7, 7, 7, 7, 7, 7}));
  K_FAILS("-10 padding is invalid (padding)", KImageToNetInput(image, {.top = -1}, 1, 0, blob.Out()));
}

TEST(KBlobImagesTest, TakeAChannelFromADataFile) {
  const KTestFolder folder;
  std::string mask;
  for (const KInt32 number : {2, 2, 2, 0, 0x3F800000, 0, 0, 0x3F000000})  // 2 x 2 floats: 1, 0, 0, 0.5
    mask.append(reinterpret_cast<const char*>(&number), sizeof number);
  KTestWriteFile(folder.path / "bin/masks.kdf", KTestDataFile({{"mask", 0x100, mask}}));
  KRef<KDataFileManager> manager;
  K_OK(KDataFileManagerGet(manager.Out()));
  K_OK(KDataFileManagerSearch(manager, (folder.path / "bin").string()));

  const KRef<KImage> image = ImageOf(kpfGrayscale8U, 4, 4, Bytes(16, 51));
  KRef<KBlob> blob;
  K_OK(KBlobFromImageWithChannel(image, 2, 2, "mask", 0x100, blob.Out()));
  EXPECT_EQ(blob->shape, (KBlobShape{1, 4, 2, 2}));
  std::vector<KSingle> expected(12, 51 * (1 / 255.f));
  for (const KSingle value : {1.f, 0.f, 0.f, 0.5f}) expected.push_back(value);
  EXPECT_EQ(Values(blob), expected);
  K_FAILS("-1 Wrong channel size in the mask",
          KBlobFromImageWithChannel(image, 2, 3, "mask", 0x100, blob.Out()));
  K_FAILS("-10 Additional channel blob is missing",
          KBlobFromImageWithChannel(image, 2, 2, "mask", 0x200, blob.Out()));
}
