// Records of finger images that several tests use.

#pragma once

#include "core/services/streams/KObjectSaving.h"
#include "standards/iso/fingers/FirImages.h"
#include "tests/KTest.h"

inline constexpr BdifEdition firTestEditions[] = {{BdifStandard::Iso, fir10},
                                                  {BdifStandard::Ansi, fir10},
                                                  {BdifStandard::Iso, fir20},
                                                  {BdifStandard::Ansi, fir25}};

inline KUInt32 FirTestName(const BdifEdition& edition) {  // 0x0100 of ISO 1.0, 0x10100 of ANSI 1.0
  return KUInt32(edition.standard) << 16 | edition.version.value;
}

// A grey image of 500 pixels per inch whose values run through all that the format has.
inline KRef<KImage> FirTestImage(KUInt32 width, KUInt32 height, KPixelFormat pixelFormat = kpfGrayscale8U) {
  KRef<KImage> image;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KImageCreate(pixelFormat, width, height, 0, 0, image.Out()));
  for (KUInt32 y = 0; y < height; y++)
    for (KSizeType x = 0; x < image->stride; x++) image->Row(y)[x] = KUInt8(x * 7 + y * 3);
  image->horzResolution = image->vertResolution = 500;
  return image;
}

inline KResult FirTestCreate(HKImage hImage, const BdifEdition& edition,
                             FirImageCompressionAlgorithm compression, KUInt8 pixelDepth,
                             HFIRecord* phRecord) {
  const KUInt16 level = pixelDepth >= 8 ? 30 : 10;
  return FIRecordCreateFromKImage(hImage, level, BdifScaleUnits::PixelsPerInch, 500, 500, pixelDepth,
                                  compression, BdifFPPosition::LeftThumb, 0, edition.standard,
                                  edition.version, phRecord);
}

inline HFirFingerView FirTestView(HFIRecord hRecord, KInt32 index = 0) {
  return static_cast<HFirFingerView>(&*hRecord->views[index]);
}

inline std::vector<KUInt8> FirTestSave(HFIRecord hRecord, KUInt32 flags = 0) {
  KRef<KBuffer> buffer;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hRecord, flags, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}

inline KResult FirTestRead(const std::vector<KUInt8>& bytes, BdifStandard standard, KUInt32 flags,
                           HFIRecord* phRecord) {
  return FIRecordCreateFromMemory(bytes.data(), bytes.size(), flags, standard, nullptr, phRecord);
}
