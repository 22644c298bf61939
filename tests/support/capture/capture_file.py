"""Makes head-camera capture files from grey pictures, without any of Quarnel's own code.

    take = Take(channel=1, start=1000, frames=len(pictures))
    write_capture("channel1.vesk", take, lambda index: pictures[index])

After an import, project frame i of that channel shows pictures[i], with the recorder's counter
burnt in. Needs NumPy, and ffmpeg with libx264.

As a program it writes takes of a test pattern, each from the fields of a `Take` in JSON:

    capture_file.py channel1.vesk '{"channel": 1}' channel2.vesk '{"channel": 2, "lead_in": 9}'
"""

import dataclasses
import functools
import json
import re
import struct
import subprocess
import sys
import tempfile
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import numpy as np

PICTURE_DELAY = 2  # A picture lies this many records after the one that bears its number.
VIDEO_PID = 0x1011
PACKET_SIZE = 188
PACKET_PAYLOAD = 184
FILE_HEADER = struct.Struct("<IIQQ7I4xQ192x")
FRAME_HEADER = struct.Struct("<I12xii8x4B5xB6x8x12I2xH6s14x")
I_FRAME, P_FRAME, B_FRAME = 1, 2, 3
IN_PROGRESS, COMPLETED = 1, 2

# The digits 0 to 9: a word for each row, with the leftmost pixel in the highest bit.
FONT = [
    "0000 0FC0 1FE0 1860 3870 3030 3030 3030 3030 3030 3030 1870 1860 1FE0 0FC0 0000",
    "0000 0300 0700 0F00 0F00 0300 0300 0300 0300 0300 0300 0300 0300 0FC0 0FC0 0000",
    "0000 0FC0 1FE0 3870 3030 0030 0070 00E0 01C0 0380 0700 0E00 1C00 3FF0 3FF0 0000",
    "0000 0FC0 1FE0 3830 3030 0030 0060 03C0 03C0 0060 0030 3030 3870 1FE0 0FC0 0000",
    "0000 3000 3000 3000 3000 3300 3300 3300 3300 3FF0 3FF0 0300 0300 0300 0300 0000",
    "0000 3FF0 3FF0 3000 3000 3F80 3FC0 00C0 0060 0030 0030 3030 3870 1FE0 0FC0 0000",
    "0000 03F0 03F0 0E00 1C00 1800 3000 3F80 3FE0 3070 3030 3030 1860 1FE0 0FC0 0000",
    "0000 3FF0 3FF0 0030 0030 0070 00E0 01C0 0380 0700 0E00 1C00 3800 3000 3000 0000",
    "0000 0FC0 1FE0 1860 3030 3030 1860 0FC0 0FC0 1860 3030 3030 1860 1FE0 0FC0 0000",
    "0000 0FC0 1FE0 1860 3030 3030 1830 1FF0 0FF0 0030 0070 00E0 03C0 0F80 0E00 0000",
]
GLYPHS = [
    np.unpackbits(np.frombuffer(bytes.fromhex(rows), np.uint8)).reshape(16, 16) * 255
    for rows in FONT
]


@dataclasses.dataclass
class Take:
    """What one channel of the recorder was asked to do, and what happened to it."""

    channel: int = 0
    start: int = 1000  # The frame number at which the take begins.
    frames: int = 10  # The pictures recorded from there to the stop.
    lead_in: int = 3  # The records before the start.
    lag: int = 0  # By how many frames the pictures trail their records' numbers.
    dropped: tuple = ()  # Indices of pictures that the recorder lost.
    size: tuple = (1280, 720)
    burn_in: tuple = (16, 8)  # The counter's position; None for no counter.
    counter_step: int = 1  # 10, 5 or 4 in a recorder that is locked to a timecode.
    timing: tuple = (27_000_000, 900_000)
    jam_sync: tuple = (10, 20, 30, 0)
    lock_pin: int = 0  # Rises by one after each lost picture.
    uid: int = 0x5EED
    logger_id: str = "001a2b3c4d5e"
    finished: bool = True  # False leaves the header as a power loss does.
    properties: dict = dataclasses.field(default_factory=dict)  # A value of None removes one.
    group_size: int = 10
    b_frames: int = 0  # With these the groups are open.
    qp: int = 10
    cabac: bool = True  # Or else the simpler entropy coding.
    markers: tuple = ()  # Where the test pattern shows black dots, as x and y.
    video_path: str = None  # Also keeps the bare H.264 stream.

    @property
    def first(self):
        return self.start - self.lead_in

    @property
    def stop(self):
        return self.start + self.frames - 1

    def picture_indices(self):
        """For each record, the picture that it shows; 0 is the one at the start of the take."""
        lead_out = PICTURE_DELAY + 1 + self.lag
        count = self.lead_in + self.frames + lead_out
        begin = -self.lead_in - PICTURE_DELAY - self.lag
        candidates = range(begin, begin + count + len(self.dropped))
        return [index for index in candidates if index not in self.dropped][:count]


def write_capture(path, take, render):
    """Writes a take whose picture i is render(i), a uint8 array of height by width.

    `render` is asked only for 0 <= i < take.frames + len(take.dropped), once for each; the records
    before and after those repeat the first and the last picture.
    """
    render = functools.lru_cache(maxsize=1)(render)
    indices = take.picture_indices()
    last = take.frames + len(take.dropped) - 1
    pictures = (_with_counter(render(min(max(i, 0), last)), take, i) for i in indices)
    video = _encode(pictures, take)
    if take.video_path:
        Path(take.video_path).write_bytes(video)

    units = _access_units(video)
    assert len(units) == len(indices), "the encoder lost pictures"
    records = [_record(take, *entry) for entry in zip(range(len(units)), indices, units)]
    block = _property_block(take)
    Path(path).write_bytes(b"".join([_file_header(take, block, records), block, *records]))


