// Draws eyes, and cuts out of them what the networks see in the SDK, by the SDK's own functions, with what
// they should answer:
//
//   iris_lessons FIRST_EYE COUNT FOLDER
//   iris_lessons judges COUNT FILE PHOTO...     for the judges of the detection confidence
//
// The latter needs irises.kdf with a trained box network, and photos of anything but eyes.

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <numbers>
#include <string>

#include "biometrics/irises/images/KImageWarp.h"
#include "biometrics/irises/segmentation/KEIrisBoxDetection.h"
#include "biometrics/irises/segmentation/KEIrisDetectionConfidence.h"
#include "biometrics/irises/segmentation/KEIrisDetector.h"
#include "biometrics/irises/segmentation/KEIrisSegmentation.h"
#include "examples/eyes/KDrawnEye.h"
#include "media/image/KImageFormat.h"
#include "media/image/KImageReader.h"
#include "media/image/KImages.h"

namespace {

constexpr double pi = std::numbers::pi;

// Ends the whole run at the first failure. std::exit does not destroy objects on the stack, so the
// destructors below, which call Check themselves, do not run after it.
void Check(bool isFine) {
  if (isFine) return;
  std::perror("failed");
  std::exit(1);
}

// Each record is the rows of one image followed straight by its floats, with no header or count,
// so whoever reads the file must know both sizes beforehand.
class Lessons {  // of one network: images in bytes, and the answers as floats
 public:
  Lessons(const std::string& folder, const char* name, const char* first)
      : file(std::fopen((folder + "/" + name + "-" + first + ".bin").c_str(), "wb")) {
    Check(file);
  }
  ~Lessons() { Check(std::fclose(file) == 0); }
  // Goes row by row so that padding stays out of the file. The answer must not be empty: fwrite
  // returns 0 for a size of 0, which Check takes for a failure.
  void Add(HKImage hImage, const std::vector<float>& answer) {
    for (KUInt32 y = 0; y < hImage->height; y++) Check(std::fwrite(hImage->Row(y), hImage->width, 1, file));
    Check(std::fwrite(answer.data(), sizeof(float) * answer.size(), 1, file));
  }

 private:
  FILE* file;
};

// Halves the range 20 times, which narrows 300 pixels to about 0.0003. The test must hold at
// inside and fail at outside, with one change between them, as neither end is tried.
template <class Test>
double Border(double inside, double outside, Test isInside) {
  for (int i = 0; i < 20; i++) {
    const double middle = (inside + outside) / 2;
    (isInside(middle) ? inside : outside) = middle;
  }
  return inside;
}

bool IsInside(const KEyeRing& ring, double x, double y) {
  return std::hypot(x - ring.x, y - ring.y) < ring.RadiusAt(std::atan2(y - ring.y, x - ring.x));
}

KRectF BoxOf(const KEyeRing& ring) {
  KPointF points[64];
  for (int i = 0; i < 64; i++) {
    const KDrawnPoint p = ring.At(2 * pi * i / 64);
    points[i] = {KSingle(p.x), KSingle(p.y)};
  }
  KRectF box;
  Check(KPointsBoundingRect(points, 64, &box) >= 0);
  return box;
}

KRef<KImage> ImageOf(const KDrawnEye& eye) {
  KRef<KImage> image;
  Check(KImageCreateFromData(kpfGrayscale8U, KUInt32(eye.width), KUInt32(eye.height), 0, KSizeType(eye.width),
                             eye.pixels.data(), eye.pixels.size(), 0, image.Out()) >= 0);
  return image;
}

KPointF CentreOf(const KRectF& box) { return {box.x + box.width / 2, box.y + box.height / 2}; }

// Draws one eye and knows its true shape, from which the Teach methods work out their answers.
// They share random, so the order of calls changes what they write. Fields are set in the order of
// their declaration: box needs shape, and middle and side need box.
class Eye {
 public:
  explicit Eye(KUInt64 seed)
      : look(KChooseEyeLook(seed, 0, kAnyCamera)),
        shape(seed, look),
        random(seed, 99),
        image(ImageOf(KDrawEye(seed, look))) {}

