"""Where faces are: the network that finds them, and the one that takes a closer look at each."""

import numpy as np

from faces.points import head
from faces.published import read_tflite, read_weights
from knet import Network, listed, numbers, planes_first

# How the engine hands pictures over, as (value - MIDDLE) * SCALE.
DETECTION_MIDDLE, DETECTION_SCALE = np.array([120, 111, 104]), 0.00784


def seen_by_detection(net, middle, scale):
    """Brings the input to (value - middle) * scale."""
    factor = scale / DETECTION_SCALE
    return net.scale(0, np.full(3, factor), (DETECTION_MIDDLE - middle) * scale)


def anchor_layout(input_size, anchors):
    """Of anchors (cells in a row, size as a part of the image), each in the middle of its cells."""
    cells, sizes = zip(*anchors)
    return (numbers(input_size, input_size) + listed(cells) + numbers(*cells) +
            numbers(*map(float, sizes)) + numbers(*[1] * len(anchors)))


def face_detector(face_api, narrower=()):
    """Two published networks in one: the first finds no faces that fill the picture, the second finds just those.

    The first layers of the first one may be replaced by those of training/narrow.py."""
    net, size = Network(1, 3, 512, 512), 512
    answers = [*faces_in_picture(net, face_api, narrower), faces_that_fill_picture(net, face_api)]
    boxes, logits, anchors = zip(*answers)
    while len(boxes) > 1:  # a layer takes five inputs
        boxes, logits = ([net.concat(*parts[:5]), *parts[5:]] for parts in (boxes, logits))
    net.flatten(boxes[0])
    net.flatten(logits[0])
    return net.record(), anchor_layout(size, sum(anchors, []))


# A second look drops what is no face, so that the first one may be surer than it was. It wants narrower boxes.
SURER, SURER_OF_LARGE_ONES, NARROWER = 2.0, 4.0, 0.85

# The layers of the MobileNet whose features tell of faces, from the smallest ones to those as large as the picture.
FEATURES = 22, 26, 28, 30, 32, 34


def mobilenet(w):
    """The weights, summands and stride of each layer: by turns of all channels and of single ones, then of all."""

    def dense(name, stride=1):
        return planes_first(w[name + "/weights"]), w[name + "/convolution_bn_offset"], stride

    def depthwise(name, stride):
        gamma, beta, mean, variance = (w[f"{name}/BatchNorm/{part}"]
                                       for part in ("gamma", "beta", "moving_mean", "moving_variance"))
        factor = gamma / np.sqrt(variance + 0.001)
        weights = (w[name + "/depthwise_weights"][..., 0] * factor).transpose(2, 0, 1)[:, None]
        return weights, beta - mean * factor, stride

    layers = [dense("MobilenetV1/Conv2d_0_pointwise", 2)]
    for i in range(1, 14):
        layers.append(depthwise(f"MobilenetV1/Conv2d_{i}_depthwise", 2 if i in (2, 4, 6, 12) else 1))
        layers.append(dense(f"MobilenetV1/Conv2d_{i}_pointwise"))
    return layers + [dense(f"Prediction/Conv2d_{i}_pointwise", 1 + i % 2) for i in range(8)]


def predictors(w):
    """For each of the FEATURES: the weights and summands that tell boxes, those that tell nothing from faces, how many
    cells a row has, and the sizes of their anchors."""
    corners = w["Output/extra_dim"].reshape(-1, 4)  # of all anchors: top, left, bottom, right
    for i in range(len(FEATURES)):
        cells, predictor = 32 >> i, f"Prediction/BoxPredictor_{i}"
        weights, bias = (w[f"{predictor}/BoxEncodingPredictor/{part}"] for part in ("weights", "biases"))
        count = len(bias) // 4
        sizes = corners[:count, 2:] - corners[:count, :2]  # height and width
        corners = corners[count * cells * cells:]
        squares = np.sqrt(sizes.prod(1, keepdims=True))  # as which the engine knows them
        factor = np.hstack([sizes / squares, np.ones_like(sizes)]).ravel()
        larger = np.hstack([np.zeros_like(sizes), 5 * np.log(sizes / squares * NARROWER)]).ravel()
        boxes = planes_first(weights * factor), bias * factor + larger
        weights, bias = (w[f"{predictor}/ClassPredictor/{part}"] for part in ("weights", "biases"))
        face = np.arange(3 * count).reshape(count, 3)[:, :2].ravel()  # and before it, nothing
        yield boxes, (planes_first(weights)[face], bias[face] + SURER), cells, squares[:, 0]


