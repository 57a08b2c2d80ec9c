// The convolution of an image, or of a group of its channels. Nothing is gathered into a matrix: the inputs
// are packed so that all that a weight is multiplied with lies in one row, in pieces that stay in the
// processor's cache.

#pragma once

#include <algorithm>

#include "knet/layers/KConvolutionTile.h"

struct KConvolutionAxis {  // how the kernel moves along the rows, or along the columns
  KInt32 input, output;    // sizes
  KInt32 kernel, stride, pad, dilation;
};

// Of the places begin, begin + stride ... those inside of a row of `size` values are [first, last).
struct KPlacesInside {
  KInt64 first, last;

  KPlacesInside(KInt64 begin, KInt64 stride, KInt64 size, KInt64 count)
      : first(begin < 0 ? std::min((stride - 1 - begin) / stride, count) : 0),
        last(begin < size ? std::min((size - 1 - begin) / stride + 1, count) : first) {}
};

struct KConvolution {
  KInt32 channels, outputs;
  KConvolutionAxis y, x;
};

struct KConvolutionData {
  const KSingle *weights, *bias;  // [outputs, channels, rows of the kernel, columns]; a bias of NULL: none
  bool rectifies;                 // negative results become 0
  const KSingle* input;
  KSingle* output;
  KSingle* workspace;
};

KInt64 KConvolutionGetWorkspaceSize(const KConvolution& convolution);  // floats
void KConvolve(const KConvolution& convolution, const KConvolutionData& data,
               const KConvolutionVariant& variant = KConvolutionVariants().front());

// A kernel of 3 x 3 over a single channel, with a pad of 1, needs neither packing nor a workspace.
bool KConvolutionIsDepthwise(const KConvolution& convolution);
void KConvolveDepthwise(const KConvolution& convolution, const KConvolutionData& data);
