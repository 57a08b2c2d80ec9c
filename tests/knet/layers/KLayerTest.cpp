/*
 * Checks how layers are read from their records, written back, shaped and run. Load takes a single
 * record, as RecordOf puts it together, and shows what the fields alone lead to. Try instead
 * builds a net of one layer with NetWriter, runs it on ones and gives either shape and first value
 * or the last error as text, so one comparison covers success and failure. The last two tests run
 * small nets on chosen numbers, NaN among them, to pin down the limits of values.
 */
#include "knet/KLayer.h"

#include "tests/knet/NetWriter.h"

namespace {

using Numbers = NetWriter::Numbers;
constexpr auto Bits = NetWriter::Bits;

// Takes the bytes in the machine's order, which must be little-endian to suit the reader in Load.
// The length is passed along because the numbers contain zero bytes, which would otherwise end the
// string.
std::string Stored(const Numbers& numbers) {
  return {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(KInt32)};
}

KResult Load(std::string record, HKLayer* phLayer) {
  KRef<KMemoryStream> stream;
  KRef<KBinaryReader> reader;
  K_TRY(KMemoryStreamCreateFromMemory(record.data(), record.size(), KFileAccess::Read, false, stream.Out()));
  K_TRY(KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out()));
  return KLayerLoad(reader, nullptr, phLayer);
}

// A record without weights. Its size counts itself.
std::string RecordOf(KLayerType type, const Numbers& fields, KInt32 surplus = 0) {
  // With one field and a surplus of 7 the size is 4 * 2 + 7 = 15. The kind before it and the
  // closing 0, the number of weights, are not counted.
  const KInt32 size = KInt32(sizeof(KInt32) * (1 + fields.size())) + surplus;
  return Stored({KInt32(type), size}) + Stored(fields) + std::string(KSizeType(surplus), 'x') + Stored({0});
}

// What the layer makes of an input of all ones: its shape and first value, or why it makes nothing.
std::string Try(KLayerType type, const Numbers& fields, const KBlobShape& input, KInt32 bottomCount = 1,
                const std::vector<KBlobShape>& weights = {}, KInt32 topCount = 1) {
  NetWriter writer(input);
  std::vector<KRef<KBlob>> blobs;
  // The values are random, so with weights only the shape in the result is worth comparing.
  for (const KBlobShape& shape : weights) blobs.push_back(writer.random.Blob(shape));
  // Parentheses matter: they make bottomCount zeros, so each bottom is the net's input, blob 0.
  // Braces would make a list of two numbers.
  writer.Add(type, Numbers(KSizeType(bottomCount), 0), fields, {1, 4, 1, 1}, blobs);
  // Starts at 1, as Add has already made the first output.
  for (KInt32 i = 1; i < topCount; i++) writer.AddOutput({});
  KRef<KNet> net;
  KRef<KBlob> output;
  // The error text is taken right after the call that failed, before another call can replace it.
  if (NetWriter::LoadBytes(writer.Write(), KNetBackend::Blas, net.Out()) < 0) return KTestLastError();
  const KRef<KBlob> ones = BlobOf(input, std::vector<KSingle>(KSizeType(input.Count()), 1));
  if (KNetGetActivations(net, ones, -1, output.Out()) < 0) return KTestLastError();
  std::string text;
  for (const KInt32 dimension : output->shape) text += std::to_string(dimension) + " ";
  return text + "| " + KLayerNumberText(output->data[0]);
}

}  // namespace

