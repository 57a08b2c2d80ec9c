#!/usr/bin/env python3
# Runs the networks of ReferenceNets.h in PyTorch (Debian's python3-torch) and prints what it gives:
#
#   /usr/bin/python3 pytorch.py > pytorch.txt
#
# A line for each layer: the network, the layer, and eight of the layer's values, spread over all.
import math

import torch
import torch.nn.functional as f


class RandomValues:
    def __init__(self):
        self.state = 1

    def next(self):
        self.state = (self.state * 1664525 + 1013904223) % 2**32
        return (self.state >> 8) * 2.0**-23 - 1

    def tensor(self, *shape, scale=1.0):
        count = math.prod(shape)
        return torch.tensor([self.next() for _ in range(count)]).mul(scale).reshape(shape)

    def weights(self, *shape):
        return self.tensor(*shape, scale=2.0 ** -math.ceil(math.log2(math.prod(shape[1:])) / 2))


def show(name, layers):
    for i, layer in enumerate(layers):
        values = layer.flatten()
        samples = [values[(len(values) - 1) * k // 7].item() for k in range(8)]
        print(name, i + 1, *(f"{sample:.7g}" for sample in samples))


def every_kind_net():
    random = RandomValues()
    convolution = random.weights(12, 2, 3, 3), random.tensor(12)
    mean, variance = random.tensor(12), random.tensor(12)
    scale, bias, slopes = random.tensor(12), random.tensor(12), random.tensor(12)
    deconvolution = random.weights(12, 3, 4, 4), random.tensor(6)
    product = random.weights(10, 660), random.tensor(10)

    layers = []

    def add(layer):
        layers.append(layer)
        return layer

    x = random.tensor(2, 4, 21, 18)
    x = add(f.conv2d(x, *convolution, padding=2, dilation=2, groups=2))
    x = add(f.batch_norm(x, mean / 2, variance.square() / 2, eps=0.25))
    x = add(x * scale.view(-1, 1, 1) + bias.view(-1, 1, 1))
    x = add(f.prelu(x, slopes))
    x = add(f.max_pool2d(x, 3, 2, ceil_mode=True))
    x = add(f.channel_shuffle(x, 3))
    parts = x.split((4, 2, 6), 1)
    add(parts[0])
    sigmoid = add(parts[0].sigmoid())
    tanh = add(parts[1].tanh())
    x = add(torch.cat((parts[2], sigmoid, tanh), 1))
    deconvolved = add(f.conv_transpose2d(x, *deconvolution, stride=2, padding=1, groups=2))
    clipped = add(deconvolved.clamp(-0.5, 0.75))
    rectified = add(f.leaky_relu(deconvolved, 0.125))
    total = add(clipped * 0.5 - rectified * 2)
    greatest = add(torch.maximum(total, clipped))
    x = add(greatest * total * rectified)
    x = add(f.avg_pool2d(x, 3, 2, 1, ceil_mode=True))
    x = add(x.softmax(1))
    x = add(x.flatten(2))
    x = add(x.reshape(2, -1))
    add(f.linear(x, *product))
    show("every-kind", layers)


def convolution_net():
    random = RandomValues()
    weights = [
        (random.weights(8, 1, 3, 3), random.tensor(8)),
        (random.weights(8, 1, 3, 3), random.tensor(8)),
        (random.weights(8, 8, 1, 1), random.tensor(8)),
        (random.weights(5, 8, 3, 3), random.tensor(5)),
    ]
    layers = [f.conv2d(random.tensor(1, 1, 40, 37), *weights[0], stride=2, padding=1)]
    layers.append(layers[-1].relu())
    layers.append(f.conv2d(layers[-1], *weights[1], padding=1, groups=8))
    layers.append(layers[-1].relu())
    layers.append(f.conv2d(layers[-1], *weights[2]))
    layers.append(layers[1] + layers[4])
    layers.append(f.leaky_relu(layers[-1], 0.25))
    layers.append(f.conv2d(layers[-1], *weights[3], padding=2, dilation=2))
    layers.append(layers[-1].mean((2, 3)))
    show("convolution", layers)


torch.set_num_threads(1)
every_kind_net()
convolution_net()
