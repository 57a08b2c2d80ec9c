#include "knet/KNet.h"

#include <cstdlib>
#include <thread>

#include "core/services/models/KDataFile.h"
#include "core/services/models/KDataFileManager.h"
#include "knet/KNetMemory.h"
#include "tests/KScarceMemory.h"
#include "tests/core/services/models/KTestDataFile.h"
#include "tests/knet/ReferenceNets.h"

namespace {

NetWriter SmallNet() {
  NetWriter net({1, 1, 12, 10});
  const KInt32 x = net.ReLU(net.Convolution(0, {.outputs = 4, .kernel = 3, .stride = 2, .pad = 1}));
  net.GlobalAverage(net.ReLU(net.Convolution(x, {.outputs = 3, .kernel = 3})));
  return net;
}

std::vector<KSingle> Values(HKBlob hBlob) {
  const std::span<KSingle> values = KBlobValues(hBlob);
  return {values.begin(), values.end()};
}

std::vector<KSingle> Activations(HKNet hNet, HKBlob hInput, KInt32 layer = -1) {
  KRef<KBlob> activations;
  EXPECT_GE(KNetGetActivations(hNet, hInput, layer, activations.Out()), 0) << KTestLastError();
  return Values(activations);
}

}  // namespace

TEST(KNetTest, LoadsFromADataFile) {
  const NetWriter writer = SmallNet();
  const NetWriter::Bytes model = writer.Write();
  const std::string file =
      KTestDataFile({{"other", 0x100, "123"}, {"net", 0x100, {model.begin(), model.end()}}});
  KRef<KBuffer> buffer;
  K_OK(KBufferCreate(file.size(), buffer.Out()));
  std::ranges::copy(file, KBufferBytes(buffer).begin());
  KRef<KStream> stream;
  KRef<KDataFile> dataFile;
  K_OK(KDataFileCreateFromBuffer(buffer, stream.Out(), dataFile.Out()));
  KRef<KObject> object;
  K_OK(KDataRecordLoad(dataFile->records[1], stream, KDataFileManagerRead<KNet>,
                       reinterpret_cast<void*>(KNetCreateFromReader), nullptr, object.Out()));
  const KRef<KBlob> input = RandomValues().Blob(writer.blobs[0]);
  EXPECT_EQ(Activations(static_cast<HKNet>(HKObject(object)), input), Activations(writer.Load(), input));
}

TEST(KNetTest, GivesTheLayersThatAreAskedFor) {
  const KRef<KNet> net = SmallNet().Load();
  const KRef<KBlob> input = RandomValues().Blob({1, 1, 12, 10});
  KRef<KBlob> outputs[3];
  K_OK(KNetRun(net, input, {-1, 0, 2}, outputs));
  EXPECT_EQ(outputs[0]->shape, (KBlobShape{1, 3, 1, 1}));
  EXPECT_EQ(Values(outputs[1]), Values(input));
  EXPECT_EQ(outputs[2]->shape, (KBlobShape{1, 4, 6, 5}));
  EXPECT_EQ(Values(outputs[2]), Activations(net, input, 2));
  EXPECT_EQ(Values(outputs[0]), Activations(net, input));

  HKBlob* const phOutput = outputs[0].Out();
  for (const KInt32 index : {6, -7})
    K_FAILS("-12 pIndexes is out of range (pIndexes)", KNetGetActivations(net, input, index, phOutput));
  K_FAILS("-11 hBlob is NULL (hBlob)", KNetGetActivations(net, nullptr, -1, phOutput));
  K_FAILS("-11 hNet is NULL (hNet)", KNetGetActivations(nullptr, input, -1, phOutput));
}