TEST(KLayerTest, EachKindIsStoredInItsOwnFields) {
  const char* const kernelText =
      "<data dilation-x=\"11\" dilation-y=\"10\" group=\"7\" kernel-x=\"6\" kernel-y=\"5\" output=\"14\" "
      "pad-b=\"4\" pad-r=\"3\" pad-x=\"4\" pad-y=\"3\" stride=\"1,1,8,9\" stride-x=\"9\" stride-y=\"8\"/>\n";
  // Outputs, a flag, then pad, kernel, group, stride and dilation, and a last flag. A 2 announces
  // a pair of different numbers, y before x. The numbers that the text shows all differ, so a swap
  // of two would be noticed.
  const Numbers kernelFields = {14, 1, 2, 3, 4, 2, 5, 6, 7, 2, 8, 9, 2, 10, 11, 1};
  const struct {
    KLayerType type;
    Numbers fields;
    std::string text;
  } cases[] = {
      {KLayerType::Convolution, kernelFields, kernelText},
      {KLayerType::Deconvolution, kernelFields, kernelText},
      {KLayerType::InnerProduct, {5, 1, 2, 0}, "<data out-size=\"5\"/>\n"},
      {KLayerType::Pooling,
       {1, 2, 3, 4, 2, 5, 6, 2, 8, 9, 0, 1},
       "<data exclude-pad=\"false\" kernel-x=\"6\" kernel-y=\"5\" pad-b=\"4\" pad-r=\"3\" pad-x=\"4\" "
       "pad-y=\"3\" pool-method=\"avg\" rounding-type=\"floor\" stride=\"1,1,8,9\" stride-x=\"9\" "
       "stride-y=\"8\"/>\n"},
      {KLayerType::Input, {0}, "KLayerInput"},
      {KLayerType::BatchNorm, {1, Bits(0.5f), Bits(0.25f)}, "KLayerBatchNorm"},
      {KLayerType::Scale, {1, 2, 0}, "KLayerScale"},
      {KLayerType::ReLU, {Bits(0.25f)}, "<data negative_slope=\"0.250000\"/>\n"},
      {KLayerType::PReLU, {1}, "KLayerPReLU"},
      {KLayerType::Sigmoid, {}, "<data type=\"sigmoid\"/>\n"},
      {KLayerType::TanH, {}, "<data type=\"tanh\"/>\n"},
      {KLayerType::Clip,
       {Bits(-3.40282347e38f), Bits(6)},
       "<data min=\"-3402823466385288598117\" max=\"6.000000\"/>\n"},
      {KLayerType::Softmax, {2}, "<data axis=\"2\"/>\n"},
      {KLayerType::ElementWise, {1, 2, Bits(1), Bits(-1), 1}, "<data coeff=\"\" operation=\"sum\"/>\n"},
      {KLayerType::Concat, {2}, "<data axis=\"2\"/>\n"},
      {KLayerType::Slice, {2, 2, 4, 5}, "<data axis=\"2\"/>\n"},
      {KLayerType::Flatten, {2, 3}, "<data axis=\"2\"/>\n"},
      {kltReshaper, {2, 0, 0, -1, -1, 1, 3}, "<data axis=\"1\" dim=\"0,-1\" num_axes=\"3\"/>\n"},
      {KLayerType::ChannelShuffle, {1, 4}, "<data axis=\"1\" group=\"4\"/>\n"},
  };
  // Some texts give only a name or leave out fields, as with the second one of Flatten. Comparing
  // the saved record byte for byte is what proves that these were kept, too.
  for (const auto& c : cases) {
    const std::string record = RecordOf(c.type, c.fields);
    KRef<KLayer> layer;
    KRef<KString> text;
    K_OK(Load(record, layer.Out()));
    K_OK(KObjectToStringW(layer, nullptr, text.Out()));
    EXPECT_EQ(KTestText(text), c.text);
    EXPECT_EQ(layer->layerType, c.type);

    KRef<KMemoryStream> stream;
    KRef<KBinaryWriter> writer;
    K_OK(KMemoryStreamCreate(stream.Out()));
    K_OK(KBinaryWriterCreate(stream, KByteOrder::LittleEndian, writer.Out()));
    K_OK(KLayerSave(layer, writer));
    EXPECT_EQ(std::string(static_cast<char*>(stream->buffer->ptr), KSizeType(stream->length)), record);

    K_OK(Load(RecordOf(c.type, c.fields, 7), layer.Out()));  // of a newer version, with more fields
    // RecordOf counts the shortened list, so the size is true to the record and the load fails for
    // the missing field alone. Kinds without fields have none to take away.
    if (!c.fields.empty())
      K_FAILS("-29 File or stream format is invalid",
              Load(RecordOf(c.type, {c.fields.begin(), c.fields.end() - 1}), layer.Out()));
  }
}

