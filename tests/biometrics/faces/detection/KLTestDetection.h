// Networks of detection made by hand, and pictures with what they shall answer painted into them: the red
// channel tells where faces are, the others what a closer look at them finds.

#pragma once

#include "biometrics/faces/detection/KDetectedFace.h"
#include "tests/biometrics/fingers/enrolment/KFTestModels.h"

inline constexpr KInt32 kltPictureSize = 256, kltSquareSize = 48;

struct KLTestPixel {  // of a cell, which has an output from -range to range
  KInt32 channel, x, y;
  KSingle range;

  void Paint(const KImage& image, KInt32 left, KInt32 top, double value) const {
    image.Row(KUInt32(top + y))[3 * (left + x) + channel] = KUInt8(std::lround((value / range + 1) * 127.5));
  }
};
using KLTestPixels = std::vector<KLTestPixel>;

// A layer that reads the pixels of each cell. Networks get colours as (value - middle) * scale.
inline KInt32 KLTestAddLayer(NetWriter& net, KInt32 cellSize, const KLTestPixels& pixels,
                             const std::array<KSingle, 3>& middles = {120, 111, 104},
                             KSingle scale = 0.00784f, bool isReversed = false) {
  const KInt32 count = KInt32(pixels.size()), cellArea = cellSize * cellSize;
  std::vector<KSingle> weights(KSizeType(count * 3 * cellArea)), biases;
  for (KInt32 i = 0; i < count; i++) {
    const auto& [channel, x, y, range] = pixels[KSizeType(i)];
    const KInt32 plane = isReversed ? 2 - channel : channel;
    weights[KSizeType((3 * i + plane) * cellArea + y * cellSize + x)] = range / (scale * 127.5f);
    biases.push_back(range * (middles[KSizeType(channel)] / 127.5f - 1));
  }
  const NetWriter::Kernel kernel{.outputs = count, .kernel = cellSize, .stride = cellSize};
  const KInt32 length = kernel.OutputSize(net.blobs[0][2]);
  return net.Add(KLayerType::Convolution, {0}, kernel.Fields(), {1, count, length, length},
                 {BlobOf({count, 3, cellSize, cellSize}, weights), BlobOf({count}, biases)});
}

// ---- The anchors: one in each cell of the first level, four in each of the second one ----

struct KLTestLevel {
  KInt32 cellSize, density, row;  // of the cell, where the pixels are
  KSingle anchorSize;

  KInt32 GridSize() const { return kltPictureSize / cellSize; }
  KLTestPixel Box(KInt32 anchor, KInt32 part) const { return {0, 1 + part, row + anchor, 1}; }
  KLTestPixel Logit(KInt32 anchor) const { return {0, 5, row + anchor, 10}; }
};
inline constexpr KLTestLevel kltLevels[] = {{8, 1, 0, 0.2f}, {16, 2, 2, 0.15f}};

