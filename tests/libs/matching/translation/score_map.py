"""Prints the score map of two raw grey images. Arguments: A B MASK WIDTH TYPE X0 Y0 X1 Y1 SX SY"""
import sys

import cv2
import numpy as np

width, kind, x0, y0, x1, y1, sx, sy = map(int, sys.argv[4:])
a, b, mask = (np.fromfile(path, np.uint8).reshape(-1, width) for path in sys.argv[1:4])


def normalised(image):
    chosen = image[y0:y1, x0:x1][mask[y0:y1, x0:x1] > 0]
    return np.clip(image.astype(int) - chosen.sum().item() // chosen.size + 128, 0, 255)


def mean_difference(dx, dy):
    """The region keeps clear of the image's edges by more than the search range."""
    usable = np.zeros(mask.shape, bool)
    usable[y0:y1 + 1, x0:x1 + 1] = mask[y0:y1 + 1, x0:x1 + 1] > 0
    overlap = np.zeros(mask.shape, bool)
    overlap[max(y0, y0 + dy):min(y1, y1 + dy) + 1, max(x0, x0 + dx):min(x1, x1 + dx) + 1] = True
    moved, moved_mask = (np.roll(image, (dy, dx), (0, 1)) for image in (b, mask))
    change = moved[overlap & (moved_mask > 0)].mean() - a[overlap & (mask > 0)].mean()
    levelled = np.clip(a + np.rint(change), 0, 255)
    return np.abs(levelled - moved)[usable & np.roll(usable, (dy, dx), (0, 1))].mean()


if kind == 0:
    a, b = normalised(a), normalised(b)
    scores = [[mean_difference(dx, dy) for dx in range(-sx, sx + 1)] for dy in range(-sy, sy + 1)]
else:
    method = cv2.TM_SQDIFF_NORMED if kind == 1 else cv2.TM_CCORR_NORMED
    scores = cv2.matchTemplate(a[y0:y1, x0:x1], b[y0 + sy:y1 - sy, x0 + sx:x1 - sx], method)
np.savetxt(sys.stdout, scores)