TEST(KLayerTest, RefusesParametersThatMakeNoSense) {
  const char *const notImplemented = "-5 Operation is not implemented",
                    *const wrongFormat = "-29 File or stream format is invalid";
  // In the rows of convolutions, a code of 0 leaves a pair out: the first has neither pad nor
  // kernel, then a group of 1. The row for Slice announces 0x10000000 points and holds none, so
  // the number must not be believed before the record's size is considered.
  const struct {
    KLayerType type;
    Numbers fields;
    const char* failure;
  } cases[] = {
      {KLayerType::Convolution, {4, 1, 0, 0, 1, 0, 0, 1}, notImplemented},     // without a kernel
      {KLayerType::Convolution, {4, 1, 0, 3, 3, 1, 0, 0, 1}, notImplemented},  // no such code of a pair
      {KLayerType::Convolution, {4, 1, 0, 1, 3, 1, 1, 0, 0, 1}, wrongFormat},  // a stride of 0
      {KLayerType::Convolution, {4, 1, 0, 1, 3, 3, 0, 0, 1}, wrongFormat},     // three groups of 4
      {KLayerType::Convolution, {4, 1, 1, 4, 1, 3, 1, 0, 0, 1}, wrongFormat},  // a pad that hides the image
      {KLayerType::Convolution, {4, 1, 0, 1, 3, 1, 0, 1, 1 << 30, 1}, wrongFormat},  // reaches beyond any
      {KLayerType::InnerProduct, {4, 1, 1, 1}, notImplemented},
      {KLayerType::Pooling, {0, 0, 0, 0, 0, 0}, notImplemented},
      {KLayerType::BatchNorm, {0, 0, 0}, notImplemented},
      {KLayerType::Slice, {1, 0x10000000}, wrongFormat},
      {KLayerType(12), {0}, "-29 Unknown layer encountered"},
  };
  for (const auto& c : cases) {
    KRef<KLayer> layer;
    // The records have no weights and belong to no net, so the failure comes from the fields.
    K_FAILS(c.failure, Load(RecordOf(c.type, c.fields), layer.Out()));
  }
}

