// Writes networks as model files hold them, with random weights, for the tests of whatever runs networks:
//
//   NetWriter net({1, 1, 64, 64});
//   const KInt32 features = net.Convolution(0, {.outputs = 8, .kernel = 3, .pad = 1});
//   net.InnerProduct(net.ReLU(features), 10);
//   const KRef<KNet> loaded = net.Load();
//
// Each function adds a layer and gives the place of its output, which later ones take as their input.

#pragma once

#include <bit>
#include <cmath>
#include <vector>

#include "core/services/streams/KMemoryStream.h"
#include "knet/KNet.h"
#include "tests/KTest.h"

// The copy checks nothing: values must not hold more numbers than the shape counts, or it writes
// past the end of the blob.
inline KRef<KBlob> BlobOf(const KBlobShape& shape, const std::vector<KSingle>& values) {
  KRef<KBlob> blob;
  EXPECT_GE(KBlobCreate(shape, blob.Out()), 0);
  std::ranges::copy(values, blob->data);
  return blob;
}

// A linear congruential generator with a fixed start. Its blobs share one sequence, so the order
// in which they are drawn decides their values: an added or swapped draw changes those after it,
// and the same change is then due in the script.
class RandomValues {  // samples/pytorch.py has the same
 public:
  KSingle Next() {  // from -1 to 1
    // Wraps modulo 2^32, as unsigned numbers do; a signed state would overflow.
    state = state * 1664525 + 1013904223;
    // The upper 24 bits fit a float exactly. The first state, 1015568748, gives 3967065 / 2^23 -
    // 1, about -0.5271; 1 itself is never reached.
    return KSingle(state >> 8) * 0x1p-23f - 1;
  }
  KRef<KBlob> Blob(const KBlobShape& shape, KSingle scale = 1) {
    KRef<KBlob> blob;
    EXPECT_GE(KBlobCreate(shape, blob.Out()), 0);
    for (KSingle& value : KBlobValues(blob)) value = Next() * scale;
    return blob;
  }

 private:
  KUInt32 state = 1;
};

struct NetWriter {
  using Numbers = std::vector<KInt32>;
  using Bytes = std::vector<KUInt8>;
  // Bottoms and tops are indices into NetWriter::blobs. Fields go into the record as they stand,
  // so their number and order must be those the kind expects.
  struct Layer {
    KLayerType type;
    Numbers fields;
    std::vector<KRef<KBlob>> weights;
    Numbers bottoms, tops;
  };
  struct Kernel {
    KInt32 outputs = 0, kernel = 1, stride = 1, pad = 0, dilation = 1, group = 1;

    // The 1 before pad, kernel, stride and dilation says that a single number serves both axes.
    // The group has no such code before it.
    Numbers Fields() const {  // pairs of equal numbers begin with a 1
      return {outputs, 1, 1, pad, 1, kernel, group, 1, stride, 1, dilation, 1};
    }
    // Rounds down: 40 with a kernel of 3, a stride of 2 and a pad of 1 gives (40 + 2 - 2 - 1) / 2
    // + 1 = 20. The padded input must be at least as long as the dilated kernel.
    KInt32 OutputSize(KInt32 input) const {
      return (input + 2 * pad - (kernel - 1) * dilation - 1) / stride + 1;
    }
  };

  std::vector<KBlobShape> blobs;
  std::vector<Layer> layers;
  RandomValues random;

  // Fields are written as 32-bit integers, so a float travels as its bit pattern: 0.25f as
  // 0x3E800000.
  static KInt32 Bits(KSingle value) { return std::bit_cast<KInt32>(value); }  // a field that is no integer

  // The input is blob 0 and comes from a layer without bottoms, so the first layer added gives
  // blob 1.
  explicit NetWriter(const KBlobShape& input) : blobs{input}, layers{{KLayerType::Input, {0}, {}, {}, {0}}} {}

  KInt32 Add(KLayerType type, const Numbers& bottoms, const Numbers& fields, const KBlobShape& top,
             const std::vector<KRef<KBlob>>& weights = {}) {
    layers.push_back({type, fields, weights, bottoms, {}});
    return AddOutput(top);
  }
  // Goes to layers.back(), so further outputs must be added before the next Add. Convolution,
  // InnerProduct and GlobalAverage read the shape of their bottom here, so what they follow needs
  // a real one. The shape may be an element of blobs, as ReLU passes it; it must not be read after
  // push_back, which may move the elements.
  KInt32 AddOutput(const KBlobShape& shape) {  // to the last layer; most kinds find the shape by themselves
    blobs.push_back(shape);
    return layers.back().tops.emplace_back(KInt32(blobs.size()) - 1);
  }

