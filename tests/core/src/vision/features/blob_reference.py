"""Orientations and extended descriptors of blobs, summed pixel by pixel.

Arguments: the width, "turned" or "upright", then u, v and scale of each blob. Standard input: the
grey bytes.
"""
import sys
from math import floor

import numpy as np

is_turned = sys.argv[2] == "turned"
grey = np.frombuffer(sys.stdin.buffer.read(), np.uint8).reshape(-1, int(sys.argv[1])).astype(int)


def box(row, column, rows, columns):
    return grey[max(row, 0):max(row + rows, 0), max(column, 0):max(column + columns, 0)].sum()


def haar(x, y, half, i, j, sigma):
    dx = box(y - half, x, 2 * half, half) - box(y - half, x - half, 2 * half, half)
    dy = box(y, x - half, half, 2 * half) - box(y - half, x - half, half, 2 * half)
    return complex(dx, dy) * np.exp(-(i * i + j * j) / (2 * sigma * sigma))


def orient(x, y, step):
    responses = np.array([haar(x + i * step, y + j * step, 2 * step, i, j, 2)
                          for i in range(-6, 7) for j in range(-6, 7) if i * i + j * j < 36])
    angles = np.angle(responses) % (2 * np.pi)
    beyond = [(angles - start) % (2 * np.pi) for start in np.arange(0, 2 * np.pi, 0.15)]
    sums = [responses[(angles > 0) & (b > 0) & (b < np.pi / 3)].sum() for b in beyond]
    return np.angle(max(sums, key=abs)) % (2 * np.pi)


def whole(u):
    return floor(u + 1) if is_turned else int(u + 0.5)


def cell(u, v, scale, turn, left, top):
    first, second = np.zeros(4), np.zeros(4)
    for i in range(left, left + 5):
        for j in range(top, top + 5):
            at = complex(i, j) * scale * turn + complex(u, v)
            d = haar(whole(at.real), whole(at.imag), int(scale + 0.5), i, j, 3.3) / turn
            (first if first[1] >= 0 else second)[0::2] += d.real, abs(d.real)
            (first if first[0] >= 0 else second)[1::2] += d.imag, abs(d.imag)
    return [*first, *second]


for u, v, scale in np.array(sys.argv[3:], float).reshape(-1, 3):
    if not is_turned:
        u, v = whole(u), whole(v)
    angle = orient(whole(u), whole(v), int(scale + 0.5)) if is_turned else 0
    corners = range(-10, 10, 5)
    values = np.ravel([cell(u, v, scale, np.exp(1j * angle), left, top)
                       for left in corners for top in corners])
    print(angle, *(values / np.linalg.norm(values)))
