"""Makes the network that finds faces faster: takes channels out of it that others can make up for, and has what
is left learn to see the same.

    python3 -m faces.training.narrow PACKAGE PHOTOS OUT STEPS

PACKAGE has the published network. Any PHOTOS do, some of them with people. OUT gets the layers for detection.py; when
it is there already, they go on learning.
"""

import copy
import sys
from pathlib import Path

import numpy as np
import torch
import torch.nn.functional as F
from PIL import Image, ImageFilter
from torch import nn
from torch.utils.data import DataLoader, IterableDataset, get_worker_info

from faces.detection import FEATURES, mobilenet, predictors
from faces.published import read_weights

COMPARED = FEATURES[:2]  # of the layers, with those of the published network: all behind them stay as they are
LAST = COMPARED[-1]
LEFT = {32: 16, 64: 48, 128: 104, 256: 208, 512: 416, 1024: 832}  # of so many channels, in the layers before
SIDE, BATCH = 256, 32

# ---- Pictures ----


class Photo:
    """In its own size, at most 768 pixels, and in halves of it."""

    def __init__(self, path):
        image = Image.open(path).convert("RGB")
        image.thumbnail((768, 768))
        self.size, self.levels = np.array(image.size), [image]
        while max(image.size) > 160:
            image = image.reduce(2)
            self.levels.append(image)

    def part(self, random, side):
        """As the engine would see some of it, or of the photo turned, mirrored, or from nearer or farther away."""
        scale = np.exp(random.uniform(np.log(0.25), np.log(1.6))) * 512 / self.size.max()
        turn = random.normal(0, 0.12) if random.random() < 0.7 else random.uniform(-np.pi, np.pi)
        reach = side / scale  # of the square, in the photo
        margin = np.where(self.size > reach, 0.35 * reach, 0)
        middle = random.uniform(margin, self.size - margin)
        wide_enough = [image for image in self.levels if image.width >= 0.75 * scale * self.size[0]]
        level = wide_enough[-1] if wide_enough else self.levels[0]
        step = level.width / self.size[0] / scale  # from pixel to pixel
        across = step * np.array([np.cos(turn), np.sin(turn)]) * random.choice([-1, 1])
        down = step * np.array([-np.sin(turn), np.cos(turn)])
        start = middle * level.width / self.size[0] - (across + down) * side / 2
        places = [value for axis in (0, 1) for value in (across[axis], down[axis], start[axis])]
        return level.transform((side, side), Image.Transform.AFFINE, places, Image.Resampling.BILINEAR)


class Pictures(IterableDataset):
    """Batches of parts of photos, or of four together, in all kinds of light."""

    def __init__(self, photos, shares):
        self.photos, self.shares = photos, shares / shares.sum()

    def part(self, random, side):
        return self.photos[random.choice(len(self.photos), p=self.shares)].part(random, side)

    def picture(self, random):
        if random.random() < 0.7:
            picture = self.part(random, SIDE)
        else:
            picture, half = Image.new("RGB", (SIDE, SIDE)), SIDE // 2
            for place in ((0, 0), (0, half), (half, 0), (half, half)):
                picture.paste(self.part(random, half), place)
        if random.random() < 0.2:
            picture = picture.filter(ImageFilter.BoxBlur(1))
        if random.random() < 0.25:
            picture = picture.convert("L").convert("RGB")
        x = np.asarray(picture, np.float32)
        if random.random() < 0.4:
            x = x * np.exp(random.normal(0, 0.35)) + random.normal(0, 15) + random.normal(0, 8, 3)
        if random.random() < 0.3:
            x = x + random.uniform(0, 14) * random.standard_normal(x.shape, np.float32)
        return x.clip(0, 255).astype(np.uint8)

    def __iter__(self):
        random = np.random.default_rng(get_worker_info().seed)
        while True:
            yield torch.from_numpy(np.stack([self.picture(random) for _ in range(BATCH)]))


def as_input(pictures):
    return (pictures / 127.5 - 1).permute(0, 3, 1, 2)


# ---- The network ----


class Layer(nn.Module):
    def __init__(self, weights, bias, stride):
        super().__init__()
        self.stride = stride
        self.fill(*(torch.from_numpy(np.array(values, np.float32)) for values in (weights, bias)))

    def fill(self, weights, bias):
        self.weights, self.bias = nn.Parameter(weights), nn.Parameter(bias)

    def linear(self, x):
        count, inputs, kernel, _ = self.weights.shape
        if self.stride == 2:  # as TensorFlow sees an even image
            x = F.pad(x, (0, 1, 0, 1))
        pad = kernel // 2 if self.stride == 1 else 0
        return F.conv2d(x, self.weights, self.bias, self.stride, pad, groups=count if inputs == 1 else 1)

    def forward(self, x):
        return F.hardtanh(self.linear(x), 0, 6, inplace=True)


class Detector(nn.Module):
    def __init__(self, w):
        super().__init__()
        self.layers = nn.ModuleList(Layer(*layer) for layer in mobilenet(w))
        self.boxes, self.logits = (nn.ModuleList(Layer(*answer, 1) for answer in answers)
                                   for answers in list(zip(*predictors(w)))[:2])

    def forward(self, x):
        """The features that are compared, and for each of the FEATURES boxes and how sure it is of faces there."""
        features = []
        for layer in self.layers:
            if x.shape[-1] < 2:
                break  # those behind want a larger picture
            x = layer(x)
            features.append(x)
        answers = [(boxes.linear(features[place]), logits.linear(features[place])[:, 1::2])
                   for place, boxes, logits in zip(FEATURES, self.boxes, self.logits) if place < len(features)]
        return [features[place] for place in COMPARED], answers


# ---- Fewer channels ----


