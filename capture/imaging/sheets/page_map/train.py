#!/usr/bin/python3
"""Trains a network that tells where a sheet lies in a photograph, and where smaller papers lie over
its edge (see ../page_map.h).

train.py [-l LEARNING] [-d DRAWING] [-j SCENES] MINUTES NETWORK.ONNX [FOLDER...]

Needs Debian's python3-torch, python3-onnx and python3-opencv. Learns from scenes that it draws
itself (see scenes.py). The folders hold pictures: photographs beside which a text file tells where
their sheets lie are learned from as well, whoever made them (see scenes.known_sheets; more may come
in meanwhile); others are printed on the sheets, and those of a folder named "desks" lie below them:
wood, cloth, stone. SCENES is a folder that photograph-scenes has filled: how well the network does
there is told now and then. It goes on from page_map.pt or else from NETWORK.ONNX, where there is
one, and saves both every minute. README.md tells how the one in use was made. Judge by
page-trial, on cards and passports too: what teaches it that a cover with a label fills the
photograph also makes it take a card on a plain desk for such a label.
"""
import argparse
import glob
import multiprocessing
import os
import sys
import time
from multiprocessing import shared_memory

import cv2
import numpy as np
import onnx.numpy_helper
import torch
from torch import nn
from torch.nn import functional
from torch.optim.swa_utils import AveragedModel

import scenes

ROOM = 16000  # scenes to learn from at a time; new ones take the place of the oldest
SHAPES = ((ROOM, *scenes.SEEN[::-1], 3),) + 3 * ((ROOM, *scenes.TOLD[::-1]),)
PHOTOGRAPHED = 0.7  # share of photographs with truth, where there are any
KNOWN_WELL, REPEATED = 0.03, 0.25  # mean error of scenes that teach little; how many of them are kept
FASTEST, GOING_ON = 2e-3, 5e-4  # learning rates
LEARNED = "page_map.pt"


def step(inputs, outputs, stride=1, dilation=1):
    return nn.Sequential(nn.Conv2d(inputs, outputs, 3, stride, dilation, dilation, bias=False), nn.BatchNorm2d(outputs), nn.ReLU())


class PageNet(nn.Module):
    """Looks at the whole picture coarsely, then adds the finer levels again."""

    def __init__(self):
        super().__init__()
        self.first = step(3, 16, 2)
        self.quarter = nn.Sequential(step(16, 24, 2), step(24, 24))
        self.eighth = nn.Sequential(step(24, 40, 2), step(40, 40))
        self.whole = nn.Sequential(step(40, 128, 2), step(128, 128), step(128, 128, 1, 2), step(128, 128, 1, 4), step(128, 128, 1, 2), step(128, 128))
        self.to_eighth = nn.Conv2d(128, 40, 1)
        self.join_eighth = step(40, 40)
        self.to_quarter = nn.Conv2d(40, 24, 1)
        self.join_quarter = step(24, 24)
        self.tell = nn.Conv2d(24, 2, 1)  # the sheet, and what lies over its edge

    def forward(self, picture):
        quarter = self.quarter(self.first(picture))
        eighth = self.eighth(quarter)
        whole = self.whole(eighth)
        eighth = self.join_eighth(eighth + functional.interpolate(self.to_eighth(whole), scale_factor=2, mode="nearest"))
        return self.tell(self.join_quarter(quarter + functional.interpolate(self.to_quarter(eighth), scale_factor=2, mode="nearest")))


def resume(net, path, pictures):
    """Takes the weights of a network in use. There each normalisation is part of the convolution
    before it, so this one is made anew from what the pictures give: the answers stay the same."""
    weights = {part.name: torch.from_numpy(onnx.numpy_helper.to_array(part).copy()) for part in onnx.load(path).graph.initializer}
    for name, part in net.state_dict().items():
        if name in weights:
            part[:] = weights.pop(name)
    joined = iter(weights.values())

    def normalise(layer, inputs):
        layer.running_var, layer.running_mean = torch.var_mean(inputs[0], (0, 2, 3))
        layer.weight.data = (layer.running_var + layer.eps).sqrt()
        layer.bias.data += layer.running_mean

    hooks = []
    for layer in net.modules():
        if isinstance(layer, nn.Conv2d) and layer.bias is None:
            layer.weight.data = next(joined)
        elif isinstance(layer, nn.BatchNorm2d):
            layer.bias.data = next(joined)
            hooks.append(layer.register_forward_pre_hook(normalise))
    with torch.no_grad():
        net.eval()(pictures)
    for hook in hooks:
        hook.remove()
    net.train()


def rooms_in(blocks):
    return [np.ndarray(shape, np.uint8, buffer=block.buf) for shape, block in zip(SHAPES, blocks)]


