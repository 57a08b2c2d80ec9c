"""Trains one of the networks that find an iris, on what `iris_lessons` has drawn:

    python3 -m irises.training.train bbox|contour|angle MINUTES FOLDER

It keeps NAME.pt in the folder, goes on with one that is there already, and writes NAME.kn in the end. New drawings
are learned from while they are still being made.
"""

import os

os.environ["OPENBLAS_NUM_THREADS"] = os.environ["OMP_NUM_THREADS"] = "1"  # more of them wait for each other

import math
import sys
import time
from pathlib import Path

import numpy as np
import torch
from torch import nn

from knet import Network

BATCH, TEST = 128, 1000
SHAPES = dict(bbox=((72, 96), 4), contour=((120, 120), 64), angle=((120, 120), 1))  # of image and answer
DIRECTIONS = 32  # in which edges are looked for, and heads can lean
TURN = 96  # columns of an unrolled eye; the first quarter follows once more

rng = np.random.default_rng(1)


class Waves(nn.Module):
    """The radii of pupil and iris, each a sum of few waves round the eye: the SDK refuses ragged edges.

    An oval has two waves, and pupils hardly have more.
    """

    def __init__(self, inputs, pupil=2, iris=4):
        super().__init__()
        angles = torch.arange(DIRECTIONS) * 2 * math.pi / DIRECTIONS
        edges = [torch.stack([torch.ones(DIRECTIONS)] +
                             [f(k * angles) for k in range(1, count + 1) for f in (torch.cos, torch.sin)])
                 for count in (pupil, iris)]
        self.register_buffer("waves", torch.block_diag(*edges))
        self.strengths = nn.Linear(inputs, len(self.waves))

    def forward(self, x):
        return self.strengths(x) @ self.waves

    def folded(self):  # into one layer
        return self.waves.T @ self.strengths.weight, self.strengths.bias @ self.waves


class Turns(nn.Module):
    """How much an eye looks like one that leans in each direction. A turned eye gets the same answer, turned."""

    def __init__(self, inputs):  # for each column
        super().__init__()
        self.weight = nn.Parameter(torch.randn(inputs, DIRECTIONS) / math.sqrt(inputs * DIRECTIONS))
        self.bias = nn.Parameter(torch.zeros(DIRECTIONS))  # most heads are upright
        directions = torch.arange(DIRECTIONS)
        self.register_buffer("places", (directions[None] - directions[:, None]) % DIRECTIONS)

    def folded(self):
        return self.weight[:, self.places].transpose(0, 1).flatten(1), self.bias

    def forward(self, x):
        return nn.functional.linear(x, *self.folded())