def at_places(x, count=24000):  # of all pictures, and always the same ones
    x = x.permute(0, 2, 3, 1).flatten(0, 2)
    return x[torch.randperm(len(x), generator=torch.Generator().manual_seed(1))[:count]].double()


def covariance(x, least):  # of which there is an inverse
    matrix = x.T @ x / len(x)
    return matrix + torch.eye(len(matrix)).double() * least * matrix.diagonal().mean()


def channels_to_keep(x, weights, count):
    """Drops, some at a time, those that the others make up for best in what the weights make of them."""
    together, kept = covariance(x - x.mean(0), 1e-5), torch.arange(x.shape[1])
    at_once = max(1, (len(kept) - count) // 16)
    while len(kept) > count:
        inverse = torch.linalg.inv(together[kept][:, kept])
        loss = (weights @ together[:, kept] @ inverse).square().sum(0) / inverse.diagonal()
        kept = kept[loss.argsort()[min(at_once, len(kept) - count):].sort().values]
    return kept


def fitted(x, wanted):
    """Weights and summands that come closest to what is wanted."""
    middle, wanted_middle = x.mean(0), wanted.mean(0)
    x = x - middle
    weights = torch.linalg.solve(covariance(x, 1e-4), x.T @ (wanted - wanted_middle) / len(x)).T
    return weights.float()[:, :, None, None], (wanted_middle - weights @ middle).float()


@torch.no_grad()
def narrowed(published, x):
    """Takes channels out of each two layers, and has the next one make up for all that is missing so far."""
    net = copy.deepcopy(published)
    whole, narrow = published.layers[0](x), x
    for place in range(1, LAST, 2):
        before, single, behind = net.layers[place - 1:place + 2]
        whole = published.layers[place](whole)
        wanted = published.layers[place + 1].linear(whole)
        if place - 1 not in COMPARED:
            left = LEFT[len(before.weights)]
            kept = channels_to_keep(at_places(whole), behind.weights[:, :, 0, 0].double(), left)
            for layer in before, single:
                layer.fill(layer.weights[kept], layer.bias[kept])
        narrow = single(before(narrow))
        behind.fill(*fitted(at_places(narrow), at_places(wanted)))
        whole = wanted.clamp(0, 6)
    return net


# ---- Learning ----


def losses(published, net, x):
    with torch.no_grad():
        wanted_features, wanted_answers = published(x)
    features, answers = net(x)
    for seen, wanted in zip(features, wanted_features):
        yield 1, (seen - wanted).square().sum() / (wanted - wanted.mean((0, 2, 3), keepdim=True)).square().sum()
    for (boxes, logits), (wanted_boxes, wanted_logits) in zip(answers, wanted_answers):
        faces = torch.sigmoid(wanted_logits)
        least = F.binary_cross_entropy(faces, faces, reduction="sum")
        yield 0.3 / len(x), F.binary_cross_entropy_with_logits(logits, faces, reduction="sum") - least
        errors = (boxes - wanted_boxes).unflatten(1, (-1, 4)).square().sum(2)
        yield 0.1 / len(x), (errors * faces**4).sum()  # boxes of what is hardly a face don't matter


def learn(published, net, batches, steps, rate, out):
    learned = net.layers[:LAST + 1].requires_grad_(True)
    optimizer = torch.optim.Adam(learned.parameters(), betas=(0.9, 0.99))
    sums, between = 0, 200
    for step, pictures in zip(range(1, steps + 1), batches):
        for group in optimizer.param_groups:
            group["lr"] = rate * min(1, step / 100) * (0.5 + 0.5 * np.cos(np.pi * step / steps))
        parts = [weight * loss for weight, loss in losses(published, net, as_input(pictures))]
        optimizer.zero_grad()
        sum(parts).backward()
        torch.nn.utils.clip_grad_norm_(learned.parameters(), 5.0)
        optimizer.step()
        sums += np.array([part.item() for part in parts])
        if step % between == 0:
            print(step, (sums / between).round(3), flush=True)
            save(net, out)
            sums = 0


def save(net, out):
    arrays = [values for layer in net.layers[:LAST + 1] for values in (layer.weights, layer.bias)]
    np.savez(out, *(values.detach().numpy() for values in arrays))


def load(net, path):
    arrays = [torch.from_numpy(values) for values in np.load(path).values()]
    for layer, weights, bias in zip(net.layers, arrays[::2], arrays[1::2]):
        layer.fill(weights, bias)


def photos_in(folder):
    """What is no picture is left out."""
    for path in sorted(filter(Path.is_file, folder.rglob("*"))):
        try:
            yield Photo(path)
        except OSError:
            print(path, "can't be read", flush=True)


def shows_face(published, photo):
    canvas = Image.new("RGB", (512, 512))
    canvas.paste(photo.levels[0].resize(tuple((photo.size * 512 / photo.size.max()).astype(int))))
    _, answers = published(as_input(torch.from_numpy(np.array(canvas))[None]))
    return max(logits.max() for _, logits in answers) > 0


if __name__ == "__main__":
    package, folder, out = map(Path, sys.argv[1:4])
    steps, goes_on = int(sys.argv[4]), out.exists()
    torch.manual_seed(1 + goes_on)
    published = Detector(read_weights(package / "model", "ssd_mobilenetv1")).requires_grad_(False)
    photos = list(photos_in(folder))
    shares = np.array([3 if shows_face(published, photo) else 1 for photo in photos])
    batches = iter(DataLoader(Pictures(photos, shares), batch_size=None, num_workers=1, prefetch_factor=8))
    if goes_on:
        net = copy.deepcopy(published)
        load(net, out)
    else:
        net = narrowed(published, as_input(torch.cat([next(batches) for _ in range(10)])))
    learn(published, net, batches, steps, 1e-4 if goes_on else 2e-4, out)
    save(net, out)
