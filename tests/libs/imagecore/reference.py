"""NumPy's and SciPy's answers for the image core's tests."""

import runpy
from pathlib import Path

import numpy as np
from scipy import ndimage


def warps(image, *maps):
    y, x = np.indices(image.shape)
    for matrix in maps:
        u, v, w = np.tensordot(np.linalg.inv(matrix), [x, y, np.ones_like(x)], 1)
        yield ndimage.map_coordinates(image, [v / w, u / w], order=1, cval=-1)


def pyramid(image):
    for _ in range(4):
        yield image
        for axis in 0, 1:
            image = ndimage.correlate1d(image, np.array([1, 4, 6, 4, 1]) / 16, axis, mode="mirror")
        image = image[::2, ::2]


def filters(image):
    def inside(kernel):
        r = len(kernel) // 2
        return np.pad(ndimage.correlate(image, kernel)[r:-r, r:-r], r)

    half = [[2, 7, 12, 7, 2], [7, 31, 52, 31, 7], [12, 52, 127, 52, 12]]
    s, d, dd = [1, 2, 1], [-1, 0, 1], [1, -2, 1]
    sobels = [inside(np.outer(*taps)) for taps in [(s, d), (d, s), (s, dd), (dd, s), (d, d)]]
    polar = [np.hypot(*sobels[:2]), np.arctan2(sobels[1], sobels[0])]
    return [inside(np.array(half + half[1::-1]) / 571)] + sobels + polar


def descriptors(image, places):
    """For each place, a row for each orientation: the angle, and the descriptor before rounding."""
    folder = Path(__file__).parents[3] / "libs/imagecore/features"
    trainer = runpy.run_path(folder / "descriptor_table.py")
    table = np.loadtxt(trainer["TABLE"], comments="//", delimiter=",", usecols=range(8))
    mean, *directions = table.reshape(129, 272)
    for x, y in places:
        angles = trainer["orientations"](image, x, y)
        values = np.array([trainer["histogram"](image, x, y, angle) for angle in angles]) - mean
        yield np.c_[angles, np.clip(values @ np.transpose(directions) * 256 + 127, 0, 255)]
