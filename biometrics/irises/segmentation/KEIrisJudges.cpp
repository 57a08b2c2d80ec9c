#include "biometrics/irises/segmentation/KEIrisJudges.h"

#include "biometrics/irises/segmentation/KEIrisJudgeWeights.h"

namespace {

KEIrisConfidenceNet NetOf(const KEIrisJudgeWeights& trained) {
  KEIrisConfidenceNet net{};  // what it has more is 0
  net.scales.fill(5);
  net.outputBiases[0] = trained.outputBias;
  for (KSizeType k = 0; k < KEIrisJudgeWeights::hiddenCount; k++) {
    net.biases[k] = trained.biases[k];
    net.outputWeights[0][k] = trained.outputs[k];
    std::ranges::transform(trained.weights[k], net.weights[k].begin(),
                           [&](signed char weight) { return weight * trained.unit; });
  }
  return net;
}

}  // namespace

const KEIrisConfidenceNets& KEIrisJudges() {
  static const KEIrisConfidenceNets judges{NetOf(kEIrisJudgeA), NetOf(kEIrisJudgeB)};
  return judges;
}
