#!/usr/bin/python3
"""Trains a network that tells a page's bare ground from what is printed on it, in whatever light
(see ../ground_map.h).

train.py MINUTES NETWORK.ONNX PAGE...

Needs Debian's python3-torch, python3-onnx and python3-opencv. Each PAGE is a picture of a flat page
as it was printed, 800 pixels wide; of a document, this makes them:

    pdftoppm -png -scale-to-x 800 -scale-to-y -1 DOCUMENT.pdf page

Where NETWORK.ONNX exists, it goes on learning from there. The one in use learned for an hour on one
or two busy cores from 2,200 pages that aren't kept: letters, forms, newspapers with gray photographs,
tables with shaded cells, catalogues, covers. Then it took over a quarter of the weights that another
half an hour with more hands and lamps had given it; all of them made it doubt plain paper.
"""
import multiprocessing
import os
import sys
import time
from multiprocessing import shared_memory

import numpy as np
import onnx
import torch
from onnx import numpy_helper
from torch import nn
from torch.nn import functional
from torch.optim.swa_utils import AveragedModel

import pages

ROOM = 12000  # photographs to learn from at a time; new ones take the place of the oldest
SHAPES = ((ROOM, *pages.SEEN[::-1], 4), (ROOM, *pages.TOLD[::-1]))
DRAWING = 2  # processes
FASTEST, GOING_ON = 2.5e-3, 8e-4  # learning rates


def step(inputs, outputs, stride=1, dilation=1):
    return nn.Sequential(nn.Conv2d(inputs, outputs, 3, stride, dilation, dilation, bias=False), nn.BatchNorm2d(outputs), nn.ReLU())


def twice(picture):
    return functional.interpolate(picture, scale_factor=2, mode="nearest")


class GroundNet(nn.Module):
    """Looks at the whole page coarsely, then adds the finer levels again."""

    def __init__(self):
        super().__init__()
        self.fine = nn.Sequential(step(4, 16, 2), step(16, 16))
        self.quarter = nn.Sequential(step(16, 32, 2), step(32, 32))
        self.eighth = nn.Sequential(step(32, 48, 2), step(48, 48))
        self.whole = nn.Sequential(step(48, 96, 2), step(96, 96), step(96, 96, 1, 2), step(96, 96, 1, 4), step(96, 96, 1, 2), step(96, 96))
        self.to_eighth, self.to_quarter, self.to_fine = nn.Conv2d(96, 48, 1), nn.Conv2d(48, 32, 1), nn.Conv2d(32, 16, 1)
        self.join_eighth, self.join_quarter, self.join_fine = step(48, 48), step(32, 32), step(16, 16)
        self.tell = nn.Conv2d(16, 1, 1)

    def forward(self, page):
        fine = self.fine(page)
        quarter = self.quarter(fine)
        eighth = self.eighth(quarter)
        eighth = self.join_eighth(eighth + twice(self.to_eighth(self.whole(eighth))))
        quarter = self.join_quarter(quarter + twice(self.to_quarter(eighth)))
        return self.tell(self.join_fine(fine + twice(self.to_fine(quarter))))


def take_weights(net, path, seen):
    """Of a finished network, whose steps hold their norms. So that these can go on learning, each is
    set to change nothing of what it sees."""
    graph = onnx.load(path).graph
    weights = {part.name: torch.from_numpy(numpy_helper.to_array(part).copy()) for part in graph.initializer}
    for name, part in net.named_parameters():
        if name in weights:
            part.data = weights[name]
    steps = [part for whole in (net.fine, net.quarter, net.eighth, net.whole) for part in whole] + [net.join_eighth, net.join_quarter, net.join_fine]
    finished = [node.input[1:3] for node in graph.node if node.op_type == "Conv" and node.input[1] not in dict(net.named_parameters())]
    for (convolution, norm, _), (weight, bias) in zip(steps, finished):
        convolution.weight.data, norm.bias.data = weights[weight], weights[bias]
        norm.running_var[:] = 1 - norm.eps

    def adopt(norm, inputs):
        norm.running_mean, norm.running_var = inputs[0].mean((0, 2, 3)), inputs[0].var((0, 2, 3))
        norm.weight.data = (norm.running_var + norm.eps).sqrt()
        norm.bias.data = norm.bias.data + norm.running_mean

    watched = [norm.register_forward_pre_hook(adopt) for _, norm, _ in steps]
    with torch.no_grad():
        net.eval()(seen)
    for hook in watched:
        hook.remove()
    net.train()


