"""An independent C3D reader, written from the public description of the format.

As a program, `c3d_reader.py FILE EXPRESSION...` prints each expression, in which `c3d` is the
`C3D` of that file, on a line of its own.
"""

import math
import struct
import sys

import numpy

BLOCK = 512
INTEL, DEC, MIPS = 84, 85, 86


class C3D:
    """`parameters` maps "GROUP:NAME" to a number, a text or nested lists, the last dimension first.

    `points` is [frame, point, xyz], NaN where missing; `residuals` is [frame, point], -1 where
    missing; `analog` is [sample, channel], as stored.
    """

    def __init__(self, path):
        with open(path, "rb") as file:
            self._data = file.read()
        assert self._data[1] == 0x50, "not a C3D file"
        section = (self._data[0] - 1) * BLOCK
        self.processor = self._data[section + 3]
        assert self.processor in (INTEL, DEC, MIPS)
        self._order = ">" if self.processor == MIPS else "<"
        self._read_parameters(section + 4)
        self._read_frames()

    def labels(self):
        """The labels of all points, which continue in LABELS2, LABELS3 and so on."""
        labels, block = list(self.parameters.get("POINT:LABELS", [])), 2
        while f"POINT:LABELS{block}" in self.parameters:
            labels += self.parameters[f"POINT:LABELS{block}"]
            block += 1
        return labels

    def _words(self, offset, count, kind="i2"):
        return numpy.frombuffer(self._data, self._order + kind, count, offset).astype(int)

    def _floats(self, offset, count):
        if self.processor != DEC:
            return numpy.frombuffer(self._data, self._order + "f4", count, offset).astype(float)
        high, low = self._words(offset, 2 * count, "u2").reshape(-1, 2).T
        exponent = high >> 7 & 0xFF
        magnitude = numpy.ldexp(0.5 + ((high & 0x7F) << 16 | low) / 2**24, exponent - 128)
        return numpy.where(exponent == 0, 0, numpy.where(high >> 15, -magnitude, magnitude))

    def _read_parameters(self, offset):
        groups, values = {}, {}
        while self._data[offset]:
            length, group = struct.unpack_from("bb", self._data, offset)
            link = offset + 2 + abs(length)
            name = self._data[offset + 2 : link].decode()
            if group < 0:
                groups[-group] = name
            else:
                values[group, name] = self._read_value(link + 2)
            step = self._words(link, 1)[0]
            if step == 0:
                break
            offset = link + step
        self.groups = list(groups.values())
        self.parameters = {f"{groups[g]}:{name}": value for (g, name), value in values.items()}

    def _read_value(self, offset):
        kind, rank = struct.unpack_from("bb", self._data, offset)
        start = offset + 2 + rank
        shape = list(self._data[offset + 2 : start])[::-1]
        count = math.prod(shape)
        if kind == -1:
            width = shape.pop() if shape else 1
            rows = [self._data[start + row * width :][:width] for row in range(math.prod(shape))]
            values = [row.decode(errors="replace").rstrip() for row in rows]
        elif kind == 1:
            values = list(self._data[start : start + count])
        else:
            values = {2: self._words, 4: self._floats}[kind](start, count)
        return numpy.array(values).reshape(shape).tolist()

    def _read_frames(self):
        points, analog, self.first_frame, self.last_frame = self._words(2, 4, "u2")
        data_block, samples = self._words(16, 2, "u2")
        self.scale, self.rate = self._floats(12, 1)[0], self._floats(20, 1)[0]
        assert data_block == self.parameters["POINT:DATA_START"]
        assert points == self.parameters["POINT:USED"]
        assert self.scale == self.parameters["POINT:SCALE"]

        frames, width = self.last_frame - self.first_frame + 1, 4 * points + analog
        read, unit = (self._floats, 1) if self.scale < 0 else (self._words, self.scale)
        values = read((data_block - 1) * BLOCK, frames * width).reshape(frames, width)
        records = values[:, : 4 * points].reshape(frames, points, 4)
        missing = records[..., 3] < 0
        self.points = numpy.where(missing[..., None], numpy.nan, records[..., :3] * unit)
        self.residuals = numpy.where(missing, -1, records[..., 3] % 256 * abs(self.scale))
        self.analog = values[:, 4 * points :].reshape(frames * samples, analog // max(samples, 1))


if __name__ == "__main__":
    names = {"c3d": C3D(sys.argv[1]), "numpy": numpy}
    for expression in sys.argv[2:]:
        print(eval(expression, names))