def convolution(inputs, outputs, kernel=3, stride=2):
    return [nn.Conv2d(inputs, outputs, kernel, stride, kernel // 2), nn.ReLU()]


def make(name):  # strides that differ for rows and columns, and 12 or 24 channels, train far slower
    if name == "angle":  # without borders, so that the 32 columns in the end see the eye alike
        return nn.Sequential(nn.Conv2d(1, 8, 7, 3), nn.ReLU(), nn.AvgPool2d((2, 1)), nn.Conv2d(8, 16, 3), nn.ReLU(),
                             nn.AvgPool2d((2, 1)), nn.Conv2d(16, 32, 3), nn.ReLU(), nn.Conv2d(32, 32, 3), nn.ReLU(),
                             nn.Flatten(), Turns(32 * 4), nn.Softmax(1))
    seen = [*convolution(1, 8, 5), *convolution(8, 16), *convolution(16, 32), *convolution(32, 32), nn.Flatten()]
    if name == "contour":
        return nn.Sequential(*seen, Waves(32 * 64))
    return nn.Sequential(*seen, nn.Linear(32 * 30, 64), nn.ReLU(), nn.Linear(64, 6))


def record_of(net, shape):
    """The network as the SDK reads it."""
    stored, x = Network(1, 1, *shape), 0
    for layer in net:
        if isinstance(layer, nn.Conv2d):
            weights = layer.weight.detach().numpy(), layer.bias.detach().numpy()
            x = stored.convolution(x, *weights, layer.stride[0], layer.padding[0])
        elif isinstance(layer, nn.ReLU):
            x = stored.relu(x)
        elif isinstance(layer, nn.AvgPool2d):
            x = stored.average(x, *layer.kernel_size)
        elif isinstance(layer, nn.Softmax):
            x = stored.change("Softmax", x, 1)
        elif not isinstance(layer, nn.Flatten):  # inner products do that themselves
            weights = (layer.weight, layer.bias) if isinstance(layer, nn.Linear) else layer.folded()
            x = stored.inner_product(x, *(w.detach().numpy() for w in weights))
    return stored.record()


def standardized(images):  # as the SDK does
    x = torch.from_numpy(images.astype(np.float32) / 255)[:, None]
    mean, deviation = x.mean((2, 3), keepdim=True), x.std((2, 3), unbiased=False, keepdim=True)
    return ((x - mean) / deviation.clamp(min=1e-6)).clamp(max=1.5)


def turned(images, angles):
    """Heads that lie anyhow: an unrolled eye is turned by moving its columns."""
    moves = rng.integers(TURN, size=(len(images), 1))
    columns = (np.arange(images.shape[2]) - moves) % TURN
    return np.take_along_axis(images, columns[:, None], 2), angles + moves.astype(np.float32) * 360 / TURN


def loss_of(name, answer, truth):
    if name == "bbox":  # in parts of the eye's size
        return ((answer[:, :4] - truth).abs() / truth[:, 2:3]).mean()
    if name == "contour":
        return (answer - truth).abs().mean()
    away = away_from(truth, torch.arange(DIRECTIONS) * 360 / DIRECTIONS)  # neighbours of the best have a share
    wanted = (1 - away.abs() * DIRECTIONS / 720).clamp(min=0)
    return -(wanted / wanted.sum(1, keepdim=True) * (answer + 1e-9).log()).sum(1).mean()


def away_from(angles, others):
    return torch.remainder(angles - others + 180, 360) - 180


class Drawings:
    """What was drawn up to now. The first ones are kept for tests."""

    def __init__(self, name, folder):
        shape, count = SHAPES[name]
        record = np.dtype([("image", "u1", shape), ("answer", "<f4", (count,))])
        files = sorted(Path(folder).glob(f"{name}-*.bin"))
        sizes = [file.stat().st_size // record.itemsize for file in files]
        self.parts = [np.memmap(file, record, "r", shape=size) for file, size in zip(files, sizes) if size]
        self.test, self.parts[0] = self.parts[0][:TEST], self.parts[0][TEST:]
        sizes = np.array([len(part) for part in self.parts])
        self.shares = sizes / sizes.sum()

    def some(self):
        counts = rng.multinomial(BATCH, self.shares)
        return np.concatenate([part[np.sort(rng.integers(len(part), size=count))]
                               for part, count in zip(self.parts, counts) if count])


def main(name, minutes, folder):
    torch.set_num_threads(1)
    torch.manual_seed(1)
    drawings, kept, net = Drawings(name, folder), Path(folder) / f"{name}.pt", make(name)
    mean = torch.from_numpy(drawings.test["answer"].mean(0))
    first_rate = 2e-3
    if kept.exists():
        net.load_state_dict(torch.load(kept))
        first_rate = 1e-3
    elif name == "contour":
        net[-1].strengths.bias.data[[0, 5]] = mean.reshape(2, DIRECTIONS).mean(1)
    elif name == "bbox":
        net[-1].bias.data[:4] = mean
    optimizer = torch.optim.Adam(net.parameters(), first_rate)
    test = drawings.test["image"], drawings.test["answer"].copy()
    if name == "angle":
        test = tuple(map(np.concatenate, zip(test, turned(*test))))
    print(name, sum(map(len, drawings.parts)), "pictures,", sum(p.numel() for p in net.parameters()), "weights",
          flush=True)
    start, done, losses = time.time(), 0.0, []
    while done < 1:
        batch = drawings.some()
        images, truth = batch["image"], batch["answer"].copy()
        if name == "angle":
            half = BATCH // 2
            images[:half], truth[:half] = turned(images[:half], truth[:half])
        loss = loss_of(name, net(standardized(images)), torch.from_numpy(truth))
        optimizer.zero_grad()
        loss.backward()
        optimizer.step()
        losses.append(loss.item())
        done = (time.time() - start) / 60 / minutes
        optimizer.param_groups[0]["lr"] = first_rate * min(1, max(0.01, 1.25 * (1 - done)))
        if len(losses) % 500 == 0 or done >= 1:
            with torch.no_grad():
                answer, truth = net(standardized(test[0])), torch.from_numpy(test[1])
            print(f"{done * minutes:.1f} min, step {len(losses)}: loss {np.mean(losses[-500:]):.4f}, on others "
                  f"{loss_of(name, answer, truth):.4f}", flush=True)
            if name == "angle":
                best = answer.argmax(1, keepdim=True) * 360 / DIRECTIONS
                wrong = (away_from(truth, best).abs() > 25).float().reshape(2, -1).mean(1)
                print(f"off by more than 25 degrees: {100 * wrong[0]:.1f} %, of heads that lie anyhow "
                      f"{100 * wrong[1]:.1f} %", flush=True)
            torch.save(net.state_dict(), kept)
            drawings = Drawings(name, folder)
    kept.with_suffix(".kn").write_bytes(record_of(net, SHAPES[name][0]))


if __name__ == "__main__":
    main(sys.argv[1], float(sys.argv[2]), sys.argv[3])
