"""The networks that find the fingers of slaps, and tell hands, thumbs and mere tips apart.

The slaps are put together from drawn prints, on cards with writing, lines and holes.
"""

import numpy as np
import torch.nn.functional as F
from PIL import Image, ImageDraw, ImageFilter
from torch import nn

from fingers import learning, prints
from fingers.layers import Trunk, convolution, quickly, weights_of, write_convolution, write_linear, write_trunk
from knet import Network

SIDE, CELL, MM = 512, 32, 160 / 25.4  # at 160 pixels per inch
LEFT, RIGHT, THUMBS, SOME, NONE = range(5)  # what a scene shows; some: other fingers of a hand
HANDS, CONTENTS = slice(0, 3), slice(3, 6)  # left, right, thumbs; nothing, fingers, tips
UNKNOWN = -100  # classes that nobody asks for
WIDTH, HEIGHT = 93, 187  # of a usual finger
ANCHORS = (132, 132), (132 * 2**0.5, 132 / 2**0.5), (132 / 2**0.5, 132 * 2**0.5)  # that the SDK knows


class SlapNet(nn.Module):
    def __init__(self):
        super().__init__()
        self.trunk = Trunk({16: (), 32: (), 48: (), 64: (), 96: (1, 1, 1)})
        self.boxes = nn.Conv2d(96, 8, 1)  # no finger, finger, x, y, width, height, cosine, sine
        self.whole = convolution(96, 96)
        self.classes = nn.Linear(96, 6)

    @quickly
    def features(self, x):
        x = self.trunk(x)
        return x, F.relu(self.whole(x)).mean((2, 3))

    def forward(self, x):
        cells, whole = self.features(x)
        return self.boxes(cells.float()), self.classes(whole.float())


# ---- Scenes ----


def patch_of(print_):
    """How dark a print is where skin touches, in the resolution of slaps. None when little does."""
    size = int(prints.WIDTH * 0.32), int(prints.HEIGHT * 0.32)
    contact = Image.fromarray(255 - 255 * np.unpackbits(print_.ridges, axis=1)).resize(size, Image.BOX)
    contact = np.array(contact.filter(ImageFilter.GaussianBlur(2))) > 50
    if contact.sum() < 2000:
        return None
    grey = np.array(Image.fromarray(print_.image).resize(size, Image.BOX), np.float32)
    low, high = np.percentile(grey[contact], (5, 95))
    dark = np.clip((high - grey) / max(8, high - low), 0, 1) * contact
    y, x = np.nonzero(contact)
    return (255 * dark[y.min():y.max() + 1, x.min():x.max() + 1]).astype(np.uint8)


def paste(canvas, patch, size, middle, turn, strength):
    """Turned by degrees. What is darker stays."""
    image = Image.fromarray(patch).resize([max(1, int(side)) for side in size], Image.BILINEAR)
    turned = np.array(image.rotate(turn, Image.BILINEAR, expand=True), np.float32) * strength
    start = [int(m - side / 2) for m, side in zip(middle[::-1], turned.shape)]
    area = tuple(slice(max(0, a), max(0, min(SIDE, a + side))) for a, side in zip(start, turned.shape))
    part = tuple(slice(max(0, -a), max(0, SIDE - a)) for a in start)
    canvas[area] = np.maximum(canvas[area], turned[part])


def places_of_fingers(random, kind):
    """Places in mm, and sizes, from the middle of a hand."""
    if kind == NONE:
        return []
    if kind == THUMBS:
        return [(-random.uniform(14, 22), 0, 1.2), (random.uniform(14, 22), 0, 1.2)]
    places = [(-30, 6, 1), (-10, 0, 1.05), (11, 4, 1), (30, 17, 0.82)]  # of a right hand
    if kind == LEFT or (kind == SOME and random.random() < 0.5):
        places = [(-x, y, size) for x, y, size in places]
    return [places[k] for k in random.permutation(4)[:random.integers(1, 4)]] if kind == SOME else places


