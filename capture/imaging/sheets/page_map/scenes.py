"""Draws photographs of sheets on desks as a document camera sees them, as small as the network sees
them, each with the mask of the sheet. Everything comes out of a random generator."""
import ctypes
import math

import cv2
import numpy as np

WIDTH, HEIGHT = 384, 288
SEEN = 256, 192  # by the network
TOLD = SEEN[0] // 4, SEEN[1] // 4  # by it
cv2.setNumThreads(1)

# Arrays of some megabytes come and go all the time. Without this, getting their memory from the
# system takes longer than drawing.
for setting in (-1, -3):  # the heap may keep that much, and gives out arrays of up to that size
    ctypes.CDLL(None).mallopt(setting, 1 << 30)


class Dice:
    def __init__(self, seed):
        self.rng = np.random.default_rng(seed)

    def between(self, low, high):
        return float(self.rng.uniform(low, high))

    def whole(self, low, high):
        return int(self.rng.integers(low, high + 1))

    def chance(self, share):
        return self.rng.random() < share

    def one_of(self, things):
        return things[int(self.rng.integers(len(things)))]

    def colour(self, saturation=(0, 1), value=(0, 1)):
        """One BGR colour from 0 to 1."""
        hsv = np.float32([[[self.between(0, 360), self.between(*saturation), self.between(*value)]]])
        return cv2.cvtColor(hsv, cv2.COLOR_HSV2BGR)[0, 0]

    def noise(self, height, width, cell_height, cell_width=None):
        """Smooth noise of about -1 to 1."""
        cell_width = cell_width or cell_height
        shape = (max(2, int(height / cell_height) + 2), max(2, int(width / cell_width) + 2))
        coarse = self.rng.standard_normal(shape).astype(np.float32)
        return cv2.resize(coarse, (width, height), interpolation=cv2.INTER_CUBIC)

    def clouds(self, height, width, cell, octaves=4):
        total, share = np.zeros((height, width), np.float32), 1.0
        for _ in range(octaves):
            total += share * self.noise(height, width, max(1.0, cell))
            share, cell = share * 0.55, cell / 2.1
        return total


def mix(first, second, share):
    return first + (np.float32(second) - first) * share[..., None]


# What is printed


def paper(dice):
    if dice.chance(0.75):
        return np.float32([1, 1, 1]) * dice.between(0.86, 1) * (1 - dice.between(0, 0.06) * np.float32([1, 0.4, 0]))
    return dice.colour((0.05, 0.5), (0.55, 1))


def openings(dice, picture):
    """Windows, papers and screens in a picture: they have straight edges as a sheet has."""
    height, width = picture.shape[:2]
    across, down = dice.whole(1, 3), dice.whole(1, 2)
    tall, wide = height * dice.between(0.15, 0.7) / down, width * dice.between(0.15, 0.7) / across
    start, apart = dice.rng.uniform(0.02, 0.3, 2) * [width, height], dice.between(1.05, 1.4)
    inside = dice.colour((0, 0.4), dice.one_of([(0.03, 0.2), (0.7, 1)]))
    lean, rim = dice.rng.normal(0, dice.one_of([0, 0.06]), 2), dice.colour((0, 0.5), (0.05, 1)).tolist()
    for row in range(down):
        for column in range(across):
            x, y = start + [column * wide * apart, row * tall * apart]
            corners = np.float32([[x, y], [x + wide, y + lean[0] * wide], [x + wide + lean[1] * tall, y + tall], [x + lean[1] * tall, y + tall]])
            cover = np.zeros((height, width), np.float32)
            cv2.fillConvexPoly(cover, np.int32(corners * 8), 1, cv2.LINE_AA, 3)
            picture = mix(picture, inside, cover * dice.between(0.7, 1))
            cv2.polylines(picture, [np.int32(corners * 8)], True, rim, dice.whole(1, 3), cv2.LINE_AA, 3)
            left, top, right, bottom = (int(value) for value in (x + 4, y + 4, x + wide - 4, y + tall - 4))
            part = picture[max(0, top):max(0, bottom), max(0, left):max(0, right)]
            if min(part.shape[:2]) > 12 and dice.chance(0.3):
                text(dice, part, np.float32([1, 1, 1]) * (0.2 if inside.mean() > 0.5 else 0.8), fill=dice.between(0.3, 1))
    return picture


def photograph(dice, height, width):
    picture = view(dice, height, width)
    return openings(dice, np.ascontiguousarray(picture)) if min(height, width) > 60 and dice.chance(0.3) else picture


