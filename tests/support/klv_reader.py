"""Reads one KLV packet, as hexadecimal text on standard input, from the MISB standards alone.

Checks the framing and the checksum, and prints a line for each item:

    TAG number VALUE STEP    STEP is the resolution of the item's coding
    TAG bytes HEX

Scales are derived from each item's range here, where the library states them as constants. The
items of a universal set are numbered by their place in its table, from 1, and the fields of a pack
by their offset. The TAG of a nested item is a dotted path, in which series entries count from 0.
"""

import binascii
import math
import struct
import sys

PREFIX = bytes.fromhex("060E2B34")


def ber_length(data, at):
    if data[at] < 0x80:
        return data[at], at + 1
    end = at + 1 + (data[at] & 0x7F)
    return int.from_bytes(data[at + 1:end], "big"), end


def ber_oid(data, at=0):
    value = 0
    while data[at] & 0x80:
        value, at = value << 7 | data[at] & 0x7F, at + 1
    return value << 7 | data[at], at + 1


def members(value, universal=False):
    """Yields the tag or key, and the bytes, of each member of a set."""
    at = 0
    while at < len(value):
        name, at = (value[at:at + 16], at + 16) if universal else ber_oid(value, at)
        length, at = ber_length(value, at)
        assert at + length <= len(value), "a member runs past the end"
        yield name, value[at:at + length]
        at += length


# A coding turns bytes into a value and its step.

def integer(width, signed=False):
    def decode(data):
        assert len(data) == width, "wrong width"
        return int.from_bytes(data, "big", signed=signed), 0
    return decode


def scaled(width, step, origin=0, signed=False):
    return lambda data: (integer(width, signed)(data)[0] * step + origin, step)


def linear(width, low, high):
    return scaled(width, (high - low) / (256**width - 1), low)


def symmetric(width, limit):
    return scaled(width, 2 * limit / (256**width - 2), signed=True)


def imapb(width, low, high):
    step = 2.0 ** (math.ceil(math.log2(high - low)) - (8 * width - 1))
    origin = math.floor(low / step) * step if low < 0 < high else low  # makes zero exact
    return scaled(width, step, origin)


def ieee(layout):
    return lambda data: (struct.unpack(layout, data)[0], 0)


def oid(data):
    return ber_oid(data)[0], 0


U8, U16, U24, U32, U64 = (integer(width) for width in (1, 2, 3, 4, 8))
I8, I16, I32 = (integer(width, True) for width in (1, 2, 4))
FLOAT, DOUBLE, BYTES = ieee(">f"), ieee(">d"), None
LATITUDE, LONGITUDE, HEIGHT = symmetric(4, 90), symmetric(4, 180), linear(2, -900, 19000)


def tags(*rows):
    """From (coding, tag, tag, ...) rows. Tags that are left out hold bytes."""
    return {tag: coding for coding, *names in rows for tag in names}


def keys(*rows):
    """From (key after its prefix, coding) rows."""
    return {PREFIX + bytes.fromhex(key): (n, coding) for n, (key, coding) in enumerate(rows, 1)}


def running_sum(data):
    return sum(byte << 8 * (1 - i % 2) for i, byte in enumerate(data)) & 0xFFFF


def crc16(data):
    return binascii.crc_hqx(data, 0x1D0F)


def crc32_mpeg2(data):
    crc = 0xFFFFFFFF
    for byte in data:
        crc ^= byte << 24
        for _ in range(8):
            crc = crc << 1 ^ (0x104C11DB7 if crc >> 31 else 0)
    return crc


UAS_DATALINK = tags(
    (U8, 8, 9, 34, 47, 56, 61, 63, 65, 77), (I8, 39), (U16, 1, 60, 62), (U64, 2, 72),
    (scaled(1, 2), 43, 44), (linear(1, 0, 100), 36, 55),
    (linear(2, 0, 360), 5, 35, 64, 71), (linear(2, 0, 180), 16, 17), (linear(4, 0, 360), 18, 20),
    (linear(2, 0, 4095), 45, 46), (linear(2, 0, 5000), 37, 49, 53), (linear(2, 0, 10000), 22, 58),
    (linear(4, 0, 5e6), 21, 57), (HEIGHT, 15, 25, 38, 42, 54, 69, 75, 76, 78),
    (symmetric(2, 0.075), *range(26, 34)), (symmetric(2, 20), 6, 50, 52), (symmetric(2, 50), 7),
    (symmetric(2, 180), 51), (symmetric(2, 327), 79, 80),
    (LATITUDE, 13, 23, 40, 67, 82, 84, 86, 88, 90, 91, 92),
    (LONGITUDE, 14, 19, 24, 41, 68, 83, 85, 87, 89, 93))

