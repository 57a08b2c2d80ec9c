"""Trains the two judges of the detection confidence on what `iris_lessons judges` has written:

    python3 -m irises.training.judges FILE...

Their weights become KEIrisJudgeWeights.h. Few hidden units suffice; the others of the SDK's 50 stay 0.
"""

import os

os.environ["OPENBLAS_NUM_THREADS"] = "1"  # more of them wait for each other

import sys
from pathlib import Path
from textwrap import fill

import numpy as np
import torch
from torch import nn

HIDDEN, SURE = 4, 24.0  # the SDK makes 0 % of -18.4, and 100 % of 21.6
FEATURES = 352
HEADER = Path(__file__).parents[3] / "biometrics/irises/segmentation/KEIrisJudgeWeights.h"
INDENT = " " * 8

torch.set_num_threads(1)


def train(x, y, seed):
    torch.manual_seed(seed)
    net = nn.Sequential(nn.Linear(FEATURES, HIDDEN), nn.Tanh(), nn.Linear(HIDDEN, 1))
    optimizer = torch.optim.Adam(net.parameters(), 3e-3, weight_decay=1e-4)
    share = (y > 0).float().mean()
    weights = torch.where(y > 0, 0.5 / share, 0.5 / (1 - share))
    for step in range(6000):
        batch = torch.randint(len(x), (256,))
        off = torch.relu(1 - net(x[batch])[:, 0] * y[batch])  # more than sure is no mistake
        loss = (off * off * weights[batch]).mean()
        optimizer.zero_grad()
        loss.backward()
        optimizer.step()
        optimizer.param_groups[0]["lr"] = 3e-3 * (1 - step / 6000)
    return net


def rounded(values, largest=127):
    """Whole numbers, and the unit that they count."""
    unit = float(values.abs().max()) / largest
    return (values / unit).round().int(), unit


def main(files):
    data = np.concatenate([np.fromfile(file, "<f4").reshape(-1, FEATURES + 1) for file in files])
    order = np.random.default_rng(1).permutation(len(data) // 24) * 24  # neighbours show the same picture
    data = data[(order[:, None] + np.arange(24)).ravel()]
    x, y = torch.from_numpy(data[:, :FEATURES].copy()) * 5 - 1, torch.from_numpy(data[:, FEATURES].copy()) * 2 - 1
    held = len(data) // 8
    total, text = 0, ""
    for name, seed in (("A", 1), ("B", 2)):
        net = train(x[held:], y[held:], seed)
        with torch.no_grad():
            weights, unit = rounded(net[0].weight)
            net[0].weight.data = weights * unit
            total = total + net(x[:held])[:, 0] * SURE / 2
        outputs, biases = (net[2].weight[0] * SURE).tolist(), net[0].bias.tolist()
        text += f"""
constexpr KEIrisJudgeWeights kEIrisJudge{name} = {{
    {unit:#.7g}f,
    {{{", ".join(f"{b:#.5g}f" for b in biases)}}},
    {{{", ".join(f"{o:#.5g}f" for o in outputs)}}},
    {net[2].bias.item() * SURE:#.5g}f,
    {{
{fill(" ".join(f"{w}," for w in weights.flatten()), 110, initial_indent=INDENT, subsequent_indent=INDENT)}
    }}}};
"""
    confidence = ((total + 20) / 40 - 0.04).clamp(0, 1) * 100
    eyes, others = confidence[y[:held] > 0], confidence[y[:held] < 0]
    print(f"{len(data)} places. Of others, {100 * (eyes < 25).float().mean():.2f} % of the eyes are below 25, "
          f"{100 * (others >= 25).float().mean():.2f} % of the rest are not. Median of eyes: {eyes.median():.0f}")
    HEADER.write_text(f"""// Made by models/irises/training/judges.py from drawn eyes. Change the drawings, not the numbers.

#pragma once

#include "biometrics/irises/segmentation/KEIrisJudges.h"
{text}""")


if __name__ == "__main__":
    main(sys.argv[1:])
