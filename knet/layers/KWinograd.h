// Convolutions of 3 x 3 over many channels, with 36 products for 16 outputs in place of 144: both the kernel
// and the 6 x 6 inputs that the outputs see are transformed first, and the sums of the products last. An
// output is as exact as the largest of these inputs allows, also where it doesn't see that one itself.

#pragma once

#include "knet/layers/KConvolution.h"

bool KWinogradFits(const KConvolution& convolution);
KInt64 KWinogradGetWorkspaceSize(const KConvolution& convolution);  // floats
void KWinogradConvolve(const KConvolution& convolution, const KConvolutionData& data,
                       const KConvolutionVariant& variant);