GEOPOSITIONING = tags(
    (imapb(5, -1e9, 1e9), 1, 2, 3), (imapb(3, -25000, 25000), 4, 5, 6), (imapb(4, 0, 2), 7),
    (imapb(4, -1, 1), 8, 9), (imapb(2, -1, 1), 10, 11, 12), (imapb(2, -300, 300), 13, 14, 15),
    (imapb(4, -0.25, 0.25), 16, 17, 18), (imapb(2, -25, 25), 19, 20), (imapb(4, 0, 10000), 21),
    (FLOAT, *range(22, 32), *range(39, 43)), (imapb(2, 0.0001, 0.1), 36, 37),
    (U8, 38, 44), (U16, 34, 35, 45), (U64, 43))

REMOTE_VIDEO_TERMINAL = tags(
    (U8, 5, 8, 14, 18), (U16, 3, 4, 6), (U24, 16, 17, 20, 21), (U32, 1, 7, 9), (U64, 2))
POINT_OF_INTEREST = tags((U16, 1), (LATITUDE, 2), (LONGITUDE, 3), (HEIGHT, 4), (I8, 5))
AREA_OF_INTEREST = tags((U16, 1), (LATITUDE, 2, 4), (LONGITUDE, 3, 5), (I8, 6))


class Nested:
    """A coding whose `split` yields the name, the coding and the bytes of each part."""

    def __init__(self, split):
        self.split = split


def local_set(codings):
    return Nested(lambda data: ((tag, codings.get(tag), item) for tag, item in members(data)))


def target_pack(codings):
    def split(data):
        _, start = ber_oid(data)
        yield 0, oid, data[:start]
        yield from local_set(codings).split(data[start:])
    return Nested(split)


def series(coding):
    def split(data):
        at = count = 0
        while at < len(data):
            length, at = ber_length(data, at)
            assert at + length <= len(data), "an entry runs past the end"
            yield count, coding, data[at:at + length]
            at, count = at + length, count + 1
    return Nested(split)


def pack(*groups):
    """From (count, width, coding) rows; the value may end after any field."""
    def split(data):
        at = 0
        for count, width, coding in groups:
            for _ in range(count):
                if at < len(data):
                    yield at, coding, data[at:at + width]
                    at += width
        assert at == len(data), "not whole fields"
    return Nested(split)


def shortest(widest, step=0, origin=0):
    def decode(data):
        assert 1 <= len(data) <= widest and (len(data) == 1 or data[0]), "not the shortest form"
        return int.from_bytes(data, "big") * (step or 1) + origin, step
    return decode


def offset(data):
    code, step = shortest(3)(data)[0], 19.2 / 0x7FFFFF
    return (code & 0x7FFFFF) * (-step if code >> 23 else step), step


def runs(data):
    at = count = 0
    while at < len(data):
        middle = at + 1 + data[at]
        _, end = ber_length(data, middle)
        yield f"{count}.start", shortest(6), data[at + 1:middle]
        yield f"{count}.length", lambda length: (ber_length(length, 0)[0], 0), data[middle:end]
        at, count = end, count + 1


MASK, TEXTS = local_set({1: series(shortest(6)), 2: Nested(runs)}), local_set({})