  void TeachBoxes(Lessons& lessons) {  // in the whole image, and ever closer round a place that may be wrong
    // Widens the region to 4:3 with the image in its middle: 480 x 480 becomes 640 x 480, starting
    // at x = -80.
    const KInt32 width = std::max(look.width, look.height * 4 / 3), height = width * 3 / 4;
    TeachBox(lessons, {-(width - look.width) / 2, -(height - look.height) / 2, width, height});
    for (const auto& [scale, off] :
         {std::pair(random.Between(2, 5), 0.0), {1.9, 0.2}, {1.5, 0.1}, {1.2, 0.07}}) {
      // An off of 0 marks the first, widest crop: its size is exact, but its place may be wrong by
      // a share that grows with the scale.
      const double away = off > 0 ? off : 0.4 * scale, seen = side * (1 + off * Bell());
      const double left = middle.x + away * side * Bell() / 2 - seen / 2,
                   top = middle.y + away * side * Bell() / 2 - seen / 2;
      TeachBox(lessons, KEIrisCropAroundBox({KSingle(left), KSingle(top), KSingle(seen), KSingle(seen)},
                                            {look.width, look.height}, KSingle(scale)));
    }
  }

  // The first look is about the middle of a box that may be wrong, later ones about that of the pupil.
  void TeachContours(Lessons& lessons) {
    for (const double off : {0.05, 0.16, 0.08, 0.025, 0.02}) {
      // These two values tell first looks from later ones, so if they change in the list above,
      // they must change here as well.
      const bool isFirst = off == 0.05 || off == 0.16;
      const KPointF centre = Near(isFirst ? middle : CentreOf(BoxOf(shape.pupil)), off);
      const double reach = std::hypot(box.width, box.height) / 2 * (isFirst ? 1.1 : 1) * (1 + off * Bell());
      // Border measures outwards from the centre and needs it inside the ring, so a place that
      // missed the pupil gives no lesson.
      if (!IsInside(shape.pupil, centre.x, centre.y)) continue;
      std::vector<float> radii;
      for (const KEyeRing& ring : {shape.pupil, shape.iris})
        for (int i = 0; i < KDrawnEye::pointCount; i++) {
          const double angle = 2 * pi * i / KDrawnEye::pointCount;
          const double radius = Border(0, 3 * ring.radius, [&](double r) {
            return IsInside(ring, centre.x + r * std::cos(angle), centre.y + r * std::sin(angle));
          });
          // In steps of the patch, not of the image: radius 50 with reach 80 gives 75 of 120. The
          // pupil's radii come before those of the iris.
          radii.push_back(float(radius / reach * patchSize));
        }
      Teach(lessons, centre, reach, radii);
    }
  }

  void TeachAngle(Lessons& lessons) {
    Teach(lessons, Near(middle, 0.04), 0.75 * side * (1 + 0.04 * Bell()), {float(look.turns * 360)});
  }

  // How high both lids are at 17 places across the region that is looked at, if the head is upright enough.
  void TeachLids(Lessons& lessons) {
    constexpr KInt32 width = 160, height = 120, places = 17;
    // A cosine of 0.9 is a tilt of about 26 degrees. Eyes beyond it add nothing, so this file may
    // hold fewer lessons than there were eyes.
    if (shape.cosine < 0.9) return;
    const double radius = side / 2 * (1 + 0.02 * Bell());
    const KPointF centre = Near(middle, 0.04);
    const KRect region{KInt32(centre.x - 1.6 * radius), KInt32(centre.y - 1.2 * radius), KInt32(3.2 * radius),
                       KInt32(2.4 * radius)};
    std::vector<float> heights;
    for (const bool isUpper : {true, false})
      for (int i = 0; i < places; i++) {
        const double x = region.x + region.width * i / (places - 1.0), reach = 3 * radius;
        // The lids are given in the head's own coordinates, so the height in the image has to be
        // searched for. The range exceeds the region, so heights below 0 or above 1 can come out.
        const double y = Border(centre.y - reach, centre.y + reach, [&](double at) {  // above the lid's edge
          const KDrawnPoint p = shape.InHead(x, at);
          return p.y < (isUpper ? shape.lids.UpperAt(p.x) : shape.lids.LowerAt(p.x));
        });
        heights.push_back(float((y - region.y) / region.height));
      }
    KRef<KImage> view;
    const KRect fromPixelMiddles{region.x + region.width / width / 2, region.y + region.height / height / 2,
                                 region.width, region.height};
    Check(KEIrisResampleRegion(image, fromPixelMiddles, width, height, 0, view.Out()) >= 0);
    lessons.Add(view, heights);
  }

 private:
  static constexpr KInt32 patchSize = 120;

