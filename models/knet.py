"""Writes networks and data files as the SDK reads them.

    net = Network(1, 3, 112, 112)                         # the shape of the input: count, channels, rows, columns
    x = net.relu(net.convolution(0, weights, bias, stride=2, pad=1))
    net.inner_product(net.mean(x), more_weights)          # what comes last is the answer
    Path("own.kdf").write_bytes(data_file([("own/network", 0x100, net.record())]))

Nothing but numpy is needed, and nothing but arrays is taken: whoever trains with PyTorch hands over `weight.numpy()`.
"""

import struct
import zlib

import numpy as np

LAYERS = dict(Deconvolution=1, Convolution=2, ReLU=3, Pooling=4, InnerProduct=5, Softmax=6, Slice=8, ElementWise=9,
              Scale=10, Input=11, Concat=13, Flatten=14, Reshape=15, PReLU=20, Sigmoid=21, Clip=23, TanH=25)


def numbers(*values):
    return b"".join(struct.pack("<f" if isinstance(v, float) else "<i", v) for v in values)


def listed(values):
    return numbers(len(values), *map(int, values))


def planes_first(filters):  # of rows, columns, inputs, outputs, as TensorFlow has them
    return filters.transpose(3, 2, 0, 1)


def pair(y, x=None):  # of fields for rows and columns
    return (1, y) if x is None else (2, y, x)


def stored(weights):
    """As places in a table where that loses nothing, else vectors as floats and all others as halves."""
    table, places = np.unique(weights, return_inverse=True)
    if len(table) <= 256 and weights.size > 1024:
        table = np.pad(table, (0, 256 - len(table)))
        kind, values = 1, numbers(256) + table.astype("<f4").tobytes() + places.astype("u1").tobytes()
    elif weights.ndim == 1:
        kind, values = 0, weights.astype("<f4").tobytes()
    else:
        kind, values = 2, weights.astype("<f2").tobytes()
    return listed(weights.shape) + numbers(kind) + values


