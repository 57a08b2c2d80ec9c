"""Grows the forest that finds the lids, as two cubic curves, on what `iris_lessons` has drawn:

    python3 -m irises.training.lids FOLDER

It writes eyelids.kcr there. Trees compare pixels near the lids and move them, stage by stage; each tree learns what
those before it left over.
"""

import os

os.environ["OPENBLAS_NUM_THREADS"] = "1"  # more of them wait for each other

import struct
import sys
from pathlib import Path

import numpy as np

STAGES, TREES, DEPTH, FEATURES, TRIES = 10, 100, 4, 400, 40
STARTS, SHRINK, JITTER = 3, 0.2, 0.08
LEAVES = 2**DEPTH
CONTROLS = np.array([0.05, 0.35, 0.65, 0.95])  # a cubic is known by its heights there: errors are measured so
TO_HEIGHTS = np.vander(CONTROLS, 4, increasing=True)
TO_CURVE = np.linalg.inv(TO_HEIGHTS)
PLACES = np.vander(np.arange(5) / 4, 4, increasing=True)  # of the points that features are tied to

rng = np.random.default_rng(1)


def curves(heights):  # both lids as heights at the controls -> as coefficients
    return (heights.reshape(-1, 2, 4) @ TO_CURVE.T).reshape(-1, 8)


def points(heights):  # x and y of five points on each lid
    y = (curves(heights).reshape(-1, 2, 4) @ PLACES.T).reshape(-1, 10)
    return np.tile(np.arange(5) / 4, 2), y


def sample(images, owner, heights, mean, features):
    mean_x, mean_y = points(mean[None])
    away = (features[:, :1] - mean_x) ** 2 + (features[:, 1:] - mean_y) ** 2
    nearest = away.argmin(1)
    _, y = points(heights)
    rows = ((y[:, nearest] + features[:, 1] - mean_y[0, nearest]) * images.shape[1]).astype(int)
    columns = np.broadcast_to((features[:, 0] * images.shape[2]).astype(int), rows.shape)
    inside = (rows >= 0) & (columns >= 0) & (rows < images.shape[1]) & (columns < images.shape[2])
    values = images[owner[:, None], np.where(inside, rows, 0), np.where(inside, columns, 0)]
    return np.where(inside, values, 0).astype(np.int16)


def grow(samples, errors):
    """Gives the nodes of a tree, and to which leaf each eye goes."""
    nodes, place = np.zeros((LEAVES - 1, 3), int), np.zeros(len(errors), int)
    for n in range(LEAVES - 1):
        here = np.flatnonzero(place == n)
        if len(here) < 2:
            nodes[n] = 0, 0, 0
            place[here] = 2 * n + 2
            continue
        a, b = rng.integers(FEATURES, size=(2, TRIES))
        some = here if len(here) < 4000 else rng.choice(here, 4000, replace=False)
        differences = samples[some][:, a] - samples[some][:, b]
        thresholds = differences[rng.integers(len(some), size=TRIES), np.arange(TRIES)]
        right = (differences <= thresholds).astype(np.float32)
        count, sums, total = right.sum(0), right.T @ errors[some], errors[some].sum(0)
        gain = ((sums**2).sum(1) / np.maximum(count, 1) +
                ((total - sums) ** 2).sum(1) / np.maximum(len(some) - count, 1))
        best = gain.argmax()
        nodes[n] = a[best], b[best], thresholds[best]
        goes_right = samples[here, a[best]] - samples[here, b[best]] <= thresholds[best]
        place[here] = 2 * n + 1 + goes_right
    return nodes, place - (LEAVES - 1)


def main(folder):
    record = np.dtype([("image", "u1", (120, 160)), ("lids", "<f4", (2, 17))])
    data = np.concatenate([np.fromfile(file, record) for file in sorted(folder.glob("eyelids-*.bin"))])
    data = data[:: len(data) // 12000 + 1]
    images, lids = data["image"], np.clip(data["lids"], -0.15, 1.15)
    fit = np.linalg.pinv(np.vander(np.arange(17) / 16, 4, increasing=True))
    truth = (lids @ fit.T @ TO_HEIGHTS.T).reshape(-1, 8)
    held = len(data) // 10
    mean = truth.mean(0)
    owner = np.repeat(np.arange(len(data)), STARTS)
    heights = np.repeat(mean[None], len(owner), 0) + rng.uniform(-JITTER, JITTER, (len(owner), 1))
    heights[::STARTS] = mean
    learns = owner >= held
    features, leaves, nodes = [], [], []
    for stage in range(STAGES):
        mean_x, mean_y = points(mean[None])
        near = rng.integers(10, size=FEATURES)
        places = np.stack([mean_x[near], mean_y[0, near]], 1) + rng.normal(0, 0.13 * 0.85**stage, (FEATURES, 2))
        places[:, 0] = np.clip(places[:, 0], 0, 0.999)
        samples = sample(images, owner, heights, mean, places)
        features.append(places)
        for _ in range(TREES):
            errors = (truth[owner] - heights).astype(np.float32)
            tree, leaf = grow(samples[learns], errors[learns])
            steps = np.zeros((LEAVES, 8), np.float32)
            np.add.at(steps, leaf, errors[learns])
            steps *= SHRINK / np.maximum(np.bincount(leaf, minlength=LEAVES), 1)[:, None]
            place = np.zeros(len(owner), int)
            for _ in range(DEPTH):
                a, b, threshold = tree[place].T
                rows = np.arange(len(owner))
                place = 2 * place + 1 + (samples[rows, a] - samples[rows, b] <= threshold)
            heights += steps[place - (LEAVES - 1)]
            nodes.append(tree)
            leaves.append(curves(steps))
        error = np.abs(truth[owner] - heights)
        print(f"stage {stage + 1}: off by {error[learns].mean():.4f} of the region, on others "
              f"{error[~learns].mean():.4f}, at first {np.abs(truth - mean).mean():.4f}", flush=True)

    nodes = np.concatenate(nodes)
    body = struct.pack("<6ifi2i2fi", STAGES, TREES, LEAVES, 8, 1, 0, JITTER, 3, 2, 5, 0, 0, 8)
    body += curves(mean[None]).astype("<f4").tobytes() + struct.pack("<i", FEATURES)
    body += b"".join(places.T.astype("<f4").tobytes() for places in features)
    body += b"\x01" + np.concatenate(leaves).astype("<f2").tobytes()
    body += b"".join(nodes[:, i].astype("<i2").tobytes() for i in range(3))
    (folder / "eyelids.kcr").write_bytes(b"KCR\x03" + struct.pack("<I", len(body) + 8) + body)


if __name__ == "__main__":
    main(Path(sys.argv[1]))