def view(dice, height, width):
    """Something like a photograph: ground, sky, and things before them."""
    if PHOTOGRAPHS and dice.chance(0.6):
        whole = dice.one_of(PHOTOGRAPHS)
        share = dice.between(0.4, 1)
        h, w = int(whole.shape[0] * share), int(whole.shape[1] * share)
        top, left = dice.whole(0, whole.shape[0] - h), dice.whole(0, whole.shape[1] - w)
        part = cv2.resize(whole[top:top + h, left:left + w], (width, height), interpolation=cv2.INTER_AREA)
        return part[:, ::-1] if dice.chance(0.5) else part
    top, bottom = dice.colour((0, 0.8), (0.3, 1)), dice.colour((0, 0.9), (0.05, 0.8))
    rows = np.linspace(0, 1, height, dtype=np.float32)[:, None] * np.ones((1, width), np.float32)
    horizon = dice.between(0.2, 0.9) + 0.1 * dice.noise(1, width, 1, width / dice.between(2, 9))
    picture = mix(np.ones((height, width, 3), np.float32) * top, bottom, (rows > horizon).astype(np.float32))
    picture *= (1 + dice.between(0.05, 0.35) * dice.clouds(height, width, dice.between(6, 60)))[..., None]
    for _ in range(dice.whole(0, 5)):
        centre = dice.whole(0, width), dice.whole(0, height)
        axes = dice.whole(3, max(4, width // 3)), dice.whole(3, max(4, height // 3))
        cv2.ellipse(picture, centre, axes, dice.whole(0, 180), 0, 360, dice.colour((0, 0.9), (0.05, 1)).tolist(), -1, cv2.LINE_AA)
    return np.clip(picture, 0, 1)


def text(dice, area, ink, size=None, fill=1.0):
    """Rows of words; so small that a word is a gray dash."""
    height, width = area.shape[:2]
    size = size or dice.between(1.6, 3.6)
    leading = size * dice.between(1.3, 2.2)
    row, density = leading * 0.3, dice.between(0.2, 0.85)
    while row + size < height * fill:
        x, end = 0.0, width * (dice.between(0.2, 0.9) if dice.chance(0.15) else dice.between(0.93, 1))
        while x < end - 2:
            length = min(size * dice.between(1, 6), end - x)
            a, b = int(x), max(int(x) + 1, int(x + length))
            top, bottom = int(row), max(int(row) + 1, int(row + size * 0.75))
            area[top:bottom, a:b] += (ink - area[top:bottom, a:b]) * (density * dice.between(0.7, 1))
            x += length + size * 0.45
        row += leading * (1.7 if dice.chance(0.08) else 1)


def title(dice, area, ink):
    height, width = area.shape[:2]
    words = dice.one_of(["Annual Report", "NOTICE", "Guide", "Invoice 204", "MENU", "Physics", "Travel", "A", "2024", "Atlas of Light"])
    scale = min(height / 30, width / (17 * len(words))) * dice.between(0.6, 1)
    if scale > 0.15:
        cv2.putText(area, words, (2, int(height * 0.5 + 10 * scale)), dice.one_of([0, 2, 3, 4]), scale, ink.tolist(), max(1, int(scale * dice.between(1, 4))), cv2.LINE_AA)


def table(dice, area, ink):
    height, width = area.shape[:2]
    step, shade = dice.between(5, 14), dice.colour((0, 0.5), (0.7, 0.95))
    columns = sorted(dice.between(0.1, 0.9) for _ in range(dice.whole(1, 5)))
    striped, lined = dice.chance(0.5), dice.chance(0.6)
    for number, row in enumerate(np.arange(0, height - step, step)):
        rows = slice(int(row), int(row + step))
        if number == 0 or (striped and number % 2):
            area[rows] = shade
        for start in [0.0] + columns:
            x = int(start * width) + 2
            text(dice, area[rows, x:x + max(4, int(width * dice.between(0.05, 0.15)))], ink, step * 0.45)
        if lined:
            cv2.line(area, (0, int(row)), (width, int(row)), (ink * 0.5 + 0.4).tolist(), 1)
    if lined:
        for start in [0.0] + columns + [1.0]:
            cv2.line(area, (int(start * (width - 1)), 0), (int(start * (width - 1)), height), (ink * 0.5 + 0.4).tolist(), 1)


def form(dice, area, ink):
    """Boxes to fill in, on a coloured ground or with coloured lines."""
    height, width = area.shape[:2]
    line, inside = dice.colour((0.2, 1), (0.3, 0.9)), area[0, 0].copy()
    if dice.chance(0.5):
        area[:] = dice.colour((0.1, 0.5), (0.7, 1))
    top = dice.between(0, 8)
    while top < height - 8:
        tall, left, gap = dice.between(8, 60), 0.0, dice.between(0, 6)
        while left < width - 8:
            wide = dice.between(15, 160)
            corner, other = (int(left), int(top)), (int(min(left + wide, width - 1)), int(min(top + tall, height - 1)))
            cv2.rectangle(area, corner, other, inside.tolist(), -1)
            cv2.rectangle(area, corner, other, line.tolist(), dice.whole(1, 2))
            if dice.chance(0.7):
                text(dice, area[corner[1] + 2:other[1] - 1, corner[0] + 2:other[0] - 2], ink, fill=dice.between(0.2, 1))
            left += wide + gap
        top += tall + gap


def chart(dice, area):
    """Maps, plans and diagrams: coloured regions, lines across them, and names."""
    height, width = area.shape[:2]
    land = dice.clouds(height, width, dice.between(10, 70))
    area[:] = dice.colour((0, 0.5), (0.6, 1))
    for level in sorted(dice.between(-1.2, 1.5) for _ in range(dice.whole(1, 5))):
        area[land > level] = dice.colour((0, 0.6), (0.5, 1))
    for _ in range(dice.whole(2, 14)):
        line = np.cumsum(dice.rng.normal(0, dice.between(3, 15), (dice.whole(3, 25), 2)), 0) + dice.rng.uniform(0, 1, 2) * [width, height]
        cv2.polylines(area, [np.int32(line * 8)], False, dice.colour((0, 1), (0, 0.9)).tolist(), dice.whole(1, 2), cv2.LINE_AA, 3)
    for _ in range(dice.whole(3, 25)):
        x, y = dice.whole(0, max(0, width - 20)), dice.whole(0, max(0, height - 3))
        area[y:y + 2, x:x + dice.whole(4, 20)] *= 0.4


def plan(dice, area, ink):
    """Rooms, or parts of a machine: lines, hardly any words."""
    height, width = area.shape[:2]
    boxes = [(2, 2, width - 3, height - 3)]
    for _ in range(dice.whole(3, 40)):
        x, y, right, bottom = boxes.pop(dice.whole(0, len(boxes) - 1))
        share = dice.between(0.25, 0.75)
        if right - x > bottom - y:
            cut = int(x + (right - x) * share)
            boxes += [(x, y, cut, bottom), (cut, y, right, bottom)]
        else:
            cut = int(y + (bottom - y) * share)
            boxes += [(x, y, right, cut), (x, cut, right, bottom)]
    colour, left_out = (area[0, 0] + (ink - area[0, 0]) * dice.between(0.3, 1)).tolist(), dice.between(0, 0.5)
    for x, y, right, bottom in boxes:
        if dice.chance(left_out):
            continue
        if dice.chance(0.8):
            cv2.rectangle(area, (x, y), (right, bottom), colour, 1, cv2.LINE_AA)
        else:
            cv2.circle(area, ((x + right) // 2, (y + bottom) // 2), max(2, min(right - x, bottom - y) // 2), colour, 1, cv2.LINE_AA)


def sparse(dice, area, ink):
    """A few things on a large plain ground."""
    height, width = area.shape[:2]
    if min(height, width) < 8:
        return
    for _ in range(dice.whole(1, 4)):
        tall, wide = dice.whole(10, max(11, height // 3)), dice.whole(20, max(21, int(width * 0.8)))
        top, left = dice.whole(0, max(0, height - tall)), dice.whole(0, max(0, width - wide))
        part = area[top:top + tall, left:left + wide]
        if dice.chance(0.55):
            title(dice, part, dice.one_of([ink, dice.colour((0.3, 1), (0.4, 1))]))
        elif dice.chance(0.5):
            part[:] = photograph(dice, *part.shape[:2])
        else:
            part[:] = dice.colour((0, 1), (0.02, 1))
            text(dice, part[3:-3, 3:-3], 1 - part[0, 0])


def letter(dice, area, ink):
    """Letters and invoices: a company's name, perhaps on bands up to the edges, and much white."""
    height, width = area.shape[:2]
    colour, top = dice.colour((0, 1), (0.1, 0.9)), int(height * dice.between(0.05, 0.17))
    if dice.chance(0.75):
        area[:top] = colour
        if dice.chance(0.3):
            area[:top, int(width * dice.between(0.4, 0.9)):] = dice.colour((0, 1), (0.1, 1))
        if dice.chance(0.4):
            area[-int(height * dice.between(0.03, 0.1)):] = dice.one_of([colour, dice.colour((0, 0.3), (0.05, 0.4))])
        if dice.chance(0.8):
            title(dice, area[:top, int(width * dice.between(0.03, 0.4)):], np.float32([1, 1, 1]))
    else:
        title(dice, area[:top, int(width * dice.between(0.05, 0.6)):], dice.one_of([ink, colour]))
    edge = int(width * dice.between(0.05, 0.13))
    row = top + int(height * dice.between(0.02, 0.08))
    for share in dice.one_of([(0.1, 0.4), (0.1, 0.2, 0.05), (0.6,), (0.05, 0.1)]):
        tall, wide = int(height * share), int((width - 2 * edge) * dice.one_of([1, 1, 0.4]))
        part = area[row:min(row + tall, int(height * 0.9)), edge:edge + wide]
        if part.shape[0] > 8:
            dice.one_of([text, text, table])(dice, part, ink)
        row += tall + int(height * dice.between(0.02, 0.08))


def front(dice, area, ink):
    """Covers of books, records and folders: a picture or a label somewhere in the middle, and names."""
    height, width = area.shape[:2]
    tall, wide = int(height * dice.between(0.2, 0.75)), int(width * dice.between(0.3, 0.95))
    top, left = int((height - tall) * dice.between(0.1, 0.9)), int((width - wide) * dice.one_of([0.5, dice.between(0, 1)]))
    part = area[top:top + tall, left:left + wide]
    if dice.chance(0.6):
        part[:] = photograph(dice, tall, wide)
    else:
        part[:] = dice.one_of([paper(dice), dice.colour((0, 1), (0.05, 1))])
        dice.one_of([title, text, sparse])(dice, part[3:-3, 3:-3], np.float32([1, 1, 1]) * (0.1 if part.mean() > 0.5 else 0.9))
    if dice.chance(0.4):
        cv2.rectangle(area, (left, top), (left + wide - 1, top + tall - 1), dice.colour((0, 1), (0, 1)).tolist(), dice.whole(1, 3))
    for room in (area[2:top - 2], area[top + tall + 2:-2]):
        if room.shape[0] > 10 and dice.chance(0.7):
            title(dice, room, ink)


def code(dice, area):
    height, width = area.shape[:2]
    if dice.chance(0.5):
        side = min(height, width)
        bits = dice.rng.integers(0, 2, (21, 21)).astype(np.float32)
        for y, x in ((0, 0), (0, 14), (14, 0)):
            bits[y:y + 7, x:x + 7] = 0
            bits[y + 1:y + 6, x + 1:x + 6] = 1
            bits[y + 2:y + 5, x + 2:x + 5] = 0
        area[:side, :side] = cv2.resize(bits, (side, side), interpolation=cv2.INTER_AREA)[..., None]
    else:
        area[:] = cv2.resize(dice.rng.integers(0, 2, (1, 60)).astype(np.float32), (width, height), interpolation=cv2.INTER_AREA)[..., None]


def fill(dice, area, ink, depth=0):
    """Fills a part of a page, or cuts it in two and fills both."""
    height, width = area.shape[:2]
    if min(height, width) < 8:
        return
    if depth < 4 and max(height, width) > 60 and dice.chance(0.8 if depth < 2 else 0.45):
        share, gap = dice.between(0.12, 0.88), dice.whole(2, 8)
        if height * dice.between(0.6, 1.7) > width:
            cut = int(height * share)
            fill(dice, area[:cut - gap // 2], ink, depth + 1), fill(dice, area[cut + gap // 2:], ink, depth + 1)
        else:
            cut = int(width * share)
            fill(dice, area[:, :cut - gap // 2], ink, depth + 1), fill(dice, area[:, cut + gap // 2:], ink, depth + 1)
        return
    kind = dice.rng.random()
    if kind < 0.42:
        text(dice, area, ink, fill=dice.between(0.4, 1))
    elif kind < 0.51:
        area[:] = photograph(dice, height, width)
    elif kind < 0.54:
        chart(dice, area)
    elif kind < 0.62:
        table(dice, area, ink)
    elif kind < 0.70:
        form(dice, area, ink)
    elif kind < 0.78:
        title(dice, area, ink)
    elif kind < 0.84:
        area[:] = dice.colour((0, 1), (0.1, 1))
        if dice.chance(0.6):
            text(dice, area[3:-3, 4:-4], np.float32([1, 1, 1]) * dice.one_of([0.05, 1]))
    elif kind < 0.88 and min(height, width) > 14:
        side = int(min(height, width) * dice.between(0.4, 0.9))
        code(dice, area[2:2 + side, 2:2 + side])
    elif kind < 0.92:
        points = dice.rng.uniform(0, 1, (dice.whole(3, 20), 2)) * [width, height]
        cv2.polylines(area, [np.int32(points)], dice.chance(0.3), dice.colour((0, 1), (0, 0.7)).tolist(), 1, cv2.LINE_AA)


def shape(dice, height, width, rounding=0):
    """What of a box is covered by a sheet with such corners."""
    cover = np.ones((height, width), np.float32)
    if rounding:
        radius = int(rounding * max(height, width))
        cover[:] = 0
        cv2.rectangle(cover, (radius, 0), (width - radius, height), 1, -1)
        cv2.rectangle(cover, (0, radius), (width, height - radius), 1, -1)
        for x in (radius, width - radius - 1):
            for y in (radius, height - radius - 1):
                cv2.circle(cover, (x, y), radius, 1, -1)
    elif dice.chance(0.06):  # a corner is folded or torn off
        size = dice.whole(6, 50)
        cv2.fillConvexPoly(cover, np.int32([[0, 0], [size, 0], [0, dice.whole(6, 50)]]), 0)
    return cover


def frame(dice, page, at):
    """Prints a frame that far from the edge; returns where the inside begins."""
    height, width = page.shape[:2]
    colour, deep = dice.colour((0, 1), (0, 0.8)), dice.whole(1, 4) if dice.chance(0.6) else dice.whole(4, max(5, min(height, width) // 14))
    ring = np.zeros((height, width), bool)
    ring[at:height - at, at:width - at] = True
    ring[at + deep:height - at - deep, at + deep:width - at - deep] = False
    if dice.chance(0.3):  # of ornaments
        step, second = dice.whole(2, 9), dice.colour((0, 1), (0, 1))
        along = np.add.outer(np.arange(height) // step, np.arange(width) // step) % 2 == 0
        page[ring & ~along] = second if dice.chance(0.5) else page[0, 0]
        ring &= along
    page[ring] = colour
    at += deep
    if dice.chance(0.3):  # and a line inside
        at += dice.whole(1, 6)
        cv2.rectangle(page, (at, at), (width - 1 - at, height - 1 - at), colour.tolist(), 1)
        at += 1
    if dice.chance(0.3):
        page[at:height - at, at:width - at] = dice.colour((0, 0.4), (0.6, 1))
    return at + dice.whole(2, 8)


def sheet(dice, like=None, is_small=False):
    """A printed sheet, seen from above, and its shape."""
    if is_small:
        sides = dice.one_of([(1, 1.414), (1, 1.586), (1, 1.586), (1, 1), (1, 1), (1, dice.between(1, 5)), (1, dice.between(1.8, 4))])
    else:
        sides = dice.one_of([(1, 1.414)] * 6 + [(1, 1.294)] * 2 + [(1, 1.586)] * 2 + [(1, 1), (1, 1.25), (1, 1.5), (1, dice.between(1, 5))])
    long_side = dice.whole(110, 200) if is_small else dice.whole(230, 380)
    height, width = long_side, int(long_side / sides[1])
    if dice.chance(0.4):
        height, width = width, height
    ground, kind = paper(dice), dice.rng.random()
    ink = np.float32([1, 1, 1]) * dice.between(0, 0.35)
    if kind < 0.17:  # covers, dark pages, blueprints
        ground = dice.colour((0, 1), (0.03, 0.6))
        ink = np.float32([1, 1, 1]) * dice.between(0.75, 1)
    if like is not None:
        ground = np.clip(like * dice.between(*dice.one_of([(0.85, 1.2), (0.95, 1.07)])), 0.02, 1)
        ink = np.float32([1, 1, 1]) * (dice.between(0, 0.3) if ground.mean() > 0.4 else dice.between(0.7, 1))
    page = np.ones((height, width, 3), np.float32) * ground
    if kind > 0.92:
        page = np.ascontiguousarray(photograph(dice, height, width))
        border = dice.whole(0, 14) if dice.chance(0.5) else 0
        if border:
            cv2.rectangle(page, (0, 0), (width - 1, height - 1), (0.97, 0.97, 0.97), 2 * border)
        if dice.chance(0.4):
            title(dice, page[height // 8:height // 3, 8:-8], np.float32([1, 1, 1]))
        return page, shape(dice, height, width)
    margin = int(min(height, width) * (dice.between(0.03, 0.13) if dice.chance(0.8) else 0))
    if min(height, width) > 60 and dice.chance(0.25):
        margin = frame(dice, page, max(2, int(margin * dice.between(0.3, 1))))
    if 0.17 < kind < 0.24 and width != height:  # open passports and folded cards
        half = page[:height // 2] if height > width else page[:, :width // 2]
        half *= dice.between(0.85, 1.15)
    inside = page[margin:height - margin, margin:width - margin]
    if dice.chance(0.15):
        letter(dice, page, ink)
    elif kind < 0.1:
        dice.one_of([plan, sparse, front])(dice, inside, ink)
    elif kind < 0.17 and min(inside.shape[:2]) > 40 and dice.chance(0.6):
        front(dice, inside, ink)
    elif 0.24 < kind < 0.35:  # the whole sheet is one form, map or calendar
        dice.one_of([form, form, table, plan, sparse, lambda dice, area, ink: chart(dice, area)])(dice, inside, ink)
    elif 0.35 < kind < 0.47 and min(inside.shape[:2]) > 80:  # text around a picture or two
        text(dice, inside, ink, dice.between(1.6, 9))
        for _ in range(dice.whole(1, 2)):
            tall, wide = (dice.whole(30, side * 2 // 3) for side in inside.shape[:2])
            top, left = dice.whole(0, inside.shape[0] - tall), dice.whole(0, inside.shape[1] - wide)
            inside[top:top + tall, left:left + wide] = ground
            part = inside[top + 3:top + tall - 3, left + 3:left + wide - 3]
            if dice.chance(0.7):
                part[:] = photograph(dice, *part.shape[:2])
            else:
                cv2.circle(part, (part.shape[1] // 2, part.shape[0] // 2), min(part.shape[:2]) // 2, dice.colour((0, 1), (0.05, 0.8)).tolist(), -1, cv2.LINE_AA)
    else:
        fill(dice, inside, ink)
    if dice.chance(0.3):  # a band up to the edge
        deep = max(1, int(dice.between(0.03, 0.25) * height))
        band = page[:deep] if dice.chance(0.6) else page[-deep:]
        band[:] = photograph(dice, *band.shape[:2]) if dice.chance(0.25) else dice.colour((0, 1), (0.1, 0.95))
        if dice.chance(0.6):
            title(dice, band, np.float32([1, 1, 1]))
    if dice.chance(0.12):  # half of it, or more, is a picture or another colour
        cut = int(dice.between(0.2, 0.8) * height)
        part = dice.one_of([page[:cut], page[cut:]]) if dice.chance(0.7) else page[:, :int(dice.between(0.2, 0.8) * width)]
        part[:] = photograph(dice, *part.shape[:2]) if dice.chance(0.7) else dice.colour((0, 1), (0.1, 1))
    if dice.chance(0.12):
        side = page[:, :int(dice.between(0.03, 0.3) * width)]
        side[:] = dice.colour((0, 1), (0.1, 0.95))
    if dice.chance(0.04):  # marks for a reading machine along an edge
        step, deep = dice.whole(5, 14), dice.whole(3, 8)
        for at in range(4, width - 4, step):
            page[-deep:, at:at + step // 2] = dice.between(0, 0.2)
    if dice.chance(0.1):  # folds
        at = int(height * dice.one_of([0.33, 0.5, 0.66]))
        page[at:] *= dice.between(0.88, 1.08)
    is_card = max(sides) == 1.586 and dice.chance(0.7)
    return np.clip(page, 0, 1), shape(dice, height, width, 0.06 if is_card else 0)


def receipt(dice):
    """Tickets and till receipts: narrow and pale, with words on the left and sums on the right."""
    height = dice.whole(150, 340)
    width = int(height / dice.between(1.8, 4.5))
    tint = dice.colour((0.1, 0.4), (0.75, 1)) if dice.chance(0.25) else 1 - dice.between(0, 0.1) * np.float32([1, 0.4, 0])
    page = np.ones((height, width, 3), np.float32) * dice.between(0.8, 1) * tint
    ink, edge = np.float32([1, 1, 1]) * dice.between(0.1, 0.5), max(2, int(width * dice.between(0.03, 0.12)))
    top, end = dice.whole(4, max(5, height // 6)), height - dice.whole(3, max(4, height // 4))
    inside = page[top:end, edge:width - edge]
    if dice.chance(0.6):
        title(dice, page[2:2 + top], ink)
    size, sums = dice.between(1.6, 4), int(inside.shape[1] * dice.between(0.65, 0.85))
    text(dice, inside[:, :int(sums * dice.between(0.4, 0.95))], ink, size)
    if dice.chance(0.8):
        text(dice, inside[:, sums:], ink, size)
    if dice.chance(0.2):
        rule(dice, inside)
    if dice.chance(0.3):
        deep = min(dice.whole(8, 20), height // 5)
        code(dice, page[end - deep:end, edge:width - edge])
    return np.clip(page, 0, 1), shape(dice, height, width)


def emblem(dice, area, colour):
    """The sign of a company or a club."""
    height, width = area.shape[:2]
    middle, radius = (width // 2, height // 2), max(3, min(height, width) // 2 - 1)
    colour, other = colour.tolist(), dice.colour((0, 1), (0.05, 1)).tolist()
    around = lambda sides, size, turn: np.int32([[middle[0] + size * math.sin(turn + 2 * math.pi * i / sides), middle[1] - size * math.cos(turn + 2 * math.pi * i / sides)] for i in range(sides)])
    kind = dice.whole(0, 4)
    if kind == 0:
        cv2.circle(area, middle, radius, colour, dice.one_of([-1, 1, 2, max(1, radius // 4)]), cv2.LINE_AA)
        cv2.circle(area, middle, int(radius * dice.between(0.3, 0.8)), other, dice.one_of([-1, 1, 2]), cv2.LINE_AA)
    elif kind == 1:
        cv2.fillPoly(area, [around(dice.whole(3, 8), radius, dice.one_of([0, math.pi / 4]))], colour, cv2.LINE_AA)
        cv2.fillPoly(area, [around(dice.whole(3, 8), radius * dice.between(0.3, 0.7), 0)], other, cv2.LINE_AA)
    elif kind == 2:
        for bar in range(dice.whole(2, 5)):
            at = int(width * bar / 5)
            area[int(height * dice.between(0, 0.6)):, at:at + max(2, width // 7)] = colour
    elif kind == 3:
        area[:] = colour
        title(dice, area[2:-2, 2:-2], np.float32(other))
    else:
        title(dice, area, np.float32(colour))


def bare_cover(dice, height, width):
    """A book, folder or notebook with a single thing on its front, and hardly a word."""
    value = dice.one_of([(0.03, 0.2), (0.03, 0.2), (0.1, 0.5), (0.5, 0.95)])
    page = np.ones((height, width, 3), np.float32) * dice.colour((0, dice.one_of([0.1, 0.8])), value)
    page *= (1 + dice.between(0, 0.12) * dice.clouds(height, width, dice.between(1.5, 60)))[..., None]
    if dice.chance(0.3):  # the spine
        page[:, :int(width * dice.between(0.03, 0.2))] *= dice.between(0.5, 1.5)
    if dice.chance(0.2):
        frame(dice, page, dice.whole(4, 30))
    light = np.float32([1, 1, 1]) * dice.between(0.7, 1) * (1 - dice.between(0, 0.6) * np.float32([1, 0.3, 0]))
    tall, wide = int(height * dice.between(0.06, 0.5)), int(width * dice.between(0.1, 0.75))
    if dice.chance(0.5):
        tall = wide = min(tall, wide)
    top = int((height - tall) * dice.one_of([0.5, dice.between(0.05, 0.95)]))
    left = int((width - wide) * dice.one_of([0.5, 0.5, dice.between(0.05, 0.95)]))
    part, kind = page[top:top + tall, left:left + wide], dice.rng.random()
    if kind < 0.5:
        emblem(dice, part, light if page.mean() < 0.5 else dice.colour((0, 1), (0.03, 0.6)))
    elif kind < 0.9:
        part[:] = photograph(dice, tall, wide)
    else:  # a label, perhaps written on
        part[:] = paper(dice)
        if dice.chance(0.7):
            text(dice, part[3:-3, 4:-4], np.float32([0.2, 0.2, 0.2]), dice.between(2, 6), dice.between(0.2, 1))
    if dice.chance(0.3):
        at = dice.one_of([0.04, 0.86])
        title(dice, page[int(at * height):int((at + 0.1) * height), width // 10:], light if page.mean() < 0.5 else light * 0.2)
    return np.clip(page, 0, 1)


def framed_page(dice, height, width):
    """Certificates, menus and title pages: a frame, blank paper outside, and little within."""
    page = np.ones((height, width, 3), np.float32) * paper(dice)
    at = frame(dice, page, int(min(height, width) * dice.between(0.03, 0.16)))
    inside, ink = page[at:height - at, at:width - at], dice.one_of([np.float32([0.15, 0.15, 0.15]), dice.colour((0.3, 1), (0.1, 0.7))])
    if min(inside.shape[:2]) < 30:
        return page
    if dice.chance(0.2):
        inside[:] = photograph(dice, *inside.shape[:2])
    else:
        dice.one_of([sparse, text, front, lambda dice, area, ink: fill(dice, area, ink)])(dice, inside, ink)
    return np.clip(page, 0, 1)


def illustrated_page(dice, height, width):
    """One large picture on blank paper, and what it is called beside it: in magazines and manuals."""
    page = np.ones((height, width, 3), np.float32) * paper(dice)
    top, left, bottom, right = (int(min(height, width) * dice.between(0.02, 0.16)) for _ in range(4))
    room = dice.whole(8, max(9, min(height, width) // 6))
    inside = page[top + room:height - bottom, left:width - right]
    if dice.chance(0.75):
        inside[:] = photograph(dice, *inside.shape[:2])
    else:
        inside[:] = dice.colour((0, 1), (0.05, 0.95))
        dice.one_of([title, text])(dice, inside[4:-4, 5:-5], 1 - inside[0, 0])
    beside = page[top + 1:top + room - 2, left + dice.whole(0, width // 3):]
    ink = np.float32([1, 1, 1]) * dice.between(0, 0.35)
    if dice.chance(0.5):
        text(dice, beside, ink, dice.between(2, max(2.1, room * 0.6)), dice.between(0.3, 1))
    else:
        title(dice, beside, ink)
    return np.rot90(np.clip(page, 0, 1), dice.one_of([0, 2]))


def rule(dice, page):
    """The lines, squares or dots of exercise books."""
    apart, faint = dice.between(4.5, 13), dice.between(0.05, 0.4)
    down, across = ((np.arange(length) % apart < 1).astype(np.float32) for length in page.shape[:2])
    ruled = dice.one_of([lambda a, b: a + 0 * b, np.maximum, np.multiply])(down[:, None], across[None])
    page[:] = mix(page, dice.colour((0, 0.8), (0.2, 0.8)), ruled * faint)


def pasted_page(dice, height, width):
    """Photographs, notes and labels glued onto a page of an album or exercise book, and written words."""
    page = np.ones((height, width, 3), np.float32) * (paper(dice) if dice.chance(0.8) else dice.colour((0, 0.6), (0.05, 0.7)))
    is_ruled = dice.chance(0.6)
    if is_ruled:
        rule(dice, page)
    ink = dice.colour((0, 0.9), (0.05, 0.35) if page.mean() > 0.5 else (0.7, 1))
    for _ in range(dice.one_of([0, 1, 2, 3] if is_ruled else [2, 3, 4])):  # else it would look like a desk
        top, left = dice.whole(4, height - 40), dice.whole(4, width // 2)
        text(dice, page[top:top + dice.whole(12, 60), left:left + dice.whole(40, width)], ink, dice.between(3, 8))
    for _ in range(dice.one_of([1, 1, 1, 2, 3])):
        tall, wide = (int(length * dice.between(0.15, 0.75)) for length in (height, width))
        glued = photograph(dice, tall, wide) if dice.chance(0.7) else np.ones((tall, wide, 3), np.float32) * dice.colour((0, 0.8), (0.2, 1))
        rim = dice.one_of([0, 0, dice.whole(2, 7)])
        glued = cv2.copyMakeBorder(np.clip(glued, 0, 1), rim, rim, rim, rim, cv2.BORDER_CONSTANT, value=(0.95, 0.97, 0.97))
        centre = dice.between(wide * 0.4, width - wide * 0.4), dice.between(tall * 0.4, height - tall * 0.4)
        matrix = cv2.getRotationMatrix2D((wide / 2 + rim, tall / 2 + rim), dice.rng.normal() * dice.one_of([0, 1, 4]), 1)
        matrix[:, 2] += np.float32(centre) - (wide / 2 + rim, tall / 2 + rim)
        cover = cv2.warpAffine(np.ones(glued.shape[:2], np.float32), matrix, (width, height))
        page *= (1 - dice.between(0, 0.3) * cv2.GaussianBlur(cover, (0, 0), dice.between(0.6, 2)))[..., None]
        page = page * (1 - cover)[..., None] + cv2.warpAffine(glued, matrix, (width, height), borderMode=cv2.BORDER_REPLICATE) * cover[..., None]
    return np.clip(page, 0, 1)


def easily_lost(dice):
    """A page that is easily taken for a desk when it fills the photograph."""
    long_side, ratio = dice.whole(230, 380), dice.one_of([1.414, 1.414, 1.294, 1.333, 1.5])
    height, width = (long_side, int(long_side / ratio))[::dice.one_of([1, -1])]
    kind = dice.rng.random()
    if kind < 0.25:
        page = bare_cover(dice, height, width)
    elif kind < 0.45:
        page = framed_page(dice, height, width)
    elif kind < 0.6:
        page = illustrated_page(dice, height, width)
    elif kind < 0.85:
        page = pasted_page(dice, height, width)
    else:
        page = np.clip(photograph(dice, height, width), 0, 1)
    return np.ascontiguousarray(page), shape(dice, height, width)


def book(dice):
    """An open book: two pages that bend towards where they meet, and are darker there."""
    left = sheet(dice)[0]
    if dice.chance(0.6):
        right = sheet(dice)[0]
    else:
        right = left[:, ::-1]
    shape_of = dice.whole(150, 200), dice.whole(220, 290)
    pages = [cv2.resize(page, shape_of, interpolation=cv2.INTER_AREA) for page in (left, right)]
    spread = np.hstack(pages)
    away = np.abs(np.arange(spread.shape[1]) - shape_of[0]) / shape_of[0]
    spread *= (1 - dice.between(0.1, 0.7) * np.exp(-away / dice.between(0.02, 0.12)))[None, :, None].astype(np.float32)
    spread *= (1 - dice.between(0, 0.25) * np.exp(-((away - 0.35) / 0.25) ** 2))[None, :, None].astype(np.float32)
    bend = dice.between(0, 0.06) * np.exp(-away / dice.between(0.05, 0.4)) * dice.one_of([-1, 1, 1])
    room = int(np.abs(bend).max() * shape_of[1]) + 1
    spread = cv2.copyMakeBorder(spread, room, room, 0, 0, cv2.BORDER_REPLICATE)
    x, y = np.meshgrid(np.arange(spread.shape[1], dtype=np.float32), np.arange(spread.shape[0], dtype=np.float32))
    y += np.float32(bend * shape_of[1])
    cover = ((y >= room) & (y < room + shape_of[1])).astype(np.float32)
    return np.clip(cv2.remap(spread, x, y, cv2.INTER_LINEAR, borderMode=cv2.BORDER_REPLICATE), 0, 1), cover


# What lies below


def motifs(dice, ground, size):
    """Flowers, leaves or dots on a cloth."""
    height, width = ground.shape[:2]
    tile = ground[:size, :size].copy()
    for _ in range(dice.whole(1, 5)):
        at, colour = dice.rng.uniform(0.2, 0.8, 2) * size, dice.colour((0, 1), (0.05, 1)).tolist()
        petals, long = dice.whole(1, 7), dice.between(0.06, 0.2) * size
        for petal in range(petals):
            angle = 2 * math.pi * petal / petals
            centre = at + np.float32([math.cos(angle), math.sin(angle)]) * long * (petals > 1)
            axes = max(1, int(long)), max(1, int(long * dice.between(0.4, 0.8)))
            cv2.ellipse(tile, tuple(np.int32(centre)), axes, math.degrees(angle), 0, 360, colour, -1, cv2.LINE_AA)
    across = np.hstack([tile, np.roll(tile, size // 2, 0) if dice.chance(0.5) else tile])
    cloth = np.tile(across, (height // size + 2, width // (2 * size) + 2, 1))
    turn = cv2.getRotationMatrix2D((width / 2, height / 2), dice.between(0, 360), 1)
    return cv2.warpAffine(np.float32(cloth), turn, (width, height), borderMode=cv2.BORDER_REFLECT)


def corner_marks(dice, mat):
    """Where sheets of usual sizes belong, as angles or whole frames."""
    height, width = mat.shape[:2]
    colour = dice.colour((0, 0.5), (0.5, 1)).tolist()
    for _ in range(dice.whole(0, 3)):
        top, left = int(height * dice.between(0.02, 0.3)), int(width * dice.between(0.02, 0.3))
        arm = dice.whole(6, 30) if dice.chance(0.7) else width
        for y, down in ((top, 1), (height - 1 - top, -1)):
            for x, right in ((left, 1), (width - 1 - left, -1)):
                cv2.line(mat, (x, y), (x + right * min(arm, width // 2 - left), y), colour, 1, cv2.LINE_AA)
                cv2.line(mat, (x, y), (x, y + down * min(arm, height // 2 - top)), colour, 1, cv2.LINE_AA)


def cutting_mat(dice, height, width):
    """A grid within a frame, every few lines stronger, and perhaps lines across."""
    mat = np.ones((height, width, 3), np.float32) * dice.one_of([dice.colour((0.3, 0.8), (0.15, 0.6)), np.float32([0.3, 0.42, 0.1]), np.float32([0.08, 0.08, 0.08])])
    line = mat[0, 0] + (dice.colour((0, 0.3), (0.8, 1)) - mat[0, 0]) * dice.between(0.3, 0.9)
    rim, step, strong = dice.whole(3, 14), dice.between(3, 14), dice.whole(4, 10)
    inside = mat[rim:height - rim, rim:width - rim]
    for number, at in enumerate(np.arange(0, max(inside.shape[:2]), step)):
        share = 0.7 if number % strong == 0 else 0.25
        for part in (inside[int(at):int(at) + 1], inside[:, int(at):int(at) + 1]):
            part += (line - part) * share
    for _ in range(dice.whole(0, 4)):
        angle = dice.one_of([math.pi / 6, math.pi / 4, math.pi / 3])
        cv2.line(inside, (0, inside.shape[0]), (int(999 * math.cos(angle)), int(inside.shape[0] - 999 * math.sin(angle))), line.tolist(), 1, cv2.LINE_AA)
    cv2.rectangle(mat, (rim, rim), (width - rim - 1, height - rim - 1), line.tolist(), 1)
    return mat


def newspaper(dice, height, width):
    """Columns of small print below headlines, and pictures among them."""
    page = np.ones((height, width, 3), np.float32) * paper(dice) * dice.between(0.8, 1)
    columns, ink = dice.whole(3, 7), np.float32([1, 1, 1]) * dice.between(0.05, 0.35)
    size, wide = dice.between(1.6, 3), width // columns
    for column in range(columns):
        top = dice.whole(0, 30)
        while top < height - 10:
            tall, area = dice.whole(15, 130), page[top:, column * wide + 2:(column + 1) * wide - 2]
            kind = dice.rng.random()
            if kind < 0.65:
                text(dice, area[:tall], ink, size)
            elif kind < 0.85:
                title(dice, area[:tall // 2], ink)
                tall //= 2
            else:
                area[:tall] = photograph(dice, *area[:tall].shape[:2])
            top += tall + 4
    turn = cv2.getRotationMatrix2D((width / 2, height / 2), dice.between(0, 360), dice.between(0.8, 1.6))
    return cv2.warpAffine(page, turn, (width, height), borderMode=cv2.BORDER_REFLECT)


def textured(dice, height, width):
    """A photographed ground, near or far, lighter or darker, in any colour."""
    tile = dice.one_of(TEXTURES)
    below = np.tile(tile, (3, 3, 1))
    turn = cv2.getRotationMatrix2D((1.5 * tile.shape[1], 1.5 * tile.shape[0]), dice.one_of([0, 90, dice.between(0, 360)]), dice.between(0.45, 1.3))
    turn[:, 2] += np.float32([width, height]) / 2 - 1.5 * np.float32(tile.shape[1::-1])
    ground = cv2.warpAffine(below, turn, (width, height), flags=cv2.INTER_AREA, borderMode=cv2.BORDER_REFLECT)
    if dice.chance(0.4):
        ground = ground.mean(2, keepdims=True) * (0.4 + dice.colour((0, 0.6), (0.6, 1)))
    return np.clip(ground, 0.01, 1) ** dice.between(0.5, 1.6)


def desk(dice, height=HEIGHT, width=WIDTH):
    ones = np.ones((height, width, 3), np.float32)
    if TEXTURES and dice.chance(0.2):
        return textured(dice, height, width)
    if dice.chance(0.25):  # white or pale: laminate, stone, tiles
        pale = ones * dice.colour((0, 0.1), dice.one_of([(0.75, 1), (0.45, 0.9)]))
        pale *= (1 + dice.between(0, 0.04) * dice.clouds(height, width, dice.between(10, 90)))[..., None]
        if dice.chance(0.4):
            step, joint = dice.between(25, 130), pale.mean() * dice.between(0.2, 0.9)
            for at in np.arange(dice.between(0, step), width, step):
                cv2.line(pale, (int(at), 0), (int(at + dice.between(-2, 2)), height), (joint,) * 3, dice.one_of([1, 1, 2]), cv2.LINE_AA)
            for at in np.arange(dice.between(0, step), height, step):
                cv2.line(pale, (0, int(at)), (width, int(at + dice.between(-2, 2))), (joint,) * 3, dice.one_of([1, 1, 2]), cv2.LINE_AA)
        return pale
    base, other = dice.colour((0, 0.7), (0.05, 0.95)), dice.colour((0, 0.7), (0.05, 0.95))
    y, x = np.mgrid[0:height, 0:width].astype(np.float32)
    angle = dice.between(0, math.pi) if dice.chance(0.5) else dice.one_of([0, math.pi / 2]) + dice.between(-0.1, 0.1)
    u, v = x * math.cos(angle) + y * math.sin(angle), y * math.cos(angle) - x * math.sin(angle)
    kind = dice.rng.random()
    if kind < 0.34:  # painted, felt, leather, rubber
        value = dice.one_of([(0.03, 0.25), (0.2, 0.7), (0.7, 0.97)])
        plain = ones * dice.colour((0, dice.one_of([0.12, 0.6])), value)
        return plain * (1 + dice.between(0, 0.05) * dice.clouds(height, width, dice.between(2, 90)))[..., None]
    if kind < 0.54:  # wood
        wood = np.float32([dice.between(0.1, 0.65), 0, 0])
        wood[1] = wood[0] + dice.between(0.03, 0.2)
        wood[2] = wood[1] + dice.between(0.03, 0.25)
        grain = cv2.resize(dice.noise(height * 2, 60, 1.3, 12), (width * 2, height * 2), interpolation=cv2.INTER_LINEAR)
        grain += dice.noise(height * 2, width * 2, dice.between(4, 30), 300) * dice.between(0, 1)
        turn = cv2.getRotationMatrix2D((width, height), math.degrees(angle), 1)
        turn[:, 2] -= width / 2, height / 2
        grain = cv2.warpAffine(grain, turn, (width, height), borderMode=cv2.BORDER_REFLECT)
        board = ones * wood * (1 + dice.between(0.04, 0.35) * grain)[..., None]
        if dice.chance(0.5):
            step = dice.between(40, 160)
            board *= (1 - dice.between(0.1, 0.6) * np.exp(-((v + 999) % step / 0.9) ** 2))[..., None]
            board *= (1 + dice.between(0, 0.12) * np.sin(np.floor((v + 999) / step) * 12.9))[..., None]
        return board
    if kind < 0.63:  # marble, granite
        veins = np.exp(-np.abs(dice.clouds(height, width, dice.between(20, 150))) * dice.between(4, 16))
        spots = dice.clouds(height, width, dice.between(1, 8), 2) > dice.between(0.5, 1.5)
        return mix(ones * base, other, veins if dice.chance(0.6) else spots.astype(np.float32) * dice.between(0.3, 1))
    if kind < 0.66:
        return motifs(dice, ones * base * (1 + 0.03 * dice.noise(height, width, 50))[..., None], dice.whole(16, 70))
    if kind < 0.73:  # striped and checked cloth, tiles, cutting mats
        step, share = dice.between(5, 60), dice.between(0.03, 0.6)
        stripes = ((u + 999) % step < step * share).astype(np.float32)
        crossed = ((v + 999) % step < step * share).astype(np.float32)
        pattern = dice.one_of([stripes, (stripes + crossed) / 2, np.maximum(stripes, crossed)])
        folds = 1 + 0.06 * dice.noise(height, width, 90, 40)
        return mix(ones * base, other, cv2.GaussianBlur(pattern, (0, 0), 0.6) * dice.between(0.2, 1)) * folds[..., None]
    if kind < 0.81:  # a mat on a desk: its rim is in view, marks are printed on it
        below = desk(dice, height, width)
        mat = cutting_mat(dice, height, width) if dice.chance(0.4) else ones * dice.colour((0, 0.6), dice.one_of([(0.03, 0.25), (0.1, 0.6), (0.6, 0.95)]))
        line = dice.colour((0, 0.4), (0.5, 0.95)).tolist()
        for _ in range(dice.whole(0, 4)):
            corner = dice.whole(-50, width // 2), dice.whole(-50, height // 2)
            cv2.rectangle(mat, corner, (corner[0] + dice.whole(60, 300), corner[1] + dice.whole(60, 300)), line, 1, cv2.LINE_AA)
        if dice.chance(0.4):
            step = dice.whole(8, 30)
            mat[::step] = mat[::step] * 0.7 + np.float32(line) * 0.3
            mat[:, ::step] = mat[:, ::step] * 0.7 + np.float32(line) * 0.3
        rim = np.float32([[dice.between(-0.05, 0.12), dice.between(-0.05, 0.12)], [dice.between(0.88, 1.05), dice.between(-0.05, 0.12)],
                          [dice.between(0.88, 1.05), dice.between(0.88, 1.05)], [dice.between(-0.05, 0.12), dice.between(0.88, 1.05)]])
        cover = np.zeros((height, width), np.float32)
        cv2.fillConvexPoly(cover, np.int32(rim * [width, height]), 1, cv2.LINE_AA)
        return mix(below, 0, cover) + mat * cover[..., None]
    if kind < 0.825:
        return newspaper(dice, height, width)
    if kind < 0.84:  # desk pads
        print_below = sheet(dice)[0]
        big = cv2.resize(print_below, (int(width * 1.5), int(height * 1.5)), interpolation=cv2.INTER_LINEAR)
        turn = cv2.getRotationMatrix2D((width * 0.75, height * 0.75), dice.one_of([0, 90, dice.between(0, 360)]), dice.between(1, 1.6))
        turn[:, 2] -= width / 4, height / 4
        return np.clip(cv2.warpAffine(big, turn, (width, height), borderMode=cv2.BORDER_REFLECT), 0, 1)
    if kind < 0.90:  # where two desks meet
        first, second = desk(dice, height, width), desk(dice, height, width)
        return mix(first, 0, (u > dice.between(-100, 400)).astype(np.float32)) + second * (u > 9999)[..., None] if dice.chance(0.1) else \
            np.where((u > dice.between(0.1, 0.9) * u.max())[..., None], first, second)
    return ones * base * (1 + 0.12 * dice.noise(height, width, 1.2) + 0.1 * dice.noise(height, width, 4))[..., None]  # carpet


# How it is seen


def turned(angle):
    c, s = math.cos(angle), math.sin(angle)
    return np.float32([[c, s], [-s, c]])


class Scene:
    def __init__(self, dice):
        self.dice = dice
        self.is_drawn = dice.chance(0.04)  # by a program: without any light
        below = np.ones((HEIGHT, WIDTH, 3), np.float32) * dice.colour((0, dice.one_of([0, 0.8]))) if self.is_drawn else desk(dice)
        self.picture = np.clip(below, 0.01, 1).astype(np.float32)
        self.page = np.zeros((HEIGHT, WIDTH), np.float32)  # the sheet that is meant
        self.unsure = np.zeros((HEIGHT, WIDTH), np.float32)  # what may belong to it
        self.over = np.zeros((HEIGHT, WIDTH), np.float32)  # papers that lie over its edge
        self.sun = dice.between(0, 2 * math.pi)

    def lay(self, cover, colours, height):
        """Puts something on the desk; it throws a shadow as long as it is high."""
        far = height * self.dice.between(0.3, 2)
        move = np.float32([[1, 0, far * math.cos(self.sun)], [0, 1, far * math.sin(self.sun)]])
        shadow = cv2.GaussianBlur(cv2.warpAffine(cover, move, (WIDTH, HEIGHT), borderMode=cv2.BORDER_REPLICATE), (0, 0), 0.5 + height * 0.7)
        if not self.is_drawn:
            self.picture *= (1 - self.dice.between(0.03, 0.6) * shadow)[..., None]
        self.picture = self.picture * (1 - cover)[..., None] + colours * cover[..., None]

    def corners(self, aspect, long_side, centre, angle):
        width, height = (long_side, long_side / aspect) if aspect > 1 else (long_side * aspect, long_side)
        flat = np.float32([[-width, -height], [width, -height], [width, height], [-width, height]]) / 2
        quad = flat @ turned(angle) + np.float32(centre)
        tilt = np.float32([self.dice.between(-1, 1), self.dice.between(-1, 1)]) * self.tilt
        middle = np.float32([WIDTH, HEIGHT]) / 2
        return (quad - middle) / (1 + (quad - middle) @ tilt)[:, None] + middle

    tilt = 0.0

    def put(self, printed, cover, quad, height=None):
        """A sheet of this shape at these corners; returns where it lies."""
        rows, columns = printed.shape[:2]
        around = np.float32([[0, 0], [columns, 0], [columns, rows], [0, rows]]) - 0.5
        matrix = cv2.getPerspectiveTransform(around, np.float32(quad))
        shrink = np.linalg.norm(quad[1] - quad[0]) / columns
        if shrink < 0.7:
            printed = cv2.GaussianBlur(printed, (0, 0), 0.4 / shrink)
        colours = cv2.warpPerspective(printed, matrix, (WIDTH, HEIGHT), flags=cv2.INTER_LINEAR, borderMode=cv2.BORDER_REPLICATE)
        cover = cv2.warpPerspective(cover, matrix, (WIDTH, HEIGHT), flags=cv2.INTER_LINEAR)
        if self.dice.chance(0.25):  # curled and crumpled
            strength = self.dice.between(0.5, 3)
            y, x = np.mgrid[0:HEIGHT, 0:WIDTH].astype(np.float32)
            x += strength * self.dice.noise(HEIGHT, WIDTH, 70)
            y += strength * self.dice.noise(HEIGHT, WIDTH, 70)
            cover, colours = cv2.remap(cover, x, y, cv2.INTER_LINEAR), cv2.remap(colours, x, y, cv2.INTER_LINEAR, borderMode=cv2.BORDER_REPLICATE)
            colours *= (1 + 0.03 * strength * self.dice.noise(HEIGHT, WIDTH, self.dice.between(8, 60)))[..., None]
        self.lay(cover, colours, height if height is not None else self.dice.between(0, self.dice.one_of([0.4, 2.5])))
        return cover

    def put_below(self, quad, is_book):
        """What is larger than the sheet on it: a book's cover and its other leaves, a clipboard, a
        folder, open or not, a mat with marks where a sheet belongs."""
        dice, size = self.dice, (250, 250)
        plain = np.ones((*size, 3), np.float32) * dice.colour((0, 0.9), dice.one_of([(0.03, 0.3), (0.1, 0.95)]))
        plain *= (1 + dice.between(0, 0.15) * dice.clouds(*size, dice.between(2, 60)))[..., None]
        centre = quad.mean(0)
        grown = lambda least, most: centre + (quad - centre) * dice.rng.uniform(least, most, 2) + dice.rng.normal(0, 2, 2)
        if not is_book and dice.chance(0.25):
            folder, at = np.float32(grown(1.02, 1.15)), dice.whole(0, 3)
            folder[[at, (at + 1) % 4]] = 2 * folder[[at, (at + 1) % 4]] - folder[[at - 1, (at + 2) % 4]]  # its other half
            fold = 125 + dice.whole(0, 12) * np.int32([-1, 1])
            (plain if at % 2 == 0 else plain.swapaxes(0, 1))[[*fold, *fold + 1]] *= dice.between(0.4, 1.2)
            self.put(plain, shape(dice, *size, dice.one_of([0, 0.02])), folder, 1)
            return
        if not is_book and dice.chance(0.3):
            self.put(plain, shape(dice, *size, 0.03), np.float32(grown(1.04, 1.3)), 1)
            self.clip = True
            return
        if not is_book and dice.chance(0.6):
            if dice.chance(0.5):
                plain = cutting_mat(dice, *size)
            else:
                corner_marks(dice, plain)
            far = (quad[2] - quad[0]) * dice.rng.uniform(-0.4, 0.4, 2)
            self.put(plain, shape(dice, *size, dice.one_of([0, 0.04])), np.float32(grown(1.5, 3.5) + far))
            return
        self.put(plain, shape(dice, *size), np.float32(grown(1.01, 1.1 if is_book else 1.7)))
        if is_book:
            leaves = np.ones((*size, 3), np.float32) * dice.between(0.6, 0.95) * (1 - 0.25 * dice.rng.random(250))[None, :, None]
            self.unsure = np.maximum(self.unsure, self.put(np.float32(leaves), shape(dice, *size), np.float32(grown(1, 1.05)), 1))

    clip = False

    def put_clip(self, quad):
        """What holds a sheet on its board."""
        dice, at = self.dice, self.dice.one_of([0, 0, 0, 1, 2, 3])
        edge, other = quad[at], quad[(at + 1) % 4]
        middle, along = (edge + other) / 2, other - edge
        inwards = quad.mean(0) - middle
        inwards /= np.linalg.norm(inwards)
        cover, colours = self.stick(middle - along * dice.between(0.1, 0.3) + inwards * dice.between(-8, 8), math.atan2(*along[::-1]),
                                    np.linalg.norm(along) * dice.between(0.2, 0.6), dice.between(10, 36), dice.colour((0, 0.15), (0.1, 0.95)), False)
        colours *= (1 + 0.2 * dice.noise(HEIGHT, WIDTH, 200, 12))[..., None]
        self.lay(cover, colours, dice.between(1, 4))

    def lay_over(self, quad, area):
        """A smaller paper over the sheet's edge: a card, a note, or a ticket or receipt, which may be
        as long as the sheet."""
        dice = self.dice
        other, its_shape = receipt(dice) if dice.chance(0.5) else sheet(dice, is_small=True)
        aspect = other.shape[1] / other.shape[0]
        longest = 0.7 * math.sqrt(max(aspect, 1 / aspect))
        at, share = dice.whole(0, 3), dice.between(-0.05, 1.05)
        edge = quad[at] + (quad[(at + 1) % 4] - quad[at]) * share
        long_side = math.sqrt(area) * dice.between(0.2, longest)
        centre = edge + dice.rng.uniform(-0.35, 0.35, 2) * long_side * min(aspect, 1 / aspect) ** 0.5
        angle = math.atan2(*(quad[1] - quad[0])[::-1]) + dice.one_of([0, math.pi / 2]) + dice.rng.normal() * 0.25 if dice.chance(0.7) else dice.between(0, 6.3)
        self.over = np.maximum(self.over, self.put(other, its_shape, self.corners(aspect, long_side, centre, angle)))

    def stick(self, start, angle, length, thickness, colour, rounded=True):
        """Pens, rulers, fingers and arms are sticks."""
        cover = np.zeros((HEIGHT, WIDTH), np.float32)
        end = start + np.float32([math.cos(angle), math.sin(angle)]) * length
        if rounded:
            cv2.line(cover, tuple(np.int32(start * 8)), tuple(np.int32(end * 8)), 1, max(1, int(thickness)), cv2.LINE_AA, 3)
        else:
            box = cv2.boxPoints((tuple(map(float, (start + end) / 2)), (float(length), float(thickness)), math.degrees(angle)))
            cv2.fillConvexPoly(cover, np.int32(box * 8), 1, cv2.LINE_AA, 3)
        return cover, np.ones((HEIGHT, WIDTH, 3), np.float32) * colour

    def put_ruler(self, at):
        """Pale, wooden, steel or clear, with its millimetres along one edge or both, and numbers."""
        dice, finer = self.dice, 2  # pixels a millimetre
        long = dice.one_of([150, 200, 300, 300, 500]) * finer
        high = dice.whole(25 * finer, 25 * finer + long // 12)
        ground = dice.one_of([dice.colour((0, 0.15), (0.6, 1)), dice.colour((0, 0.15), (0.05, 0.4)), dice.colour((0, 0.9), (0.1, 1)), np.float32([0.4, 0.7, 0.85])])
        flat, ink, faint = np.ones((high, long, 3), np.float32) * ground, 0.1 if ground.mean() > 0.4 else 0.9, dice.between(0.4, 1)
        for millimetre, x in enumerate(range(5 * finer, long - 5 * finer, finer)):
            deep = (6 if millimetre % 10 == 0 else 5 if millimetre % 5 == 0 else 3.5) * finer
            flat[:int(deep), x] += (ink - flat[:int(deep), x]) * faint
            if millimetre % 10 == 0:
                cv2.putText(flat, str(millimetre // 10), (x - 3, 12 * finer), 0, 0.3, (ink,) * 3, 1, cv2.LINE_AA)
        if dice.chance(0.4):
            flat = np.maximum(flat, flat[::-1]) if ink > 0.5 else np.minimum(flat, flat[::-1])
        shown = np.ones((high, long), np.float32)
        if dice.chance(0.2):  # it can be seen through
            shown[(flat == ground).all(2)] = dice.between(0.1, 0.4)
        angle, size = dice.between(0, 2 * math.pi), dice.between(0.35, 1.3) * WIDTH * long / 300 / finer
        centre = at + dice.rng.uniform(-0.4, 0.4) * size * np.float32([math.cos(angle), math.sin(angle)])
        self.put(np.ascontiguousarray(flat), shown, self.corners(long / high, size, centre, angle))

    def thing(self, at):
        """Something from an operator's desk."""
        dice, kind = self.dice, self.dice.rng.random()
        colour, angle = dice.colour((0, 0.9), (0.03, 0.95)), dice.between(0, 2 * math.pi)
        if kind < 0.35:
            cover, colours = self.stick(at, angle, dice.between(50, 130), dice.between(3, 8), colour)
        elif kind < 0.6:
            cover, colours = self.stick(at, angle, dice.between(60, 330), dice.between(8, 26), colour, False)
            if dice.chance(0.6):
                colours *= (1 - 0.4 * (np.arange(WIDTH) % dice.whole(2, 6) == 0))[None, :, None]
        elif kind < 0.75:
            long, wide = dice.between(60, 150), dice.between(32, 72)
            cover, colours = self.stick(at, angle, long, wide, colour * 0.3, False)
            if dice.chance(0.4):  # its screen is lit
                way = np.float32([math.cos(angle), math.sin(angle)])
                screen = self.stick(at + way * 4, angle, long - 8, wide - 6, colour, False)[0]
                colours = mix(colours, dice.colour((0, 0.9), (0.3, 1)), screen)
        else:
            cover = np.zeros((HEIGHT, WIDTH), np.float32)
            radius = dice.whole(8, 45)
            cv2.circle(cover, tuple(np.int32(at)), radius, 1, -1, cv2.LINE_AA)
            colours = np.ones((HEIGHT, WIDTH, 3), np.float32) * colour
            cv2.circle(colours, tuple(np.int32(at)), int(radius * 0.85), dice.colour((0, 0.8), (0.05, 0.7)).tolist(), -1, cv2.LINE_AA)
        self.lay(cover, colours, dice.between(1, 8))
        return cover

    def hand(self, tip, inwards):
        dice = self.dice
        tones = np.float32([(0.59, 0.7, 0.88), (0.47, 0.6, 0.8), (0.3, 0.42, 0.63), (0.19, 0.27, 0.41), (0.68, 0.77, 0.92), (0.62, 0.66, 0.9)])
        skin = mix(dice.one_of(tones), dice.one_of(tones), np.float32(dice.between(0, 1))) * dice.rng.uniform(0.93, 1.07, 3).astype(np.float32)
        size, angle = dice.between(0.8, 1.9), inwards + dice.between(-0.6, 0.6)
        direction = np.float32([math.cos(angle), math.sin(angle)])
        palm = tip - direction * 62 * size
        cover, colours = self.stick(palm, angle + math.pi, 500, 30 * size, skin)
        sleeve = self.stick(palm - direction * dice.between(30, 90), angle + math.pi, 500, 42 * size, dice.colour((0, 0.7), (0.05, 0.95)))
        apart = dice.between(0.06, 0.3)
        for finger in range(4):
            spread = angle + (finger - 1.5) * (apart + dice.between(-0.04, 0.04))
            cover = np.maximum(cover, self.stick(palm, spread, dice.between(48, 64) * size, 9 * size, skin)[0])
        cover = np.maximum(cover, self.stick(palm, angle + dice.one_of([-0.8, 0.8]), 42 * size, 11 * size, skin)[0])
        colours *= (1 - dice.between(0.1, 0.6) * (1 - cv2.GaussianBlur(cover, (0, 0), dice.between(1.5, 8))))[..., None]
        self.lay(cover, colours, dice.between(3, 10))
        if dice.chance(0.7):
            self.lay(*sleeve, dice.between(3, 10))

    def light(self):
        """Lamps, their shadows, and the camera."""
        dice, picture = self.dice, self.picture
        if self.is_drawn:
            return np.clip(small(picture) * 255, 0, 255).astype(np.uint8)
        y, x = np.mgrid[0:HEIGHT, 0:WIDTH].astype(np.float32)
        lamp = dice.between(-0.3, 1.3) * WIDTH, dice.between(-0.3, 1.3) * HEIGHT
        picture = picture * (1 / (1 + ((x - lamp[0]) ** 2 + (y - lamp[1]) ** 2) / WIDTH ** 2 * dice.between(0, 0.8)))[..., None]
        for _ in range(dice.one_of([0, 0, 0, 1, 1, 2])):
            angle, reach = dice.between(0, 2 * math.pi), dice.between(20, 150)
            across = (x - dice.between(0, WIDTH)) * math.cos(angle) + (y - dice.between(0, HEIGHT)) * math.sin(angle)
            inside = (across > 0) & ((across < reach) | dice.chance(0.5))
            shadow = cv2.GaussianBlur(inside.astype(np.float32), (0, 0), dice.one_of([0.6, 1.2, dice.between(2, 25)]))
            picture = picture * (1 - dice.between(0.15, 0.65) * shadow)[..., None]
        if dice.chance(0.08):  # a reflection
            spot = np.exp(-((x - dice.between(0, WIDTH)) ** 2 + (y - dice.between(0, HEIGHT)) ** 2) / dice.between(15, 60) ** 2)
            picture = picture + dice.between(0.2, 0.8) * spot[..., None]
        picture = picture * np.float32([dice.between(0.82, 1.12), 1, dice.between(0.9, 1.12)])
        picture = picture / max(0.15, np.percentile(picture[::6, ::6], 97)) * dice.between(0.55, 1.05)
        picture = np.clip(picture, 0, 1) ** dice.between(0.75, 1.25)
        picture = small(picture)
        if dice.chance(0.3):
            picture = cv2.GaussianBlur(picture, (0, 0), dice.between(0.3, 0.8))
        picture += dice.between(0, 0.012) * dice.rng.standard_normal(picture.shape).astype(np.float32)
        return np.clip(picture * 255, 0, 255).astype(np.uint8)


def place(dice, scene, aspect, fills=False):
    """Corners of the sheet: wholly in view, running out of it, or filling it."""
    kind = dice.one_of([dice.between(0, 0.24), dice.between(0.82, 0.97)]) if fills else dice.rng.random()
    middle = np.float32([WIDTH, HEIGHT]) / 2
    scene.tilt = dice.between(0, 0.0006) if dice.chance(0.7) else 0
    angle = dice.one_of([0, math.pi / 2, math.pi]) + dice.rng.normal() * 0.06 if dice.chance(0.65) else dice.between(0, 2 * math.pi)
    is_small = dice.chance(0.22)
    inside = lambda quad, edge=2: (quad > edge).all() and (quad < np.float32([WIDTH, HEIGHT]) - edge).all()
    if kind < 0.24:  # with a little desk around it, or a side or two just out of view
        angle = dice.one_of([0, math.pi / 2, math.pi]) + dice.rng.normal() * 0.03
        quad = scene.corners(aspect, WIDTH, middle, angle)
        size = (quad.max(0) - quad.min(0)) / [WIDTH, HEIGHT]
        quad = middle + (quad - middle) * (dice.between(0.84, dice.one_of([1, 1.15])) / size.max())
        room = np.float32([WIDTH, HEIGHT]) - (quad.max(0) - quad.min(0))
        beyond = np.float32([WIDTH, HEIGHT]) * dice.rng.uniform(-0.1, 0.1, 2) * dice.chance(0.4)
        return (quad - quad.min(0) + room * dice.rng.uniform(0, 1, 2) + beyond).astype(np.float32)
    if kind < 0.62:
        for _ in range(60):
            long_side = (dice.between(0.13, 0.5) if is_small else dice.between(0.45, 1.25)) * WIDTH
            quad = scene.corners(aspect, long_side, (dice.between(0, WIDTH), dice.between(0, HEIGHT)), angle)
            if inside(quad):
                return quad
        return scene.corners(aspect, 0.5 * HEIGHT, middle, angle)
    if kind < 0.82:  # out of the frame
        for _ in range(60):
            long_side = dice.between(0.6, 2.2) * WIDTH
            quad = scene.corners(aspect, long_side, (dice.between(-0.2, 1.2) * WIDTH, dice.between(-0.2, 1.2) * HEIGHT), angle)
            seen = cv2.intersectConvexConvex(np.float32(quad), np.float32([[0, 0], [WIDTH, 0], [WIDTH, HEIGHT], [0, HEIGHT]]))[0]
            if not inside(quad) and 0.12 * WIDTH * HEIGHT < seen < 0.97 * WIDTH * HEIGHT and seen > 0.25 * cv2.contourArea(np.float32(quad)):
                return quad
    if kind < 0.96:  # all of it can be seen, or nearly
        quad = scene.corners(aspect, WIDTH, middle, dice.one_of([0, math.pi / 2, math.pi]) + dice.rng.normal() * 0.03)
        size = (quad.max(0) - quad.min(0)) / [WIDTH, HEIGHT]
        return (middle + (quad - middle) * (dice.between(1, 1.5) / size.min())).astype(np.float32)
    return scene.corners(aspect, dice.between(2, 3.2) * WIDTH, middle + dice.rng.normal(size=2) * 20, angle)


def small(picture):
    return cv2.resize(picture, SEEN, interpolation=cv2.INTER_AREA)


def small_mask(mask):
    return (cv2.resize(mask, TOLD, interpolation=cv2.INTER_AREA) * 255).astype(np.uint8)


def lay_alone(dice, scene):
    """A card, a passport or a small picture in the middle of a plain desk: what a cover with a label
    looks like too. Returns it, its shape and its corners."""
    if dice.chance(0.7):
        value = dice.one_of([(0.1, 0.3), (0.3, 0.7), (0.7, 0.95)])
        scene.picture[:] = dice.colour((0, dice.one_of([0.05, 0.5])), value) * (1 + dice.between(0, 0.03) * dice.clouds(HEIGHT, WIDTH, dice.between(1, 90)))[..., None]
    kind, largest = dice.rng.random(), 0.5
    if kind < 0.4:
        printed, cover = receipt(dice)
        largest = 0.65
    elif kind < 0.7:
        printed, cover = sheet(dice, is_small=True)
    else:  # a passport
        printed = bare_cover(dice, 200, dice.one_of([142, 142, 282]))
        cover = shape(dice, *printed.shape[:2], 0.03)
    centre = np.float32([WIDTH, HEIGHT]) * dice.rng.uniform(0.35, 0.65, 2)
    angle = dice.one_of([0, math.pi / 2]) + dice.rng.normal() * dice.one_of([0.05, 0.05, 0.5])
    return printed, cover, scene.corners(printed.shape[1] / printed.shape[0], dice.between(0.15, largest) * WIDTH, centre, angle)


def on_edge(dice, quad):
    at = dice.whole(0, 3)
    return quad[at] + (quad[(at + 1) % 4] - quad[at]) * dice.between(0.1, 0.9)


def draw(seed):
    """A photograph as small as the network sees it, where its page is, where that is open, and where papers lie
    over the page's edge (all 0 to 255)."""
    dice = Dice(seed)
    scene = Scene(dice)
    for _ in range(dice.one_of([0, 0, 0, 1, 1, 2, 3])):
        scene.thing(np.float32([dice.between(0, WIDTH), dice.between(0, HEIGHT)]))
    if not dice.chance(0.09):
        like = scene.picture.mean((0, 1)) if dice.chance(0.18) else None
        is_book = dice.chance(0.14)
        is_alone = not is_book and dice.chance(0.3)
        is_bare = not is_book and dice.chance(0.25)
        printed, cover = book(dice) if is_book else easily_lost(dice) if is_bare else sheet(dice, like)
        if dice.chance(0.5 if scene.is_drawn else 0.01):
            printed[:] = paper(dice)
        quad = place(dice, scene, printed.shape[1] / printed.shape[0], is_bare and dice.chance(0.8))
        if is_alone:
            printed, cover, quad = lay_alone(dice, scene)
        if dice.chance(0.5 if is_book else 0 if is_alone else 0.28):
            scene.put_below(quad, is_book)
        area = cv2.contourArea(np.float32(quad))
        others = []
        if dice.chance(0.1):  # pages laid down before, below it
            for _ in range(dice.whole(1, 4)):
                spread = dice.one_of([2, 6, 15, 40])
                where = quad.mean(0) + (quad - quad.mean(0)) @ turned(dice.rng.normal() * spread / 150) + dice.rng.normal(0, spread, 2)
                others.append(scene.put(*((printed, cover) if dice.chance(0.4) else sheet(dice)), np.float32(where), dice.between(0, 1)))
        elif dice.chance(0.12):  # other sheets, partly below it
            for _ in range(dice.whole(1, 3)):
                other, its_shape = sheet(dice)
                centre = dice.between(0, WIDTH), dice.between(0, HEIGHT)
                where = scene.corners(other.shape[1] / other.shape[0], math.sqrt(area) * dice.between(0.4, 1.2), centre, dice.between(0, 6.3))
                others.append(scene.put(other, its_shape, where))
        scene.page = scene.put(printed, cover, quad)
        for other in others:  # one that lies apart may as well be meant
            if (other * scene.page).sum() < 30:
                scene.unsure = np.maximum(scene.unsure, other)
        scene.unsure *= 1 - scene.page
        if dice.chance(0.3):
            for _ in range(dice.one_of([1, 1, 1, 2])):
                scene.lay_over(quad, area)
        if scene.clip:
            scene.put_clip(quad)
        for _ in range(dice.one_of([0, 0, 0, 0, 1, 2])):
            scene.thing(np.float32([dice.between(0, WIDTH), dice.between(0, HEIGHT)]))
        if dice.chance(0.2):
            scene.put_ruler(on_edge(dice, quad))
        if dice.chance(0.2):
            scene.thing(np.clip(on_edge(dice, quad), 0, [WIDTH, HEIGHT]).astype(np.float32))
        for _ in range(dice.one_of([0, 0, 0, 0, 1, 1, 2])):
            edge = on_edge(dice, quad)
            towards = quad.mean(0) - edge
            scene.hand(np.clip(edge, 0, [WIDTH, HEIGHT]) + towards * dice.between(0, 0.4), math.atan2(towards[1], towards[0]))
    return scene.light(), small_mask(scene.page), small_mask(scene.unsure), small_mask(scene.over)


def known_sheets(path):
    """Where sheets lie in a photograph: beside NAME.jpg a NAME.txt holds the corners of one in each
    line ("x y x y x y x y"), the one that is meant first. None where the page fills the photograph: a
    line "fills-frame" and no corners."""
    with open(path[:-3] + "txt") as truth:
        lines = truth.read().splitlines()
    sheets = [np.float32(line.split()).reshape(-1, 2) for line in lines if line != "fills-frame"]
    return None if lines and not sheets else sheets


def draw_photograph(path, seed):
    """The same as draw() for a photograph in which it is known where the sheets lie: the whole of it,
    or a part, perhaps turned a little."""
    dice, size = Dice(seed), np.float32([WIDTH, HEIGHT])
    with open(path, "rb") as file:
        coded = np.frombuffer(file.read(), np.uint8)
    picture, sheets = cv2.imdecode(coded, cv2.IMREAD_COLOR), known_sheets(path)
    full = np.float32(picture.shape[1::-1])
    while picture.shape[1] > 2 * WIDTH:
        picture = cv2.resize(picture, None, fx=0.5, fy=0.5, interpolation=cv2.INTER_AREA)
    move = np.diag(np.float32([*size / full, 1]))
    if dice.chance(0.4):
        nearer = dice.between(1, dice.one_of([1.15, 1.6]))
        turn = cv2.getRotationMatrix2D(tuple(map(float, size / 2)), dice.between(-3, 3) * (nearer > 1.1), nearer)
        turn[:, 2] += (nearer - 1) * 0.45 * dice.rng.uniform(-1, 1, 2) * size
        move = np.vstack([turn, [0, 0, 1]]) @ move
    shrunk = move @ np.diag([*full / np.float32(picture.shape[1::-1]), 1])
    seen = cv2.warpPerspective(picture, shrunk, (WIDTH, HEIGHT), flags=cv2.INTER_LINEAR, borderMode=cv2.BORDER_REPLICATE)
    masks = []
    for sheet in sheets or []:
        mask = np.zeros((HEIGHT, WIDTH), np.float32)
        cv2.fillPoly(mask, [np.int32(cv2.perspectiveTransform(sheet[None], move) * 16)], 1, cv2.LINE_AA, 4)
        masks.append(mask)
    page, unsure, over = (np.zeros((HEIGHT, WIDTH), np.float32) for _ in range(3))
    if sheets is None:
        page[:] = 1
    elif masks:
        page = masks[0]
        for other in masks[1:]:
            if (other * page).sum() < 30:  # one that lies apart may as well be meant
                unsure = np.maximum(unsure, other)
            else:
                over = np.maximum(over, other)
    return small(seen), small_mask(page), small_mask(unsure * (1 - page)), small_mask(over)


PHOTOGRAPHS = []


TEXTURES = []


def load(paths):
    """Pictures as small as they are used."""
    for path in paths:
        picture = cv2.imread(path)
        if picture is not None:
            scale = 400 / max(picture.shape[:2])
            yield cv2.resize(picture, None, fx=scale, fy=scale, interpolation=cv2.INTER_AREA).astype(np.float32) / 255


def use_photographs(paths):
    PHOTOGRAPHS.extend(load(paths))


def use_textures(paths):
    TEXTURES.extend(load(paths))
