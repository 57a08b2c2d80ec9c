#include "standards/iso/fingers/FirImageSettings.h"

#include <cmath>

K_ENUM_TYPE(FirImageCompressionAlgorithm, .upperName = u"FIR_Image_Compression_Algorithm")

bool FirIsScanResolutionValid(KVersion version, const FirImageSettings& settings, KUInt16 value) {
  const KInt32 least = version == fir20 ? 0 : settings.IsPerCentimeter() ? 49 : 125;
  return value >= least && value <= settings.MaxResolution();
}

bool FirIsAspectRatioValid(const FirImageSettings& settings) {
  const KSingle horz = settings.horzImageResolution, vert = settings.vertImageResolution;
  return horz > 0 && vert > 0 && std::abs(horz / vert - 1) <= 0.01f;
}

bool FirIsDepthCompatible(const FirImageSettings& settings) {
  const KInt32 depth = settings.pixelDepth;
  switch (settings.compression) {
    case FirImageCompressionAlgorithm::NotBitPacked:
    case FirImageCompressionAlgorithm::BitPacked:
      return true;
    case FirImageCompressionAlgorithm::PNG:
      return depth == 1 || depth == 2 || depth == 4 || depth == 8 || depth == 16;
    default:
      return depth == 8;
  }
}

bool FirIsResolutionCompatible(const BdifEdition& edition, const FirImageSettings& settings) {
  if (edition != BdifEdition{BdifStandard::Iso, fir10}) return true;
  const KInt32 finest = settings.IsPerCentimeter() ? 394 : 1000;
  return std::min(settings.horzScanResolution, settings.vertScanResolution) < finest ||
         settings.compression == FirImageCompressionAlgorithm::NotBitPacked ||
         settings.compression == FirImageCompressionAlgorithm::JPEG_2000;
}

KResult FirCheckResolutions(const FirImageSettings& settings, const FirResolutionMessages& messages) {
  if (settings.horzImageResolution > settings.horzScanResolution)
    return KErrorReportW(messages.code, messages.horzIsGreater);
  if (settings.vertImageResolution > settings.vertScanResolution)
    return KErrorReportW(messages.code, messages.vertIsGreater);
  return FirIsAspectRatioValid(settings) ? KResult(0)
                                         : KErrorReportW(messages.code, messages.otherAspectRatio);
}

KResult FirCheckDepthCompatible(const FirImageSettings& settings) {
  if (FirIsDepthCompatible(settings)) return 0;
  return KErrorReportW(keArgument,
                       u"Specified pixelDepth and imageCompressionAlgorithm values are incompatible");
}

KResult FirCheckResolutionCompatible(const BdifEdition& edition, const FirImageSettings& settings) {
  if (FirIsResolutionCompatible(edition, settings)) return 0;
  return KErrorReportW(keArgument,
                       u"Specified resolution and imageCompressionAlgorithm values are incompatible");
}

// ---- Acquisition levels ----

namespace {

struct Level {
  KUInt16 number;
  KInt32 pixelsPerCentimeter, pixelsPerInch, leastDepth;
  bool isCertified = false, isIsoOnly = false;

  bool IsIn(BdifStandard standard) const { return standard == BdifStandard::Iso || !isIsoOnly; }
};
constexpr Level levels[] = {
    {10, 49, 125, 1},
    {20, 98, 250, 3},
    {30, 197, 500, 8},
    {31, 197, 500, 8, true},  // by EFTS/F
    {35, 295, 750, 8, false, true},
    {40, 394, 1000, 8},
    {41, 394, 1000, 8, true},
};

const Level* FindLevel(BdifStandard standard, KUInt16 number) {
  const auto level = std::ranges::find(levels, number, &Level::number);
  return level != std::end(levels) && level->IsIn(standard) ? level : nullptr;
}

bool HaveLevel(std::span<const FirImageSettings> images, const Level& level) {
  const auto isKept = [&](auto partOf) {  // by all images that say anything of it
    bool isSaid = false;
    for (const FirImageSettings& image : images) {
      const KSingle part = partOf(image);
      if (part == 0) continue;
      if (part < 0.99f) return false;
      isSaid = true;
    }
    return isSaid;
  };
  const auto pixels = [&](const FirImageSettings& image) {
    return KSingle(image.IsPerCentimeter() ? level.pixelsPerCentimeter : level.pixelsPerInch);
  };
  return isKept([&](auto& image) { return image.horzScanResolution / pixels(image); }) &&
         isKept([&](auto& image) { return image.vertScanResolution / pixels(image); }) &&
         isKept([&](auto& image) { return KSingle(image.pixelDepth) / level.leastDepth; });
}

}  // namespace

bool FirIsLevelValid(BdifStandard standard, KUInt16 level) { return FindLevel(standard, level); }

bool FirHaveLevel(std::span<const FirImageSettings> images, BdifStandard standard, KUInt16 level) {
  const Level* const pLevel = FindLevel(standard, level);
  return pLevel && HaveLevel(images, *pLevel);
}

KResult FirCheckLevel(std::span<const FirImageSettings> images, BdifStandard standard, KUInt16 level) {
  if (FirHaveLevel(images, standard, level)) return 0;
  return KErrorReportW(
      keArgument,
      u"Specified parameters do not satisfy requirements for the specified imageAcquisitionLevel");
}

KUInt16 FirChooseLevel(std::span<const FirImageSettings> images, BdifStandard standard) {
  KUInt16 chosen = 0;
  for (const Level& level : levels) {
    if (level.isCertified || !level.IsIn(standard)) continue;
    if (!HaveLevel(images, level)) break;
    chosen = level.number;
  }
  return chosen;
}
