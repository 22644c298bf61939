"""Writes a small X2D file of two cameras and frames 100 to 102: make_x2d.py FILE VERSION [OPTION...]

Fields come in unusual orders and sizes, among unknown ones. Options: no-index, frame-info, padded
(zeros follow the records of each block), and the hostile empty-cameras (records without bytes) and empty-fields (a thousand in each camera record).
"""

import sys
from struct import pack


def text(content):
    return pack("<I", len(content) + 4) + content


def item(content, identifier=0):
    return pack("<Hi", identifier, len(content)) + content


def block(content, identifier=0, value=0):
    return pack("<Hii", identifier, len(content), value) + content


def description(kind, *fields):
    result = pack("<HI", kind, len(fields))
    for identifier, size, *extra in fields:
        extra = b"".join(extra)
        result += pack("<HiI", identifier, size, len(extra)) + extra
    return result


QUARTER = pack("<f", 0.25)
FORMATS = [
    description(0xDFAA, (0xAA01, 4, QUARTER), (0x7777, -1), (0xAA00, 3, QUARTER),
                (0xAA02, 1, QUARTER), (0xAA03, 2, QUARTER), (0xAA04, 0, pack("<I", 9))),
    description(0x1234, (1, 5)),
    description(0xDFD0, (0xAA01, 4), (0xAA02, 4)),
    description(0xDFCC, (0xCC00, 2), (0xCC01, 2), (0xCC02, 2)),
    description(0xDFBB, (0xBB00, -1), (0xBB01, 4)),
    description(0xDFEE, (0xCC00, 1)),
]


def camera_block(number, camera, padding=b""):
    centroid = pack("<I", 4 * number) + text(b"??") + (70000 + camera).to_bytes(3, "little")
    centroid += pack("<BH", 10, 2) + bytes(2)
    blob = text(pack("<4H", 2, 5, 6, 3) + b"abc" + pack("<3H", 5, 7, 0)) + pack("<I", 3)
    records = [centroid * (camera + 1), b"other", pack("<if", 4, 1.5), pack("<3H", 1, 2, 3),
               blob * 5]
    frame_byte = b"" if camera else bytes([number])
    return block(b"".join(block(r + padding) for r in records) + block(frame_byte))


def header_blocks(options):
    cameras = description(0xCFAA, (0xAA00, 4), (0xAA02, 4), (0xAA08, -1), (0xAA10, -1),
                          *[(0x7777, 0)] * (1000 if "empty-fields" in options else 1))
    cameras += pack("<I", 2)
    for identifier in (3, 7):
        cameras += pack("<Ii", 640, identifier) + text(b"left") + text(b"1 1 2 3 4 5 ")
    if "empty-cameras" in options:
        cameras = description(0xCFAA) + pack("<I", 500)
    info = description(0xCFAB, (0xAA05, 8), (0xAA06, -1)) + pack("<d", 120) + text(cameras)
    timecode = description(0x5CAA, (0x5C01, -1)) + text(b"10 20 30 15 1 0 0 2")
    return item(b"unknown", 9) + item(info, 0) + item(timecode, 1)


def make(version, options):
    offset = "<q" if version >= 3 else "<i"
    numbers = range(100, 103)
    head = pack("<i", version) + b"".join(item(pack("<I", n)) for n in (2, 3, len(FORMATS)))
    head += b"".join(map(item, FORMATS))
    blocks = item(description(0xFDDF), 0xFDDF) if "frame-info" in options else b""
    blocks += header_blocks(options)
    start = len(head) + 2 * len(item(pack(offset, 0))) + len(blocks)

    padding = bytes(3) if "padded" in options else b""
    frames, index = b"", pack("<I", len(numbers))
    for number in numbers:
        index += pack("<i", number) + pack(offset, start + len(frames))
        cameras = (camera_block(number, camera, padding) for camera in (0, 1))
        frames += block(b"".join(cameras), 0xFFFF, number)
    index_offset, index = (-1, b"") if "no-index" in options else (start + len(frames), index)
    head += item(pack(offset, index_offset)) + item(pack(offset, start))
    return head + blocks + frames + index


if __name__ == "__main__":
    with open(sys.argv[1], "wb") as file:
        file.write(make(int(sys.argv[2]), sys.argv[3:]))