TEST(KNetTest, TakesInputsOfAnySizeInTurn) {
  const KRef<KNet> net = SmallNet().Load();
  RandomValues random;
  const KRef<KBlob> small = random.Blob({1, 1, 12, 10}), large = random.Blob({3, 1, 31, 44});
  const std::vector<KSingle> ofSmall = Activations(net, small), ofLarge = Activations(net, large);
  EXPECT_EQ(ofLarge.size(), 9u);
  EXPECT_EQ(Activations(net, small), ofSmall);
  EXPECT_EQ(Activations(net, large), ofLarge);
  KRef<KBlob> output;
  K_FAILS("-10 The input is too small for the network",
          KNetGetActivations(net, random.Blob({1, 1, 2, 10}), -1, output.Out()));
  K_FAILS("-5 Operation is not implemented",
          KNetGetActivations(net, random.Blob({12, 10}), -1, output.Out()));
}

// Files may have a layer write over what it reads. What somebody else still wants stays all the same.
TEST(KNetTest, LayersInPlaceHarmNobody) {
  NetWriter writer({1, 2, 5, 7});
  const KInt32 rectified = writer.ReLU(0), features = writer.Convolution(rectified, {.outputs = 2});
  writer.ReLU(features);
  writer.Sum({features, rectified});
  const KRef<KBlob> input = writer.random.Blob({1, 2, 5, 7});
  const std::vector<KSingle> before = Values(input);

  NetWriter inPlace = writer;
  inPlace.layers[1].tops = inPlace.layers[2].bottoms = {0};  // the rectifier writes over the input
  inPlace.layers[4].bottoms[1] = 0;
  const KRef<KNet> separate = writer.Load(), joined = inPlace.Load();
  EXPECT_EQ(Activations(joined, input), Activations(separate, input));
  EXPECT_EQ(Values(input), before);

  inPlace.layers[3].tops = {features};  // now the sum reads what the second rectifier gives
  const std::vector<KSingle> sum = Activations(inPlace.Load(), input), a = Activations(separate, input, 3),
                             b = Activations(separate, input, 1);
  for (KSizeType i = 0; i < sum.size(); i++) EXPECT_EQ(sum[i], a[i] + b[i]);
  EXPECT_EQ(Activations(inPlace.Load(), input, 2), a);
}

// Layers of large images take turns, a few rows at a time, unless somebody wants all that is between them.
TEST(KNetTest, LayersThatTakeTurnsGiveTheSame) {
  NetWriter writer({1, 2, 900, 620});
  KInt32 x = writer.Convolution(0, {.outputs = 3, .kernel = 5, .pad = 1, .dilation = 2});
  x = writer.ReLU(writer.Convolution(x, {.outputs = 9, .kernel = 3, .pad = 1, .group = 3}));
  x = writer.Convolution(x, {.outputs = 9, .kernel = 4, .stride = 1, .pad = 3, .group = 9});
  x = writer.Convolution(x, {.outputs = 40, .kernel = 1, .stride = 4});
  x = writer.Convolution(x, {.outputs = 41, .kernel = 2, .stride = 3});
  writer.GlobalAverage(x);
  const KRef<KNet> net = writer.Load();
  const KRef<KBlob> input = writer.random.Blob(writer.blobs[0]);
  KRef<KBlob> outputs[7];
  K_OK(KNetRun(net, input, {1, 2, 3, 4, 5, 6, 7}, outputs));
  EXPECT_EQ(Activations(net, input, 6), Values(outputs[5]));
  EXPECT_EQ(Activations(net, input), Values(outputs[6]));
}

// A border at the end of the image alone is stored as zeros that all kernels begin with.
TEST(KNetTest, KernelsMayBeginWithZeros) {
  NetWriter writer({1, 6, 36, 28});
  const KInt32 x = writer.Convolution(0, {.outputs = 6, .kernel = 4, .stride = 2, .pad = 1, .group = 6});
  writer.Convolution(x, {.outputs = 5, .kernel = 4, .stride = 2, .pad = 1});
  const KRef<KBlob> input = writer.random.Blob(writer.blobs[0]);
  const auto activations = [&](KSingle first) {
    for (const NetWriter::Layer& layer : std::span(writer.layers).subspan(1))
      for (KInt32 i = 0; i < layer.weights[0]->shape.Count(); i++)
        if (i % 4 == 0 || i % 16 < 4) layer.weights[0]->data[i] = first;
    return Activations(writer.Load(), input);
  };
  const std::vector<KSingle> skipped = activations(0), multiplied = activations(1e-30f);
  ASSERT_EQ(skipped.size(), 5u * 9 * 7);
  for (KSizeType i = 0; i < skipped.size(); i++) EXPECT_NEAR(skipped[i], multiplied[i], 1e-5);
}