def pictures_in(folders):
    """Those with truth, those to print, and desks."""
    known, printed, desks = [], [], []
    for folder in folders:
        paths = sorted(glob.glob(folder + "/*.jpg"))
        with_truth = [path for path in paths if os.path.exists(path[:-3] + "txt")]
        if with_truth:
            known.append(with_truth)
        others = desks if os.path.basename(folder.rstrip("/")) == "desks" else printed
        others += set(paths) - set(with_truth)
    return known, sorted(printed), sorted(desks)


def one_of(known, rng):
    """A photograph with truth: few of a folder come more often than many of another."""
    shares = np.sqrt([len(paths) for paths in known])
    paths = known[rng.choice(len(known), p=shares / shares.sum())]
    return paths[rng.integers(len(paths))]


class Known:
    """What the network that training goes on from tells rightly already."""

    def __init__(self, path):
        self.net = cv2.dnn.readNetFromONNX(path) if os.path.exists(path) else None

    def includes(self, picture, page, unsure, over):
        if self.net is None:
            return False
        self.net.setInput(cv2.dnn.blobFromImage(picture, 1 / 255, scenes.SEEN, (127.5, 127.5, 127.5)))
        told, sure = 1 / (1 + np.exp(-self.net.forward()[0])), 1 - np.maximum(unsure, over * (page < 128)) / 255
        return max(np.mean(np.abs(told[0] - page / 255) * sure), 2 * np.mean(np.abs(told[1] - over / 255))) < KNOWN_WELL


def draw_scenes(worker, workers, seed, names, network, folders, drawn):
    known, printed, desks = pictures_in(folders)
    scenes.use_photographs(printed)
    scenes.use_textures(desks)
    blocks = [shared_memory.SharedMemory(name) for name in names]
    rooms, number, rng, easy = rooms_in(blocks), worker, np.random.default_rng([seed, worker]), Known(network)
    while True:
        if number // workers % 2000 == 1999:
            known = pictures_in(folders)[0]
        if known and rng.random() < PHOTOGRAPHED:
            path = one_of(known, rng)
            if not os.path.exists(path):
                continue
            scene = scenes.draw_photograph(path, rng.integers(1 << 40))
        else:
            scene = scenes.draw(rng.integers(1 << 40))
        if rng.random() > REPEATED and easy.includes(*scene):
            continue
        for room, part in zip(rooms, scene):
            room[number % ROOM] = part
        number += workers
        drawn.value = number


def batch(rooms, filled, size, rng):
    chosen = rng.integers(0, filled, size)
    parts = [room[chosen] for room in rooms]
    if rng.random() < 0.5:
        parts = [part[:, :, ::-1] for part in parts]
    if rng.random() < 0.5:
        parts = [part[:, ::-1] for part in parts]
    pictures = torch.from_numpy(np.ascontiguousarray(parts[0].transpose(0, 3, 1, 2))).float() / 255
    pictures *= torch.from_numpy(rng.uniform(0.8, 1.15, (size, 3, 1, 1)).astype(np.float32))
    page, unsure, over = (torch.from_numpy(np.ascontiguousarray(part)).float() / 255 for part in parts[1:])
    # Papers over the edge are rare and small, and a missed one costs more than some desk.
    weight = torch.stack([1 - torch.maximum(unsure, over * (1 - page)), 1 + 4 * over], 1)
    return pictures.clamp(0, 1) - 0.5, torch.stack([page, over], 1), weight


def stress_mistakes(weight, told, truth):
    """Hands over the edge are easily taken for papers: what it is surely wrong about counts most."""
    likely, over = torch.sigmoid(told.detach()[:, 1]), truth[:, 1]
    weight[:, 1] += 12 * likely * (1 - over) + 8 * (1 - likely) * over


def load(folder):
    """Photographs and where their sheets lie, as small as the network sees and tells them."""
    loaded = []
    for path in sorted(glob.glob(folder + "/*.jpg")):
        picture, sheets = cv2.imread(path), scenes.known_sheets(path)
        page = np.full(scenes.TOLD[::-1], sheets is None, np.uint8)
        for sheet in sheets or []:
            cv2.fillPoly(page, [np.int32(sheet * scenes.TOLD / picture.shape[1::-1] * 16)], 1, shift=4)
        loaded.append((scenes.small(picture), page > 0))
    return loaded


def judge(net, judged):
    """How much of what is sheet or was taken for one is both, on average."""
    pictures = torch.from_numpy(np.stack([picture.transpose(2, 0, 1) for picture, _ in judged])).float() / 255 - 0.5
    net.eval()
    with torch.no_grad():
        told = net(pictures)[:, 0].numpy() > 0
    net.train()
    return np.mean([(tells & page).sum() / (tells | page).sum() if page.any() else 1 - tells.mean() for tells, (_, page) in zip(told, judged)])