def draw_card(random):
    """Writing, lines and a hole."""
    card = Image.new("L", (SIDE, SIDE))
    if random.random() > 0.4:
        return np.array(card)
    draw = ImageDraw.Draw(card)
    for _ in range(random.integers(1, 4)):
        draw.text(tuple(random.integers(0, SIDE - 150, 2)), "".join(map(chr, random.integers(65, 91, 24))), 255)
    for _ in range(random.integers(0, 4)):
        line = np.cumsum(random.normal(0, 12, (12, 2)), 0) + random.uniform(0, SIDE, 2)
        draw.line([tuple(p) for p in line], 220, int(random.integers(1, 4)))
    for _ in range(random.integers(0, 3)):
        k = int(random.integers(0, SIDE))
        draw.line((k, 0, k, SIDE) if random.random() < 0.5 else (0, k, SIDE, k), 255, 1)
    if random.random() < 0.4:
        x, y = random.uniform(0, SIDE, 2)
        draw.ellipse((x - 19, y - 19, x + 19, y + 19), 255)
    return np.array(card)


def photograph(random, dark):
    paper = random.uniform(180, 275)
    ink = random.uniform(0.4, 1) * min(255, paper)
    image = paper - dark / 255 * ink + random.normal(0, random.uniform(0, 12), dark.shape)
    if random.random() < 0.3:  # beyond the edge of the card or sensor
        image[int(random.uniform(0.75, 1) * SIDE):] = 255 if random.random() < 0.7 else 0
    return np.clip(image, 0, 255)