  KRef<KBlob> Weights(const KBlobShape& shape) {  // small enough that their sums stay near 1
    // Count(1) is the number of weights behind one output, n. The scale is the greatest power of
    // two not above 1 / sqrt(n): for {8, 1, 3, 3}, n is 9 and the scale 0.25.
    return random.Blob(shape, std::exp2(-std::ceil(std::log2(KSingle(shape.Count(1))) / 2)));
  }
  KInt32 Convolution(KInt32 bottom, const Kernel& k) {
    const KBlobShape in = blobs[KSizeType(bottom)];
    // Each output sees only the channels of its group, so the group must divide the input's
    // channels: 4 channels in 2 groups take weights of 2 channels.
    const KRef<KBlob> weights = Weights({k.outputs, in[1] / k.group, k.kernel, k.kernel});
    return Add(KLayerType::Convolution, {bottom}, k.Fields(),
               {in[0], k.outputs, k.OutputSize(in[2]), k.OutputSize(in[3])},
               {weights, random.Blob({k.outputs})});
  }
  KInt32 InnerProduct(KInt32 bottom, KInt32 outputs) {
    const KBlobShape in = blobs[KSizeType(bottom)];
    const KRef<KBlob> weights = Weights({outputs, in.Count(1)});
    return Add(KLayerType::InnerProduct, {bottom}, {outputs, 1, 1, 0}, {in[0], outputs},
               {weights, random.Blob({outputs})});
  }
  KInt32 ReLU(KInt32 bottom, KSingle slope = 0) {
    return Add(KLayerType::ReLU, {bottom}, {Bits(slope)}, blobs[KSizeType(bottom)]);
  }
  KInt32 GlobalAverage(KInt32 bottom) {
    const KBlobShape in = blobs[KSizeType(bottom)];
    return Add(KLayerType::Pooling, {bottom}, {1, 0, 0, 0, 1, 0}, {in[0], in[1], 1, 1});
  }
  // Fields are the operation, the number of coefficients (none) and a last flag. The output takes
  // the shape of the first bottom, so there must be at least one.
  KInt32 Sum(const Numbers& bottoms) {
    return Add(KLayerType::ElementWise, bottoms, {1, 0, 1}, blobs[KSizeType(bottoms[0])]);
  }

  Bytes Write() const;
  KRef<KNet> Load(KNetBackend backend = KNetBackend::Blas) const {
    KRef<KNet> net;
    EXPECT_GE(LoadBytes(Write(), backend, net.Out()), 0) << KTestLastError();
    return net;
  }
  // Returns the failure instead of expecting success, so tests can also load what must be refused.
  static KResult LoadBytes(Bytes bytes, KNetBackend backend, HKNet* phNet) {
    KRef<KMemoryStream> stream;
    KRef<KBinaryReader> reader;
    K_TRY(KMemoryStreamCreateFromMemory(bytes.data(), bytes.size(), KFileAccess::Read, false, stream.Out()));
    K_TRY(KBinaryReaderCreate(stream, KByteOrder::LittleEndian, reader.Out()));
    return KNetCreateFromReaderEx(reader, KUInt32(bytes.size()), backend, phNet);
  }
};

inline NetWriter::Bytes NetWriter::Write() const {
  KRef<KMemoryStream> stream;
  KRef<KBinaryWriter> writer;
  EXPECT_GE(KMemoryStreamCreate(stream.Out()), 0);
  EXPECT_GE(KBinaryWriterCreate(stream, KByteOrder::LittleEndian, writer.Out()), 0);
  const auto write = [&](KInt32 number) { EXPECT_GE(KBinaryWriterWriteInt32(writer, number), 0); };
  const auto writeList = [&](const auto& numbers) {
    write(KInt32(std::ranges::distance(numbers)));
    for (const KInt32 number : numbers) write(number);
  };
  // The header precedes the weights but tells their size, so it is added up first, from the values
  // alone.
  KInt32 weightsSize = 0;
  for (const Layer& layer : layers)
    for (const KRef<KBlob>& blob : layer.weights) weightsSize += KInt32(KBlobValues(blob).size_bytes());

  // Little-endian order puts the magic into the file as the bytes K, N, space and 6. The header is
  // six numbers of 4 bytes; the second, the size of the file, stays 0 until the end.
  constexpr KInt32 headerSize = 24, magic = 'K' | 'N' << 8 | ' ' << 16 | 6 << 24;
  for (const KInt32 number : {magic, 0, headerSize, weightsSize, 0, 0}) write(number);
  write(KInt32(blobs.size()));
  for (const KBlobShape& blob : blobs) writeList(blob);
  write(KInt32(layers.size()));
  for (const Layer& layer : layers) {
    write(KInt32(layer.type));
    // The size counts itself and the fields, but neither the kind before it nor the weights after
    // it. A layer without fields has 4.
    write(KInt32(sizeof(KInt32) * (1 + layer.fields.size())));
    for (const KInt32 field : layer.fields) write(field);
    write(KInt32(layer.weights.size()));
    for (const KRef<KBlob>& blob : layer.weights) EXPECT_GE(KBlobWrite(blob, writer), 0);
    writeList(layer.bottoms);
    writeList(layer.tops);
  }
  // The buffer may be longer than what was written; the stream's length decides.
  Bytes bytes(KSizeType(stream->length));
  std::ranges::copy(KBufferBytes(stream->buffer).first(bytes.size()), bytes.begin());
  const KUInt32 size = KUInt32(bytes.size());
  // Fills in the second number of the header, at byte 4, now that the size is known. The bytes are
  // copied in the machine's own order, so this needs a little-endian one.
  std::memcpy(&bytes[4], &size, sizeof size);
  return bytes;
}
