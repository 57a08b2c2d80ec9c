"""Teaches a network for some time, and writes its data file: python3 -m fingers.NAME WORK MINUTES

WORK/scales and WORK/usual have the drawn prints, and WORK/NAME.pt the weights. When they are there already, learning
goes on from them. Processes of one thread each learn side by side and share what they learn: on a busy machine the
threads of one process mostly wait for each other.
"""

import argparse
import copy
import tempfile
import time
from functools import cached_property
from pathlib import Path

import numpy as np
import torch
from torch import distributed
from torch.utils.data import DataLoader, IterableDataset, get_worker_info

from fingers.prints import read
from knet import data_file

STEPS_ALONE = 10  # of a process, between two meetings
STEPS_OF_REPORT = 250


def signed(pixels):
    """Grey levels from -1 to 1, as the only channel."""
    return (pixels / 127.5 - 1)[None].astype(np.float32)


def as_input(pixels):
    return torch.from_numpy(signed(pixels))[None]


class Lesson:
    """What a network has to learn. Subclasses give
    name, folder        of its weights, and of the prints that it learns from
    network()           the network as it begins
    example(random)     arrays: the input, and what the network should say of it
    losses(net, x, ...)  pairs of a weight and a loss
    check(net)          how well it does with prints that it never saw, in words
    records(net)        by the name of each data file: the id, version and record in it"""

    rate, batch, seed = 3e-3, 16, 0

    def __init__(self, work):
        self.work = work

    @cached_property
    def prints(self):
        """All sets but the one to check with."""
        return [p for path in sorted((self.work / self.folder).glob("s*.min")) for p in read(path)]

    def pick(self, random):
        return self.prints[random.integers(len(self.prints))]

    @cached_property
    def checks(self):
        return read(self.work / self.folder / "check")


class Batches(IterableDataset):
    def __init__(self, lesson):
        self.lesson = lesson

    def __iter__(self):
        random = np.random.default_rng(get_worker_info().seed % 2**32)
        while True:
            examples = [self.lesson.example(random) for _ in range(self.lesson.batch)]
            yield tuple(torch.from_numpy(np.stack(part)) for part in zip(*examples))


def share(values):
    """The mean of what all processes have."""
    distributed.all_reduce(values)
    return values / distributed.get_world_size()


def meet(net):
    """All go on from the mean of their weights."""
    weights = [p.data for p in net.parameters()]
    means = share(torch.cat([w.flatten() for w in weights])).split([w.numel() for w in weights])
    for weight, mean in zip(weights, means):
        weight.copy_(mean.view_as(weight))


def follow(mean, net, step):
    """The mean of the weights so far is steadier than the last ones."""
    keep = min(0.998, step / (step + 10))
    for own, new in zip(mean.state_dict().values(), net.state_dict().values()):
        if own.dtype.is_floating_point:
            own.mul_(keep).add_(new, alpha=1 - keep)
        else:
            own.copy_(new)


def improve(net, optimizer, losses, rate):
    for group in optimizer.param_groups:
        group["lr"] = rate
    optimizer.zero_grad()
    sum(weight * loss for weight, loss in losses).backward()
    torch.nn.utils.clip_grad_norm_(net.parameters(), 5.0)
    optimizer.step()


def report(lesson, net, path, heading):
    torch.save(net.state_dict(), path)
    with torch.no_grad():
        print(heading, lesson.check(net), flush=True)


def work(rank, lesson, net, goes_on, path, minutes, processes, meeting):
    torch.set_num_threads(1)
    torch.manual_seed(lesson.seed + rank)
    batches = iter(DataLoader(Batches(lesson), batch_size=None, num_workers=1, prefetch_factor=8))
    distributed.init_process_group("gloo", init_method=f"file://{meeting}", rank=rank, world_size=processes)
    net = copy.deepcopy(net).train().to(memory_format=torch.channels_last)  # others have the one given, too
    if goes_on:  # what the first layer has learned will do, and takes half the time
        net.trunk.down[0].eval().requires_grad_(False)
    mean = copy.deepcopy(net).eval()
    optimizer = torch.optim.AdamW([p for p in net.parameters() if p.requires_grad], weight_decay=1e-4)
    start, sums = time.time(), 0
    for step, (x, *wanted) in enumerate(batches, 1):
        passed = (time.time() - start) / 60
        if step % STEPS_ALONE == 1:
            meet(net)
            done = share(torch.tensor(passed / minutes)).item()
            if done >= 1:
                break
        losses = list(lesson.losses(net, x.to(memory_format=torch.channels_last), *wanted))
        improve(net, optimizer, losses, lesson.rate * min(1, step / 300) * (0.5 + 0.5 * np.cos(np.pi * done)))
        if rank > 0:
            continue
        with torch.no_grad():
            follow(mean, net, step)
        sums += np.array([loss.item() for _, loss in losses])
        if step % STEPS_OF_REPORT == 0:
            report(lesson, mean, path, f"{passed:5.1f} min {step:6} {(sums / STEPS_OF_REPORT).round(4)}")
            sums = 0
    if rank == 0:
        report(lesson, mean, path, f"end {step}")
    distributed.destroy_process_group()


def learn(lesson, net, goes_on, path, minutes, processes):
    with tempfile.TemporaryDirectory() as folder:
        arguments = lesson, net, goes_on, path, minutes, processes, folder + "/meeting"
        torch.multiprocessing.spawn(work, arguments, processes)


def run(lesson_type):
    parser = argparse.ArgumentParser()
    parser.add_argument("work", type=Path)
    parser.add_argument("minutes", type=float)
    parser.add_argument("--processes", type=int, default=4)
    a = parser.parse_args()
    lesson = lesson_type(a.work)
    net, path = lesson.network(), a.work / f"{lesson.name}.pt"
    goes_on = path.exists()
    if goes_on:
        net.load_state_dict(torch.load(path))
    if a.minutes > 0:
        learn(lesson, net, goes_on, path, a.minutes, a.processes)
        net.load_state_dict(torch.load(path))
    for name, record in lesson.records(net.eval()).items():
        Path(f"fingers/{name}.kdf").write_bytes(data_file([record]))
