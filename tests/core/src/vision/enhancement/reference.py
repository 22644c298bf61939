"""The single-frame enhancements in NumPy, on packed pixels from standard input to standard output.

    reference.py OPERATION WIDTH BYTES_PER_PIXEL X Y W H [MORE...]
"""
import sys

import numpy as np


def table(values, low_fraction, high_fraction, target):
    bins = np.bincount(values.ravel(), minlength=256)
    bins[:5] = bins[251:] = 0
    bins[max(bins.argmax() - 1, 0):bins.argmax() + 2] = 0
    total, running, levels = bins.sum(), bins.cumsum(), np.arange(256)
    low = next(iter(levels[running > int(total * low_fraction)]), 0)
    high = next(iter(levels[running > int(total * high_fraction)]), 255)
    mean = (levels * bins)[low:high + 1].sum() // total if total else 0
    if high - low < 16:
        low, high = max((low + high) // 2 - 8, 0), min((low + high) // 2 + 8, 255)
    gamma = np.log(target) / np.log((mean - low) / (high - low)) if mean > low else target
    return np.clip((levels - low) / (high - low), 0, 1) ** np.clip(gamma, 0.2, 1.5) * 255


def enhance(frame, region, x, y, width, height, *settings):
    step = 1 if height < 400 else int(height) // 200
    measured = frame[int(y):int(y + height):step, int(x):int(x + width):step]
    return np.dstack([table(measured[..., c], *settings)[frame[region][..., c]]
                      for c in range(frame.shape[2])])


def deband(frame, region):
    pixels = frame[region]
    local = [pixels[:, max(k - 64, 0):k + 64].mean(axis=1) for k in range(pixels.shape[1])]
    return pixels + np.floor(pixels.mean(axis=(0, 1)) + 0.5) - np.floor(np.stack(local, axis=1))


def dehaze(frame, region):
    pixels = frame[region]
    minima = pixels.min(axis=1)
    dark = minima.min(axis=1)
    haziest = np.sort(pixels[dark >= 0.9 * dark.max()].reshape(-1, 3), axis=0)
    haze = haziest[-1 - len(haziest) // 100].astype(float)
    rows, box, reach = region[0], len(frame) // 16 | 1, len(frame) // 8
    share = (minima / haze).min(axis=1)
    nearby = [np.sort(share[max(y - reach, 0):y + reach + 1:reach // 32 + 1])
              for y in range(len(share))]
    share = np.array([values[len(values) // 4] for values in nearby])
    clear = np.pad(1 - 0.9 * share, (rows.start, len(frame) - rows.stop), "edge")
    for _ in range(2):
        clear = np.convolve(np.pad(clear, box // 2, "edge"), np.ones(box) / box, "valid")
    return (pixels - haze) / np.maximum(clear[rows], 0.15)[:, None, None] + haze


def main(operation, *numbers):
    width, depth, x, y, w, h = map(int, numbers[:6])
    frame = np.frombuffer(sys.stdin.buffer.read(), np.uint8).reshape(-1, width, depth).copy()
    colours, region = frame[..., :3], np.s_[y:y + h, x:x + w]
    result = globals()[operation](colours, region, *map(float, numbers[6:]))
    colours[region] = np.clip(result + 0.5, 0, 255)
    sys.stdout.buffer.write(frame.tobytes())


main(*sys.argv[1:])