inline std::string KLTestAnchorLayout(KInt32 density = kltLevels[1].density) {
  std::string bytes;
  const auto add = [&](auto... values) {
    (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
  };
  const auto& [first, second] = kltLevels;
  add(kltPictureSize, kltPictureSize, 2);
  for (int i = 0; i < 2; i++) add(first.GridSize(), second.GridSize());
  add(first.anchorSize, second.anchorSize, first.density, density);
  return bytes;
}

inline NetWriter KLTestAnchorNet() {
  NetWriter net({1, 3, kltPictureSize, kltPictureSize});
  NetWriter::Numbers boxes, logits;
  for (const KLTestLevel& level : kltLevels) {
    KLTestPixels boxPixels, logitPixels;
    for (KInt32 anchor = 0; anchor < level.density * level.density; anchor++) {
      for (KInt32 part = 0; part < 4; part++) boxPixels.push_back(level.Box(anchor, part));
      logitPixels.insert(logitPixels.end(), {{0, 0, 0, 1}, level.Logit(anchor)});
    }
    for (const auto& [places, pixels] : {std::pair(&boxes, &boxPixels), {&logits, &logitPixels}}) {
      const KInt32 layer = KLTestAddLayer(net, level.cellSize, *pixels);
      places->push_back(net.Add(KLayerType::Flatten, {layer}, {1, -1},
                                {1, KInt32(pixels->size()) * level.GridSize() * level.GridSize()}));
    }
  }
  for (const auto& places : {boxes, logits})
    net.Add(KLayerType::Concat, places, {1},
            {1, net.blobs[KSizeType(places[0])][1] + net.blobs[KSizeType(places[1])][1]});
  return net;
}

// ---- The centres of faces ----

inline KLTestPixels KLTestCenterPixels() {  // heat, size and offset, in cells
  return {{0, 0, 0, 1}, {0, 1, 0, 16}, {0, 2, 0, 16}, {0, 0, 1, 1}, {0, 1, 1, 1}};
}

inline NetWriter KLTestCenterNet() {
  NetWriter net({1, 3, 512, 512});
  const KLTestPixels pixels = KLTestCenterPixels();
  for (const auto& [first, last] : {std::pair(0, 1), {1, 3}, {3, 5}})
    KLTestAddLayer(net, 4, {pixels.begin() + first, pixels.begin() + last}, {127.5f, 127.5f, 127.5f},
                   1 / 127.5f, true);
  net.ReLU(1);
  net.ReLU(1);
  return net;
}

// ---- A closer look at one face ----

inline KLTestPixels KLTestPosePixels() {  // whether it is one, its mask and its rotation vector
  return {{2, 0, 0, 10}, {2, 1, 0, 10}, {2, 2, 0, 2}, {2, 3, 0, 2}, {2, 4, 0, 2}};
}
inline KLTestPixel KLTestFieldPixel(KInt32 plane) { return {1, plane % 4, plane / 4, 12}; }

inline NetWriter KLTestPoseNet() {
  NetWriter net({1, 3, kltSquareSize, kltSquareSize});
  KLTestPixels field;
  for (KInt32 plane = 0; plane < 2 * kdpCount; plane++) field.push_back(KLTestFieldPixel(plane));
  net.ReLU(net.ReLU(KLTestAddLayer(net, kltSquareSize, KLTestPosePixels())));
  KLTestAddLayer(net, 4, field);
  return net;
}

// ---- Pictures ----

struct KLTestFace {
  KInt32 left, top;  // of the square at which the closer look is taken
  KSingle rotation[3] = {};
  KSingle logit = 9, mask = -9;
  // Of the square: mouth, between the eyes, right and left eye, nose, and the corners of the face.
  KDetectedFace::Point points[kdpCount] = {{24, 34}, {24, 16}, {16, 16}, {32, 16},
                                           {24, 25}, {4, 2},   {44, 46}};
};

inline void KLTestPaintLook(const KImage& image, const KLTestFace& face) {
  constexpr KInt32 cellSize = 4;
  const KLTestPixels pose = KLTestPosePixels();
  const KSingle scores[] = {face.logit, face.mask, face.rotation[0], face.rotation[1], face.rotation[2]};
  for (KSizeType i = 0; i < pose.size(); i++) pose[i].Paint(image, face.left, face.top, scores[i]);
  for (KInt32 y = 0; y < kltSquareSize; y += cellSize)
    for (KInt32 x = 0; x < kltSquareSize; x += cellSize)
      for (KInt32 i = 0; i < kdpCount; i++) {
        const auto [pointX, pointY] = face.points[i];
        const KInt32 left = face.left + x, top = face.top + y;
        KLTestFieldPixel(2 * i).Paint(image, left, top, (pointX - KSingle(x)) / cellSize - 0.5);
        KLTestFieldPixel(2 * i + 1).Paint(image, left, top, (pointY - KSingle(y)) / cellSize - 0.5);
      }
}

inline KRef<KImage> KLTestNewPicture(KUInt32 width, KUInt32 height) {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreate(kpfRgb8U, width, height, 0, 0, image.Out()), 0);
  return image;
}

// With a face for the level's anchors.
inline void KLTestPaintFace(const KImage& image, const KLTestFace& face, const KLTestLevel& level) {
  constexpr double length = 43.6;  // which gives a square of the right size
  const double anchorLength = level.anchorSize * kltPictureSize,
               step = double(level.cellSize) / level.density;
  const double x = face.left + kltSquareSize / 2, y = face.top + kltSquareSize / 2;
  const KInt32 column = KInt32(x / step), row = KInt32(y / step);  // of the anchor
  const KInt32 cellX = column / level.density * level.cellSize, cellY = row / level.density * level.cellSize;
  const KInt32 anchor = row % level.density * level.density + column % level.density;
  const double parts[] = {(y - (row + 0.5) * step) * 10 / anchorLength,
                          (x - (column + 0.5) * step) * 10 / anchorLength,
                          5 * std::log(length / anchorLength), 5 * std::log(length / anchorLength)};
  for (KInt32 part = 0; part < 4; part++) level.Box(anchor, part).Paint(image, cellX, cellY, parts[part]);
  level.Logit(anchor).Paint(image, cellX, cellY, 9);
  KLTestPaintLook(image, face);
}

struct KLTestDetectionModels : KFTestModels {
  KLTestDetectionModels() {
    Add("faces/detect/90", 0x100, KLTestAnchorNet());
    Add("faces/detect/90/meta", 0x100, KLTestAnchorLayout());
    Add("faces/detect/more", 0x100, KLTestCenterNet());
    Add("faces/detect-segments/orientation/90", 0x301, KLTestPoseNet());
  }
};
