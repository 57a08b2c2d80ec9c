// Networks give what PyTorch gives for the same weights and inputs; samples/pytorch.py runs them there.

#include <fstream>
#include <sstream>

#include "tests/knet/ReferenceNets.h"

namespace {

struct Line {
  KInt32 layer;
  KSingle values[8];
};

std::vector<Line> ReadExpected(const std::string& name) {
  std::ifstream file(K_SAMPLES "pytorch.txt");
  std::vector<Line> lines;
  for (std::string text; std::getline(file, text);) {
    std::istringstream words(text);
    std::string network;
    Line line;
    words >> network >> line.layer;
    for (KSingle& value : line.values) words >> value;
    EXPECT_TRUE(words) << text;
    if (network == name) lines.push_back(line);
  }
  EXPECT_FALSE(lines.empty());
  return lines;
}

void CheckLayer(const Line& expected, HKBlob hActual) {
  const std::span<KSingle> values = KBlobValues(hActual);
  for (KSizeType i = 0; i < std::size(expected.values); i++)
    EXPECT_NEAR(values[(values.size() - 1) * i / 7], expected.values[i],
                1e-5 * std::max(1.f, std::abs(expected.values[i])))
        << "layer " << expected.layer << ", value " << i;
}

void CheckNetwork(const std::string& name, NetWriter writer, KNetBackend backend) {
  const KRef<KNet> net = writer.Load(backend);
  const KRef<KBlob> input = writer.random.Blob(writer.blobs[0]);
  const std::vector<Line> lines = ReadExpected(name);
  std::vector<KInt32> layers;
  for (const Line& line : lines) layers.push_back(line.layer);
  std::vector<KRef<KBlob>> outputs(layers.size());
  K_OK(KNetRun(net, input, layers, outputs.data()));
  for (KSizeType i = 0; i < lines.size(); i++) CheckLayer(lines[i], outputs[i]);

  KRef<KBlob> last;  // alone, so that layers may be joined and memory shared
  K_OK(KNetGetActivations(net, input, -1, last.Out()));
  CheckLayer(lines.back(), last);
}

}  // namespace

TEST(KNetReferenceTest, EveryKindOfLayer) { CheckNetwork("every-kind", EveryKindNet(), KNetBackend::Blas); }

TEST(KNetReferenceTest, BothBackEnds) {
  CheckNetwork("convolution", ConvolutionNet(), KNetBackend::Blas);
  CheckNetwork("convolution", ConvolutionNet(), KNetBackend::FingerNet);
}