  double Bell() { return random.Around(0, 1) + random.Around(0, 1); }
  KPointF Near(const KPointF& place, double off) {
    const double x = place.x + off * side / 2 * Bell(), y = place.y + off * side / 2 * Bell();
    return {KSingle(x), KSingle(y)};
  }
  // Answers in pixels of the view: the middle, then half the width and half the height. With a
  // region 480 wide, across is 0.2, so a box 200 wide gives 20.
  void TeachBox(Lessons& lessons, const KRect& region) {
    const KInt32 width = 96, height = 72;
    const float across = float(width) / float(region.width), down = float(height) / float(region.height);
    KRef<KImage> view;
    Check(KEIrisResampleRegion(image, region, width, height, 0, view.Out()) >= 0);
    lessons.Add(view, {(middle.x - float(region.x)) * across, (middle.y - float(region.y)) * down,
                       box.width * across / 2, box.height * down / 2});
  }
  void Teach(Lessons& lessons, const KPointF& centre, double reach, const std::vector<float>& answer) {
    KRef<KImage> patch;
    Check(KImagePolarUnwrap(image, centre, KSingle(reach), patchSize, patchSize, patch.Out()) >= 0);
    lessons.Add(patch, answer);
  }

  const KEyeLook look;
  const KEyeShape shape;
  KDrawingRandom random;
  const KRectF box = BoxOf(shape.iris);
  const KPointF middle = CentreOf(box);
  const double side = (box.width + box.height) / 2;
  const KRef<KImage> image;
};

// Places that the box network finds, and whether they are eyes.
class JudgeLessons {
 public:
  explicit JudgeLessons(const char* path) : file(std::fopen(path, "wb")) { Check(file); }
  ~JudgeLessons() { Check(std::fclose(file) == 0); }

  // Offers up to two lessons: the box that was found, judged by the true iris, and one beside the
  // eye. A found box that is neither clearly right nor clearly wrong is left out.
  void AddEye(KUInt64 seed) {
    const KEyeLook look = KChooseEyeLook(seed, 0, kAnyCamera);
    const KEyeRing iris = KEyeShape(seed, look).iris;
    const KRef<KImage> image = ImageOf(KDrawEye(seed, look));
    const KRectF found = Find(image);
    const KPointF middle = CentreOf(found);
    // Growth is the logarithm of found against true radius, so too large and too small count
    // alike: 0.15 is a factor of about 1.16, and 0.5 one of about 1.65.
    const double away = std::hypot(middle.x - iris.x, middle.y - iris.y) / iris.radius,
                 growth = std::abs(std::log((found.width + found.height) / 4 / iris.radius));
    if (away < 0.15 && growth < 0.15) {
      // 0.1 turns are 36 degrees; a box found well on an eye tilted further serves as an example
      // of neither answer.
      if (std::abs(look.turns) < 0.1) Add(image, found, true);
    } else if (away > 0.6 || growth > 0.5) {
      Add(image, found, false);
    }
    const double angle = random.Between(0, 2 * pi), off = random.Between(0.6, 2) * iris.radius,
                 half = iris.radius * random.Between(0.7, 1.4);  // beside it
    Add(image,
        {KSingle(iris.x + off * std::cos(angle) - half), KSingle(iris.y + off * std::sin(angle) - half),
         KSingle(2 * half), KSingle(2 * half)},
        false);
  }
  void AddShutEye(KUInt64 seed) {
    KEyeConditions conditions = kAnyCamera;
    conditions.isShut = true;
    AddOther(ImageOf(KDrawEye(seed, KChooseEyeLook(seed, 0, conditions))));
  }
  void AddNoise() {
    constexpr KInt32 width = 320, height = 240;
    const KDrawingNoise field(random, width, height, random.Between(3, 120));
    const double strength = random.Between(5, 100), grain = random.Between(0, 30);
    KDrawnEye none{.width = width, .height = height};
    for (KInt32 i = 0; i < width * height; i++) {
      const double shade = 128 + strength * field.At(i % width, i / width) + random.Around(0, grain);
      none.pixels.push_back(KUInt8(std::clamp(shade, 0.0, 255.0)));
    }
    AddOther(ImageOf(none));
  }
  void AddPhoto(const char* path) {
    constexpr int partCount = 60;
    KRef<KImageReader> reader;
    KRef<KImage> photo, grey, part;
    Check(KImageFormatCreateReaderFromFile(nullptr, path, 0, reader.Out()) >= 0);
    Check(KImageReaderRead(reader, 0, nullptr, photo.Out()) >= 0);
    Check(KImagesConvert(photo, kpfGrayscale8U, nullptr, nullptr, grey.Out()) >= 0);
    const KInt32 photoWidth = KInt32(grey->width), photoHeight = KInt32(grey->height);
    for (int i = 0; i < partCount; i++) {
      // Parts are 0.15 to 1 times the widest 4:3 that fits: 120 to 800 pixels in a photo of 1000 x
      // 600. The 1 added below keeps the range of places above 0 when a part fills the photo.
      const KInt32 width = KInt32(std::min(photoWidth, photoHeight * 4 / 3) * random.Between(0.15, 1)),
                   height = width * 3 / 4, left = random.Below(photoWidth - width + 1),
                   top = random.Below(photoHeight - height + 1);
      Check(KEIrisResampleRegion(grey, {left, top, width, height}, 480, 360, 0, part.Out()) >= 0);
      AddOther(part);
    }
  }

