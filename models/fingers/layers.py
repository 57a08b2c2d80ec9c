"""What all networks here consist of, in PyTorch and in the SDK."""

import numpy as np
import torch
import torch.nn.functional as F
from torch import nn


def quickly(forward):
    """With 16-bit numbers: half the time, and nothing worse. Last layers are better without."""
    return torch.autocast("cpu", dtype=torch.bfloat16)(forward)


def convolution(inputs, outputs, stride=1, dilation=1):
    layers = nn.Conv2d(inputs, outputs, 3, stride, dilation, dilation, bias=False), nn.BatchNorm2d(outputs)
    return nn.Sequential(*layers)


class Trunk(nn.Module):
    """Stages, each at half the resolution of the one before: by their widths, the dilations of all layers but the
    first. These add to what they see."""

    def __init__(self, stages):
        super().__init__()
        self.down = nn.ModuleList(convolution(*pair, 2) for pair in zip([1, *stages], stages))
        self.flat = nn.ModuleList(nn.ModuleList(convolution(width, width, 1, d) for d in dilations)
                                  for width, dilations in stages.items())

    @quickly
    def forward(self, x):
        for down, flat in zip(self.down, self.flat):
            x = F.relu(down(x))
            for layer in flat:
                x = F.relu(layer(x) + x)
        return x


def write_convolution(net, x, layer):
    """With its normalisation as one."""
    convolution, norm = layer
    scale = (norm.weight / (norm.running_var + norm.eps).sqrt()).detach()
    weights = convolution.weight.detach() * scale[:, None, None, None]
    bias = norm.bias.detach() - norm.running_mean * scale
    stride, pad, dilation = convolution.stride[0], convolution.padding[0], convolution.dilation[0]
    return net.convolution(x, weights.numpy(), bias.numpy(), stride, pad, dilation=dilation)


def write_trunk(net, x, trunk):
    for down, flat in zip(trunk.down, trunk.flat):
        x = net.relu(write_convolution(net, x, down))
        for layer in flat:
            x = net.relu(net.sum(write_convolution(net, x, layer), x))
    return x


def write_linear(net, x, weights, bias):
    return net.convolution(x, np.asarray(weights, np.float32)[:, :, None, None], np.asarray(bias, np.float32))


def weights_of(layer):
    """Of a linear layer, whether it stands alone or at each place."""
    return layer.weight.detach().flatten(1).numpy(), layer.bias.detach().numpy()
