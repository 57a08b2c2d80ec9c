"""What is behind people: how even it is, and where it begins."""

import numpy as np

from faces.published import read_tflite
from knet import Network, stored

WIDTH, HEIGHT = 120, 160  # of the picture whose background is judged


def around_the_head():
    """Where a token image shows what is behind people: beside and above the head, without the shoulders."""
    rows, columns = np.indices((HEIGHT, WIDTH))
    return ((columns < 17) | (columns >= WIDTH - 17) | (rows < 14)) & (rows < 75)


def uniformity():
    """Calculated: how far colours behind the head are from their mean, on the average."""
    mask, net = around_the_head(), Network(1, 4, HEIGHT, WIDTH)
    share, colors, where = mask / mask.sum(), net.slice(0, 1, 0, 3), net.slice(0, 1, 3, 4)
    sums = np.zeros((3, 3, HEIGHT, WIDTH), np.float32)
    for color in range(3):
        sums[color, color] = -share
    mean = net.inner_product(colors, sums.reshape(3, -1))
    away = net.sum(colors, net.repeated(net.reshape(mean, 1, 3, 1, 1), HEIGHT, WIDTH))
    away = net.sum(net.relu(away), net.relu(net.scale(away, -np.ones(3), np.zeros(3))))
    behind = net.product(away, net.convolution(where, np.ones((3, 1, 1, 1)), np.zeros(3)))
    spread = net.mean(behind)  # of the whole picture
    uniform, loss = 1.15, 7
    net.change("Clip", net.inner_product(spread, np.full((1, 3), -loss / 3 / mask.mean()), np.array([uniform])), 0.0, 1.0)
    return net.record()


def uniformity_mask():
    return stored(around_the_head().astype(np.float32))


def people(selfie):
    """Of 240 x 320 pixels: 1 where a person is. The fourth channel isn't looked at."""
    tensors, operations = read_tflite(selfie / "selfie_segmentation.tflite")
    net = Network(1, 4, 320, 240)
    places = {operations[0].inputs[0]: stretched(net, net.slice(0, 1, 0, 3), (4, 5), (16, 15))}
    for operation in operations:
        inputs = [places[i] for i in operation.inputs if i in places]
        weights = [tensors[i] for i in operation.inputs if i in tensors]
        x = places[operation.output] = added(net, operation, inputs, weights)
    net.flatten(stretched(net, x, (5, 4), (15, 16)))
    return net.record()


def people_mask():
    return stored(np.zeros((320, 240), np.float32))


def stretched(net, x, rows, columns):  # each by a ratio
    x = net.average(net.repeated(x, rows[0], 1), rows[1], 1)
    return net.average(net.repeated(x, 1, columns[0]), 1, columns[1])


def added(net, operation, inputs, weights):
    kind, x, count = operation.kind, inputs[0], net.shapes[inputs[0]][1]
    if kind == "convolution":
        return net.tensorflow_convolution(x, weights[0].transpose(0, 3, 1, 2), weights[1], operation.stride)
    if kind == "depthwise":
        return net.tensorflow_convolution(x, weights[0].transpose(3, 0, 1, 2), weights[1], operation.stride, count)
    if kind == "transposed":
        return doubled(net, x, weights[0].transpose(3, 0, 1, 2), weights[1])
    if kind == "twice as large":  # pixels' middles stay where they are, and between them lie means
        line = np.array([0.25, 0.75, 0.75, 0.25])
        return doubled(net, x, np.tile(np.outer(line, line), (count, 1, 1, 1)), np.zeros(count), pad=1, groups=count)
    if kind == "sum":
        return net.sum(*inputs)
    if kind == "product":
        return net.product(x, net.repeated(inputs[1], *net.shapes[x][2:]))
    if kind == "mean":
        return net.mean(x)
    if kind == "relu":
        return net.relu(x)
    if kind == "sigmoid":
        return net.change("Sigmoid", x)
    if kind == "hard swish":
        gate = net.change("Clip", net.scale(x, np.ones(count), np.full(count, 3.0)), 0.0, 6.0)
        return net.scale(net.product(x, gate), np.full(count, 1 / 6), np.zeros(count))
    raise ValueError(f"A layer that isn't known: {operation}")


def doubled(net, x, weights, bias, pad=0, groups=1):  # in height and width
    count, (_, _, height, width), kernel = len(bias), net.shapes[x], weights.shape[2]
    fields = [count, 1, 1, pad, 1, kernel, groups, 1, 2, 1, 1, 1]
    return net.add("Deconvolution", fields, [x], (1, count, 2 * height, 2 * width), weights=[weights, bias])
