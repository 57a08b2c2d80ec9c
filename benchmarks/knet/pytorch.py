#!/usr/bin/env python3
# Times the networks of NetBenchmark.cpp in PyTorch, with Debian's python3-torch: /usr/bin/python3 pytorch.py
import time

import torch


def measure(name, network, *shape):
    x = torch.rand(*shape)
    times = []
    with torch.inference_mode():
        for _ in range(100):
            start = time.perf_counter()
            network(x)
            times.append(time.perf_counter() - start)
    print(f"{name:20} {min(times) * 1e3:8.2f} ms")


torch.set_num_threads(1)
channels = [1, 16, 32, 64, 64, 64, 64]
layers = [
    torch.nn.Conv2d(inputs, outputs, 3, stride=2 if outputs != inputs else 1, padding=1)
    for inputs, outputs in zip(channels, channels[1:])
]
measure("convolutions", torch.nn.Sequential(*layers), 1, 1, 500, 500)
for name, stride in (("depthwise", 1), ("depthwise_halving", 2)):
    layer = torch.nn.Conv2d(64, 64, 3, stride=stride, padding=1, groups=64)
    measure(name, torch.nn.Sequential(layer, torch.nn.ReLU(inplace=True)), 1, 64, 250, 250)
measure("rectifier", torch.nn.ReLU(), 1, 64, 250, 250)
