#!/usr/bin/python3
"""Trains the forests and localizers of the default marker detector on synthetic pictures.

    scripts/build release detection_features
    capture/detection/training/train.py build/release/lib/libdetection_features.so

The same seed gives the same models.
"""

import argparse
import ctypes
from concurrent.futures import ProcessPoolExecutor
from itertools import repeat
from pathlib import Path

import numpy as np
from numpy.ctypeslib import ndpointer
from sklearn.decomposition import PCA
from sklearn.ensemble import RandomForestClassifier
from sklearn.linear_model import Ridge

import formats
import scenes

FEATURE_COUNT = 241
PATCH_SIDE = 16
STEEPEST = 0.22  # The least ratio of a marker's axes: tilted by 77 degrees.
MOST_WINDOWS = 40000  # of one picture
BACKGROUND_WINDOWS = 700  # kept of one picture


class Features:
    """The detector's own view of a picture: see Features.cpp."""

    def __init__(self, path):
        self.library = ctypes.CDLL(str(path))
        integer, real = ctypes.c_int, ctypes.c_float
        picture = [ndpointer(np.uint8, flags="C"), integer, integer]
        self.library.describe_windows.argtypes = picture + [
            ctypes.c_bool, integer, ndpointer(np.float32), ndpointer(np.float32)]
        self.library.sample_patch.argtypes = picture + [
            real, real, integer, integer, ndpointer(np.float64)]

    def windows(self, image, is_black):
        places = np.empty((MOST_WINDOWS, 3), np.float32)
        features = np.empty((MOST_WINDOWS, FEATURE_COUNT), np.float32)
        count = self.library.describe_windows(image, *image.shape[::-1], is_black, MOST_WINDOWS,
                                              places, features)
        return places[:count], features[:count]

    def patch(self, image, x, y, extent):
        patch = np.empty(PATCH_SIDE ** 2)
        self.library.sample_patch(image, *image.shape[::-1], x, y, extent, PATCH_SIDE, patch)
        return patch


def label_windows(places, markers):
    """The windows that frame a marker well, and those that clearly frame none."""
    x, y, side = (column[:, None] for column in places.T)
    offset = np.hypot(x - [m.x for m in markers], y - [m.y for m in markers]) / side
    radii_across = side / [m.major for m in markers]
    too_steep = np.array([m.minor < STEEPEST * m.major for m in markers])
    framed = (offset < 0.1) & (radii_across > 2.6) & (radii_across < 5.0) & ~too_steep
    nearly = (offset < 0.2) & (radii_across > 2.0) & (radii_across < 6.5)
    return np.flatnonzero(framed.any(axis=1)), np.flatnonzero(~nearly.any(axis=1))


def train_forest(rng, features, pictures, is_black):
    """The second half of the pictures teaches what the first half's forest takes for markers."""
    samples, labels, forest = [], [], None
    for index, (image, markers) in enumerate(pictures):
        places, windows = features.windows(image, is_black)
        marker, background = label_windows(places, markers)
        background = rng.permutation(background)
        if index == len(pictures) // 2:
            forest = fit_forest(rng, samples, labels)
        if forest:
            mistaken = forest.predict_proba(windows[background])[:, 1] > 0.2
            background = background[np.argsort(~mistaken, kind="stable")]
        background = background[:BACKGROUND_WINDOWS]
        samples += [windows[marker], windows[background]]
        labels += [np.ones(len(marker), int), np.zeros(len(background), int)]
    return formats.forest_text(fit_forest(rng, samples, labels))


def fit_forest(rng, samples, labels):
    forest = RandomForestClassifier(10, max_leaf_nodes=1000, min_samples_leaf=3, n_jobs=-1,
                                    random_state=int(rng.integers(2 ** 31)))
    return forest.fit(np.concatenate(samples), np.concatenate(labels))


def train_localizer(rng, features, pictures):
    patches, targets = [], []
    for image, markers in pictures:
        for marker in markers * 3:
            extent = round(marker.major * rng.uniform(2.6, 5.2))
            dx, dy = rng.normal(0, 0.08 * extent, 2)
            patches.append(features.patch(image, marker.x - dx, marker.y - dy, extent))
            lengths = np.array([dx, dy, 2 * marker.major, 2 * marker.minor])
            targets.append([*lengths * PATCH_SIDE / extent, marker.angle])
    pca = PCA(40, svd_solver="full")
    regression = Ridge(alpha=100.0).fit(pca.fit_transform(np.array(patches)), np.array(targets))
    return formats.localizer_text(PATCH_SIDE, pca, regression)


def main():
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("library", type=Path, help="libdetection_features.so")
    parser.add_argument("--output", type=Path, default=Path(__file__).parent.parent / "models")
    parser.add_argument("--pictures", type=int, default=250, help="for each colour")
    parser.add_argument("--seed", type=int, default=1)
    arguments = parser.parse_args()

    features = Features(arguments.library.resolve())
    for colour, is_black in (("black", True), ("white", False)):
        rng = np.random.default_rng([arguments.seed, is_black])
        with ProcessPoolExecutor() as pool:
            seeds = rng.integers(2 ** 31, size=arguments.pictures)
            pictures = list(pool.map(scenes.render, seeds, repeat(is_black)))
        models = {f"forest_{colour}.csv": train_forest(rng, features, pictures, is_black),
                  f"localizer_{colour}.txt": train_localizer(rng, features, pictures)}
        for name, text in models.items():
            (arguments.output / name).write_text(text)
            print(f"{name}: {len(text)} bytes", flush=True)


if __name__ == "__main__":
    main()
