// The networks that samples/pytorch.py runs in PyTorch.

#pragma once

#include "tests/knet/NetWriter.h"

// Weights are drawn in the order of the statements, and those of one declaration from left to
// right, so means come before variances. Moving a line that draws changes the weights after it.
inline NetWriter EveryKindNet() {
  NetWriter net({2, 4, 21, 18});
  const auto channels = [&](KInt32 count) { return net.random.Blob({count}); };
  // Variances must not be negative, as normalization takes their root.
  const auto square = [](KRef<KBlob> blob) {
    for (KSingle& value : KBlobValues(blob)) value *= value;
    return blob;
  };

  KInt32 x = net.Convolution(0, {.outputs = 12, .kernel = 3, .pad = 2, .dilation = 2, .group = 2});
  // A pad equal to the dilation keeps the size under a kernel of 3, so 21 x 18 holds for the next
  // three layers.
  const KBlobShape shape = net.blobs[KSizeType(x)];
  const KRef<KBlob> means = channels(12), variances = square(channels(12));
  x = net.Add(KLayerType::BatchNorm, {x}, {1, 0, NetWriter::Bits(0.25f)}, shape,
              {means, variances, BlobOf({1}, {2})});
  const KRef<KBlob> factors = channels(12), summands = channels(12);
  x = net.Add(KLayerType::Scale, {x}, {1, 1, 1}, shape, {factors, summands});
  x = net.Add(KLayerType::PReLU, {x}, {0}, shape, {channels(12)});
  // This pooling rounds up: a height of 21 gives (21 - 3) / 2 + 1 = 10, a width of 18 gives 7.5,
  // so 8, + 1 = 9.
  x = net.Add(KLayerType::Pooling, {x}, {0, 0, 1, 3, 1, 2, 0, 0}, {2, 12, 10, 9});
  x = net.Add(KLayerType::ChannelShuffle, {x}, {1, 3}, {});
  // Two points, 4 and 6, cut the 12 channels into 4, 2 and 6. The further outputs must be added
  // before the next layer.
  const KInt32 first = net.Add(KLayerType::Slice, {x}, {1, 2, 4, 6}, {}), second = net.AddOutput({}),
               third = net.AddOutput({});
  const KInt32 sigmoid = net.Add(KLayerType::Sigmoid, {first}, {}, {}),
               tanh = net.Add(KLayerType::TanH, {second}, {}, {});
  // Joins the parts in another order than they were cut, 6 + 4 + 2 channels, so a mix-up of places
  // shows in the result.
  x = net.Add(KLayerType::Concat, {third, sigmoid, tanh}, {1}, {2, 12, 10, 9});

  // Weights of a deconvolution begin with its inputs: 12, then 6 outputs / 2 groups = 3. The
  // height becomes (10 - 1) * 2 - 2 + 4 = 20.
  const KRef<KBlob> weights = net.Weights({12, 3, 4, 4});
  const KInt32 image = net.Add(KLayerType::Deconvolution, {x}, {6, 1, 2, 1, 1, 1, 4, 2, 1, 2, 0, 1},
                               {2, 6, 20, 18}, {weights, channels(6)});
  const KInt32 clipped =
                   net.Add(KLayerType::Clip, {image}, {NetWriter::Bits(-0.5f), NetWriter::Bits(0.75f)}, {}),
               rectified = net.ReLU(image, 0.125f);
  const KInt32 sum = net.Add(KLayerType::ElementWise, {clipped, rectified},
                             {1, 2, NetWriter::Bits(0.5f), NetWriter::Bits(-2), 1}, {}),
               greatest = net.Add(KLayerType::ElementWise, {sum, clipped}, {2, 0, 1}, {});
  x = net.Add(KLayerType::ElementWise, {greatest, sum, rectified}, {0, 0, 1}, {});
  x = net.Add(KLayerType::Pooling, {x}, {1, 1, 1, 1, 3, 1, 2, 0, 0}, {});
  x = net.Add(KLayerType::Softmax, {x}, {1}, {});
  x = net.Add(KLayerType::Flatten, {x}, {2, -1}, {});
  // The pooling leaves 6 x 11 x 10 = 660 numbers for each of the 2 images. The shape must be given
  // here, as InnerProduct takes the size of its weights from it.
  x = net.Add(kltReshaper, {x}, {2, 0, 0, -1, -1, 0, -1}, {2, 660});  // each dimension takes two numbers
  net.InnerProduct(x, 10);
  return net;
}

inline NetWriter ConvolutionNet() {  // of the kinds that both back ends run
  NetWriter net({1, 1, 40, 37});
  // Halves 40 x 37 to 20 x 19. The next two convolutions keep that size and the 8 channels,
  // without which the sum below could not add them.
  const KInt32 first = net.ReLU(net.Convolution(0, {.outputs = 8, .kernel = 3, .stride = 2, .pad = 1}));
  const KInt32 depthwise =
      net.ReLU(net.Convolution(first, {.outputs = 8, .kernel = 3, .pad = 1, .group = 8}));
  const KInt32 joined = net.Convolution(depthwise, {.outputs = 8});
  const KInt32 rectified = net.ReLU(net.Sum({first, joined}), 0.25f);
  net.GlobalAverage(net.Convolution(rectified, {.outputs = 5, .kernel = 3, .pad = 2, .dilation = 2}));
  return net;
}