def faces_in_picture(net, face_api, narrower):
    """A MobileNet whose features of six sizes tell of faces around each of their places."""
    w = read_weights(face_api / "model", "ssd_mobilenetv1")
    x, features = seen_by_detection(net, 127.5, 1 / 127.5), []
    for i, (weights, bias, stride) in enumerate(mobilenet(w)):
        if i < len(narrower):
            weights, bias = narrower[i]
        groups = len(bias) if weights.shape[1] == 1 else 1
        x = net.change("Clip", net.tensorflow_convolution(x, weights, bias, stride, groups), 0.0, 6.0)
        features.append(x)
    for place, (boxes, logits, cells, sizes) in zip(FEATURES, predictors(w)):
        boxes, logits = (net.convolution(features[place], *answer) for answer in (boxes, logits))
        yield net.flatten(boxes), net.flatten(logits), [(cells, size) for size in sizes]


def faces_that_fill_picture(net, face_api):
    """A grid of cells that tell of five sizes of faces, in a picture that became small, with room around it."""
    w = read_weights(face_api / "model", "tiny_face_detector")
    shrinking, margin, cells = 4, 64, 4  # of 32 pixels
    x = seen_by_detection(net, np.array([117.001, 114.697, 97.404]), 1 / 255)
    x = net.framed(net.average(x, shrinking, shrinking), margin)
    x = net.relu(net.convolution(x, planes_first(w["conv0/filters"]), w["conv0/bias"]), 0.1)
    for i in range(1, 6):
        x = net.relu(net.separable(net.maximum(x, 2, 2), w, f"conv{i}"), 0.1)
    x, first = net.maximum(x, 2, 1, pad=1), 1 + margin // 32  # behind what the pad added
    x = net.slice(net.slice(x, 2, first, first + cells), 3, first, first + cells)

    weights, bias = planes_first(w["conv8/filters"]).reshape(5, 5, -1, 1, 1), w["conv8/bias"].reshape(5, 5)

    def part(first, last):  # of x, y, width, height and score
        return net.convolution(x, np.concatenate(weights[:, first:last]), bias[:, first:last].ravel())

    sizes = np.array([[1.603231, 2.094468], [6.041143, 7.080126], [2.882459, 3.518061], [4.266906, 5.178857],
                      [9.041765, 10.66308]]) / cells
    squares = np.sqrt(sizes.prod(1))
    joined = net.concat(net.change("Sigmoid", part(0, 2)), part(2, 4))
    change, summands = np.zeros((20, 20, 1, 1)), np.zeros(20)
    for anchor, (size, square) in enumerate(zip(sizes, squares)):
        for axis in (0, 1):  # the engine wants y before x
            offset, length = 4 * anchor + 1 - axis, 4 * anchor + 3 - axis
            change[offset, 2 * anchor + axis] = 10 / (cells * square)
            summands[offset] = -5 / (cells * square)
            change[length, 10 + 2 * anchor + axis] = 5
            summands[length] = 5 * np.log(size[axis] / square * NARROWER)
    boxes = net.convolution(joined, change, summands)
    nothing_and_face = np.stack([0 * weights[:, 4], weights[:, 4]], 1).reshape(10, -1, 1, 1)
    logits = net.convolution(x, nothing_and_face, np.stack([bias[:, 4], bias[:, 4] + SURER_OF_LARGE_ONES], 1).ravel())
    return net.flatten(boxes), net.flatten(logits), [(cells, square) for square in squares]


# ---- A closer look at one face ----