TEST(KLayerTest, ShapesItsOutputs) {
  // The sides differ, 5 high and 4 wide, so mixed-up axes show. Ones make averages telling: under
  // a kernel of 3 with a pad of 1, the corner has 4 ones among 9 places, 0.444444.
  const KBlobShape image{1, 4, 5, 4};
  const char* const invalidLayer = "-10 hLayer is invalid (hLayer)";
  // Pooling: method, pad, kernel, stride, global, rounding.
  EXPECT_EQ(Try(KLayerType::Pooling, {0, 0, 1, 2, 1, 2, 0, 0}, image), "1 4 3 2 | 1.000000");
  // The last field chooses the rounding: a height of 5 under a kernel and stride of 2 gives 1.5
  // steps, so 3 rows when rounded up and 2 when rounded down.
  EXPECT_EQ(Try(KLayerType::Pooling, {0, 0, 1, 2, 1, 2, 0, 1}, image), "1 4 2 2 | 1.000000");
  // Counts the pad.
  EXPECT_EQ(Try(KLayerType::Pooling, {1, 1, 1, 1, 3, 1, 2, 0, 0}, image), "1 4 3 3 | 0.444444");
  // Rounding up would give two windows each way, the second starting at 4. Row 4 exists, so that
  // one stays; column 4 does not, so the width is 1.
  EXPECT_EQ(Try(KLayerType::Pooling, {1, 0, 1, 2, 1, 4, 0, 0}, image), "1 4 2 1 | 1.000000");  // none outside
  // The kernel of 6 is larger than the image, yet the average is 1: places beyond the image and
  // its pad are not counted, unlike the pad itself.
  EXPECT_EQ(Try(KLayerType::Pooling, {1, 0, 1, 6, 1, 2, 0, 0}, image), "1 4 1 1 | 1.000000");  // reaches out
  EXPECT_EQ(Try(KLayerType::Pooling, {1, 0, 1, 6, 1, 2, 0, 1}, image),
            "-10 The input is too small for the network");
  EXPECT_EQ(Try(KLayerType::Pooling, {1, 0, 0, 0, 1, 0}, image), "1 4 1 1 | 1.000000");
  EXPECT_EQ(Try(KLayerType::Pooling, {2, 0, 1, 2, 0, 0, 0}, image), "-5 Operation is not implemented");
  EXPECT_EQ(Try(KLayerType::Pooling, {3, 0, 1, 2, 0, 0, 0}, image),
            "-10 pLayer->method is invalid (pLayer->method)");
  // Without a stride, rounding up does not help: 5 - 6 + 1 leaves no window.
  EXPECT_EQ(Try(KLayerType::Pooling, {0, 0, 1, 6, 0, 0, 0}, image),
            "-10 The input is too small for the network");

  // Joins the axes from the first number to the second, -1 being the last: 4 * 5 * 4 = 80. With 1
  // and 2, 4 * 5 = 20 are joined and the last 4 stays.
  EXPECT_EQ(Try(KLayerType::Flatten, {1, -1}, image), "1 80 | 1.000000");
  EXPECT_EQ(Try(KLayerType::Flatten, {1, 2}, image), "1 20 4 | 1.000000");
  // The number of dimensions, two numbers for each, then the first axis and how many axes are
  // replaced. A 0 keeps a dimension and -1 takes what is left, here 80 / 4 = 20.
  EXPECT_EQ(Try(kltReshaper, {3, 0, 0, 0, 0, -1, -1, 0, -1}, image), "1 4 20 | 1.000000");
  // Replaces only the two axes from 1 on: their 4 * 5 = 20 become 2 x 10, and the last 4 stays.
  EXPECT_EQ(Try(kltReshaper, {2, 2, 0, -1, -1, 1, 2}, image), "1 2 10 4 | 1.000000");
  // Two dimensions of -1 leave the shape open; below, 80 numbers cannot be split by 7.
  EXPECT_EQ(Try(kltReshaper, {2, -1, -1, -1, -1, 0, -1}, image), "-1 Operation failed");
  EXPECT_EQ(Try(kltReshaper, {2, 7, 0, -1, -1, 0, -1}, image), "-1 Operation failed");

  EXPECT_EQ(Try(KLayerType::Concat, {1}, image, 3), "1 12 5 4 | 1.000000");
  EXPECT_EQ(Try(KLayerType::Concat, {1}, image), "-10 bottomCount is invalid (bottomCount)");
  // Without points, the channels are shared out equally: 4 go into 2 outputs, but not into 3.
  EXPECT_EQ(Try(KLayerType::Slice, {1, 0}, image, 1, {}, 2), "1 2 5 4 | 1.000000");
  EXPECT_EQ(Try(KLayerType::Slice, {1, 0}, image, 1, {}, 3),
            "-10 Number of top blobs should evenly divide input slice axis");
  // A point at 3 cuts 4 channels into 3 and 1; the text shows the first output. A point at 4 would
  // leave nothing for the second, points must rise, and there must be one fewer than outputs.
  EXPECT_EQ(Try(KLayerType::Slice, {1, 1, 3}, image, 1, {}, 2), "1 3 5 4 | 1.000000");
  EXPECT_EQ(Try(KLayerType::Slice, {1, 1, 4}, image, 1, {}, 2), "-10 count != bottomSize");
  EXPECT_EQ(Try(KLayerType::Slice, {1, 2, 3, 3}, image, 1, {}, 3), "-10 pLayer->arSlicePoints[i] <= prev");
  EXPECT_EQ(Try(KLayerType::Slice, {1, 1, 3}, image, 1, {}, 3),
            "-10 pLayer->slicePointCount != topCount - 1");

  // Three coefficients for two inputs.
  EXPECT_EQ(Try(KLayerType::ElementWise, {1, 3, 0, 0, 0, 1}, image, 2), invalidLayer);
  EXPECT_EQ(Try(KLayerType::ElementWise, {3, 0, 1}, image, 2),
            "-10 pLayer->operation is invalid (pLayer->operation)");
  // The group must be above 0 and divide the 4 channels, which 3 does not.
  EXPECT_EQ(Try(KLayerType::ChannelShuffle, {1, 0}, image), invalidLayer);
  EXPECT_EQ(Try(KLayerType::ChannelShuffle, {1, 3}, image), invalidLayer);
}

