"""Trains a small network on what pictures.cpp has made:

    python3 -m faces.training.train blink|looks|covers PICTURES OUT ROUNDS

OUT gets the weights for looks.py.
"""

import sys

import numpy as np
import torch
import torch.nn.functional as F
from torch import nn

BATCH = 128
# Height, width, names of the answers, and channels: each layer halves the picture.
KINDS = {
    "blink": (60, 60, ["closed", "covered"], [3, 16, 32, 48, 64]),
    "looks": (160, 128, ["open mouth", "glasses", "dark glasses", "closed eyes"], [3, 12, 24, 40, 56, 64]),
    "covers": (96, 96, ["mask", "something else", "pose"], [3, 16, 32, 48, 64]),
}


class Small(nn.Module):
    def __init__(self, height, width, answers, channels):
        super().__init__()
        self.looks = nn.ModuleList(nn.Conv2d(a, b, 3, 2, 1) for a, b in zip(channels, channels[1:]))
        self.norms = nn.ModuleList(map(nn.BatchNorm2d, channels[1:]))
        for _ in self.looks:
            height, width = (height + 1) // 2, (width + 1) // 2
        self.inner, self.last = nn.Linear(channels[-1] * height * width, 48), nn.Linear(48, len(answers))

    def forward(self, x):
        for look, norm in zip(self.looks, self.norms):
            x = F.relu(norm(look(x)))
        return self.last(F.dropout(F.relu(self.inner(x.flatten(1))), 0.3, self.training))

    def weights(self):  # of the convolutions, with what the norms do, and of the last two layers
        arrays = []
        for look, norm in zip(self.looks, self.norms):
            factor = norm.weight / torch.sqrt(norm.running_var + norm.eps)
            arrays += [look.weight * factor[:, None, None, None], (look.bias - norm.running_mean) * factor + norm.bias]
        arrays += [self.inner.weight, self.inner.bias, self.last.weight, self.last.bias]
        return [a.detach().numpy() for a in arrays]


def varied(x):
    """Other light, other colours, blur, sharpness and noise, and a place that is not quite right."""
    n = len(x)
    turn, scale, shift = torch.randn(n) * 0.06, torch.exp(torch.randn(n) * 0.06), torch.randn(n, 2) * 0.04
    rows = [[torch.cos(turn) * scale, -torch.sin(turn) * scale, shift[:, 0]],
            [torch.sin(turn) * scale, torch.cos(turn) * scale, shift[:, 1]]]
    grid = F.affine_grid(torch.stack([torch.stack(row, 1) for row in rows], 1), x.shape, align_corners=False)
    x = F.grid_sample(x, grid, align_corners=False, padding_mode="border")
    x = x + (x - F.avg_pool2d(x, 5, 1, 2)) * (torch.rand(n, 1, 1, 1) * 3 - 0.9)
    gray = x.mean(1, keepdim=True)
    x = gray + (x - gray) * torch.rand(n, 1, 1, 1) * 1.2
    x = x * torch.exp(torch.randn(n, 1, 1, 1) * 0.35) + torch.randn(n, 1, 1, 1) * 0.15 + torch.randn(n, 3, 1, 1) * 0.05
    return (x + torch.randn_like(x) * torch.rand(n, 1, 1, 1) * 0.12).clamp(-1, 1)


class Pictures:
    def __init__(self, path, height, width, answer_count):
        data = np.fromfile(path, np.uint8).reshape(-1, 3 * height * width + answer_count)
        self.answers = torch.from_numpy(data[:, -answer_count:] / np.float32(255))
        self.pictures = data[:, :-answer_count].reshape(-1, height, width, 3)[..., ::-1]  # blue comes first

    def __getitem__(self, places):
        x = np.ascontiguousarray(self.pictures[places].transpose(0, 3, 1, 2)).astype(np.float32)
        return (torch.from_numpy(x) - 127.5) / 128, self.answers[places]

    def split(self):  # for training and for judging; neighbours show one person
        places = np.arange(len(self.answers))
        is_held = places * 40 // len(places) % 10 == 5
        return places[~is_held], places[is_held]


def train_round(model, pictures, places, optimizer, schedule):
    model.train()
    for i in range(len(places) // BATCH):
        x, y = pictures[places[i * BATCH:(i + 1) * BATCH]]
        loss = F.binary_cross_entropy_with_logits(model(varied(x)), y)
        optimizer.zero_grad()
        loss.backward()
        optimizer.step()
        schedule.step()


@torch.no_grad()
def judge(model, pictures, places, names):
    model.eval()
    answers = pictures[places][1]
    found = torch.sigmoid(torch.cat([model(pictures[places[i:i + BATCH]][0]) for i in range(0, len(places), BATCH)]))
    for k, name in enumerate(names):
        yes, no = answers[:, k] > 0.9, answers[:, k] < 0.1
        print(f"  {name}: {(found[yes, k] < 0.5).float().mean():.3f} of {yes.sum()} missed, "
              f"{(found[no, k] > 0.5).float().mean():.3f} of {no.sum()} false", flush=True)


if __name__ == "__main__":
    kind, source, out, rounds = sys.argv[1:]
    height, width, names, channels = KINDS[kind]
    torch.set_num_threads(3)
    torch.manual_seed(1)
    random = np.random.RandomState(1)
    pictures = Pictures(source, height, width, len(names))
    learned, held = pictures.split()
    model = Small(height, width, names, channels)
    optimizer = torch.optim.AdamW(model.parameters(), 1e-3, weight_decay=1e-3)
    schedule = torch.optim.lr_scheduler.OneCycleLR(optimizer, 3e-3, int(rounds) * (len(learned) // BATCH))
    for round_ in range(int(rounds)):
        train_round(model, pictures, random.permutation(learned), optimizer, schedule)
        print(f"{kind}, round {round_ + 1}")
        judge(model, pictures, held, names)
    np.savez(out, *model.weights())
