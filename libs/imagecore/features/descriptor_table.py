#!/usr/bin/python3
"""Trains descriptor_table.inc: the mean and the principal components of log-polar histograms.

The histograms are computed here as tic_orientations.cpp and LogPolarHistogram.cpp compute them,
and the tests compare the two. A new table makes stored features incomparable with new ones.
"""

import os
from pathlib import Path

os.environ["OPENBLAS_NUM_THREADS"] = "1"

import numpy as np
from scipy import ndimage

TABLE = Path(__file__).with_suffix(".inc")
SEED = 1
COMPONENTS = 128
CORNERS_PER_LEVEL = 250
# The tests judge the table on other photographs.
PHOTOGRAPHS = {
    "/usr/share/doc/opencv-doc/examples/data": "aero3.jpg aloeL.jpg baboon.jpg board.jpg "
    "butterfly.jpg fruits.jpg home.jpg leuvenA.jpg messi5.jpg rubberwhale1.png squirrel_cls.jpg "
    "starry_night.jpg",
    "/usr/lib/python3/dist-packages/skimage/data": "astronaut.png brick.png camera.png chelsea.png "
    "coffee.png grass.png gravel.png moon.png motorcycle_left.png rocket.jpg",
}

GAUSSIAN = np.array([[2, 7, 12], [7, 31, 52], [12, 52, 127]])[np.ix_(*[[0, 1, 2, 1, 0]] * 2)] / 571
DY, DX = np.mgrid[-18:19, -18:19]
SQUARES = DX**2 + DY**2
DISC = SQUARES <= 15**2


def shared_between(position, count):
    """Rows that split 1 between the two bins, of a circle of `count`, around each position."""
    first = position.astype(int)
    bins = np.eye(count)
    share = (position - first)[:, None]
    return (1 - share) * bins[first] + share * bins[(first + 1) % count]


def cell_weights():
    """For each pixel of the disc, its weight in the centre and in the sectors of the two rings."""
    radius = np.sqrt(SQUARES[DISC])
    sectors = shared_between((np.arctan2(DY, DX)[DISC] + np.pi) * 1.2716204, 8)
    centre, inner, outer = (np.interp(radius, [3, 8.5, 13], ring)[:, None] for ring in np.eye(3))
    rings = [centre / centre.sum()] + [sectors * r * 8 / r.sum() for r in (inner, outer)]
    return np.hstack(rings) * np.exp(-SQUARES[DISC] / 112.5)[:, None]


CELLS = cell_weights()


def gradients(patch):
    """Lengths, and angles from -pi, of the smoothed patch's gradients on the disc."""
    smooth = ndimage.correlate(patch.astype(float), GAUSSIAN)
    dx, dy = ndimage.sobel(smooth, 1)[DISC], ndimage.sobel(smooth, 0)[DISC]
    return np.hypot(dx, dy), np.arctan2(dy, dx) + np.pi


def orientations(image, x, y):
    left, top = int(x - 19), int(y - 19)
    length, angle = gradients(image[top : top + 37, left : left + 37])
    bins = length * np.exp(-SQUARES[DISC] / 450) @ shared_between(angle * 5.6969366, 36)
    for _ in range(6):
        bins = ndimage.correlate1d(bins, [0.25, 0.5, 0.25], mode="wrap")
    before, after = np.roll(bins, 1), np.roll(bins, -1)
    (peaks,) = np.nonzero((bins >= 0.8 * bins.max()) & (bins > before) & (bins > after))
    position = peaks + 0.5 * (before - after)[peaks] / (before - 2 * bins + after)[peaks]
    return position * 0.17553294 % (2 * np.pi) - np.pi if 1 <= len(peaks) <= 4 else np.zeros(1)


def histogram(image, x, y, orientation):
    c, s = np.cos(orientation), np.sin(orientation)
    places = [y + DX * s + DY * c, x + DX * c - DY * s]
    length, angle = gradients(ndimage.map_coordinates(image, places, float, order=1))
    values = (CELLS.T * length @ shared_between(angle * 2.540011, 16)).ravel()
    return values / np.linalg.norm(values)


def training_histograms(path, random):
    import cv2

    image = cv2.imread(path, cv2.IMREAD_GRAYSCALE)
    for _ in range(3):
        inside = np.pad(np.ones(np.subtract(image.shape, 44), np.uint8), 22)
        corners = cv2.goodFeaturesToTrack(image, 0, 0.005, 4, mask=inside, blockSize=5)[:, 0]
        for x, y in random.permutation(corners)[:CORNERS_PER_LEVEL]:
            yield from (histogram(image, x, y, angle) for angle in orientations(image, x, y))
        image = cv2.pyrDown(image)


def main():
    random = np.random.default_rng(SEED)
    paths = [f"{folder}/{name}" for folder, names in PHOTOGRAPHS.items() for name in names.split()]
    samples = np.array([h for path in paths for h in training_histograms(path, random)])
    directions = np.linalg.eigh(np.cov(samples.T))[1].T[::-1][:COMPONENTS]
    # An eigenvector's sign is arbitrary; its largest entry is made positive.
    directions *= np.sign([row[np.abs(row).argmax()] for row in directions])[:, None]
    table = np.vstack([samples.mean(0), directions])
    header = f"Written by {Path(__file__).name} from {len(samples)} patches."
    np.savetxt(TABLE, table.reshape(-1, 8), "%.5f,", " ", header=header, comments="// ")


if __name__ == "__main__":
    main()