class Scene:
    """A slap, its fingers (x, y, width, height, angle), what it shows, and whether only tips do."""

    def __init__(self, random, patches):
        self.random, self.patches = random, patches
        self.kind = random.choice(5, p=(0.33, 0.33, 0.16, 0.13, 0.05))
        self.has_tips = self.kind != NONE and random.random() < 0.15
        self.has_more = not self.has_tips and random.random() < 0.5
        self.turn = random.normal(0, 10) if random.random() < 0.9 else random.uniform(-60, 60)
        self.size, spread = random.normal(1.1, 0.12), random.uniform(0.9, 1.2)
        self.dark, self.fingers = np.zeros((SIDE, SIDE), np.float32), []
        middle = SIDE / 2 + random.normal(0, 15, 2) - (0, random.uniform(0, 70))
        a = np.radians(self.turn)
        for x, y, size in places_of_fingers(random, self.kind):
            thumb = np.sign(x) * random.uniform(-5, 25) if self.kind == THUMBS else 0
            x, y = MM * spread * x + random.normal(0, 5), MM * y + random.normal(0, 12)
            place = middle + (np.cos(a) * x + np.sin(a) * y, np.cos(a) * y - np.sin(a) * x)
            self.add_finger(place, size, self.turn + random.normal(0, 6) + thumb)
        self.image = photograph(random, np.maximum(self.dark, draw_card(random)))

    def any_patch(self):
        return self.patches[self.random.integers(len(self.patches))]

    def add_finger(self, place, size, turn):
        random, patch = self.random, self.any_patch()
        if self.has_tips:
            patch = patch[:int(patch.shape[0] * random.uniform(0.3, 0.5))]
        longer = 1 if self.has_tips else random.uniform(0.95, 1.3)
        width, height = patch.shape[1] * size * self.size, patch.shape[0] * size * self.size * longer
        strength = random.uniform(0.5, 1)
        paste(self.dark, patch, (width, height), place, turn, strength)
        self.fingers.append((*place, width, height, np.radians(90 + turn)))
        if self.has_more and random.random() < 0.8:
            self.add_joint(place, width, height, turn, strength)

    def add_joint(self, place, width, height, turn, strength):
        """What lies behind the joint is no finger of its own."""
        random, patch = self.random, self.any_patch()
        rows, columns = patch.shape
        patch = patch[rows // 5:-rows // 5, columns // 6:-columns // 6]
        longer, b = random.uniform(0.3, 1.1) * height, np.radians(turn)
        far = height / 2 + longer / 2 + MM * random.uniform(1, 7)
        middle = place + far * np.array([np.sin(b), np.cos(b)])
        paste(self.dark, patch, (width * 0.8, longer), middle, turn + random.normal(0, 4),
              strength * random.uniform(0.3, 1))


# ---- What the network learns ----


def targets(fingers):
    """Whether a cell is near the middle of a finger, which it then describes as in SlapNet.boxes."""
    t = np.zeros((7, SIDE // CELL, SIDE // CELL), np.float32)
    nearest = np.full(t.shape[1:], 26.0)  # pixels
    i, j = CELL * np.indices(nearest.shape)
    for x, y, width, height, angle in fingers:
        away = np.maximum(np.abs(j - x), np.abs(i - y))
        near = away < nearest
        nearest[near] = away[near]
        size = np.log(width / WIDTH), np.log(height / HEIGHT)
        for k, value in enumerate((1, (x - j) / 16, (y - i) / 16, *size, np.cos(angle), np.sin(angle))):
            t[k, near] = np.broadcast_to(value, near.shape)[near]
    return t


def record_of_boxes(learned):
    net = Network(1, 1, SIDE, SIDE)
    x = write_trunk(net, 0, learned.trunk)
    w, b = weights_of(learned.boxes)

    def add(rows):  # of: an output, a factor, and what is added
        outputs, factors, summands = map(np.array, zip(*rows))
        write_linear(net, x, w[outputs] * factors[:, None], b[outputs] * factors + summands)

    add([(6, 1, 0)] * 3)
    add([(7, 1, 0)] * 3)
    add([row for width, height in ANCHORS
         for row in ((2, 16 / (0.11 * width), 0), (3, 16 / (0.11 * height), 0),
                     (4, 5, 5 * np.log(WIDTH / width)), (5, 5, 5 * np.log(HEIGHT / height)))])
    add([(0, 0, 20), (0, 0, 0)] * 2 + [(0, 1, 0), (1, 1, 0)])  # the tall anchor alone finds fingers
    return net.record()


def record_of_classes(learned, classes, side):
    net = Network(1, 1, side, side)
    x = net.mean(net.relu(write_convolution(net, write_trunk(net, 0, learned.trunk), learned.whole)))
    w, b = weights_of(learned.classes)
    net.change("Softmax", write_linear(net, x, w[classes], b[classes]), 1)
    return net.record()


class Lesson(learning.Lesson):
    name, folder, batch, network = "slaps", "usual", 8, SlapNet

    @learning.cached_property
    def patches(self):
        return [patch for patch in map(patch_of, self.prints) if patch is not None]

    def example(self, random):
        scene = Scene(random, self.patches)
        hand = scene.kind if scene.kind < SOME else UNKNOWN
        contents = 0 if scene.kind == NONE else 2 if scene.has_tips else 1
        return learning.signed(scene.image), targets(scene.fingers), np.int64(hand), np.int64(contents)

    def losses(self, net, x, t, hands, contents):
        o, classes = net(x)
        has = t[:, 0] > 0
        yield 5, F.cross_entropy(o[:, :2], t[:, 0].long())
        yield 5, F.smooth_l1_loss(o.permute(0, 2, 3, 1)[has][:, 2:], t.permute(0, 2, 3, 1)[has][:, 1:])
        known = (hands != UNKNOWN).sum().clamp(min=1)
        yield 0.5, F.cross_entropy(classes[:, HANDS], hands, ignore_index=UNKNOWN, reduction="sum") / known
        yield 0.3, F.cross_entropy(classes[:, CONTENTS], contents)

    @learning.cached_property
    def scenes(self):
        """To check with: of prints that it never saw."""
        random, patches = np.random.default_rng(0), [p for p in map(patch_of, self.checks) if p is not None]
        return [Scene(random, patches) for _ in range(60)]

    def check(self, net):
        cells, hands = [], []
        for scene in self.scenes:
            o, classes = net(learning.as_input(scene.image))
            cells.append((o[0].argmax(0).numpy() == targets(scene.fingers)[0]).mean())
            if scene.kind < SOME:
                hands.append(classes[0, HANDS].argmax().item() == scene.kind)
        return f"cells right {np.mean(cells):.3f}, hands right {np.mean(hands):.2f}"

    def records(self, net):
        return {"slaps": ("fingers/segment/data", 0x102, record_of_boxes(net)),
                "hands": ("fingers/detect-segments/slap", 0x101, record_of_classes(net, HANDS, SIDE)),
                "tips": ("fingers/detect-segments/tips", 0x101, record_of_classes(net, CONTENTS, SIDE // 2))}


if __name__ == "__main__":
    learning.run(Lesson)
