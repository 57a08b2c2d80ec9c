"""Layers that make one number, in turns, of the cosine and sine of a direction.

Convolutions and ReLU are all that there is for it. The layers serve all networks. Learning them again takes half a
minute: python3 -m fingers.turn
"""

from pathlib import Path

import numpy as np
import torch
from torch import nn

from fingers.layers import weights_of, write_linear

STEPS = 12000
WEIGHTS = Path(__file__).with_suffix(".pt")


def network():
    return nn.Sequential(nn.Linear(2, 64), nn.ReLU(), nn.Linear(64, 32), nn.ReLU(), nn.Linear(32, 1))


def examples(count, least, most):
    turns = torch.rand(count)
    length = least + (most - least) * torch.rand(count)
    angle = 2 * np.pi * turns
    return turns, torch.stack([length * torch.cos(angle), length * torch.sin(angle)], 1)


def learn(net):
    optimizer = torch.optim.Adam(net.parameters())
    schedule = torch.optim.lr_scheduler.OneCycleLR(optimizer, 5e-3, STEPS)
    for _ in range(STEPS):
        turns, x = examples(2048, 0.6, 1.1)
        loss = (net(x)[:, 0] - turns).abs().mean()
        optimizer.zero_grad()
        loss.backward()
        optimizer.step()
        schedule.step()
    with torch.no_grad():
        turns, x = examples(200000, 0.7, 1.05)
        away = ((net(x)[:, 0] - turns + 0.5) % 1 - 0.5).abs() * 360
        print(f"directions: {away.mean():.2f} degrees away on average, {(away > 10).float().mean():.2%} more than 10")


def write(net, x, w, b):
    """Of the cosine and sine that (w, b) give of x. Gives what the last layer needs: input, weights and bias."""
    turn = network()
    turn.load_state_dict(torch.load(WEIGHTS))
    (first, first_bias), second, last = (weights_of(layer) for layer in turn[::2])
    x = net.relu(write_linear(net, x, first @ w, first @ b + first_bias))
    return net.relu(write_linear(net, x, *second)), *last


if __name__ == "__main__":
    torch.manual_seed(1)
    net = network()
    learn(net)
    torch.save(net.state_dict(), WEIGHTS)