def moving_pattern(take):
    """A renderer of fine texture that drifts behind the markers, and differs between channels."""
    width, height = take.size
    y, x = np.mgrid[:height, :width]
    waves = 128 + 60 * np.sin(x / 23 + take.channel) + 50 * np.cos(y / 17 + x / 91)
    grain = np.random.default_rng(take.channel).integers(-6, 7, waves.shape)
    texture = (waves + grain).astype(np.uint8)
    is_free = np.ones(waves.shape, bool)
    for column, row in take.markers:
        is_free &= np.hypot(x - column, y - row) > 7
    return lambda index: np.roll(texture, 3 * index, axis=1) * is_free


def _with_counter(picture, take, index):
    picture = np.array(picture, np.uint8)
    assert picture.shape[::-1] == tuple(take.size), "the picture is not of the take's size"
    if take.burn_in:
        x, y = take.burn_in
        digits = f"{(take.start + index) * take.counter_step % 10**8:08d}"
        picture[y : y + 16, x : x + 128] = np.hstack([GLYPHS[int(digit)] for digit in digits])
    return picture


def _encode(pictures, take):
    width, height = take.size
    options = (
        f"keyint={take.group_size}:min-keyint={take.group_size}:scenecut=0:repeat-headers=1:aud=1"
        f":bframes={take.b_frames}:b-adapt=0:b-pyramid=none:open-gop={int(take.b_frames > 0)}"
        f":cabac={int(take.cabac)}"
    )
    command = (
        f"ffmpeg -v error -f rawvideo -pix_fmt gray -s {width}x{height} -r 30 -i - -c:v libx264"
        f" -preset superfast -qp {take.qp} -pix_fmt yuv420p -x264-params {options} -f h264 -"
    )
    with tempfile.TemporaryFile() as video:
        with subprocess.Popen(command.split(), stdin=subprocess.PIPE, stdout=video) as encoder:
            for picture in pictures:
                encoder.stdin.write(picture.tobytes())
        if encoder.returncode != 0:
            raise RuntimeError("ffmpeg could not encode the pictures")
        video.seek(0)
        return video.read()


def _access_units(video):
    return re.split(rb"(?=\x00\x00\x00\x01\x09)", video)[1:]


def _frame_type(unit):
    # The delimiter's primary_pic_type (ITU-T H.264, table 7-5).
    return (I_FRAME, P_FRAME, B_FRAME)[unit[5] >> 5]


def _packets(unit):
    """The unit in transport packets with no PES header; the last is filled up with 0xFF."""
    for count, begin in enumerate(range(0, len(unit), PACKET_PAYLOAD)):
        header = struct.pack(">BHB", 0x47, VIDEO_PID, 0x10 | count % 16)
        yield header + unit[begin : begin + PACKET_PAYLOAD].ljust(PACKET_PAYLOAD, b"\xff")


def _record(take, position, index, unit):
    payload = b"".join(_packets(unit))
    data_end = len(payload) - -len(unit) % PACKET_PAYLOAD
    losses = sum(lost < index for lost in take.dropped)
    standard_not_given, bit_rate, data_begin, i_frame_nals_only = 255, 0, 4, 0
    header = FRAME_HEADER.pack(
        100, *take.timing, *take.jam_sync, standard_not_given,
        take.first + position, take.channel, *take.size, bit_rate, _frame_type(unit),
        len(payload), data_begin, data_end - 4, VIDEO_PID, i_frame_nals_only, take.start,
        take.lock_pin + losses, bytes.fromhex(take.logger_id),
    )  # fmt: skip
    return header + payload


def _property_block(take):
    counter = f"hardware.fpga.framecount_burn_in.{take.channel}"
    x, y = take.burn_in or (None, None)
    properties = {
        "this_capture.channel_number": take.channel,
        "this_capture.capture_name": "take",
        "this_capture.start_frame_number": take.start,
        "system.bundle.version": 201210171306,
        "system.framerate": 30,
        f"{counter}.enabled": int(bool(take.burn_in)),
        f"{counter}.pos.x": x,
        f"{counter}.pos.y": y,
        **take.properties,
    }
    pairs = sorted(pair for pair in properties.items() if pair[1] is not None)
    texts = [str(text).encode() for pair in pairs for text in pair]
    return struct.pack("<I", len(pairs)) + b"".join(struct.pack("<I", len(t)) + t for t in texts)


def _file_header(take, block, records):
    offsets = np.cumsum([FILE_HEADER.size + len(block), *map(len, records[:-1])]).tolist()
    near_last = offsets[max(len(records) - 5, 0)]
    last = take.first + len(records) - 1
    if take.finished:
        last_offset, stop, status, guaranteed = offsets[-1], take.stop, COMPLETED, last - 1
    else:
        last_offset, stop, status, guaranteed, last = 0, 0, IN_PROGRESS, 0, 0
    return FILE_HEADER.pack(
        101, 0, offsets[0], last_offset, stop, take.start, take.first, last, status, take.uid,
        guaranteed, near_last,
    )  # fmt: skip


def _write_pattern(path, fields):
    take = Take(**json.loads(fields))
    write_capture(path, take, moving_pattern(take))


if __name__ == "__main__":
    with ThreadPoolExecutor(4) as pool:
        list(pool.map(_write_pattern, sys.argv[1::2], sys.argv[2::2]))