TEST(KNetTest, EightThreadsRunOneNetwork) {
  NetWriter writer = SmallNet();
  writer.InnerProduct(writer.layers.back().tops[0], 4);
  const KRef<KNet> net = writer.Load();
  constexpr KInt32 threadCount = 8, runCount = 50;
  std::vector<KRef<KBlob>> inputs;
  std::vector<std::vector<KSingle>> expected;
  for (KInt32 i = 0; i < threadCount; i++) {
    inputs.push_back(writer.random.Blob({1, 1, 12 + i / 2, 10}));
    expected.push_back(Activations(writer.Load(), inputs.back()));
  }
  std::vector<std::thread> threads;
  for (KInt32 i = 0; i < threadCount; i++)
    threads.emplace_back([&, i] {
      for (KInt32 run = 0; run < runCount; run++) EXPECT_EQ(Activations(net, inputs[i]), expected[i]);
    });
  for (std::thread& thread : threads) thread.join();
}

TEST(KNetTest, FingerNetRefusesWhatItDoesNotKnow) {
  const auto failure = [](const NetWriter& writer) {
    const KRef<KBlob> input = RandomValues().Blob(writer.blobs[0]);
    KRef<KBlob> output;
    EXPECT_EQ(KNetGetActivations(writer.Load(KNetBackend::FingerNet), input, -1, output.Out()), keFailed);
    const std::string error = KTestLastError();
    EXPECT_GE(KNetGetActivations(writer.Load(), input, -1, output.Out()), 0) << KTestLastError();
    return error;
  };
  NetWriter product = SmallNet(), pooling = SmallNet(), group({1, 4, 8, 8}), batch({2, 1, 12, 10});
  product.InnerProduct(product.layers.back().tops[0], 2);
  pooling.Add(KLayerType::Pooling, {1}, {1, 0, 1, 2, 1, 2, 0, 0}, {});
  group.Convolution(0, {.outputs = 4, .kernel = 3, .group = 2});
  batch.Convolution(0, {.outputs = 4});
  EXPECT_EQ(failure(product), "-1 unknown layer - unknown shape");
  EXPECT_EQ(failure(pooling), "-1 general pooling not implemented");
  EXPECT_EQ(failure(group), "-1 grouped 1x1: not implemented");
  EXPECT_EQ(failure(batch), "-1 kblob_shape: no batches!");
}

TEST(KNetTest, TheEnvironmentHasTheLastWordOnTheBackEnd) {
  const struct {
    const char* variable;
    KInt32 chosen, expected;
  } cases[] = {{nullptr, 3, 3}, {"0", 3, 0}, {" +3x", 0, 3}, {"abc", 3, 0}, {"7", 3, 3}, {"-1", 3, 3}};
  const NetWriter writer = SmallNet();
  for (const auto& c : cases) {
    c.variable ? setenv("DROVANE_KNET_BACKEND", c.variable, 1) : unsetenv("DROVANE_KNET_BACKEND");
    EXPECT_EQ(writer.Load(KNetBackend(c.chosen))->backend, KNetBackend(c.expected));
  }
  setenv("DROVANE_KNET_BACKEND", "1", 1);
  KRef<KNet> net;
  K_FAILS("-10 Invalid argument", NetWriter::LoadBytes(writer.Write(), KNetBackend::Blas, net.Out()));
  unsetenv("DROVANE_KNET_BACKEND");
}

