"""The network that finds minutiae.

The SDK reads six groups of minutiae, one for each sub-record, and compares them all. What helps is that they don't
make the same mistakes: three look at the print as it is. Three see it in a mirror, with what mirrored.py has learned.
"""

import copy
from itertools import chain

import numpy as np
import torch
import torch.nn.functional as F
from torch import nn

from fingers import learning, prints, turn
from fingers.layers import Trunk, weights_of, write_linear, write_trunk
from knet import Network

SIDE, CELL = 256, 8
CLASSES, PLACE, DIRECTION, REST = slice(0, 3), slice(3, 5), slice(5, 7), slice(7, 10)  # of what the network says
READIER = 0.5  # to see minutiae than it was taught: too many do less harm than too few
MIRRORED = np.array([1, 0, 0, 1, 0, 1], bool)  # groups 2, 1, 0, 5, 4 and 3 become the sub-records 0 to 5


class MinutiaNet(nn.Module):
    def __init__(self):
        super().__init__()
        self.trunk = Trunk({24: (), 48: (1, 1), 80: (1, 1, 1, 1, 1, 2, 2, 1, 2, 4, 1, 1)})
        self.heads = nn.Conv2d(80, 10, 1)  # of a cell of 8 x 8: classes, place, direction; curvature, G and quality
        self.heads.bias.data[0] = 4  # most cells have no minutia

    def forward(self, x):
        return self.heads(self.trunk(x).float())


def learned(path):
    net = MinutiaNet()
    net.load_state_dict(torch.load(path))
    return net.eval()