 private:
  static KRectF Find(HKImage hImage) {
    KRectF box;
    Check(KEIrisDetectBoxRefined({}, hImage, &box) >= 0);
    return box;
  }
  void AddOther(HKImage hImage) { Add(hImage, Find(hImage), false); }
  // Drops boxes that fail these checks without a word, so a call may add nothing: 90 x 130 has a
  // ratio of 1.44 and is left out, while 100 x 130 passes that test.
  void Add(HKImage hImage, const KRectF& box, bool isEye) {
    const auto [shorter, longer] = std::minmax(box.width, box.height);
    const bool isAsked = KEIrisBoxIsSound(box, hImage) &&
                         KEIrisBoxMeetsImage(box, KInt32(hImage->width), KInt32(hImage->height)) &&
                         shorter > 64 && longer <= 1.4f * shorter;
    if (!isAsked) return;
    KFloatImage image, patch, normalized;
    KFhogVector features{};
    Check(KEIrisPrepareFloatImage(hImage, box, &image) >= 0 && KEIrisEyePatch(image, box, &patch) >= 0 &&
          KEIrisPatchNormalize(patch, &normalized) >= 0);
    KFhogFeatures(normalized, &features);
    const float answer = isEye;
    // An eye is written once, anything else three times: as it is, and after one and three turns.
    // Turn 2 is made but not written, as turn 3 builds on it.
    for (int turn = 0; turn < (isEye ? 1 : 4);
         turn++) {  // others must not look like eyes lying on their side
      if (turn != 2)
        Check(std::fwrite(features.data(), sizeof features, 1, file) &&
              std::fwrite(&answer, sizeof answer, 1, file));
      features = KFhogTurn(features);
    }
  }

  FILE* file;
  // The seed is fixed and all lessons share these draws, so one more draw anywhere shifts those
  // that follow.
  KDrawingRandom random{77};
};

}  // namespace

int main(int argc, char** argv) {
  if (argc > 4 && std::string(argv[1]) == "judges") {
    JudgeLessons lessons(argv[3]);
    // Eyes from this seed on are new to the networks as long as the runs that taught them ended
    // below it.
    const KUInt64 count = std::strtoull(argv[2], nullptr, 10), first = 5000000;
    for (KUInt64 seed = first; seed < first + count; seed++) {
      lessons.AddEye(seed);
      // One seed in four also brings a shut eye and noise: a COUNT of 1000 tries 250 of each.
      if (seed % 4) continue;
      lessons.AddShutEye(seed);
      lessons.AddNoise();
    }
    for (int i = 4; i < argc; i++) lessons.AddPhoto(argv[i]);
    return 0;
  }
  if (argc != 4) {
    std::fputs("iris_lessons FIRST_EYE COUNT FOLDER\niris_lessons judges COUNT FILE PHOTO...\n", stderr);
    return 2;
  }
  const char *const first = argv[1], *const folder = argv[3];
  Lessons boxes(folder, "bbox", first), contours(folder, "contour", first), angles(folder, "angle", first),
      lids(folder, "eyelids", first);
  const KUInt64 from = std::strtoull(first, nullptr, 10), count = std::strtoull(argv[2], nullptr, 10);
  for (KUInt64 seed = from; seed < from + count; seed++) {
    Eye eye(seed);
    eye.TeachBoxes(boxes);
    eye.TeachContours(contours);
    eye.TeachAngle(angles);
    eye.TeachLids(lids);
  }
}
