"""Writes neutral.kdf: features of a whole print that say the same of all prints.

Extraction asks for them with default settings, and the search adds their likeness to that of the minutiae. What drawn
fingers can teach makes real ones harder to tell apart (README.md), so all are alike here, just as much as leaves
scores near 48, the usual threshold, where the minutiae put them. Palms are compared by their minutiae alone.
"""

from pathlib import Path

import numpy as np

from knet import Network, data_file

COUNT = 256
EQUAL = 13  # of the values are stored; 12 would take some 2 points from a score of 48, 14 add them


def network():
    net = Network(1, 1, 512, 512)
    nothing = net.mean(net.convolution(0, np.zeros((1, 1, 1, 1)), np.zeros(1), stride=32))
    net.convolution(nothing, np.zeros((COUNT, 1, 1, 1)), np.arange(COUNT) < EQUAL)
    return net.record()


if __name__ == "__main__":
    ids = [("fingers/create-template/bnf", 0x101), ("palms/create-template/writer/bnf", 0x100)]
    Path(__file__).with_suffix(".kdf").write_bytes(data_file([(*id, network()) for id in ids]))