# The square that the feature points are looked for in: against the distance from the eyes to the mouth, and how far
# down from the eyes its middle lies.
CROP_SIZE, CROP_MIDDLE = 2.4, 0.6


def closer_look(expo):
    """Whether a square shows a face, five points of it, and from them how the head is turned."""
    w, _ = read_tflite(expo / "android/src/main/assets/onet.tflite")
    net = Network(1, 3, 48, 48)
    x = seen_by_detection(net, 127.5, 1 / 128)

    def prelu(x, i):
        return net.change("PReLU", x, 0, weights=[w[f"onet/prelu{i}/alpha/read"].ravel()])

    # It was trained on transposed pictures: rows and columns of all weights change places.
    for i, kernel in enumerate((3, 3, 2, 0), 1):
        weights = w[f"onet/conv{i}/weights/read"].transpose(0, 3, 2, 1)
        x = prelu(net.convolution(x, weights, w[f"onet/conv{i}/Conv2D_bias"]), i)
        if kernel:
            x = net.maximum(x, kernel, 2)
    weights = w["onet/conv5/weights/read/transpose"].reshape(256, 3, 3, 128).transpose(0, 3, 2, 1)
    x = prelu(net.inner_product(x, weights.reshape(256, -1), w["onet/conv5/conv5/MatMul_bias"]), 5)

    weights = np.concatenate([w[f"onet/conv6-{i}/weights/read/transpose"] for i in (1, 2, 3)])
    bias = np.concatenate([w[f"onet/conv6-{i}/conv6-{i}/MatMul_bias"] for i in (1, 2, 3)])

    # It answers: no face, a face; four sides of a box; the x of both eyes, the nose and both corners of the mouth, and
    # their y. All that the engine wants are sums of these.
    answers = np.eye(16)
    face, places = answers[1] - answers[0], answers[6:].reshape(2, 5, 16).transpose(1, 0, 2)
    right_eye, left_eye, nose, *mouth = places
    eyes, mouth = (right_eye + left_eye) / 2, sum(mouth) / 2
    turned = np.tensordot(rotation_of_points(), places - places.mean(0), 2)
    scores = np.vstack([face, 0 * face, turned])
    middle, side = CROP_MIDDLE * mouth + (1 - CROP_MIDDLE) * eyes, (mouth - eyes)[1] * CROP_SIZE
    points = np.vstack([mouth, eyes, right_eye, left_eye, nose, middle - side / 2, middle + side / 2])
    unknown_mask = -2.46
    points = net.inner_product(x, points @ weights, points @ bias)
    net.reshape(net.inner_product(x, scores @ weights, scores @ bias + [0, unknown_mask, 0, 0, 0]), 1, 5, 1, 1)

    # Each of 12 x 12 cells tells how far the points are from it.
    cells = 12
    rows, columns = np.indices((cells, cells)) + 0.5
    x = net.repeated(net.reshape(points, 1, 14, 1, 1), cells, cells)
    here = np.stack([columns, rows] * 7)
    net.change("Scale", x, 1, 3, 1, weights=[np.full(here.shape, cells), -here])
    return net.record()


def rotation_of_points():
    """How the rotation vector of a head follows from the places of its five points, nearly."""
    random, points, crop = np.random.RandomState(1), head() * (1, 1, -1), 2.1  # the depth counts towards the camera
    points = np.stack([points[36:42].mean(0), points[42:48].mean(0), points[30], points[48], points[54]])
    vectors, seen = random.uniform(-0.6, 0.6, (1000, 3)), []
    for vector in vectors:
        angle = np.linalg.norm(vector)
        x, y, z = vector / angle
        across = np.array([[0, -z, y], [z, 0, -x], [-y, x, 0]])
        turned = points @ (np.eye(3) + np.sin(angle) * across + (1 - np.cos(angle)) * across @ across).T
        seen.append((turned - turned.mean(0))[:, :2] / crop)
    return np.linalg.lstsq(np.reshape(seen, (-1, 10)), vectors, rcond=None)[0].T.reshape(3, 5, 2)