class Network:
    """Each method adds a layer and gives the place of its output, which later ones take as their input."""

    def __init__(self, *shape):
        self.shapes, self.layers, self.weight_count = [], [], 0
        self.add("Input", [0], [], shape)

    def add(self, kind, fields, inputs, *shapes, weights=()):
        outputs = list(range(len(self.shapes), len(self.shapes) + len(shapes)))
        self.shapes += shapes
        weights = [np.asarray(w, np.float32) for w in weights]
        self.weight_count += sum(w.size for w in weights)
        self.layers.append(numbers(LAYERS[kind], 4 + 4 * len(fields), *fields, len(weights)) +
                           b"".join(map(stored, weights)) + listed(inputs) + listed(outputs))
        return outputs[0] if len(outputs) == 1 else outputs

    def convolution(self, x, weights, bias, stride=1, pad=0, groups=1, dilation=1):
        """Weights go by output, input, row and column."""
        _, _, height, width = self.shapes[x]
        count, _, rows, columns = weights.shape
        reach = [dilation * (kernel - 1) + 1 for kernel in (rows, columns)]
        size = [(side + 2 * pad - kernel) // stride + 1 for side, kernel in zip((height, width), reach)]
        fields = [count, 1, *pair(pad), *pair(rows, columns), groups, *pair(stride), *pair(dilation), 1]
        return self.add("Convolution", fields, [x], (1, count, *size), weights=[weights, bias])

    def tensorflow_convolution(self, x, weights, bias, stride=1, groups=1):
        """With TensorFlow's borders: strides of 2 see one row and column more behind an even image, none before it."""
        pad = weights.shape[2] // 2
        if stride == 2 and pad:
            weights = np.pad(weights, ((0, 0), (0, 0), (1, 0), (1, 0)))
        return self.convolution(x, weights, bias, stride, pad, groups)

    def separable(self, x, w, name, stride=1):
        depthwise, pointwise = w[name + "/depthwise_filter"], w[name + "/pointwise_filter"]
        count = depthwise.shape[2]
        x = self.tensorflow_convolution(x, depthwise.transpose(2, 3, 0, 1), np.zeros(count), stride, count)
        return self.convolution(x, planes_first(pointwise), w[name + "/bias"])

    def inner_product(self, x, weights, bias=None):
        bias = np.zeros(len(weights)) if bias is None else bias
        return self.add("InnerProduct", [len(bias), 1, 1, 0], [x], (1, len(bias)), weights=[weights, bias])

    def change(self, kind, x, *fields, weights=()):  # of each value by itself
        return self.add(kind, fields, [x], self.shapes[x], weights=weights)

    def relu(self, x, slope=0.0):
        return self.change("ReLU", x, slope)

    def scale(self, x, factors, summands):  # of each channel
        return self.change("Scale", x, 1, 1, 1, weights=[factors, summands])

    def maximum(self, x, kernel, stride, pad=0):  # of windows; the last ones may reach beyond the image
        shape = self.shapes[x]
        size = [-(-(side + 2 * pad - kernel) // stride) + 1 for side in shape[2:]]
        size = [n - ((n - 1) * stride >= side + pad) for n, side in zip(size, shape[2:])]
        return self.add("Pooling", [0, *pair(pad), *pair(kernel), *pair(stride), 0, 0], [x], (*shape[:2], *size))

    def average(self, x, rows, columns):  # of windows beside each other
        count, height, width = self.shapes[x][1:]
        fields = [1, *pair(0), *pair(rows, columns), *pair(rows, columns), 0, 1]
        return self.add("Pooling", fields, [x], (1, count, height // rows, width // columns))

    def repeated(self, x, rows, columns):  # each value
        count, height, width = self.shapes[x][1:]
        fields = [count, 0, *pair(0), *pair(rows, columns), count, *pair(rows, columns), *pair(1), 1]
        shape = (1, count, height * rows, width * columns)
        return self.add("Deconvolution", fields, [x], shape, weights=[np.ones((count, 1, rows, columns))])

    def resized(self, x, larger, smaller):  # by a ratio, one side after the other
        x = self.average(self.repeated(x, larger, 1), smaller, 1)
        return self.average(self.repeated(x, 1, larger), 1, smaller)

    def mean(self, x):  # of each channel
        return self.add("Pooling", [1, 0, 0, 0, 1, 0], [x], (*self.shapes[x][:2], 1, 1))

    def sum(self, *inputs):
        return self.add("ElementWise", [1, 0, 1], inputs, self.shapes[inputs[0]])

    def product(self, *inputs):
        return self.add("ElementWise", [0, 0, 1], inputs, self.shapes[inputs[0]])

    def concat(self, *inputs, axis=1):
        shape = list(self.shapes[inputs[0]])
        shape[axis] = sum(self.shapes[x][axis] for x in inputs)
        return self.add("Concat", [axis], inputs, tuple(shape))

    def framed(self, x, margin):  # by zeros: the pad of a layer can't be larger than its kernel
        for axis in (2, 3):
            nothing = np.zeros(self.shapes[x][1])
            zeros = self.scale(self.slice(x, axis, 0, margin), nothing, nothing)
            x = self.concat(zeros, x, zeros, axis=axis)
        return x

    def middle(self, x, size):
        for axis in (2, 3):
            first = (self.shapes[x][axis] - size) // 2
            x = self.slice(x, axis, first, first + size)
        return x

    def slice(self, x, axis, first, last):
        shape = self.shapes[x]
        ends = sorted({0, first, last, shape[axis]})
        parts = [(*shape[:axis], b - a, *shape[axis + 1:]) for a, b in zip(ends, ends[1:])]
        return self.add("Slice", [axis, len(ends) - 2, *ends[1:-1]], [x], *parts)[ends.index(first)]

    def flatten(self, x):
        return self.add("Flatten", [1, -1], [x], (1, int(np.prod(self.shapes[x]))))

    def reshape(self, x, *shape):
        return self.add("Reshape", [len(shape), *(v for n in shape for v in (n, 0)), 0, -1], [x], shape)

    def record(self):
        header_size, version = 24, 6
        body = numbers(len(self.shapes)) + b"".join(map(listed, self.shapes))
        body += numbers(len(self.layers)) + b"".join(self.layers)
        sizes = numbers(header_size + len(body), header_size, 4 * self.weight_count, 0, 0)
        return b"KN " + bytes([version]) + sizes + body


def data_file(records, revision=0):
    """Of ids, versions and records. Those of a higher revision take the place of others with the same id and version."""
    header = struct.pack("<IHH", 0x56437278, len(records), 0xFFFF)
    for name, version, record in records:
        header += struct.pack("<120sIIIIHH", name.encode(), 0, 0, len(record), zlib.crc32(record), version, revision)
    return header + b"".join(record for _, _, record in records)
