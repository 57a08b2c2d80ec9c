"""Writes neutral.kdf: features of a whole print that say nothing of it.

Extraction asks for them with default settings. What drawn fingers can teach makes real ones harder to tell apart
(README.md), so all values are 0 here, and searches leave them out. Palms are compared by their minutiae alone.
"""

from pathlib import Path

import numpy as np

from knet import Network, data_file

COUNT = 256


def network():
    net = Network(1, 1, 512, 512)
    nothing = net.mean(net.convolution(0, np.zeros((1, 1, 1, 1)), np.zeros(1), stride=32))
    net.convolution(nothing, np.zeros((COUNT, 1, 1, 1)), np.zeros(COUNT))
    return net.record()


if __name__ == "__main__":
    ids = [("fingers/create-template/bnf", 0x101), ("palms/create-template/writer/bnf", 0x100)]
    Path(__file__).with_suffix(".kdf").write_bytes(data_file([(*id, network()) for id in ids]))