def learn(net, rooms, drawn, minutes, fastest, shared, own, tell):
    """Several processes learn, each by itself on one core, and now and then go on from the mean of what
    all have learned: threads would wait for each other at every layer where others use the machine
    too. Tells the network now and then with weights that are averaged over the last fifth of all
    steps: it knows more than after any one of them."""
    rng = np.random.default_rng()
    averaged = AveragedModel(net, avg_fn=lambda mean, new, count: mean + (new - mean) * min(1, 5 / (count + 1)), use_buffers=True)
    optimizer = torch.optim.AdamW(net.parameters(), weight_decay=1e-4)
    began = said = time.time()
    steps, mean = 0, 0.7
    while time.time() - began < minutes * 60:
        share = (time.time() - began) / (minutes * 60)
        for group in optimizer.param_groups:
            group["lr"] = fastest * min(1, (steps + 1) / 100) * max(0.01, 0.5 + 0.5 * np.cos(np.pi * share))
        pictures, truth, weight = batch(rooms, min(ROOM, min(count.value for count in drawn)), 48, rng)
        with torch.autocast("cpu", torch.bfloat16):  # much faster where the processor knows these numbers
            told = net(pictures.to(memory_format=torch.channels_last))
        told = told.float()
        stress_mistakes(weight, told, truth)
        loss = functional.binary_cross_entropy_with_logits(told, truth, weight=weight)
        optimizer.zero_grad()
        loss.backward()
        optimizer.step()
        steps, mean = steps + 1, mean * 0.99 + float(loss) * 0.01
        if steps % 10 == 0:
            for part, everyones in zip(net.parameters(), shared):
                everyones[own] = part.data
                part.data.copy_(everyones.mean(0))
        if own == 0:
            averaged.update_parameters(net)
            if time.time() - said > 60:
                said = time.time()
                tell(averaged.module, "%d minutes, %d steps: loss %.4f" % ((said - began) / 60, steps, mean))
    if own == 0:
        tell(averaged.module, "the end")


def save(net, result):
    torch.save(net.state_dict(), LEARNED)
    net.eval()
    torch.onnx.export(net, torch.zeros(1, 3, *scenes.SEEN[::-1]), result, opset_version=11, input_names=["picture"], output_names=["page"])
    net.train()


def main():
    options = argparse.ArgumentParser()
    options.add_argument("-l", "--learning", type=int, default=max(1, os.cpu_count() // 2), help="processes that learn")
    options.add_argument("-d", "--drawing", type=int, default=max(1, os.cpu_count() // 2), help="processes that draw")
    options.add_argument("-j", "--judge", metavar="SCENES")
    options.add_argument("minutes", type=float)
    options.add_argument("network")
    options.add_argument("folders", nargs="*")
    given = options.parse_args()
    judged = load(given.judge) if given.judge else []
    torch.set_num_threads(1)
    torch.set_flush_denormal(True)
    blocks = [shared_memory.SharedMemory(create=True, size=int(np.prod(shape))) for shape in SHAPES]
    drawn = [multiprocessing.Value("q", 0) for _ in range(given.drawing)]
    names, seed = [block.name for block in blocks], int(time.time())
    drawing = [multiprocessing.Process(target=draw_scenes, args=(i, given.drawing, seed, names, given.network, given.folders, drawn[i]), daemon=True) for i in range(given.drawing)]
    for process in drawing:
        process.start()
    while min(count.value for count in drawn) < 1000:
        time.sleep(1)

    net, goes_on = PageNet(), True
    if os.path.exists(LEARNED):
        net.load_state_dict(torch.load(LEARNED))
    elif os.path.exists(given.network):
        resume(net, given.network, batch(rooms_in(blocks), 1000, 500, np.random.default_rng())[0])
    else:
        goes_on = False
    net.to(memory_format=torch.channels_last)

    def tell(learned, progress):
        print(progress, "overlap %.3f" % judge(learned, judged) if judged else "", flush=True)
        save(learned, given.network)

    shared = [torch.stack([part.data] * given.learning).share_memory_() for part in net.parameters()]
    common = net, rooms_in(blocks), drawn, given.minutes, GOING_ON if goes_on else FASTEST, shared
    others = [multiprocessing.Process(target=learn, args=(*common, i, None), daemon=True) for i in range(1, given.learning)]
    for process in others:
        process.start()
    learn(*common, 0, tell)

    for process in drawing + others:
        process.terminate()
    for block in blocks:
        block.close()
        block.unlink()


main()
