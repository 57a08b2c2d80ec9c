// Networks made by hand that see the same eye in every image.

#pragma once

#include "tests/biometrics/fingers/enrolment/KFTestModels.h"
#include "tests/biometrics/irises/Eyes.h"
#include "tests/biometrics/model/ShapeModels.h"

using NetAnswer = std::vector<KSingle>;

// Turns answers chosen by a test into small networks and registers them under the model paths of
// segmentation and template creation. IrisNetThatSays has one output per given value, so the
// length of the list decides the shape of the answer. Eyelids come from a shape model instead, and
// features from a layer with a global average.
inline NetWriter IrisNetThatSays(KInt32 height, KInt32 width, const NetAnswer& values) {
  return NetThatSays({1, 1, height, width}, {1, KInt32(values.size())}, values);
}
inline NetAnswer TwoRings(KSingle inner, KSingle outer) {  // radii, in 120ths of what the network sees
  // The order matters: inner radii fill the whole list, then outer ones replace the second half.
  NetAnswer radii(2 * kEIrisPointCount, inner);
  std::fill(radii.begin() + kEIrisPointCount, radii.end(), outer);
  return radii;
}

struct IrisModels : KFTestModels {
  void AddBox(const NetAnswer& values, KUInt16 version = 0x100) {
    Add("irises/segment/bbox", version, IrisNetThatSays(72, 96, values));
  }
  void AddContour(const NetAnswer& radii) {
    Add("irises/segment/contour", 0x100, IrisNetThatSays(120, 120, radii));
  }
  void AddAngle(const NetAnswer& scores) {
    Add("irises/segment/angle", 0x100, IrisNetThatSays(120, 120, scores));
  }
  void AddLids(KSingle upper, KSingle lower) {  // level ones, in parts of the region
    const ShapeModelWriter model{.meanShape = {upper, 0, 0, 0, lower, 0, 0, 0},
                                 .shapeType = FpShapeType::Curves,
                                 .primitiveCount = 2,
                                 .pointsPerPrimitive = 5};
    Add("irises/segment/eyelids", 0x100, model.Write());
  }
  void AddLenses(const NetAnswer& values) {
    Add("irises/segment/contact-lenses", 0x100, IrisNetThatSays(128, 512, values));
  }
  void AddFeatures(KInt32 count = 256, KSingle step = 1) {
    NetWriter net({1, 1, 32, 256});
    std::vector<KFTestOutput> outputs;
    // Values run from -8 to 7 times step and repeat after 16 outputs: with step 2, outputs 3 and
    // 19 both get -10.
    for (KInt32 i = 0; i < count; i++) outputs.push_back({0, 0, step * KSingle(i % 16 - 8)});
    net.GlobalAverage(KFTestAddLayer(net, 8, outputs));
    Add("irises/create-template/bnf", 0x100, net);
  }
};
