"""The blobs of a picture, strongest first: u, v, scale, response and contrast sign of each.

Arguments: the width and the threshold. Standard input: the grey bytes.
"""
import sys

import numpy as np

grey = np.frombuffer(sys.stdin.buffer.read(), np.uint8).reshape(-1, int(sys.argv[1])) / 255


def hessian(width, border, step):
    """The determinants and traces at the samples, in a frame of zeros."""
    half, lobe = width // 2, width // 3
    y, x = np.mgrid[-half:half + 1, -half:half + 1]
    xx = (abs(y) < lobe) * np.where(abs(x) <= lobe // 2, -2, 1)
    xy = (np.maximum(abs(x), abs(y)) <= lobe) * np.sign(x * y)
    rows, columns = (slice(border - half, size - border - half + 1, step) for size in grey.shape)
    windows = np.lib.stride_tricks.sliding_window_view(grey, xx.shape)[rows, columns]
    dxx, dyy, dxy = (np.pad(np.einsum("ijkl,kl", windows, k), 1) / width**2 for k in (xx, xx.T, xy))
    return np.maximum(dxx * dyy - (0.9 * dxy)**2, 0), dxx + dyy


def peak_offset(cube):
    slopes = np.gradient(cube)
    curvatures = np.array([[g[1, 1, 1] for g in np.gradient(slope)] for slope in slopes])
    for axis in range(3):
        curvatures[axis, axis] = np.diff(cube, 2, axis).squeeze()[1, 1]
    return -np.linalg.pinv(curvatures) @ [slope[1, 1, 1] for slope in slopes]


def blobs_of(octave, widths, is_last):
    step, border = 2 << octave, widths[-1] // 2 + 1
    maps, traces = map(np.array, zip(*(hessian(width, border, step) for width in widths)))
    first = min(octave, 1)
    searched = maps[first:len(maps) - (not is_last)]
    padded = np.pad(maps, ((1, 1), (0, 0), (0, 0)))
    for top in range(1, maps.shape[1] - 1, 3):
        for left in range(1, maps.shape[2] - 1, 3):
            block = searched[:, top:top + 3, left:left + 3]
            if block.size == 0 or block.max() < float(sys.argv[2]):
                continue
            s, y, x = np.add(np.unravel_index(block.argmax(), block.shape), (first, top, left))
            around = padded[:, y - 1:y + 2, x - 1:x + 2]
            ds, dy, dx = offset = peak_offset(around[s:s + 3])
            if around.max() == block.max() and abs(offset).max() < 0.55:
                yield (border + (x - 1 + dx) * step, border + (y - 1 + dy) * step,
                       0.4 * ((s + ds + 1) * step + 1), block.max(), np.sign(traces[s, y, x]))


octaves = [[3 * ((2 << o) * i + 1) for i in range(1, 5)] for o in range(4)]
octaves = [fit for widths in octaves if (fit := [w for w in widths if 2 * w - 1 <= min(grey.shape)])]
blobs = [b for o, widths in enumerate(octaves) for b in blobs_of(o, widths, o == len(octaves) - 1)]
for blob in sorted(blobs, key=lambda b: -b[3]):
    print(*blob)