def targets(minutiae, side, margin=2):
    """What the cells should say: class, place, direction, curvature, G, quality. Last: whether there is a minutia.

    Those next to one may claim it, too. The units are those in which the SDK reads the answer. It expects qualities
    near 77 that differ little: with lower ones it refuses prints, and its verifying matcher lets strangers pass."""
    t = np.zeros((9, side // CELL, side // CELL), np.float32)
    nearest = np.full(t.shape[1:], np.inf)
    last = side // CELL - 1
    for x, y, kind, angle, quality, curvature, g in minutiae:
        direction = angle * np.pi / 128
        rest = (curvature - 11.64) / 12.756, (g - 117.76) / 16.812, (0.42 * quality + 48.9 - 68.139) / 21.556
        for i in range(max(0, int((y - margin) // CELL)), min(last, int((y + margin) // CELL)) + 1):
            for j in range(max(0, int((x - margin) // CELL)), min(last, int((x + margin) // CELL)) + 1):
                right, down = x - CELL * j, y - CELL * i
                distance = (right - 3.5) ** 2 + (down - 3.5) ** 2
                if distance < nearest[i, j]:
                    nearest[i, j] = distance
                    t[:, i, j] = kind, right / 1.8, down / 1.8, np.cos(direction), np.sin(direction), *rest, 1
    return t


def read(answer, threshold=0.3):
    """The maps of one image as rows of x, y and angle, the surest first."""
    o = answer.numpy().astype(float)
    scores = torch.softmax(answer[CLASSES], 0)[1:].amax(0).numpy()
    i, j = np.nonzero(scores > threshold)
    x, y = o[PLACE, i, j] * 1.8 + (CELL * j, CELL * i)
    angles = np.arctan2(o[6, i, j], o[5, i, j]) * 128 / np.pi
    kept = np.empty((0, 3))
    for row in np.stack([x, y, angles], 1)[np.argsort(-scores[i, j], kind="stable")]:
        if not (np.hypot(*(kept - row)[:, :2].T) < 8).any():
            kept = np.vstack([kept, row])
    return kept


def mirrored(net):
    """Says of a mirrored print what the network says of the print."""
    net = copy.deepcopy(net)
    for layer in chain(net.trunk.down, *net.trunk.flat):
        layer[0].weight.data = layer[0].weight.data.flip(3)
    for along_x in (PLACE.start, DIRECTION.start):
        net.heads.weight.data[along_x] *= -1
        net.heads.bias.data[along_x] *= -1
    return net


def record(plain, other):
    net, views = Network(1, 1, 512, 512), []
    for view, own in ((plain, ~MIRRORED), (mirrored(other), MIRRORED)):
        x = write_trunk(net, 0, view.trunk)
        w, b = map(np.copy, weights_of(view.heads))
        b[CLASSES] += [0, READIER, READIER]
        parts = [turn.write(net, x, w[DIRECTION], b[DIRECTION])]
        parts += [(x, w[part], b[part]) for part in (PLACE, CLASSES, [7], [8], [9])]
        # Each view gives its own groups. The others are 0, so that the sum has all.
        views.append([write_linear(net, x, np.kron(own[:, None], w), np.kron(own, b)) for x, w, b in parts])
    for pair in zip(*views):
        net.sum(*pair)
    return net.record()


class Lesson(learning.Lesson):
    name, folder, network = "minutiae", "scales", MinutiaNet

    def example(self, random):
        """A part of a print: often the one with the most minutiae of three. May be mirrored."""
        print_ = self.pick(random)
        places, tries = print_.minutiae[:, :2], 3 if random.random() < 0.7 else 1
        corners = random.integers(0, (prints.WIDTH - SIDE + 1, prints.HEIGHT - SIDE + 1), (tries, 2))
        parts = [print_.minutiae[((places >= c) & (places < c + SIDE)).all(1)] for c in corners]
        best = max(range(len(parts)), key=lambda k: len(parts[k]))
        (left, top), m = corners[best], parts[best].copy()
        m[:, :2] -= left, top
        pixels = prints.cut(random, print_.image, np.s_[top:top + SIDE, left:left + SIDE])
        if random.random() < 0.5:
            pixels = pixels[:, ::-1]
            m[:, 0], m[:, 3] = SIDE - 1 - m[:, 0], 128 - m[:, 3]
        if random.random() < 0.15:
            pixels = pixels[::-1]
            m[:, 1], m[:, 3] = SIDE - 1 - m[:, 1], -m[:, 3]
        if random.random() < 0.6:  # the SDK shifts images: ridges don't end where the paper begins
            left, top = random.integers(0, 8, 2)
            pixels = np.pad(pixels[top:, left:], ((top, 0), (left, 0)), constant_values=255)
            m = m[(m[:, 0] >= left + 2) & (m[:, 1] >= top + 2)]
        return learning.signed(pixels), targets(m, SIDE)

    def losses(self, net, x, t):
        o, has = net(x), t[:, 8] > 0
        kind = F.cross_entropy(o[:, CLASSES], t[:, 0].long(), torch.tensor([1, 1.5, 1.5]))
        o, t = o.permute(0, 2, 3, 1)[has], t.permute(0, 2, 3, 1)[has]
        yield 8, kind
        yield 1, F.smooth_l1_loss(o[:, PLACE], t[:, 1:3])
        yield 3, F.mse_loss(o[:, DIRECTION], t[:, 3:5])
        yield 0.1, F.smooth_l1_loss(o[:, REST], t[:, 5:8])

    def check(self, net):
        """How many of the minutiae found are some, and how many of all are found."""
        found = right = count = 0
        for print_ in self.checks:
            answer = read(net(learning.as_input(prints.stretched(print_.image)[print_.image]))[0])
            left = print_.minutiae[:, :2]
            count, found = count + len(left), found + len(answer)
            for row in answer:
                distances = np.hypot(*(left - row[:2]).T)
                if len(left) and distances.min() < 9:
                    left = np.delete(left, distances.argmin(), 0)
                    right += 1
        return f"right {right / max(1, found):.3f}, found {right / count:.3f}"

    def records(self, net):
        """Without another network, this one is in both places."""
        paths = (self.work / f"{name}.pt" for name in ("minutiae", "mirrored"))
        nets = [learned(path) if path.exists() else net for path in paths]
        return {"minutiae": ("fingers/create-template", 0x303, record(*nets))}


if __name__ == "__main__":
    learning.run(Lesson)
