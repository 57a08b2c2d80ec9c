// Photos of drawn people, and models made by hand for all that lies between such a photo and a template:
//
//   const KLTestPhotoModels models;
//   const KRef<KImage> photo = KLTestPhotoOf(3);  // a person: each number is somebody else
//
// Detection sees skin where heads are drawn, and knows by heart where the points of the mean head lie. The
// template consists of the colours of the face, against those of a face without spots.

#pragma once

#include <cmath>

#include "examples/prints/KDrawing.h"
#include "media/image/KImageCopy.h"
#include "tests/biometrics/faces/detection/KLTestDetection.h"
#include "tests/biometrics/faces/points/FacePointModels.h"

// Both divide by eight without a rest, as detection's network takes 60 by 40 pixels. Its two cells
// of 30 columns cover one half each, so heads fit at x = 120 and x = 360.
inline constexpr KInt32 kltPhotoWidth = 480, kltPhotoHeight = 320;  // with room for a second person

inline KHeadPicture KLTestPicture() {
  return {.width = kltPhotoWidth,
          .height = kltPhotoHeight,
          .eyesX = kltPhotoWidth / 4,
          .eyesY = 0.45 * kltPhotoHeight,
          .eyeDistance = kltPhotoWidth / 8};
}

// People differ by the spots on their skin.
inline KRef<KImage> KLTestPhotoOf(KInt32 person, const KHeadPicture& picture = KLTestPicture()) {
  constexpr double spotSize = 16, depth = 40;
  KDrawnHead head;
  EXPECT_GE(KDrawHead(picture, &head), 0);
  // The seed depends on the number alone, so a person keeps the same spots in photos of one size.
  // They are fixed to the photo, not to the head: a picture with moved eyes gets other spots on
  // the face.
  KDrawingRandom random(KUInt64(person) + 100);
  const KDrawingNoise spots(random, picture.width, picture.height, spotSize);
  for (KInt32 y = 0; y < picture.height; y++)
    for (KInt32 x = 0; x < picture.width; x++)
      for (KInt32 channel = 0; channel < 3; channel++) {
        KUInt8& pixel = head.image->Row(KUInt32(y))[3 * x + channel];
        // All three channels shift alike, so red less blue, by which detection finds skin, stays
        // as drawn unless a channel is clamped, as 230 + 36 is to 255.
        pixel = KUInt8(std::clamp(pixel + depth * spots.At(x, y), 0., 255.));
      }
  return head.image;
}

// Puts another person into the right half.
inline void KLTestAddPerson(HKImage hPhoto, KInt32 person) {
  constexpr KUInt32 half = kltPhotoWidth / 2;
  // The left half has the eyes at x = 120, so the copy has them at x = 360, the same place within
  // the second detection cell. The photo needs the usual test size.
  EXPECT_GE(KImageCopyRect(KLTestPhotoOf(person), 0, 0, half, kltPhotoHeight, hPhoto, half, 0), 0);
}

inline const KDrawnHead& KLTestMeanHead() {  // where the models look for faces
  // Drawn once and shared, since the models and the template's mean must agree on the same points.
  static const KDrawnHead head = [] {
    KHeadPicture picture = KLTestPicture();
    KDrawnHead mean;
    picture.noise = 0;
    EXPECT_GE(KDrawHead(picture, &mean), 0);
    return mean;
  }();
  return head;
}

// What the template network sees, calculated without it: red and blue in 16 x 16 cells around the face.
inline std::vector<KSingle> KLTestFaceColors(const KImage& photo,
                                             std::span<const KDrawnPoint> points = KLTestMeanHead().points) {
  constexpr KInt32 cellCount = 16, lookCount = 6;
  KDrawnPoint eyes = points[27], mouth{0, 0};
  for (KSizeType i = 36; i < 48; i++) eyes = {eyes.x + points[i].x, eyes.y + points[i].y};
  for (KSizeType i = 48; i < 68; i++) mouth = {mouth.x + points[i].x / 20, mouth.y + points[i].y / 20};
  eyes = {eyes.x / 13, eyes.y / 13};
  // The square's centre is a tenth of the way from eyes to mouth. With eyes at y = 100 and the
  // mouth straight below at 150, half is 70 and the square spans 35 to 175. It has to lie within
  // the photo.
  const double half = 1.4 * std::hypot(mouth.x - eyes.x, mouth.y - eyes.y);
  const double left = 0.9 * eyes.x + 0.1 * mouth.x - half, top = 0.9 * eyes.y + 0.1 * mouth.y - half;
  std::vector<KSingle> colors;
  // All red cells come first, row by row, then the blue ones: 2 x 256 numbers in the order of
  // TemplateNet()'s outputs, which its bias relies on.
  for (const KInt32 channel : {0, 2})
    for (KInt32 cell = 0; cell < cellCount * cellCount; cell++) {
      double sum = 0;
      for (KInt32 look = 0; look < lookCount * lookCount; look++) {
        // Looks at the middles of 6 x 6 parts. In a cell 10 pixels wide the first is 0.83 from the
        // edge and the last 9.17, before cutting to whole pixels.
        const auto at = [&](double start, KInt32 place, KInt32 part) {
          return KInt32(start + (place + (part + 0.5) / lookCount) * 2 * half / cellCount);
        };
        const KInt32 x = at(left, cell % cellCount, look % lookCount),
                     y = at(top, cell / cellCount, look / lookCount);
        sum += photo.Row(KUInt32(y))[3 * x + channel];
      }
      colors.push_back(KSingle((sum / (lookCount * lookCount) - 127.5) / 128));
    }
  return colors;
}

