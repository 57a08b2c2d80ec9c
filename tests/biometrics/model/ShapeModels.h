// Writes shape models as data files hold them, for the tests of whatever puts points on images:
//
//   ShapeModelWriter model{.meanShape = {0.2f, 0.8f, 0.5f, 0.5f}};  // two points beside each other
//   const KRef<FpModel> loaded = model.Load();
//
// Without trees the model answers its mean shape.

#pragma once

#include <vector>

#include "biometrics/model/FpModel.h"
#include "core/services/streams/KMemoryStream.h"
#include "tests/KTest.h"

struct ShapeModelWriter {
  struct Tree {
    std::vector<FpNode> nodes;
    std::vector<std::vector<KSingle>> leaves;  // one more than nodes
  };
  struct Feature {
    KSingle x, y;
  };

  std::vector<KSingle> meanShape;
  FpShapeType shapeType = FpShapeType::Points;
  KInt32 primitiveCount = 0, pointsPerPrimitive = 0;
  KSingle jitterScale = 0;  // in both directions
  std::vector<Feature> features = {{0.5f, 0.5f}};
  std::vector<std::vector<Tree>> stages = {};  // with as many trees each
  std::vector<std::vector<KSingle>> basis = {};
  std::vector<KSingle> basisMean = {};
  std::vector<KUInt16> halves = {};  // in place of all leaves
  KUInt8 version = 3;

  std::string Write(const std::string& more = "") const;  // what a record has behind the model
  static KResult Read(std::string payload, HKFpModel* phModel, KInt32 sizeError = 0) {
    KRef<KMemoryStream> stream;
    KRef<KBinaryReader> reader;
    K_TRY(KMemoryStreamCreateFromMemory(payload.data(), payload.size(), KFileAccess::Read, false,
                                        stream.Out()));
    K_TRY(KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out()));
    return FpModelReadStream(reader, KUInt32(KInt32(payload.size()) + sizeError), phModel);
  }
  KRef<FpModel> Load() const {
    KRef<FpModel> model;
    EXPECT_PRED_FORMAT1(KTestSucceeded, Read(Write(), model.Out()));
    return model;
  }
};

inline std::string ShapeModelWriter::Write(const std::string& more) const {
  std::string bytes;
  const auto add = [&](auto value) { bytes.append(reinterpret_cast<const char*>(&value), sizeof value); };
  const auto addAll = [&](const auto& values) {
    for (const auto& value : values) add(value);
  };
  const auto written = stages.empty()
                           ? std::vector<std::vector<Tree>>{{{{}, {std::vector<KSingle>(meanShape.size())}}}}
                           : stages;
  const auto eachNode = [&](auto&& write) {
    for (const auto& trees : written)
      for (const Tree& tree : trees)
        for (const FpNode& node : tree.nodes) write(node);
  };
  const KInt32 leafCount = KInt32(written[0][0].leaves.size()), isOn = jitterScale != 0;
  bytes = "KCR";
  add(version);
  add(KUInt32(0));
  for (const KInt32 value :
       {KInt32(written.size()), KInt32(written[0].size()), leafCount, KInt32(meanShape.size()), isOn, isOn})
    add(value);
  add(jitterScale);
  add(KInt32(shapeType));
  if (shapeType != FpShapeType::Points) addAll(std::vector{primitiveCount, pointsPerPrimitive});
  addAll(std::vector{1.f, 2.f});
  add(KInt32(basis.empty() ? meanShape.size() : basis.size()));
  addAll(meanShape);
  add(KInt32(features.size()));
  for (KSizeType stage = 0; stage < written.size(); stage++) {
    for (const Feature& feature : features) add(feature.x);
    for (const Feature& feature : features) add(feature.y);
  }
  if (version >= 3) add(KUInt8(!halves.empty()));
  addAll(basisMean);
  if (halves.empty())
    for (const auto& trees : written)
      for (const Tree& tree : trees)
        for (const auto& leaf : tree.leaves) addAll(leaf);
  else
    addAll(halves);
  for (const auto& vector : basis) addAll(vector);
  eachNode([&](const FpNode& node) { add(node.featureA); });
  eachNode([&](const FpNode& node) { add(node.featureB); });
  eachNode([&](const FpNode& node) { add(node.threshold); });
  bytes += more;
  const KUInt32 size = KUInt32(bytes.size());
  std::memcpy(&bytes[4], &size, sizeof size);
  return bytes;
}
