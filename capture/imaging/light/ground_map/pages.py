"""Puts pictures of flat pages into random lights, as the cells of the program see them (see
../page_cells.h), and tells where the bare ground is."""
import cv2
import numpy as np

cv2.setNumThreads(1)
COLUMNS = 200  # cells across a page
SEEN, TOLD = (96, 128), (48, 64)  # what the network sees and tells


def measure(path):
    """Of each cell its brightness between the writing, whether it is written on, whether it is bare
    ground, and its colour as if fully lit."""
    picture = cv2.imread(path)
    width = 4 * COLUMNS
    height = max(4, round(picture.shape[0] * width / picture.shape[1] / 4) * 4)
    if picture.shape[:2] != (height, width):
        picture = cv2.resize(picture, (width, height), interpolation=cv2.INTER_AREA)
    rows = height // 4
    cells = picture.reshape(rows, 4, COLUMNS, 4, 3).transpose(0, 2, 1, 3, 4).reshape(rows, COLUMNS, 16, 3)
    value = cells.max(3)
    order = np.argsort(value, 2, kind="stable")
    value = np.take_along_axis(value, order, 2)
    brightness = value[..., 12]
    colour = np.take_along_axis(cells, order[..., 12:, None], 2).mean(2)
    tint = (colour / np.maximum(colour.max(2, keepdims=True), 1) * 255).astype(np.uint8)
    is_written = (value[..., 0] < 0.75 * brightness) * np.uint8(255)
    return np.dstack([brightness, is_written, find_ground(brightness, colour, tint), tint])


def find_ground(brightness, colour, tint):
    """What has exactly the commonest colour: photographs have none."""
    ground = np.zeros(brightness.shape, np.uint8)
    colours, counts = np.unique(colour.round().astype(np.uint8).reshape(-1, 3), axis=0, return_counts=True)
    if counts.max() <= 0.1 * brightness.size:
        return ground
    common = colours[counts.argmax()].astype(np.float32)
    brightest = max(common.max(), 1)
    between = cv2.morphologyEx(brightness, cv2.MORPH_CLOSE, np.ones((5, 5), np.uint8))
    is_as_bright = np.abs(between - brightest) <= max(2, 0.015 * brightest)
    is_as_tinted = np.abs(cv2.medianBlur(tint, 5) - common / brightest * 255).max(2) < 7
    ground[is_as_bright & is_as_tinted] = 255
    return ground


def noise(rng, height, width, cell):
    shape = (max(2, int(height / cell) + 2), max(2, int(width / cell) + 2))
    return cv2.resize(rng.standard_normal(shape).astype(np.float32), (width, height), interpolation=cv2.INTER_CUBIC)


class Place:
    """Where the cells of a page lie."""

    def __init__(self, rng, height, width):
        self.rng, self.height, self.width, self.size = rng, height, width, max(height, width)
        self.y, self.x = np.mgrid[0:height, 0:width].astype(np.float32)

    def turned(self, low, high):
        """Along and across a way that seldom is the page's own, from somewhere on the page."""
        rng, angle = self.rng, way(self.rng)
        x, y = self.x - self.width * rng.uniform(low, high), self.y - self.height * rng.uniform(low, high)
        return x * np.cos(angle) + y * np.sin(angle), y * np.cos(angle) - x * np.sin(angle)


def way(rng):
    while True:
        angle = rng.uniform(0, 2 * np.pi)
        if abs(np.sin(2 * angle)) > 0.1 or rng.random() < 0.1:
            return angle


def beyond_edge(place):
    """How far each cell lies outside the shadow of something straight, or a little bent."""
    along, across = place.turned(0.15, 0.85)
    return along + place.rng.choice([0, 0, 0.1, 0.3]) * across * across / place.size


def beyond_rod(place, start, end, thick, thin):
    """A straight thing with round ends that may get thinner."""
    (x, y), (dx, dy) = start, (end[0] - start[0], end[1] - start[1])
    share = np.clip(((place.x - x) * dx + (place.y - y) * dy) / max(dx * dx + dy * dy, 1), 0, 1)
    return np.hypot(place.x - x - share * dx, place.y - y - share * dy) - (thick + share * (thin - thick))


def beyond_fist(place):
    rng, width, height = place.rng, place.width, place.height
    starts = [(0, rng.random() * height), (width, rng.random() * height), (rng.random() * width, height), (rng.random() * width, 0), (width * rng.uniform(0.3, 0.7), height * rng.uniform(0.3, 0.7))]
    x, y = starts[rng.integers(len(starts))]
    distance = np.full(place.x.shape, 1e9, np.float32)
    for _ in range(rng.integers(1, 6)):
        radius = min(width, height) * rng.uniform(0.08, 0.35)
        distance = np.minimum(distance, np.hypot(place.x - x, place.y - y) - radius)
        x, y = x + rng.uniform(-1, 1) * radius, y + rng.uniform(-1, 1) * radius
    return distance


