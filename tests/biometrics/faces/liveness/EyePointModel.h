// The corners, the pupil and the lids of drawn eyes: a model that moves the pupil by a share for each column
// that is as dark as one.

#pragma once

#include "tests/biometrics/model/ShapeModels.h"

inline std::string EyePointModel(
    KSingle pupilWidth = 14.5f) {   // columns; drawn pupils move farther than real ones
  constexpr KInt16 darkness = 110;  // against the skin
  ShapeModelWriter model{.meanShape = {0.333f, 0.5f, 0.667f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.4f, 0.6f},
                         .features = {{0.5f, 0.05f}},
                         .stages = {{}}};
  for (KInt32 column = 34; column < 66; column++) {
    std::vector<KSingle> move(model.meanShape.size());
    const std::vector<KSingle> none = move;
    move[1] = (KSingle(column) + 0.5f - 50) / 100 / pupilWidth;
    model.stages[0].push_back({{{0, KUInt16(model.features.size()), darkness}}, {move, none}});
    model.features.push_back({(KSingle(column) + 0.5f) / 100, 0.5f});
  }
  return model.Write();
}