def vmti(real, short, offset):
    """The codings of a target, a track item, a tracker, a VMTI set and a track set.

    `real` codes the numbers of packs, and `short` those that are items of their own.
    """
    uncertainty = (3, 2, real(2, 0, 650)), (3, 2, real(2, -1, 1))
    location = pack((1, 4, real(4, -90, 90)), (1, 4, real(4, -180, 180)),
                    (1, 2, real(2, -900, 19000)), *uncertainty)
    motion = pack((3, 2, real(2, -900, 900)), *uncertainty)
    field_of_view = short(2, 0, 180)
    tracker = tags((shortest(8), 1, 3, 4, 8), (U8, 2, 7), (series(location), 5, 9),
                   (motion, 10, 11))
    target = target_pack(tags(
        (shortest(6), 1, 2, 3), (U8, 4, 5, 7), (shortest(2), 6), (U24, 8), (shortest(3), 9),
        (offset, 10, 11, 13, 14, 15, 16), (short(2, -900, 19000), 12), (location, 17),
        (series(location), 18), (shortest(4), 19, 20), (U16, 21), (MASK, 101),
        (TEXTS, 102, 103, 105), (local_set(tracker), 104)))
    track_item = target_pack(tags(
        (shortest(8), 1), (shortest(6), 2, 5, 6), (shortest(4), 3, 4), (U8, 7, 8, 10),
        (shortest(2), 9), (U24, 11), (shortest(3), 12, 18, 20, 21), (location, 13),
        (series(location), 14), (motion, 15, 16), (U16, 17), (field_of_view, 22, 23), (MASK, 101),
        (TEXTS, 102, 103, 105)))
    data = tags((shortest(8), 2), (shortest(2), 4, 5, 6), (shortest(3), 7, 8, 9),
                (field_of_view, 11, 12), (series(target), 101))
    track = tags((shortest(8), 2, 5, 6), (U8, 4, 9), (series(location), 7), (shortest(2), 11),
                 (series(track_item), 101))
    return target, track_item, tracker, data, track


TARGET, TRACK_ITEM, TRACKER, VMTI, TRACK = vmti(
    linear, lambda width, low, high: shortest(width, (high - low) / 65535, low), offset)
*_, LATER_VMTI, LATER_TRACK = vmti(imapb, imapb, imapb(3, -19.2, 19.2))


def mapped(count, width, low, high):
    return count, width, imapb(width, low, high)


def rhos(count):
    return mapped(count, 2, -1, 1)


def photogrammetry(*groups):
    return pack((1, 8, U64), (1, 2, U16), *groups)


RHO = imapb(2, -1, 1)
POSITION = photogrammetry(mapped(3, 4, -7e6, 7e6), mapped(3, 2, 0, 650), rhos(3))
VELOCITY = photogrammetry(mapped(3, 2, -900, 900), mapped(3, 2, 0, 70), rhos(3))
ORIENTATION = photogrammetry(mapped(1, 4, 0, 2), mapped(2, 4, -1, 1), mapped(3, 2, 0, 0.2), rhos(3))
RATE = photogrammetry(mapped(3, 2, -1, 1), mapped(3, 2, 0, 1), rhos(3))

# By bytes 12 to 14 of the key.
PACK_PREFIX = "020501010e0103"
PACKS = {
    "030700": TARGET, "032000": TRACK_ITEM,
    "010300": POSITION, "010400": ORIENTATION, "010500": VELOCITY, "010800": RATE,  # platform
    "010a00": POSITION, "011000": ORIENTATION, "010b00": VELOCITY, "010900": RATE,  # sensor
    "010600": photogrammetry((1, 4, FLOAT), mapped(1, 2, 0, 650), (1, 1, U8)),  # slant range
    "010700": photogrammetry(mapped(5, 2, 1, 100)),  # dilution of precision
    "020100": photogrammetry(  # focal plane
        mapped(2, 2, -25, 25), mapped(1, 4, 0, 10000), mapped(2, 2, 0, 1), mapped(1, 2, 0, 350),
        rhos(3)),
    "020200": pack((2, 2, U16), mapped(1, 2, 0.0001, 0.1)),  # image size, deprecated
    "020201": photogrammetry((2, 2, U16), mapped(2, 2, 0.0001, 0.1)),  # image size
    "020300": photogrammetry((9, 4, FLOAT), rhos(6)),  # radial distortion
    "020400": photogrammetry((6, 4, FLOAT), rhos(3)),  # tangential decentring
    "020500": photogrammetry((4, 4, FLOAT), rhos(1)),  # affine correction
    "020600": photogrammetry(  # boresight
        mapped(3, 2, -300, 300), mapped(3, 4, -0.25, 0.25), mapped(3, 2, 0, 650),
        mapped(3, 2, 0, 2), rhos(15)),
}