def beyond_hand(place):
    """An arm, a palm and some fingers."""
    rng = place.rng
    size, angle = place.size * rng.uniform(0.03, 0.09), rng.uniform(0, 2 * np.pi)
    palm = np.array([place.width, place.height]) * rng.uniform(0.05, 0.95, 2)
    ahead, aside = np.array([np.cos(angle), np.sin(angle)]), np.array([-np.sin(angle), np.cos(angle)])
    distance = beyond_rod(place, palm - ahead * 3 * place.size, palm, size * rng.uniform(0.8, 2), size * rng.uniform(0.55, 0.9))
    distance = np.minimum(distance, beyond_rod(place, palm, palm + ahead * size, size, size * 0.9))
    spread = rng.uniform(0, 0.35)
    for finger in range(rng.integers(2, 6)):
        turn = angle + (finger - 1.5) * spread + rng.normal(0, 0.05)
        root = palm + ahead * size + aside * (finger - 1.5) * size * 0.5
        tip = root + np.array([np.cos(turn), np.sin(turn)]) * size * rng.uniform(1, 2.6)
        distance = np.minimum(distance, beyond_rod(place, root, tip, size * 0.24, size * 0.19))
    return distance


def beyond_lamp(place):
    """The arms of a lamp or a stand, its joints, and what they carry."""
    rng = place.rng
    at = np.array([place.width, place.height]) * rng.uniform(-0.2, 1.2, 2)
    angle, thick = rng.uniform(0, 2 * np.pi), place.size * rng.uniform(0.006, 0.04)
    distance = np.full(place.x.shape, 1e9, np.float32)
    for _ in range(rng.integers(1, 4)):
        end = at + np.array([np.cos(angle), np.sin(angle)]) * place.size * rng.uniform(0.3, 1.2)
        distance = np.minimum(distance, beyond_rod(place, at, end, thick, thick))
        if rng.random() < 0.4:
            distance = np.minimum(distance, np.hypot(place.x - end[0], place.y - end[1]) - thick * rng.uniform(1, 2.5))
        at, angle = end, angle + rng.choice([-1, 1]) * rng.uniform(0.4, 2.4)
    if rng.random() < 0.7:  # a head or a foot, mostly along the arm
        angle += rng.choice([0, 0, rng.uniform(0, np.pi)])
        x, y = place.x - at[0], place.y - at[1]
        along, across = np.abs(x * np.cos(angle) + y * np.sin(angle)), np.abs(y * np.cos(angle) - x * np.sin(angle))
        long, short = place.size * rng.uniform(0.02, 0.13, 2)
        head = np.maximum(along - long, across - short) if rng.random() < 0.7 else np.hypot(along, across * long / short) - long
        distance = np.minimum(distance, head)
    return distance


def beyond_arm(place):
    along, across = place.turned(0.2, 0.8)
    thick = min(place.width, place.height) * place.rng.uniform(0.05, 0.16)
    distance = np.abs(across) - thick * (1 + 0.35 * along / place.size)
    crosses_page = place.rng.random() < 0.4
    return distance if crosses_page else np.where(along > 0, distance, np.hypot(along, across) - thick)


def beyond_box(place):
    """A phone or a book lies or is held beside the page: some such shadows run along it."""
    rng = place.rng
    along, across = place.turned(0, 1) if rng.random() < 0.6 else (place.x - place.width * rng.random(), place.y - place.height * rng.random())
    long, short = place.size * rng.uniform(0.1, 0.5), place.size * rng.uniform(0.1, 0.5)
    return np.maximum(np.abs(along) - long, np.abs(across) - short)


def light(rng, height, width):
    """The share of the light that arrives, in each colour."""
    place = Place(rng, height, width)
    arrives = np.ones((height, width, 3), np.float32)
    for _ in range(rng.choice([0, 1, 2, 3], p=[0.25, 0.45, 0.2, 0.1])):
        soft = place.size * (rng.uniform(0.003, 0.02) if rng.random() < 0.5 else np.exp(rng.uniform(np.log(0.02), np.log(0.45))))
        shapes = [beyond_edge, beyond_edge, beyond_fist, beyond_hand, beyond_hand, beyond_arm, beyond_lamp, beyond_lamp, beyond_box]
        beyond = shapes[rng.integers(len(shapes))]
        lit = np.clip(beyond(place) / soft * 0.5 + 0.5, 0, 1)
        lit = (lit * lit * (3 - 2 * lit))[..., None]
        room = rng.uniform(0.1, 0.75) * np.array([rng.uniform(0.98, 1.15), 1, rng.uniform(0.93, 1.02)], np.float32)
        arrives *= room * (1 - lit) + lit
    steep = rng.uniform(0, 0.25) if rng.random() < 0.5 else rng.uniform(0.3, 2)
    x, y = place.x - width * rng.uniform(-0.3, 1.3), place.y - height * rng.uniform(-0.3, 1.3)
    fall = 1 / (1 + steep * (x * x + y * y) / place.size**2) ** 1.5
    if rng.random() < 0.3:  # paper is seldom flat
        fall *= 1 + rng.uniform(0.01, 0.06) * noise(rng, height, width, place.size * rng.uniform(0.15, 0.5))
    arrives *= fall[..., None]
    return arrives / np.percentile(arrives[::4, ::4], 98)