TEST(KLayerTest, RefusesWeightsThatDoNotFit) {
  const KBlobShape image{1, 4, 5, 4};
  const char* const wrongSize = "-29 A trained tensor has another size than its layer needs";
  // Four outputs, no pad, a kernel of 3 and one group: on 4 channels this needs weights of 4 x 4 x
  // 3 x 3 and a bias of 4.
  const Numbers convolution = {4, 1, 0, 1, 3, 1, 0, 0, 1};
  // The fitting case comes first, to show that the refusals below are due to the weights and not
  // to the fields. Nine characters hold the shape without the random value.
  EXPECT_EQ(Try(KLayerType::Convolution, convolution, image, 1, {{4, 4, 3, 3}, {4}}).substr(0, 9),
            "1 4 3 2 |");
  EXPECT_EQ(Try(KLayerType::Convolution, convolution, image, 1, {{4, 3, 3, 3}, {4}}), wrongSize);
  EXPECT_EQ(Try(KLayerType::Convolution, convolution, image, 1, {{4, 4, 3, 3}, {3}}), wrongSize);
  EXPECT_EQ(Try(KLayerType::Convolution, convolution, image, 1, {{4, 4, 3, 3}}), wrongSize);
  EXPECT_EQ(Try(KLayerType::Deconvolution, convolution, image, 1, {{4, 3, 3, 3}, {4}}), wrongSize);
  // One weight short of the 4 * 5 * 4 = 80 that each output needs.
  EXPECT_EQ(Try(KLayerType::InnerProduct, {4, 0, 1, 0}, image, 1, {{4, 79}}), wrongSize);
  EXPECT_EQ(Try(KLayerType::BatchNorm, {1, 0, 0}, image, 1, {{4}, {5}, {1}}), wrongSize);
  EXPECT_EQ(Try(KLayerType::PReLU, {0}, image, 1, {{3}}), wrongSize);
  // Factors that do not match the 4 channels fail with another error than summands that do not.
  EXPECT_EQ(Try(KLayerType::Scale, {1, 1, 0}, image, 1, {{5}}), "-10 hLayer is invalid (hLayer)");
  EXPECT_EQ(Try(KLayerType::Scale, {1, 1, 1}, image, 1, {{4}, {5}}), wrongSize);
}

// What is far below the greatest counts for nothing, and what is no number becomes the least.
TEST(KLayerTest, KeepsItsValuesInBounds) {
  // Both layers take blob 0, so their outputs are blobs 1 and 2, whatever the other does.
  NetWriter writer({1, 4});
  writer.Add(KLayerType::Softmax, {0}, {1}, {});
  writer.Add(KLayerType::Clip, {0}, {Bits(-1), Bits(2)}, {});
  const KRef<KNet> net = writer.Load();
  KRef<KBlob> outputs[2];
  K_OK(KNetRun(net, BlobOf({1, 4}, {100, 101, 36, 99}), {1, 2}, outputs));
  // Relative to the greatest, 101, this is 1 / (1 + e^-1 + e^-2) = 0.66524. The exponential of 100
  // itself would overflow a float.
  EXPECT_NEAR(outputs[0]->data[1], 0.66524, 1e-5);
  // Exactly 0, although e^-65 is still within the range of a float.
  EXPECT_EQ(outputs[0]->data[2], 0);
  K_OK(KNetRun(net, BlobOf({1, 4}, {NAN, 3, -3, 0.5f}), {1, 2}, outputs));
  EXPECT_TRUE(std::ranges::equal(KBlobValues(outputs[1]), std::vector<KSingle>{-1, 2, -1, 0.5f}));
}

// Whether it has a pass of its own or is part of the layer before it, a limit makes the least of what is no
// number, and a rectifier leaves it.
TEST(KLayerTest, BoundsTheResultsOfAConvolutionLikeAnyOthers) {
  for (const bool isLimited : {true, false}) {
    NetWriter writer({1, 1, 1, 4});
    // One channel and a kernel of 1 make each result depend on a single input, so the NaN stays in
    // its place. The inputs 100 and -100 land on opposite sides of 0, so both the cut at 0 and the
    // limit of 6 come into play.
    const KInt32 features = writer.Convolution(0, {.outputs = 1, .kernel = 1});
    if (isLimited)
      writer.Add(KLayerType::Clip, {features}, {Bits(0), Bits(6)}, {});
    else
      writer.ReLU(features);
    const KRef<KNet> net = writer.Load();
    const KRef<KBlob> input = BlobOf({1, 1, 1, 4}, {NAN, 100, -100, 0});
    KRef<KBlob> alone[2], folded;
    K_OK(KNetRun(net, input, {1, 2}, alone));  // the convolution's own results are wanted, too
    K_OK(KNetGetActivations(net, input, -1, folded.Out()));
    // The limit turns NaN into its lower bound, 0; the rectifier passes it on.
    EXPECT_EQ(std::isnan(alone[1]->data[0]), !isLimited);
    // Both ways must agree exactly, not nearly. NaN equals nothing, itself included, so it needs a
    // check of its own.
    for (KInt32 i = 0; i < 4; i++)
      EXPECT_TRUE(folded->data[i] == alone[1]->data[i] ||
                  (std::isnan(folded->data[i]) && std::isnan(alone[1]->data[i])))
          << i << ": " << folded->data[i];
  }
}
