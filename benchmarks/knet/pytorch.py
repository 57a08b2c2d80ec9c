#!/usr/bin/env python3
# Times the networks of NetBenchmark.cpp in PyTorch, with Debian's python3-torch: /usr/bin/python3 pytorch.py
import time

import torch


def measure(name, network, *shape):
    x, count = torch.rand(*shape), 200
    with torch.inference_mode():
        for _ in range(5):
            network(x)
        start = time.process_time()
        for _ in range(count):
            network(x)
    print(f"{name:20} {(time.process_time() - start) / count * 1e3:8.2f} ms of the processor")


torch.set_num_threads(1)
channels = [1, 16, 32, 64, 64, 64, 64]
layers = [
    torch.nn.Conv2d(inputs, outputs, 3, stride=2 if outputs != inputs else 1, padding=1)
    for inputs, outputs in zip(channels, channels[1:])
]
measure("convolutions", torch.nn.Sequential(*layers), 1, 1, 500, 500)
layers = [torch.nn.Conv2d(3, 32, 3, stride=2, padding=1), torch.nn.ReLU()]
inputs = 32
strides = [(64, 1), (128, 2), (128, 1), (256, 2), (256, 1), (512, 2), *[(512, 1)] * 5, (1024, 2), (1024, 1)]
for outputs, stride in strides:
    layers += [torch.nn.Conv2d(inputs, inputs, 3, stride=stride, padding=1, groups=inputs), torch.nn.ReLU()]
    layers += [torch.nn.Conv2d(inputs, outputs, 1), torch.nn.ReLU()]
    inputs = outputs
network = torch.jit.trace(torch.nn.Sequential(*layers).eval(), torch.rand(1, 3, 224, 224))
measure("separable", torch.jit.optimize_for_inference(torch.jit.freeze(network)), 1, 3, 224, 224)
for name, stride in (("depthwise", 1), ("depthwise_halving", 2)):
    layer = torch.nn.Conv2d(64, 64, 3, stride=stride, padding=1, groups=64)
    measure(name, torch.nn.Sequential(layer, torch.nn.ReLU(inplace=True)), 1, 64, 250, 250)
measure("rectifier", torch.nn.ReLU(), 1, 64, 250, 250)