def rooms_in(blocks):
    return [np.ndarray(shape, np.uint8, buffer=block.buf) for shape, block in zip(SHAPES, blocks)]


def draw(worker, seed, names, paths, drawn):
    blocks, rng = [shared_memory.SharedMemory(name) for name in names], np.random.default_rng([seed, worker])
    measured, number = {}, worker
    while True:
        path = paths[rng.integers(len(paths))]
        if path not in measured:
            measured[path] = pages.measure(path)
        for room, part in zip(rooms_in(blocks), pages.photograph(measured[path], rng)):
            room[number % ROOM] = part
        number += DRAWING
        drawn.value = number


def batch(rooms, filled, rng, size=32):
    chosen = rng.integers(0, filled, size)
    seen, ground = (torch.from_numpy(room[chosen]).float() / 255 for room in rooms)
    return seen.permute(0, 3, 1, 2) - 0.5, ground


def learn(net, rooms, drawn, minutes, fastest):
    """Returns the network with weights that are averaged over the last hundreds of steps."""
    rng, began, said, steps, mean = np.random.default_rng(), time.time(), time.time(), 0, 0.5
    averaged = AveragedModel(net, avg_fn=lambda mean, new, count: mean + (new - mean) / min(count + 1, 500), use_buffers=True)
    optimizer = torch.optim.AdamW(net.parameters(), weight_decay=1e-4)
    while time.time() - began < minutes * 60:
        share = (time.time() - began) / (minutes * 60)
        for group in optimizer.param_groups:
            group["lr"] = fastest * min(1, (steps + 1) / 100) * max(0.01, 0.5 + 0.5 * np.cos(np.pi * share))
        seen, ground = batch(rooms, min(ROOM, min(count.value for count in drawn)), rng)
        with torch.autocast("cpu", dtype=torch.bfloat16):
            told = net(seen.to(memory_format=torch.channels_last))[:, 0]
        told = told.float()
        mistaken = (torch.sigmoid(told.detach()) - ground).abs()
        loss = functional.binary_cross_entropy_with_logits(told, ground, weight=1 + 3 * mistaken)
        optimizer.zero_grad()
        loss.backward()
        nn.utils.clip_grad_norm_(net.parameters(), 1)
        optimizer.step()
        averaged.update_parameters(net)
        steps, mean = steps + 1, mean * 0.99 + float((mistaken > 0.5).float().mean()) * 0.01
        if time.time() - said > 60:
            said = time.time()
            print("%d minutes, %d steps: %.1f %% wrong" % ((said - began) / 60, steps, 100 * mean), flush=True)
    return averaged.module


def main():
    minutes, result, paths = float(sys.argv[1]), sys.argv[2], sys.argv[3:]
    torch.set_num_threads(1)
    blocks = [shared_memory.SharedMemory(create=True, size=int(np.prod(shape))) for shape in SHAPES]
    drawn = [multiprocessing.Value("q", 0) for _ in range(DRAWING)]
    names, seed = [block.name for block in blocks], int(time.time())
    drawing = [multiprocessing.Process(target=draw, args=(i, seed, names, paths, drawn[i]), daemon=True) for i in range(DRAWING)]
    for process in drawing:
        process.start()
    while min(count.value for count in drawn) < 600:
        time.sleep(1)

    net, goes_on = GroundNet(), os.path.exists(result)
    if goes_on:
        seen, _ = batch(rooms_in(blocks), 600, np.random.default_rng(), 300)
        take_weights(net, result, seen)
    net = learn(net.to(memory_format=torch.channels_last), rooms_in(blocks), drawn, minutes, GOING_ON if goes_on else FASTEST)
    torch.onnx.export(net.eval(), torch.zeros(1, 4, *pages.SEEN[::-1]), result, opset_version=11, input_names=["page"], output_names=["ground"])

    for process in drawing:
        process.terminate()
    for block in blocks:
        block.close()
        block.unlink()


if __name__ == "__main__":
    main()
