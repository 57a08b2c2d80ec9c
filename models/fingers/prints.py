"""Drawn prints as draw.cpp writes them, and the changes of contrast that networks have to live with."""

from typing import NamedTuple

import numpy as np

WIDTH, HEIGHT = 360, 440  # of an image
LEAST_QUALITY = 30  # of minutiae; the ridges around others can't be seen


class Print(NamedTuple):
    image: np.ndarray  # grey levels
    ridges: np.ndarray  # a bit for each pixel: 0 where a perfect print would be dark
    minutiae: np.ndarray  # rows of x, y, type, angle, quality, curvature and G
    points: np.ndarray  # rows of type (1: core, 2: delta), x, y and up to three angles
    pattern: int


def read(path):
    """All prints of a set. Pictures stay in their file until they are looked at."""
    images = np.memmap(path.with_suffix(".img"), np.uint8, "r").reshape(-1, HEIGHT, WIDTH)
    ridges = np.memmap(path.with_suffix(".rdg"), np.uint8, "r").reshape(-1, HEIGHT, WIDTH // 8)

    def rows_of_images(suffix):
        rows = np.fromfile(path.with_suffix(suffix), np.int16).reshape(-1, 8)
        ends = np.searchsorted(rows[:, 0], np.arange(len(images) + 1))
        return [rows[start:end, 1:] for start, end in zip(ends, ends[1:])]

    minutiae = [rows[rows[:, 4] >= LEAST_QUALITY].astype(np.float32) for rows in rows_of_images(".min")]
    points = [rows[:, :6] for rows in rows_of_images(".pts")]
    return list(map(Print, images, ridges, minutiae, points, np.fromfile(path.with_suffix(".cls"), np.uint8)))


def stretched(image):
    """Grey levels as the SDK's extraction stretches them first, by present ones."""
    levels = np.cumsum(np.bincount(image.ravel(), minlength=256))
    low = max(0, np.searchsorted(levels, levels[-1] * 0.01, "right") - 1)
    high = 255 - max(0, np.searchsorted(levels[-1] - levels[::-1], levels[-1] * 0.05, "right") - 2)
    return np.clip((np.arange(256) - low) * 255 / max(1, high - low), 0, 255).astype(np.float32)


def change_levels(random, pixels):
    """As other scanners would have it."""
    low, high = random.uniform(0, 60), random.uniform(170, 255)
    return low + (high - low) * (pixels / 255) ** random.uniform(0.6, 1.6)


def cut(random, image, area):
    """A part of the image as the SDK may show it to a network."""
    pixels = stretched(image)[image[area]] if random.random() < 0.75 else image[area].astype(np.float32)
    if random.random() < 0.4:
        pixels = change_levels(random, pixels)
    if random.random() < 0.2:
        pixels = np.clip((pixels - random.uniform(60, 160)) * random.uniform(1, 2.5) + 128, 0, 255)
    return pixels
