"""Adds UAS Datalink sets to a transport stream that ffmpeg made, without any code of the SDK.

usage: add_klv.py FILE STYLE LEAD [SENSOR]

One set is made for each video packet. Its time stamp is that packet's PTS, so a reader's output
shows which set it has paired with a frame. The set goes LEAD video packets before its own. Each
SENSOR, a number, has a PID of its own, and that number is added to its time stamps.
"""

import struct
import sys

PACKET = 188
VIDEO_PID = 0x100
KLV_PID = 0x1F0
KEY = bytes.fromhex("060e2b34020b01010e01030101000000")


def video_pts(packet):
    """The PTS of the video PES packet that begins here, if one does."""
    if struct.unpack(">H", packet[1:3])[0] & 0x5FFF != 0x4000 | VIDEO_PID:
        return None
    pes = packet[5 + packet[4]:] if packet[3] & 0x20 else packet[4:]
    high, middle, low = struct.unpack(">BHH", pes[9:14])
    return (high >> 1 & 7) << 30 | middle >> 1 << 15 | low >> 1


def framed(items):
    """The set of these items, which with the checksum must be shorter than 128 bytes."""
    body = KEY + bytes([len(items) + 4]) + items + b"\x01\x02"
    checksum = sum(byte << 8 * (1 - index % 2) for index, byte in enumerate(body))
    return body + struct.pack(">H", checksum & 0xFFFF)


def datalink_set(pts):
    return framed(struct.pack(">BBQ BBi BBi", 2, 8, pts, 13, 4, 1 << 30, 14, 4, -(1 << 29)))


def cell(data, fragment):
    return struct.pack(">BBBH", 0, 0, fragment << 6 | 0x0F, len(data)) + data


def transport_packet(stream_id, payload, pts=None):
    header = b"\x80\x00\x00"
    if pts is not None:
        header = b"\x80\x80\x05" + struct.pack(
            ">BHH", 0x21 | pts >> 30 << 1, pts >> 14 & 0xFFFF | 1, pts << 1 & 0xFFFF | 1)
    pes = b"\0\0\1" + struct.pack(">BH", stream_id, len(header + payload)) + header + payload
    stuffing = PACKET - 5 - len(pes)
    start = struct.pack(">BHBB", 0x47, 0x4000 | KLV_PID, 0x30, stuffing)
    return start + b"\0".ljust(stuffing, b"\xff") + pes


STYLES = {
    "bare": lambda klv, pts: transport_packet(0xFC, klv, pts),
    "cells": lambda klv, pts: transport_packet(0xFC, cell(klv, 3), pts),
    "fragments": lambda klv, pts: (transport_packet(0xFC, cell(klv[:21], 2), pts)
                                   + transport_packet(0xFC, cell(klv[21:], 1))),
    "after-a-stump": lambda klv, pts: (transport_packet(0xBD, klv[:20], pts)
                                       + transport_packet(0xBD, klv, pts)),
    "untimed": lambda klv, pts: transport_packet(0xBD, klv),
    "other-clock": lambda klv, pts: transport_packet(0xFC, klv, pts + 10**9),
}


def main(path, style, lead, sensor="0"):
    header = [struct.pack(">BH", 0x47, 0x4000 | pid) for pid in (KLV_PID, KLV_PID + int(sensor))]
    with open(path, "rb") as file:
        packets = list(iter(lambda: file.read(PACKET), b""))
    pictures = [(index, pts) for index, pts in enumerate(map(video_pts, packets)) if pts is not None]
    packets.append(b"")
    for number, (_, pts) in reversed(list(enumerate(pictures))):
        slot = max(number - int(lead), 0)
        index = pictures[slot][0] if slot < len(pictures) else -1
        klv = STYLES[style](datalink_set(pts + int(sensor)), pts).replace(*header)
        packets[index] = klv + packets[index]
    with open(path, "wb") as file:
        file.write(b"".join(packets))


if __name__ == "__main__":
    main(*sys.argv[1:])
