// The convolution of an image, or of a group of its channels. Nothing is gathered into a matrix: the inputs
// are packed so that all that a weight is multiplied with lies in one row, in pieces that stay in the
// processor's cache.

#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "knet/KRectification.h"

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
  KRectification rectification;
  const KSingle* input;
  KSingle* output;
  KSingle* workspace;
};

// A few output channels, at as many adjoining places as fill a few vectors:
//   outputs[row][column] = bias[row] + sum over i of weights[row][i] * inputs[offsets[i] + column]
struct KConvolutionTile {
  const KSingle *weights, *bias;
  const KSingle* inputs;
  const KInt32* offsets;
  KInt32 count;        // of the offsets, and of each row's weights
  KInt32 vectorCount;  // that the columns fill
  KRectification rectification;
};

struct KConvolutionVariant {  // for processors with vectors of one width
  static constexpr KInt32 maxRows = 8, maxVectors = 3, maxColumns = 48;
  using ComputeTile = void (*)(const KConvolutionTile& tile, KSingle* pOutputs, KSSizeType rowDistance);

  KInt32 rows, width;                          // of the largest tile, and of a vector
  std::array<ComputeTile, maxRows> computers;  // of tiles with one row, with two ...
  void (*convolveDepthwise)(const KConvolution& convolution, const KConvolutionData& data);
  // As many columns as the largest tile has, of rows so far apart, one behind the other.
  void (*gatherColumns)(const KSingle* pInput, KSSizeType rowDistance, KInt32 rowCount, KSingle* pGathered);

  KInt32 VectorsFor(KInt64 columns) const {
    return KInt32(std::min<KInt64>((columns + width - 1) / width, maxVectors));
  }
};
std::span<const KConvolutionVariant> KConvolutionVariants();  // that this processor runs, the fastest first

KInt64 KConvolutionGetWorkspaceSize(const KConvolution& convolution);  // floats
void KConvolve(const KConvolution& convolution, const KConvolutionData& data,
               const KConvolutionVariant& variant = KConvolutionVariants().front());

// A kernel of 3 x 3 or 4 x 4 over a single channel, with a pad of 1, needs neither packing nor a workspace.
bool KConvolutionIsDepthwise(const KConvolution& convolution);
