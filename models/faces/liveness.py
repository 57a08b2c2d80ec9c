"""Whether somebody in front of a camera blinks, and whether a picture shows a living person."""

import numpy as np

from faces.looks import trained
from faces.published import Graph
from knet import Network, planes_first


def blink(training):
    net = Network(1, 3, 60, 60)
    # The engine sees a blink above 0.85, and ends the run where eyes are covered by more than a quarter. The closed eyes
    # of a turned head must reach the one, and not the other. Nobody reads the second value.
    net.inner_product(trained(net, 0, training / "blink.npz"), np.array([[1.3, 0], [0, 0], [0, 0.35]]))
    return net.record()


def passive_liveness(human):
    """The mean of what two published networks think of the middle of the face's picture."""
    middle, deviation = np.array([123.675, 116.28, 103.53]), 1 / np.array([0.017124753, 0.017507004, 0.017429193])
    net = Network(1, 3, 336, 336)
    x = net.middle(net.scale(0, deviation / 255, middle / 255), 256)
    real = added(net, net.average(x, 2, 2), Graph(human / "models/antispoof.json"))
    alive = added(net, net.average(x, 8, 8), Graph(human / "models/liveness.json"))
    net.inner_product(net.concat(real, alive), np.array([[0.5, 0.5, 0]]))
    return net.record()


def added(net, x, graph):
    """All layers of a published network."""
    places = {}
    for node in graph.nodes:
        op, (first, *others) = node["op"], graph.inputs(node) or [None]
        if op == "Placeholder":
            places[node["name"]] = x
            continue
        y, weights = places[first], [graph.constants.get(name) for name in others]
        if op == "_FusedConv2D":
            pad = weights[0].shape[0] // 2 if "SAME" in graph.texts(node, "padding") else 0
            y = net.convolution(y, planes_first(weights[0]), weights[1], pad=pad)
        elif op == "_FusedMatMul":
            y = net.inner_product(y, channels_first(weights[0].T, net.shapes[y]), weights[1])
        elif op == "MaxPool":
            y = net.maximum(whole_windows(net, y), 2, 2)
        elif op == "Mul":
            y = net.scale(y, weights[0], 0 * weights[0])
        elif op in ("Add", "AddV2"):
            y = net.scale(y, 0 * weights[0] + 1, weights[0])
        elif op == "Sigmoid":
            y = net.change(op, y)
        elif op == "Softmax":
            y = net.change(op, y, -1)
        if op == "Relu" or "Relu" in graph.texts(node, "fused_ops"):
            y = net.relu(y)
        places[node["name"]] = y
    return y


def channels_first(matrix, shape):
    """Of a layer that takes pictures of this shape with their channels last."""
    if len(shape) < 4:
        return matrix
    _, count, rows, columns = shape
    return matrix.reshape(-1, rows, columns, count).transpose(0, 3, 1, 2).reshape(len(matrix), -1)


def whole_windows(net, x):  # of 2 x 2
    for axis in (2, 3):
        if net.shapes[x][axis] % 2:
            x = net.slice(x, axis, 0, net.shapes[x][axis] - 1)
    return x