struct KLTestPhotoModels : KFTestModels {
  KLTestPhotoModels() {
    AddDetection();
    const KDrawnHead& head = KLTestMeanHead();
    Add("faces/detect-segments/feature-points/ibug-track", 0x202, FacePointModel());
    Add("faces/detect-segments/feature-points/ibug-detect", 0x300, HeatMaps(head, SquareOf(head)));
    Add("faces/create-template/quality", 0x200, QualityNet());
    Add("faces/create-template/medium", 0x600, TemplateNet());
  }

 private:
  void AddDetection() {  // in an eighth of the size, with a cell for each half
    constexpr KInt32 cell = 30, width = 60, height = 40, planeSize = cell * cell, faceX = 15, faceY = 20;
    constexpr KSingle anchorSize = 0.4f, scale = 0.00784f, steepness = 0.2f, leastRedness = 30;
    std::vector<KSingle> skin(2 * 3 * planeSize);
    for (KInt32 y = faceY - 2; y < faceY + 2; y++)
      for (KInt32 x = faceX - 2; x < faceX + 2; x++) {
        KSingle* const weight = &skin[KSizeType(3 * planeSize + y * cell + x)];
        // Sixteen pixels share the steepness, and the division by scale suits input multiplied by
        // it. The second score thus rises by 0.2 for each colour step by which the first plane's
        // mean exceeds the third's.
        weight[0] = steepness / 16 / scale;
        weight[2 * planeSize] = -weight[0];
      }
    const KRect face = SquareOf(KLTestMeanHead());
    const double length = anchorSize * kltPhotoHeight;
    // Offsets from an anchor 0.4 x 320 = 128 pixels long, centred at (120, 160). A face 128 wide
    // has size 0, and a centre 12.8 pixels further right gives x = 1.
    const KSingle size = KSingle(5 * std::log(face.width / length)),
                  x = KSingle((face.x + face.width / 2. - kltPhotoWidth / 4.) * 10 / length),
                  y = KSingle((face.y + face.height / 2. - kltPhotoHeight / 2.) * 10 / length);
    NetWriter net({1, 3, height, width});
    const auto add = [&](const std::vector<KSingle>& weights, const std::vector<KSingle>& biases) {
      const KInt32 count = KInt32(biases.size());
      return net.Add(KLayerType::Convolution, {0},
                     NetWriter::Kernel{.outputs = count, .kernel = cell, .stride = cell}.Fields(),
                     {1, count, 1, 2}, {BlobOf({count, 3, cell, cell}, weights), BlobOf({count}, biases)});
    };
    // Zero weights leave the biases, so both cells give the same box relative to their own
    // anchors. The skin score starts at 0.2 x (120 - 104 - 30) = -2.8 and must rise above the
    // other score's 0.
    const KInt32 boxes = add(std::vector<KSingle>(4 * 3 * planeSize), {y, x, size, size}),
                 logits = add(skin, {0, steepness * (120 - 104 - leastRedness)});
    net.Add(KLayerType::Flatten, {boxes}, {1, -1}, {1, 8});
    net.Add(KLayerType::Flatten, {logits}, {1, -1}, {1, 4});
    Add("faces/detect/90", 0x100, net);

    std::string layout;
    // Appends raw bytes, so the argument types set the layout: anchorSize must stay a KSingle, as
    // a double would take more room.
    const auto write = [&](auto... values) {
      (layout.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
    };
    write(height, width, 1, 1, 2, anchorSize, 1);
    Add("faces/detect/90/meta", 0x100, layout);
    Add("faces/detect-segments/orientation/90", 0x301, LookNet(face));
  }

  // The closer look: a face without a mask, from the front.
  static NetWriter LookNet(const KRect& face) {
    constexpr KInt32 cellSize = 4, gridSize = kltSquareSize / cellSize;
    const auto& p = KLTestMeanHead().points;
    const auto middle = [&](KInt32 a, KInt32 b) {
      return KDrawnPoint{(p[a].x + p[b].x) / 2, (p[a].y + p[b].y) / 2};
    };
    const KDrawnPoint points[] = {middle(48, 54),
                                  middle(36, 45),
                                  middle(36, 39),
                                  middle(42, 45),
                                  p[30],
                                  {double(face.x), double(face.y)},
                                  {double(face.x + face.width), double(face.y + face.height)}};
    // Photo pixels per grid cell, with a twentieth of the face's width added on each side. The
    // face's upper left corner thus lies at 0.05 / 1.1, or 1/22, of the look.
    const double unit = 1.1 * face.width / kltSquareSize * cellSize;
    std::vector<KSingle> field;
    for (const KDrawnPoint& point : points)
      for (const double place :
           {(point.x - face.x + 0.05 * face.width) / unit, (point.y - face.y + 0.05 * face.width) / unit})
        for (KInt32 cell = 0; cell < gridSize * gridSize; cell++) {
          // Planes alternate between x and y, and the number of finished ones tells which is being
          // filled. Values are distances from the cell's middle, in cells: a point at 5.2 has 1.7
          // in column 3.
          const bool isRow = field.size() / (gridSize * gridSize) % 2 == 1;
          field.push_back(KSingle(place - (isRow ? cell / gridSize : cell % gridSize) - 0.5));
        }
    NetWriter net({1, 3, kltSquareSize, kltSquareSize});
    net.Add(KLayerType::Convolution, {0},
            NetWriter::Kernel{.outputs = 5, .kernel = kltSquareSize, .stride = kltSquareSize}.Fields(),
            {1, 5, 1, 1},
            {BlobOf({5, 3, kltSquareSize, kltSquareSize},
                    std::vector<KSingle>(5 * 3 * kltSquareSize * kltSquareSize)),
             BlobOf({5}, {9, -9, 0, 0, 0})});
    SayAlways(net, {1, 2 * kdpCount, gridSize, gridSize}, field);
    return net;
  }

  static NetWriter QualityNet() {  // the darker, the worse
    constexpr KInt32 defectCount = 6, light = 4;
    std::vector<KSingle> weights(3 * defectCount), biases(defectCount, 0.05f);
    // This defect becomes 0.3 less the input's mean: 0.2 for a mean of 0.1. The others stay at
    // 0.05.
    for (KInt32 plane = 0; plane < 3; plane++) weights[3 * light + plane] = -1.f / 3;
    biases[light] = 0.3f;
    NetWriter net({1, 3, 96, 96});
    net.Add(KLayerType::InnerProduct, {net.GlobalAverage(0)}, {defectCount, 1, 1, 0}, {1, defectCount},
            {BlobOf({defectCount, 3}, weights), BlobOf({defectCount}, biases)});
    return net;
  }

  static NetWriter TemplateNet() {
    constexpr KInt32 cell = 7, cellArea = cell * cell, count = 512;
    std::vector<KSingle> weights(2 * 3 * cellArea), identity(count * count), mean;
    // Weights go by output, plane and place, so the first output averages the third plane and the
    // second the first. 112 / 7 = 16 cells each way make 512 numbers.
    std::fill_n(&weights[2 * cellArea], cellArea, 1.f / cellArea);  // red comes last
    std::fill_n(&weights[3 * cellArea], cellArea, 1.f / cellArea);
    for (KSizeType i = 0; i < count; i++) identity[i * count + i] = 1;
    for (const KSingle color : KLTestFaceColors(*KLTestMeanHead().image)) mean.push_back(-color);
    NetWriter net({1, 3, 112, 112});
    const KInt32 colors = net.Add(KLayerType::Convolution, {0},
                                  NetWriter::Kernel{.outputs = 2, .kernel = cell, .stride = cell}.Fields(),
                                  {1, 2, 16, 16}, {BlobOf({2, 3, cell, cell}, weights), BlobOf({2}, {0, 0})});
    // The identity passes the colours on; the layer is needed for a bias per cell, as a
    // convolution has just one per output. Without it, what all heads share would make different
    // people's templates alike.
    net.Add(KLayerType::InnerProduct, {colors}, {count, 1, 1, 0}, {1, count},
            {BlobOf({count, count}, identity), BlobOf({count}, mean)});
    return net;
  }
};
