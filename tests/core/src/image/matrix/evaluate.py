"""Prints the value of a NumPy expression in the two matrices, a and b, on standard input."""
import sys

import numpy as np


def parse(text):
    parts = np.array([line.replace("i", "").split() for line in text.splitlines()], float)
    return np.real_if_close(parts.view(complex))


def correlate(search, pattern, shape, score):
    """score(window, pattern) for each placement of the pattern over the black-padded image."""
    margins = {"valid": [(0, 0)] * 2,
               "same": [(n // 2, (n - 1) // 2) for n in pattern.shape],
               "full": [(n - 1, n - 1) for n in pattern.shape]}
    windows = np.lib.stride_tricks.sliding_window_view(np.pad(search, margins[shape]), pattern.shape)
    return [[score(window, pattern) for window in row] for row in windows]


names = dict(zip("ab", map(parse, sys.stdin.read().split(";"))), np=np, correlate=correlate)
if "scipy" in sys.argv[1]:
    import scipy.ndimage
    import scipy.spatial.transform
    names["scipy"] = scipy
result = np.ascontiguousarray(np.atleast_2d(eval(sys.argv[1], names)), complex)
print(*result.shape, *result.view(float).ravel().tolist())
