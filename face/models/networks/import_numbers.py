#!/usr/bin/env python3
"""Takes the trained numbers out of published .tflite graphs and stores them with 16 bits each.

    import_numbers.py FOLDER-WITH-GRAPHS numbers/

Needed only when numbers/ is to be made anew; numbers/README.md says where the graphs come from. Of
each graph the values of its convolutions, products and rectifiers are written in the order in which
they are used: weights, shifts, slopes. make_models.cpp knows what they mean.
"""
import struct
import sys

GRAPHS = ('pnet', 'rnet', 'onet', 'MobileFaceNet')
CONVOLUTION, DEPTHWISE, PRODUCT, MULTIPLICATION = 3, 4, 9, 18
LARGEST_FILE = 1500000


class Table:
    """A table of the FlatBuffers format."""

    def __init__(self, data, place):
        self.data, self.place = data, place
        self.fields = place - struct.unpack_from('<i', data, place)[0]
        self.count = (struct.unpack_from('<H', data, self.fields)[0] - 4) // 2

    def find(self, field):
        offset = 0
        if field < self.count:
            offset = struct.unpack_from('<H', self.data, self.fields + 4 + 2 * field)[0]
        return self.place + offset if offset else None

    def number(self, field, form):
        place = self.find(field)
        return 0 if place is None else struct.unpack_from(form, self.data, place)[0]

    def vector(self, field):
        """Place of the first element, and their number."""
        place = self.find(field)
        if place is None:
            return 0, 0
        place += struct.unpack_from('<I', self.data, place)[0]
        return place + 4, struct.unpack_from('<I', self.data, place)[0]

    def numbers(self, field, form):
        place, count = self.vector(field)
        return struct.unpack_from('<%d%s' % (count, form), self.data, place)

    def tables(self, field):
        place, count = self.vector(field)
        places = range(place, place + 4 * count, 4)
        return [Table(self.data, p + struct.unpack_from('<I', self.data, p)[0]) for p in places]


def read_numbers(path):
    with open(path, 'rb') as file:
        data = file.read()
    model = Table(data, struct.unpack_from('<I', data, 0)[0])
    codes = [max(c.number(0, '<b'), c.number(3, '<i')) for c in model.tables(1)]
    buffers = model.tables(4)
    graph = model.tables(2)[0]
    tensors = graph.tables(0)
    numbers = []
    for step in graph.tables(3):
        if codes[step.number(0, '<I')] in (CONVOLUTION, DEPTHWISE, PRODUCT, MULTIPLICATION):
            for tensor in step.numbers(1, 'i'):
                place, size = buffers[tensors[tensor].number(2, '<I')].vector(0)
                assert size == 0 or tensors[tensor].number(1, '<b') == 0, 'not 32-bit floats'
                numbers += struct.unpack_from('<%df' % (size // 4), data, place)
    return numbers


def main(graphs, target):
    for name in GRAPHS:
        numbers = read_numbers('%s/%s.tflite' % (graphs, name))
        stored = struct.pack('<%de' % len(numbers), *numbers)
        for part, start in enumerate(range(0, len(stored), LARGEST_FILE), 1):
            with open('%s/%s.%d.f16' % (target, name.lower(), part), 'wb') as file:
                file.write(stored[start:start + LARGEST_FILE])
        print(name, len(numbers))


if __name__ == '__main__':
    main(*sys.argv[1:])