# By the key after its prefix: the items, and the tag, width and function of the checksum.
LOCAL_SETS = {
    "020b01010e01030101000000": (UAS_DATALINK, (1, 2, running_sum)),
    "020b01010e01030322000000": (GEOPOSITIONING, (45, 2, crc16)),
    "020b01010e01030102000000": (REMOTE_VIDEO_TERMINAL, (1, 4, crc32_mpeg2)),
    "020b01010e0103010c000000": (POINT_OF_INTEREST, None),
    "020b01010e0103010d000000": (AREA_OF_INTEREST, None),
    "020301010e01030302000000": (tags((U8, 1, 2, 12, 19), (U16, 20, 22)), None),  # security
    "020301010e01030502000000": (tags((U64, 2, 5)), None),  # ancillary text
    "020301010e0103031c000000": (tags((U8, 2, 3, 4), (U16, 5), (U64, 1, 6)), None),  # quality
    "020b01010e01030306000000": (VMTI, (1, 2, running_sum)),
    "020301010e0103031e000000": (TRACK, (1, 2, running_sum)),
    "020301010e0103030b000000": (TRACKER, None),
    # The external and the internal correlations.
    "020b01010e01030304000000": (tags((RHO, *range(1, 253)), (U64, 253), (U16, 254)), None),
    "020301010e01030305000000": (tags((RHO, *range(1, 62)), (U64, 38), (U16, 39)), None),
}

# The tag of the edition, and the codings from edition 4.
EDITIONS = {
    "020b01010e01030306000000": (4, LATER_VMTI),
    "020301010e0103031e000000": (11, LATER_TRACK),
}

UNIVERSAL_SETS = {
    "020101010e01030501000000": keys(  # ancillary text
        ("01 01 01 01 0E 01 01 04 02 00 00 00", BYTES),
        ("01 01 01 03 07 02 01 01 01 05 00 00", U64),
        ("01 01 01 01 0E 01 01 04 04 00 00 00", BYTES),
        ("01 01 01 01 0E 01 01 04 01 00 00 00", BYTES),
        ("01 01 01 01 0E 01 01 03 20 00 00 00", U64),
    ),
    "020101010e01030301000000": keys(  # annotation
        ("01 01 01 01 01 03 03 01 00 00 00 00", U32),
        ("01 01 01 01 05 01 01 02 00 00 00 00", U8),
        ("01 01 01 07 04 09 02 00 00 00 00 00", BYTES),
        ("01 01 01 01 0E 01 02 05 01 00 00 00", BYTES),
        ("01 01 01 01 0E 01 02 05 02 00 00 00", BYTES),
        ("01 01 01 01 07 01 02 03 01 00 00 00", I16),
        ("01 01 01 01 07 01 02 03 02 00 00 00", I16),
        ("01 01 01 01 0E 01 02 05 03 00 00 00", I32),
        ("01 01 01 01 03 02 01 06 03 00 00 00", BYTES),
        ("01 01 01 01 0E 01 02 05 06 00 00 00", oid),
    ),
    "020101010208020000000000": keys(  # security
        ("01 01 01 03 02 08 02 01 00 00 00 00", BYTES),
        ("01 01 01 03 07 01 20 01 02 07 00 00", BYTES),
        ("01 01 01 03 07 01 20 01 02 08 00 00", BYTES),
        ("01 01 01 01 0E 01 02 03 02 00 00 00", BYTES),
        ("01 01 01 03 02 08 02 02 00 00 00 00", BYTES),
        ("01 01 01 03 07 01 20 01 02 09 00 00", BYTES),
        ("01 01 01 03 02 08 02 03 00 00 00 00", BYTES),
        ("01 01 01 03 02 08 02 06 00 00 00 00", BYTES),
        ("01 01 01 03 02 08 02 04 00 00 00 00", BYTES),
        ("01 01 01 03 02 08 02 05 00 00 00 00", BYTES),
        ("01 01 01 03 02 08 02 08 00 00 00 00", BYTES),
        ("01 01 01 03 07 01 20 01 02 06 00 00", BYTES),
        ("01 01 01 03 07 01 20 01 02 01 01 00", BYTES),
        ("01 01 01 03 02 08 02 07 00 00 00 00", BYTES),
        ("01 01 01 01 01 01 01 10 00 00 00 00", BYTES),
        ("01 01 01 01 01 01 02 10 00 00 00 00", BYTES),
        ("01 01 01 01 01 01 03 10 00 00 00 00", BYTES),
        ("01 01 01 01 01 01 04 10 00 00 00 00", BYTES),
        ("01 01 01 03 01 03 04 02 00 00 00 00", U8),
        ("01 01 01 03 01 03 04 03 00 00 00 00", U16),
        ("01 01 01 03 01 03 06 01 00 00 00 00", BYTES),
        ("01 01 01 01 0E 01 02 05 04 00 00 00", U16),
        ("01 01 01 01 0E 01 04 03 03 00 00 00", BYTES),
        ("01 01 01 01 0E 01 04 03 04 00 00 00", BYTES),
    ),
    "020101010e01010201010000": keys(  # Predator
        ("01 01 01 01 07 01 02 01 03 02 00 00", DOUBLE),
        ("01 01 01 01 07 01 02 01 03 04 00 00", DOUBLE),
        ("01 01 01 0A 07 01 02 01 03 16 00 00", FLOAT),
        ("01 01 01 01 07 01 01 01 00 00 00 00", BYTES),
        ("01 01 01 01 07 01 09 02 01 00 00 00", FLOAT),
        ("01 01 01 01 07 02 01 02 01 01 00 00", BYTES),
        ("01 01 01 01 07 02 01 02 07 01 00 00", BYTES),
        ("01 01 01 03 07 02 01 01 01 05 00 00", U64),
        ("01 01 01 03 07 01 02 01 03 07 01 00", DOUBLE),
        ("01 01 01 03 07 01 02 01 03 08 01 00", DOUBLE),
        ("01 01 01 03 07 01 02 01 03 09 01 00", DOUBLE),
        ("01 01 01 03 07 01 02 01 03 0A 01 00", DOUBLE),
        ("01 01 01 03 07 01 02 01 03 0B 01 00", DOUBLE),
        ("01 01 01 03 07 01 02 01 03 0C 01 00", DOUBLE),
        ("01 01 01 03 07 01 02 01 03 0D 01 00", DOUBLE),
        ("01 01 01 03 07 01 02 01 03 0E 01 00", DOUBLE),
        ("01 01 01 01 07 01 08 01 01 00 00 00", FLOAT),
        ("01 01 01 01 07 01 10 01 01 00 00 00", FLOAT),
        ("01 01 01 01 07 01 10 01 02 00 00 00", FLOAT),
        ("01 01 01 01 07 01 10 01 03 00 00 00", FLOAT),
        ("01 01 01 07 07 01 10 01 04 00 00 00", FLOAT),
        ("01 01 01 07 07 01 10 01 05 00 00 00", FLOAT),
        ("01 01 01 07 07 01 10 01 06 00 00 00", FLOAT),
        ("01 01 01 02 04 20 02 01 01 08 00 00", FLOAT),
        ("01 01 01 07 04 20 02 01 01 0A 01 00", FLOAT),
        ("01 01 01 01 07 01 02 01 02 02 00 00", FLOAT),
        ("01 01 01 03 07 01 02 01 02 04 02 00", DOUBLE),
        ("01 01 01 03 07 01 02 01 02 06 02 00", DOUBLE),
        ("01 01 01 01 04 20 01 02 01 01 00 00", BYTES),
        ("01 01 01 01 01 05 05 00 00 00 00 00", BYTES),
        ("01 01 01 01 01 01 20 01 00 00 00 00", BYTES),
    ),
}