TEST(KNetTest, RefusesWhatIsNoWholeNetwork) {
  const NetWriter writer = SmallNet();
  const NetWriter::Bytes bytes = writer.Write();
  const auto changed = [&](KSizeType offset, KInt32 number) {
    NetWriter::Bytes result = bytes;
    std::memcpy(&result[offset], &number, sizeof number);
    return result;
  };
  const auto with = [&](auto change) {
    NetWriter result = writer;
    change(result);
    return result.Write();
  };
  const KInt32 size = KInt32(bytes.size());
  const char* const wrongFormat = "-29 File or stream format is invalid";
  const struct {
    NetWriter::Bytes bytes;
    const char* failure;
  } cases[] = {
      {{'K', 'N'}, wrongFormat},
      {changed(0, 'K' | 'M' << 8 | ' ' << 16 | 6 << 24), wrongFormat},
      {changed(0, 'K' | 'N' << 8 | ' ' << 16 | 7 << 24), "-29 Incompatible model version"},
      {changed(4, size - 1), wrongFormat},
      {changed(8, size + 1), wrongFormat},
      {changed(12, 9 * size), wrongFormat},
      {changed(12, 4), "-1 Operation failed"},
      {changed(12, 4 * size), "-13 Argument format is invalid"},
      {with([](NetWriter& net) { net.layers[1].type = KLayerType::ELU; }), "-29 Unknown layer encountered"},
      {with([](NetWriter& net) { net.layers[1].fields.pop_back(); }), wrongFormat},
      {with([](NetWriter& net) { net.layers[1].bottoms = {7}; }),
       "-29 A layer names a blob that is not there"},
      {with([](NetWriter& net) { net.layers[1].bottoms = {-1}; }),
       "-29 A layer names a blob that is not there"},
      {with([](NetWriter& net) { net.layers[1].bottoms.assign(6, 0); }), "-12 hNet is out of range (hNet)"},
  };
  for (const auto& c : cases) {
    KRef<KNet> net;
    K_FAILS(c.failure, NetWriter::LoadBytes(c.bytes, KNetBackend::Blas, net.Out()));
  }
  for (KSizeType i = 0; i < bytes.size(); i++) {  // wherever it was cut
    KRef<KNet> net;
    EXPECT_LT(
        NetWriter::LoadBytes({bytes.begin(), bytes.begin() + KSSizeType(i)}, KNetBackend::Blas, net.Out()),
        0);
  }
  (void)KTestLastError();
}

TEST(KNetTest, KeepsItsMemoryWhenNoOtherIsLeft) {
  const KSingle* pValues;
  {
    KNetMemory memory;
    K_OK(memory.Take(100));
    pValues = memory.Values();
    allocationsLeft = 0;
  }
  allocationsLeft = -1;
  KNetMemory memory;
  K_OK(memory.Take(100));
  EXPECT_EQ(memory.Values(), pValues);
}

// Each number of a file becomes a wrong one. What loads all the same must run, or say why not.
TEST(KNetTest, SurvivesDamagedFiles) {
  const auto run = [](const NetWriter::Bytes& bytes, HKBlob hInput) {
    KRef<KNet> net;
    KRef<KBlob> output;
    if (NetWriter::LoadBytes(bytes, KNetBackend::Blas, net.Out()) >= 0)
      (void)KNetGetActivations(net, hInput, -1, output.Out());
    (void)KTestLastError();
  };
  const NetWriter small = SmallNet();
  const NetWriter::Bytes bytes = small.Write();
  NetWriter everyKind = EveryKindNet();
  const KRef<KBlob> smallInput = RandomValues().Blob(small.blobs[0]),
                    input = RandomValues().Blob(everyKind.blobs[0]);
  for (const KInt32 number : {-1, 0, 1, 5, 300, 0x10000, 0x20000001, 0x7FFFFFFF}) {
    for (KSizeType i = 0; i < bytes.size(); i += sizeof number) {
      NetWriter::Bytes damaged = bytes;
      std::memcpy(&damaged[i], &number, sizeof number);
      run(damaged, smallInput);
    }
    for (NetWriter::Layer& layer : everyKind.layers)
      for (KInt32& field : layer.fields) {
        const KInt32 before = std::exchange(field, number);
        run(everyKind.Write(), input);
        field = before;
      }
  }
}
