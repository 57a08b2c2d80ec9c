"""The network that tells arches, loops and whorls apart."""

import numpy as np
import torch
import torch.nn.functional as F
from torch import nn

from fingers import learning, prints
from fingers.layers import Trunk, weights_of, write_linear, write_trunk
from knet import Network

SIDE = 256  # at 250 pixels per inch
CLASS_OF_PATTERN = 0, 3, 2, 1, 4, 4  # arch, tented arch, left loop, right loop, whorl, double loop
MIRRORED = 0, 2, 1, 3, 4  # classes


class PatternNet(nn.Module):
    def __init__(self):
        super().__init__()
        self.trunk = Trunk({16: (), 32: (), 64: (), 96: (1, 1)})
        self.last = nn.Linear(96, len(MIRRORED))

    def forward(self, x):
        return self.last(self.trunk(x).float().mean((2, 3)))


def window(print_, place=(0.5, 0.5)):
    """The print, and white around it."""
    half = print_.image.reshape(prints.HEIGHT // 2, 2, prints.WIDTH // 2, 2).mean((1, 3))
    top, left = (int(share * (SIDE - side)) for share, side in zip(place, half.shape))
    image = np.full((SIDE, SIDE), 255, np.float32)
    image[top:top + half.shape[0], left:left + half.shape[1]] = half
    return image


def as_input(image):
    return (image / 255)[None].astype(np.float32)


class Lesson(learning.Lesson):
    name, folder, batch, network = "patterns", "usual", 32, PatternNet

    def example(self, random):
        print_ = self.pick(random)
        image, kind = window(print_, random.random(2)), CLASS_OF_PATTERN[print_.pattern]
        if random.random() < 0.5:
            image, kind = image[:, ::-1], MIRRORED[kind]
        return as_input(prints.change_levels(random, image)), np.int64(kind)

    def losses(self, net, x, kinds):
        yield 1, F.cross_entropy(net(x), kinds)

    def check(self, net):
        found = net(torch.from_numpy(np.stack([as_input(window(p)) for p in self.checks]))).argmax(1).numpy()
        return f"right {np.mean(found == [CLASS_OF_PATTERN[p.pattern] for p in self.checks]):.3f}"

    def records(self, learned):
        net = Network(1, 1, SIDE, SIDE)
        x = net.mean(write_trunk(net, 0, learned.trunk))
        net.change("Softmax", write_linear(net, x, *weights_of(learned.last)), 1)
        return {"patterns": ("fingers/detect-segments/classifier", 0x200, net.record())}


if __name__ == "__main__":
    learning.run(Lesson)