def read(packet):
    """Yields the tag, the coding and the bytes of each item."""
    length, start = ber_length(packet, 16)
    assert packet[:4] == PREFIX and start + length == len(packet), "not one whole packet"
    name, value = packet[4:16].hex(), packet[start:]
    if name in UNIVERSAL_SETS:
        yield from ((*UNIVERSAL_SETS[name][key], data) for key, data in members(value, True))
        return
    if name.startswith(PACK_PREFIX) and name.endswith("0000"):
        yield from PACKS[name[len(PACK_PREFIX):-4]].split(value)
        return
    codings, checksum = LOCAL_SETS[name]
    items = list(members(value))
    edition, later_codings = EDITIONS.get(name, (None, None))
    if edition and int.from_bytes(dict(items).get(edition, b""), "big") >= 4:
        codings = later_codings
    if checksum:
        tag, width, function = checksum
        assert items.pop() == (tag, function(packet[:-width]).to_bytes(width, "big")), "checksum"
    yield from ((tag, codings.get(tag), data) for tag, data in items)


def flatten(items, path=""):
    for tag, coding, data in items:
        if isinstance(coding, Nested):
            yield from flatten(coding.split(data), f"{path}{tag}.")
        else:
            yield f"{path}{tag}", coding, data


def main():
    for tag, coding, data in flatten(read(bytes.fromhex(sys.stdin.read()))):
        print(tag, *(("number", *coding(data)) if coding else ("bytes", data.hex())))


if __name__ == "__main__":
    main()
