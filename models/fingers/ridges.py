"""The network that says which pixels are ridges, and where cores and deltas are."""

import numpy as np
import torch
import torch.nn.functional as F
from torch import nn

from fingers import learning, minutiae, prints, turn
from fingers.layers import convolution, quickly, weights_of, write_convolution, write_linear, write_trunk
from knet import Network

SIDE, FINE, COARSE = 352, 8, 32  # of the input, and of the cells for ridges and for points
CORE, DELTA = 1, 2
CLASSES, PLACE, CORE_TURN, DELTA_TURN = slice(0, 3), slice(3, 5), slice(5, 7), slice(7, 9)
ENOUGH = 0.5  # of the probability of a core or delta, where the SDK wants 0.9


class RidgeNet(nn.Module):
    def __init__(self, trunk):
        super().__init__()
        self.trunk = trunk
        self.fine = convolution(80, 96)
        self.pixels = nn.Conv2d(96, FINE * FINE, 1)
        self.coarse = nn.ModuleList([convolution(80, 96, 2), convolution(96, 96, 2), convolution(96, 96)])
        self.points = nn.Conv2d(96, 9, 1)
        self.points.bias.data[0] = 4  # most cells have none

    @quickly
    def features(self, x):
        x = self.trunk(x)
        fine = F.relu(self.fine(x))
        for layer in self.coarse:
            x = F.relu(layer(x))
        return fine, x

    def forward(self, x):
        fine, coarse = self.features(x)
        return self.pixels(fine.float()), self.points(coarse.float())


def trunk_for_shares(trunk):
    """The SDK gives this network pixels from 0 to 1, where that of the minutiae sees -1 to 1."""
    convolution, norm = trunk.down[0]
    norm.running_mean += convolution.weight.data.sum((1, 2, 3))
    convolution.weight.data *= 2
    return trunk


def cells_of(bits):
    """The pixels of each cell as its channels."""
    rows, columns = (side // FINE for side in bits.shape)
    return bits.reshape(rows, FINE, columns, FINE).transpose(1, 3, 0, 2).reshape(-1, rows, columns)


def targets(points, margin=6):
    """Type, place and direction; of a delta: that of its three directions times 3. Last: whether there is a point."""
    t = np.zeros((6, SIDE // COARSE, SIDE // COARSE), np.float32)
    for kind, x, y, *angles in points:
        turns = np.exp(1j * np.pi / 128 * np.array(angles))
        direction = turns[0] if kind == CORE else np.mean(turns**3)
        direction /= abs(direction)
        for i in range((y - margin) // COARSE, (y + margin) // COARSE + 1):
            for j in range((x - margin) // COARSE, (x + margin) // COARSE + 1):
                if 0 <= i < t.shape[1] and 0 <= j < t.shape[2]:
                    place = (x - COARSE * j) / 10, (y - COARSE * i) / 10
                    t[:, i, j] = kind, *place, direction.real, direction.imag, 1
    return t


def record(learned):
    net = Network(1, 1, 512, 512)
    x = write_trunk(net, 0, learned.trunk)
    fine = net.relu(write_convolution(net, x, learned.fine))
    for layer in learned.coarse:
        x = net.relu(write_convolution(net, x, layer))
    w, b = weights_of(learned.points)
    core, delta = (turn.write(net, x, w[part], b[part]) for part in (CORE_TURN, DELTA_TURN))
    write_linear(net, fine, *weights_of(learned.pixels))
    write_linear(net, x, w[PLACE], b[PLACE])
    surer = np.log(9 * (1 - ENOUGH) / ENOUGH)
    never = np.zeros((2, w.shape[1])), [-20, -20]  # two more classes that the SDK asks for
    write_linear(net, x, np.concatenate([w[CLASSES], never[0]]), [*(b[CLASSES] + [0, surer, surer]), *never[1]])
    write_linear(net, *core)
    x, w, b = delta
    for third in range(3):
        write_linear(net, x, w / 3, b / 3 + third / 3)
    return net.record()


class Lesson(learning.Lesson):
    name, folder, rate, batch = "ridges", "usual", 2e-3, 6

    def network(self):
        """Begins with the layers of the minutiae."""
        return RidgeNet(trunk_for_shares(minutiae.learned(self.work / "minutiae.pt").trunk))

    def example(self, random):
        print_ = self.pick(random)
        left, top = random.integers(0, (prints.WIDTH - SIDE + 1, prints.HEIGHT - SIDE + 1))
        area = np.s_[top:top + SIDE, left:left + SIDE]
        pixels = prints.cut(random, print_.image, area) / 255
        right, bottom = random.integers(0, 8, 2)  # the SDK fills up the last cells
        pixels[SIDE - bottom:], pixels[:, SIDE - right:] = 0, 0
        bits = np.unpackbits(print_.ridges, axis=1)[area]
        return pixels[None].astype(np.float32), cells_of(bits), targets(print_.points - [0, left, top, 0, 0, 0])

    def losses(self, net, x, pixels, t):
        binary, o = net(x)
        yield 4, F.binary_cross_entropy_with_logits(binary, pixels.float())
        yield 6, F.cross_entropy(o[:, CLASSES], t[:, 0].long())
        has = t[:, 5:] > 0
        count = has.sum().clamp(min=1)
        direction = torch.where(t[:, :1] == CORE, o[:, CORE_TURN], o[:, DELTA_TURN])
        yield 0.3, (F.smooth_l1_loss(o[:, PLACE], t[:, 1:3], reduction="none") * has).sum() / count / 2
        yield 0.5, ((direction - t[:, 3:5]) ** 2 * has).sum() / count / 2

    def check(self, net):
        """How many pixels are right, how many of the points found are some, and how many of all are found."""
        right, found, hits, count = [], 0, 0, 0
        for print_ in self.checks:
            pixels = prints.stretched(print_.image)[print_.image][:SIDE, :SIDE] / 255
            binary, o = net(torch.from_numpy(pixels[None, None].astype(np.float32)))
            bits = np.unpackbits(print_.ridges, axis=1)[:SIDE, :SIDE]
            right.append(((binary[0] >= 0).numpy() == cells_of(bits)).mean())
            p = o[0, CLASSES].softmax(0).numpy()
            is_found = p[1:].max(0) > 0.5
            found += is_found.sum()
            hits += (is_found & (p.argmax(0) == targets(print_.points)[0])).sum()
            count += (targets(print_.points, 0)[0] > 0).sum()
        return f"pixels right {np.mean(right):.3f}, points right {hits / max(1, found):.2f}, found {hits / count:.2f}"

    def records(self, net):
        return {"ridges": ("fingers/extract/data", 0x200, record(net))}


if __name__ == "__main__":
    learning.run(Lesson)
