"""The feature points of faces, and the head that has them."""

import numpy as np

from faces.looks import FACE_MIDDLE, dense_features
from faces.published import read_weights
from knet import Network, numbers


def head():
    """The 68 feature points of the mean head in biometrics/model/FpHead.cpp: x, y and the depth."""
    angles = np.pi * np.arange(17) / 16
    jaw = np.stack([-0.897 * np.cos(angles), -0.317 + 1.37 * np.sin(angles)], 1)
    right = [(-0.7, -0.5), (-0.58, -0.59), (-0.43, -0.61), (-0.29, -0.585), (-0.16, -0.54)]
    left = [(-x, y) for x, y in reversed(right)]
    nose = [(0, -0.33), (0, -0.19), (0, -0.05), (0, 0.09), (-0.17, 0.2), (-0.09, 0.235), (0, 0.255), (0.09, 0.235),
            (0.17, 0.2)]
    right_eye = [(-0.55, -0.325), (-0.475, -0.385), (-0.35, -0.385), (-0.27, -0.32), (-0.35, -0.285), (-0.475, -0.285)]
    left_eye = [(0.27, -0.32), (0.35, -0.385), (0.475, -0.385), (0.55, -0.325), (0.475, -0.285), (0.35, -0.285)]
    mouth = [(-0.29, 0.55), (-0.18, 0.49), (-0.07, 0.455), (0, 0.47), (0.07, 0.455), (0.18, 0.49), (0.29, 0.55),
             (0.18, 0.625), (0.08, 0.66), (0, 0.667), (-0.08, 0.66), (-0.18, 0.625), (-0.24, 0.55), (-0.08, 0.535),
             (0, 0.54), (0.08, 0.535), (0.24, 0.55), (0.08, 0.57), (0, 0.575), (-0.08, 0.57)]
    x, y = np.concatenate([jaw, right, left, nose, right_eye, left_eye, mouth]).T
    depth = 1.25 * (1 - np.sqrt(1 - (x / 0.934) ** 2 - ((y + 0.1) / 1.4) ** 2))
    share = np.maximum(np.where(y < 0.1, (y + 0.42) / 0.52, (0.3 - y) / 0.2), 0)
    width = np.where(y < 0.1, 0.22 * (0.4 + 0.6 * share), 0.22)
    return np.stack([x, y, depth - 0.32 * share * np.maximum(1 - (x / width) ** 2, 0)], 1)


def feature_points(face_api):
    """Maps of 64 x 64 cells that are warm where the points of a face are."""
    w = read_weights(face_api / "model", "face_landmark_68")
    cells, count = 64, 68
    net = Network(1, 3, 128, 128)
    x = net.resized(net.scale(0, np.ones(3), -FACE_MIDDLE / 255), 7, 8)
    x = dense_features(net, x, w)
    weights, bias = w["fc/weights"].T * cells, w["fc/bias"] * cells
    sides, radius = [], 7
    for axis in (0, 1):  # warmth falls off with the square of the distance in each direction
        side, other = ((1, cells), (cells, 1)) if axis == 0 else ((cells, 1), (1, cells))
        places = net.reshape(net.inner_product(x, weights[axis::2], bias[axis::2]), 1, count, 1, 1)
        distance = net.change("Scale", net.repeated(places, *side), 3 - axis, 1, 1,
                              weights=[np.ones(cells), -np.arange(cells) - 0.5])
        squares = net.product(distance, distance)
        warmth = net.relu(net.scale(squares, np.full(count, -1 / radius**2), np.ones(count)))
        sides.append(net.repeated(warmth, *other))
    net.product(*sides)
    return net.record()


# ---- Models that follow points from one picture to the next ----


def shape_model(trees, parts=b""):
    """With the trees that training/trees.cpp has grown."""
    body = trees + parts
    return b"KCR" + bytes([3]) + numbers(8 + len(body)) + body


def no_trees():
    """With which no face is followed."""
    shape, no_move = np.full(2 * len(head()), 0.5, "<f4"), np.zeros(2 * len(head()), "<f4")
    one_stage = numbers(1, 1, 1, len(shape), 0, 0, 0.0, 0, 1.0, 2.0, len(shape)) + shape.tobytes()
    return one_stage + numbers(1, 0.5, 0.5) + bytes([0]) + no_move.tobytes()


def parts_of_faces():
    """Which of the 68 points make up eyes, nose and mouth, which tell the pose, and the mean head for it."""
    points, parts = head(), b""
    for first, last in ((36, 41), (42, 47), (30, 30), (48, 67), (17, 67)):
        parts += bytes([1, last - first + 1, *range(first, last + 1)])
    posed = np.column_stack([points[17:], np.ones(len(points) - 17)])
    return parts + b"".join(table.astype("<f4").tobytes() for table in (posed, np.linalg.pinv(posed), points))