def cut_out(page, rng):
    """The page or a part of it, a little askew; now and then some of the desk came along."""
    height, width = page.shape[:2]
    if height > 2 * width:
        top = rng.integers(0, height - 2 * width + 1)
        page = page[top : top + 2 * width]
    if rng.random() < 0.2:
        height, width = (int(side * rng.uniform(0.5, 1)) for side in page.shape[:2])
        top, left = rng.integers(0, page.shape[0] - height + 1), rng.integers(0, page.shape[1] - width + 1)
        page = page[top : top + height, left : left + width]
    height, width = page.shape[:2]
    rows, scale = round(COLUMNS * height / width), COLUMNS / width
    angle = np.degrees(rng.normal(0, 0.008)) if rng.random() < 0.6 else 0
    outside = rng.choice([0, 0, 0, 0.02, 0.04]) * rng.random()
    turn = cv2.getRotationMatrix2D((width / 2, height / 2), angle, scale * (1 - outside))
    turn[:, 2] += [(COLUMNS - width) / 2, (rows - height) / 2]
    border = cv2.BORDER_CONSTANT if rng.random() < 0.25 else cv2.BORDER_REPLICATE
    desk = (int(rng.integers(30, 250)), 0, 0), tuple(int(value) for value in rng.integers(120, 256, 3))
    parts = [cv2.warpAffine(part, turn, (COLUMNS, rows), borderMode=border, borderValue=colour) for part, colour in zip((page[..., :3], page[..., 3:]), desk)]
    for axis in (0, 1):
        if rng.random() < 0.5:
            parts = [np.flip(part, axis) for part in parts]
    return parts


def lay_on(cells, tint, rng):
    """A phone or a card, which hides what is written there."""
    size = max(cells.shape[:2])
    middle = [float(rng.uniform(0, side)) for side in cells.shape[1::-1]]
    sides = [float(size * rng.uniform(0.05, 0.4)) for _ in range(2)]
    corners = cv2.boxPoints((middle, sides, float(rng.uniform(0, 90)))).astype(np.int32)
    cells, tint = np.ascontiguousarray(cells), np.ascontiguousarray(tint)
    cv2.fillConvexPoly(cells, corners, (int(rng.integers(5, 230)), 0, 0))
    cv2.fillConvexPoly(tint, corners, tuple(int(value) for value in rng.integers(200, 256, 3)))
    return cells, tint


def photograph(page, rng):
    """What the network sees: the colours between the writing, and where there is some. What it
    shall tell: where the ground is bare."""
    cells, tint = cut_out(page, rng)
    if rng.random() < 0.15:
        cells, tint = lay_on(cells, tint, rng)
    height, width = cells.shape[:2]
    arrives = light(rng, height, width) ** rng.uniform(0.38, 0.52)  # as cameras store it
    brightest = arrives.max(2)
    value = 0.05 + rng.uniform(0.85, 0.95) * cells[..., 0].astype(np.float32) / 255
    if rng.random() < 0.4:
        value *= 1 + rng.uniform(0, 0.02) * noise(rng, height, width, rng.uniform(2, 60))
    value = value * brightest * rng.uniform(0.6, 1.12) + rng.normal(0, rng.uniform(0.002, 0.012), (height, width))
    value = np.clip(value * 255, 0, 255).astype(np.uint8)
    value = cv2.morphologyEx(value, cv2.MORPH_CLOSE, np.ones((5, 5), np.uint8))
    lamp = np.array([rng.uniform(0.78, 1), rng.uniform(0.9, 1), 1], np.float32)
    colour = tint / 255 * (lamp if rng.random() < 0.75 else lamp[::-1]) * arrives / np.maximum(brightest, 1e-3)[..., None]
    colour = colour / np.maximum(colour.max(2, keepdims=True), 1e-3) + rng.normal(0, 0.01, (height, width, 3))
    if rng.random() < 0.08:
        colour[:] = 1  # a gray picture
    seen = np.dstack([np.clip(colour, 0, 1) * value[..., None], cells[..., 1]]).astype(np.float32)
    ground = np.ascontiguousarray(cells[..., 2])
    if width > height:
        seen, ground = np.ascontiguousarray(seen.transpose(1, 0, 2)), np.ascontiguousarray(ground.T)
    return cv2.resize(seen, SEEN, interpolation=cv2.INTER_AREA).astype(np.uint8), cv2.resize(ground, TOLD, interpolation=cv2.INTER_AREA)
