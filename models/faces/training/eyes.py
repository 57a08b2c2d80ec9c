"""Has a published network say where corners, pupils and lids of the eyes are, in the faces that label.cpp has cut out.

    python3 -m faces.training.eyes HUMAN FOLDER...

HUMAN is the npm package @vladmandic/human 3.3.6 (MIT). Each folder gets "eyes.txt": a line for each of "points.txt", with
the left corner, the pupil, the right corner, the upper and the lower lid of both eyes.
"""

import sys
from pathlib import Path

import numpy as np
import torch
import torch.nn.functional as F

from faces.published import Graph

SIDE, EYE_SIDE = 288, 64  # of the faces, and of what the network sees


def run(graph, x):  # of batch, channel, row, column
    values = {name: torch.from_numpy(value) for name, value in graph.constants.items()}
    for node in graph.nodes:
        result = values[node["name"]] = answer(graph, node, [values[name] for name in graph.inputs(node)], x)
    return result


def answer(graph, node, inputs, x):
    op, (first, *others) = node["op"], inputs or [x]
    if op in ("Placeholder", "Identity"):
        return first
    if op == "AddV2":
        return first + (others[0][:, None, None] if others[0].ndim == 1 else others[0])
    if op == "Prelu":
        return F.prelu(first, others[0].flatten())
    if op == "Pad":  # of channels, too
        return F.pad(first, [int(others[0][axis][end]) for axis in (2, 1, 3) for end in (0, 1)])
    if op == "ConcatV2":
        return torch.cat([v.permute(0, 2, 3, 1).reshape(len(v), -1) for v in inputs[:-1]], 1)
    stride = int(node["attr"]["strides"]["list"]["i"][1])
    if op == "MaxPool":
        return F.max_pool2d(first, int(node["attr"]["ksize"]["list"]["i"][1]), stride)
    weights, is_separate = others[0], op == "DepthwiseConv2dNative"
    kernel = weights.permute(2, 3, 0, 1) if is_separate else weights.permute(3, 2, 0, 1)
    if "SAME" in graph.texts(node, "padding"):
        first = F.pad(first, [part for side, size in zip(first.shape[:1:-1], weights.shape[1::-1])
                              for part in missing(side, size, stride)])
    first = F.conv2d(first, kernel, stride=stride, groups=len(kernel) if is_separate else 1)
    for name, value in zip(graph.texts(node, "fused_ops"), others[1:]):
        first = first + value[:, None, None] if name == "BiasAdd" else F.prelu(first, value.flatten())
    return first


def missing(side, kernel, stride):  # before and behind a row, so that every stride has its window
    count = max((-(-side // stride) - 1) * stride + kernel - side, 0)
    return count // 2, count - count // 2


def read_face(path):
    pixels = np.frombuffer(path.read_bytes()[-3 * SIDE * SIDE:], np.uint8).reshape(SIDE, SIDE, 3)
    return torch.from_numpy(pixels.transpose(2, 0, 1)[None].astype(np.float32) / 255)


def cut_eye(face, corners, mirrored, larger, shift):
    """Upright, as the network wants it, and where its pixels lie in the face: steps to the right and down, the middle."""
    a, b = corners
    middle, along = (a + b) / 2 + (b - a) * shift, (b - a) * 2.3 * larger / EYE_SIDE
    across = np.array([-along[1], along[0]])
    if mirrored:
        along = -along
    steps = np.arange(EYE_SIDE) - EYE_SIDE / 2 + 0.5
    grid = middle + steps[None, :, None] * along + steps[:, None, None] * across
    grid = torch.from_numpy((grid / SIDE * 2 - 1)[None].astype(np.float32))
    return F.grid_sample(face, grid, align_corners=False), np.stack([along, across, middle])


TRIES = [(1, 0), (0.9, 0.05), (1.1, -0.05), (1, 0.08), (1, -0.08)]  # larger, and aside: the answer is their mean
MEANINGS = [0, 71, 8, 12, 4]  # of the network's points: a corner, the pupil, the other corner, both lids


def find_eyes(graph, folder):
    lines = [line.split() for line in (folder / "points.txt").read_text().splitlines()]
    crops, places = [], []
    for name, _, *numbers in lines:
        face, points = read_face(folder / name), np.array(numbers, float).reshape(-1, 2)
        for first, mirrored in ((36, False), (42, True)):
            for larger, shift in TRIES:
                crop, place = cut_eye(face, points[[first, first + 3]], mirrored, larger, shift)
                crops.append(crop)
                places.append(place)
    with torch.no_grad():
        found = torch.cat([run(graph, torch.cat(crops[i:i + 64])) for i in range(0, len(crops), 64)]).numpy()
    found, places = found.reshape(len(crops), -1, 3)[:, MEANINGS, :2] - EYE_SIDE / 2, np.array(places)
    eyes = np.einsum("epk,ekc->epc", found, places[:, :2]) + places[:, 2:]
    eyes = eyes.reshape(-1, len(TRIES), len(MEANINGS), 2).mean(1)
    for eye in eyes:  # the left corner first
        if eye[0, 0] > eye[2, 0]:
            eye[[0, 2]] = eye[[2, 0]]
    return eyes.reshape(len(lines), -1)


if __name__ == "__main__":
    torch.set_num_threads(3)
    graph = Graph(Path(sys.argv[1]) / "models/iris.json")
    for folder in map(Path, sys.argv[2:]):
        np.savetxt(folder / "eyes.txt", find_eyes(graph, folder), "%.2f")
