#include "examples/verify/KPrints.h"

#include <cmath>
#include <cstdio>

#include "biometrics/fingers/extraction/KFExtractor.h"
#include "biometrics/identification/KMatcher.h"
#include "core/object/KError.h"
#include "core/services/streams/KObjectSaving.h"
#include "core/services/system/KPath.h"
#include "examples/verify/KMarkedPicture.h"
#include "examples/verify/KPrintImage.h"

namespace {

struct Print : KNamedImage {
  KRef<KFRecord> features;
  KRef<KBuffer> record;  // of them, as a file or database would keep it
  double milliseconds = 0;
};

// Red boxes where ridges end, blue ones where they fork, and green ones at cores and deltas.
KResult SavePicture(HKImage hImage, HKFRecord hRecord, const KText& fileName) {
  constexpr double small = 3, large = 6;
  const double scaleX = hImage->horzResolution / 500,
               scaleY = hImage->vertResolution / 500;  // records count in 500ths of an inch
  KMarkedPicture picture;
  K_TRY(picture.Init(hImage));
  for (const KFMinutia& m : hRecord->subRecords[0]->minutiae) {
    const KMarkColor color = m.type == KFMinutiaType::End ? kMarkRed : kMarkBlue;
    const double x = m.x * scaleX, y = m.y * scaleY, angle = m.angle * M_PI / 128, cosine = std::cos(angle),
                 sine = std::sin(angle);
    picture.BoxAround(x, y, small, color);
    picture.Line(x + small * cosine, y + small * sine, x + 3 * small * cosine, y + 3 * small * sine, color);
  }
  const auto markSingular = [&](const auto& points) {
    for (const auto& point : points) picture.BoxAround(point.x * scaleX, point.y * scaleY, large, kMarkGreen);
  };
  markSingular(hRecord->cores);
  markSingular(hRecord->doubleCores);
  markSingular(hRecord->deltas);
  return picture.Save(fileName);
}

KResult Prepare(const KNamedImage& image, bool isAlone, Print& print) {
  constexpr KSingle largest = 2.5;  // inches: rolled prints have 1.6
  KSingle refused;
  print.name = image.name;
  K_TRY(KPrintImageFromImage(image.image, print.image.Out(), &refused));
  KTellRefusedResolution(print.name, refused);
  return KSingle(print.image->width) > largest * print.image->horzResolution ||
                 KSingle(print.image->height) > largest * print.image->vertResolution
             ? KErrorReportW(keFormat,
                             isAlone ? u"The image is too large for one finger, and shows no hand"
                                     : u"The image is too large for one finger: a hand has to come alone")
             : KResult(0);
}

// Makes the record by which the finger will be known.
KResult Extract(Print& print) {
  KRef<KStopwatch> stopwatch;
  KRef<KFExtractor> extractor;
  KInt32 status;
  K_TRY(KfeCreate(extractor.Out()));
  const KUInt32 keepImage = kfeReturnNone;
  const KUInt8 leastQuality = 157;  // landscapes have up to 156
  K_TRY(KfeSetParameter(extractor, kfeReturnedImage, &keepImage));
  K_TRY(KfeSetParameter(extractor, kfeQualityThreshold, &leastQuality));
  K_TRY(KStopwatchStartNew(stopwatch.Out()));
  K_TRY(KfeExtract(extractor, print.image, KFPosition::Unknown, KFImpressionType::LiveScanPlain, &status,
                   print.features.Out()));
  print.milliseconds = KMillisecondsOf(stopwatch);
  if (status != kfeStatusExtracted)
    return KErrorReportW(keFormat, u"The image is not clear enough to know the finger by");
  return KObjectSaveToMemoryN(print.features, 0, print.record.Out());
}

KResult Verify(const Print& enrolled, const Print& print) {
  KRef<KMatcher> matcher;
  KRef<KStopwatch> stopwatch;
  KInt32 score;
  K_TRY(KMCreate(matcher.Out()));
  K_TRY(KStopwatchStartNew(stopwatch.Out()));
  K_TRY(KMVerify(matcher, enrolled.record->ptr, enrolled.record->size, print.record->ptr, print.record->size,
                 nullptr, &score));
  std::printf("   score %4d in %.1f ms: %s\n", score, KMillisecondsOf(stopwatch),
              score > 0 ? "the same finger" : "another finger");
  return 0;
}

}  // namespace

int KVerifyPrints(const std::string& folder, const std::vector<KNamedImage>& prints) {
  Print first;
  int status = 0;
  for (const KNamedImage& image : prints) {
    Print print;
    if (Prepare(image, prints.size() == 1, print) < 0 || Extract(print) < 0) {
      status |= KFail(image.name, "neither a face nor a clear fingerprint");
      continue;
    }
    const bool isFirst = !first.record;
    const std::string path = folder + "/" + print.name;
    if (SavePicture(print.image, print.features, path + "-minutiae.png") < 0 ||
        (isFirst && KFileSave(path + ".kfr", print.record->ptr, print.record->size) < 0))
      return KFail(folder, "cannot be written to");
    std::printf("%s  %3d minutiae in %4.1f ms", KInColumn(print.name, KNameWidth(prints)).c_str(),
                print.features->subRecords[0]->minutiae.count, print.milliseconds);
    if (isFirst) {
      std::printf("   enrolled: %s.kfr\n", path.c_str());
      first = print;
    } else if (Verify(first, print) < 0) {
      return KFail(print.name, "cannot be compared");
    }
  }
  if (first.record) std::printf("Pictures with the minutiae: %s/*-minutiae.png\n", folder.c_str());
  return status;
}
