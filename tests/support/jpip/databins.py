"""Cuts a JPEG 2000 file with PLT segments into the data-bins of ISO/IEC 15444-9 Annex A.

All components and tiles must share the main header's COD.
"""
import struct
from collections import namedtuple

PRECINCT, TILE_HEADER, MAIN_HEADER, METADATA = 0, 2, 6, 8
COD, PLT, SIZ, SOD, SOT = 0xFF52, 0xFF58, 0xFF51, 0xFF93, 0xFF90

# `box` is the precinct on the reference grid, `step` the distance of its samples there.
Precinct = namedtuple("Precinct", "id tile component resolution box step")


def ceil_div(a, b):
    return -(-a // b)


def segments(data, at, stop):
    """The (marker, fields) up to the marker `stop`, and where that stands."""
    found = []
    while (marker := int.from_bytes(data[at:at + 2], "big")) != stop:
        length = int.from_bytes(data[at + 2:at + 4], "big")
        found.append((marker, data[at + 4:at + 2 + length]))
        at += 2 + length
    return found, at


def packet_lengths(header):
    value = 0
    for byte in b"".join(fields[1:] for marker, fields in header if marker == PLT):
        value = value << 7 | byte & 0x7F
        if byte < 0x80:
            yield value
            value = 0


class Target:
    def __init__(self, data):
        self.bins = {}  # by class and identifier
        self.precincts = []
        self.cut_codestream(data if data.startswith(b"\xff\x4f") else self.cut_boxes(data))

    def cut_boxes(self, data):
        """The header box goes behind a placeholder, like the codestream, which is returned."""
        top = b""
        while data:
            length, kind = struct.unpack(">I4s", data[:8])
            box, data = data[:length], data[length:]
            if kind == b"jp2h":
                self.bins[METADATA, 1] = box[8:]
                box = struct.pack(">I4sIQ8s", 28, b"phld", 1, 1, box)
            elif kind == b"jp2c":
                codestream = box[8:]
                box = struct.pack(">I4sIQ8s16xQ", 52, b"phld", 4, 0, box, 0)
            top += box
        self.bins[METADATA, 0] = top
        return codestream

    def cut_codestream(self, data):
        header, at = segments(data, 2, SOT)
        self.bins[MAIN_HEADER, 0] = data[:at]
        self.read_parameters(dict(header))
        while data[at:at + 2] == b"\xff\x90":
            tile, length = struct.unpack_from(">HI", data, at + 4)
            header, end = segments(data, at + 12, SOD)
            self.bins[TILE_HEADER, tile] = data[at + 12:end]
            end += 2
            for (precinct, _), size in zip(self.packets(tile), packet_lengths(header), strict=True):
                key = PRECINCT, precinct.id
                self.bins[key] = self.bins.get(key, b"") + data[end:end + size]
                end += size
            at += length

    def read_parameters(self, header):
        siz, cod = header[SIZ], header[COD]
        (self.x1, self.y1, self.x0, self.y0, self.tile_width, self.tile_height, self.tile_x0,
         self.tile_y0, count) = struct.unpack_from(">8IH", siz, 2)
        self.separations = [tuple(siz[37 + 3 * c:39 + 3 * c]) for c in range(count)]
        self.across = ceil_div(self.x1 - self.tile_x0, self.tile_width)
        self.tiles = self.across * ceil_div(self.y1 - self.tile_y0, self.tile_height)
        self.order, self.layers, _, self.levels = struct.unpack_from(">BHBB", cod, 1)
        self.exponents = cod[10:] or b"\xff" * (self.levels + 1)

    def tile_box(self, tile):
        x = self.tile_x0 + tile % self.across * self.tile_width
        y = self.tile_y0 + tile // self.across * self.tile_height
        return (max(x, self.x0), max(y, self.y0), min(x + self.tile_width, self.x1),
                min(y + self.tile_height, self.y1))

    def tile_precincts(self, tile):
        x0, y0, x1, y1 = self.tile_box(tile)

        def spans(start, end, step, exponent):
            first, last = ceil_div(start, step), ceil_div(end, step)
            cells = range(first >> exponent, ceil_div(last, 1 << exponent)) if first < last else []
            return [(max(start, i * step << exponent), (i + 1) * step << exponent) for i in cells]

        for c, (dx, dy) in enumerate(self.separations):
            sequence = 0
            for r, exponents in enumerate(self.exponents):
                scale = 1 << self.levels - r
                for top, bottom in spans(y0, y1, dy * scale, exponents >> 4):
                    for left, right in spans(x0, x1, dx * scale, exponents & 15):
                        number = tile + (c + sequence * len(self.separations)) * self.tiles
                        box = left, top, right, bottom
                        yield Precinct(number, tile, c, r, box, max(dx, dy) * scale)
                        sequence += 1

    def packets(self, tile):
        """The (precinct, layer) in the order of ISO/IEC 15444-1 B.12."""
        precincts = list(self.tile_precincts(tile))
        self.precincts += precincts
        loops = ("LRCP", "RLCP", "RPCL", "PCRL", "CPRL")[self.order]

        def rank(packet):
            p, layer = packet
            value = {"L": layer, "R": p.resolution, "C": p.component, "P": (p.box[1], p.box[0])}
            return [value[loop] for loop in loops]

        return sorted(((p, layer) for p in precincts for layer in range(self.layers)), key=rank)

    def size(self, reduction):
        step = 1 << reduction
        return (ceil_div(self.x1, step) - ceil_div(self.x0, step),
                ceil_div(self.y1, step) - ceil_div(self.y0, step))

    def bins_for(self, reduction, offset, size):
        """Those that a region needs, with the reach of the wavelet filters."""
        x0 = ceil_div(self.x0, 1 << reduction) + offset[0] << reduction
        y0 = ceil_div(self.y0, 1 << reduction) + offset[1] << reduction
        x1, y1 = x0 + (size[0] << reduction), y0 + (size[1] << reduction)

        def touches(box, margin=0):
            return (box[0] < x1 + margin and x0 - margin < box[2] and box[1] < y1 + margin
                    and y0 - margin < box[3])

        tiles = {tile for tile in range(self.tiles) if touches(self.tile_box(tile))}
        return [(TILE_HEADER, tile) for tile in sorted(tiles)] + [
            (PRECINCT, p.id) for p in sorted(self.precincts, key=lambda p: p.resolution)
            if p.tile in tiles and p.resolution <= self.levels - reduction
            and touches(p.box, 8 * p.step)]
