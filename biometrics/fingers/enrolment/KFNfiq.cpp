#include "biometrics/fingers/enrolment/KFNfiq.h"

#include <algorithm>
#include <atomic>

#include "biometrics/fingers/enrolment/KNfiq2.h"
#include "biometrics/fingers/pixels/KFPrintImage.h"
#include "biometrics/model/KBiometricTypes.h"
#include "media/image/KImageCopy.h"
#include "media/image/KImageWriter.h"

static std::atomic<KNfiq1Proc> nfiq1Proc;

void KFingerSetNfiq1Proc(KNfiq1Proc pProc) { nfiq1Proc = pProc; }

static KResult GetImage(HKImage hImage, HKImage* phImage) {
  K_TRY(KFCheckPrintImage(hImage, kfLeastScannerResolution));
  return KFImageAtResolution(hImage, 500, phImage);
}

static bool IsTooPoorToCompute(KInt32 result) {
  constexpr KInt32 empty = 1, fewMinutiae = 2, noMinutiae = -80;
  return result == empty || result == fewMinutiae || result == noMinutiae;
}

KResult KFingerComputeNfiq1(HKImage hImage, KInt32, KUInt8* pNfiq1) {
  K_NOT_NULL(pNfiq1);
  KRef<KImage> image, packed;
  K_TRY(GetImage(hImage, image.Out()));
  const KNfiq1Proc pProc = nfiq1Proc;
  if (!pProc) return KErrorReportW(keNotSupported, u"There is no NFIQ 1.0 computation");
  K_TRY(KImageCreateFromImage(kpfGrayscale8U, image->width, image, 0, packed.Out()));
  KInt32 nfiqClass = 0;
  KSingle confidence;
  const KInt32 result = pProc(packed->Row(0), KInt32(packed->width), KInt32(packed->height), 8, 500, 0,
                              &nfiqClass, &confidence);
  if (IsTooPoorToCompute(result)) return NfiqQualityToScore(NfiqQuality::Poor, pNfiq1);
  return result ? KErrorReportW(keFailed) : NfiqQualityToScore(NfiqQuality(nfiqClass), pNfiq1);
}

KResult KFingerComputeNfiq2(HKImage hImage, KInt32, KUInt8* pNfiq2, Nfiq2Metrics* pFeatures) {
  K_NOT_NULL(pNfiq2);
  KRef<KImage> image;
  KRef<KImageFormat> bmp;
  KRef<KBuffer> file;
  K_TRY(GetImage(hImage, image.Out()));
  K_TRY(KImageFormatGetBmp(bmp.Out()));
  K_TRY(KImageSaveToMemory(image, bmp, nullptr, 0, file.Out()));
  KInt32 quality = kbqUnknown;
  KDouble f[std::tuple_size_v<Nfiq2Metrics>] = {}, pow, gab, indicators[4];
  K_TRY(KNfiq2ComputeFeatures(file->ptr, file->size, &quality, &f[0], &f[1], &f[2], &f[3], &f[4], &f[5],
                              &f[6], &f[7], &f[8], &f[9], &f[10], &f[11], &f[12], &f[13], &f[14], &f[15],
                              &f[16], &f[17], &f[18], 0, &pow, 0, &gab, 1, &indicators[0], &indicators[1],
                              &indicators[2], &indicators[3]));
  *pNfiq2 = KUInt8(quality);
  if (pFeatures) std::ranges::transform(f, pFeatures->begin(), [](KDouble value) { return KSingle(value); });
  return 0;
}
