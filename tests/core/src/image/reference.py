"""SciPy's answer to an image operation: reference.py OPERATION WIDTH HEIGHT CHANNELS NUMBER...

Pixels come on standard input and go to standard output.
"""
import sys

import numpy as np
from scipy import ndimage


def convolve(plane, rows, columns, *weights):
    kernel = np.reshape(weights, (int(rows), int(columns)))
    return ndimage.convolve(plane, kernel, mode="nearest")


def warp(plane, *transform):
    """Into a black picture of the same size."""
    y, x = np.indices(plane.shape)
    inverse = np.linalg.inv(np.reshape(transform, (3, 3)))
    u, v, w = np.tensordot(inverse, [x, y, np.ones_like(x)], 1)
    return ndimage.map_coordinates(plane, [v / w, u / w], order=1, mode="constant")


def scale(plane, factor_x, factor_y):
    y, x = np.indices((int(plane.shape[0] * factor_y + 0.5), int(plane.shape[1] * factor_x + 0.5)))
    positions = [(y + 0.5) / factor_y - 0.5, (x + 0.5) / factor_x - 0.5]
    return ndimage.map_coordinates(plane, positions, order=1, mode="nearest")


def dilate(plane, width, height):
    return ndimage.maximum_filter(plane, (int(height), int(width)), mode="nearest")


operation = globals()[sys.argv[1]]
width, height, channels = map(int, sys.argv[2:5])
pixels = np.frombuffer(sys.stdin.buffer.read(), np.uint8).reshape(height, width, channels)
numbers = [float(text) for text in sys.argv[5:]]
result = np.dstack([operation(pixels[..., i].astype(float), *numbers) for i in range(channels)])
sys.stdout.buffer.write(np.clip(np.rint(result), 0, 255).astype(np.uint8).tobytes())
