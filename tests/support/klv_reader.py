"""Reads one KLV packet, as hexadecimal text on standard input, from the MISB standards alone.

Checks the framing and the checksum, and prints a line for each item:

    TAG number VALUE STEP    STEP is the resolution of the item's coding
    TAG bytes HEX

Scales are derived from each item's range here, where the library states them as constants. The
items of a universal set are numbered by their place in its table, from 1.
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
    return scaled(width, 2.0 ** (math.ceil(math.log2(high - low)) - (8 * width - 1)), low)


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
    codings, checksum = LOCAL_SETS[name]
    items = list(members(value))
    if checksum:
        tag, width, function = checksum
        assert items.pop() == (tag, function(packet[:-width]).to_bytes(width, "big")), "checksum"
    yield from ((tag, codings.get(tag), data) for tag, data in items)


def main():
    for tag, coding, data in read(bytes.fromhex(sys.stdin.read())):
        print(tag, *(("number", *coding(data)) if coding else ("bytes", data.hex())))


if __name__ == "__main__":
    main()
