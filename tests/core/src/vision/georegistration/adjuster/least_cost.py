"""Makes a noisy bundle problem, solves it with SciPy, and prints both.

usage: least_cost.py ESTIMATE_BIAS

The output is the counts of cameras and points; each camera's centre, rotation and focal length; each
point; each camera's pixels of all points; three tie points on the last camera;
and the least cost without the prior of the bias.
"""

import os
import sys

os.environ["OPENBLAS_NUM_THREADS"] = "1"

import numpy as np
from scipy.optimize import least_squares
from scipy.spatial.transform import Rotation

CAMERAS, POINTS, PRINCIPAL = 5, 30, np.array([320, 180])
random = np.random.default_rng(1)
estimates_bias = int(sys.argv[1])


def project(rotation, centre, focal, points):
    seen = rotation.apply(points - centre)
    return focal * seen[:, :2] / seen[:, 2:] + PRINCIPAL


def robust(residuals):
    """Scales each row so that its square is Huber's cost."""
    squares = np.maximum(np.sum(residuals**2, axis=1, keepdims=True), 2.25)
    return (residuals * np.sqrt((3 * np.sqrt(squares) - 2.25) / squares)).ravel()


centres = np.c_[np.linspace(4800, 5200, CAMERAS), np.zeros(CAMERAS), np.full(CAMERAS, 1400)]
rotations = Rotation.from_rotvec(random.normal(0, 0.1, (CAMERAS, 3))) * Rotation.from_rotvec([np.pi, 0, 0])
ground = random.uniform([4700, -300, 380], [5300, 300, 440], (POINTS + 3, 3))
pixels = [project(r, c, 1000, ground) + random.normal(0, 1, (POINTS + 3, 2)) for r, c in zip(rotations, centres)]

# The priors are also the starting values. A few are far off, and meet the robust loss.
angle_sigmas = np.radians([1, 0.3, 2])
means = (Rotation.from_rotvec(random.normal(0, 0.008, (CAMERAS, 3))) * rotations
         * Rotation.from_rotvec([0.02, 0, 0.03]))
focals = 1000 + random.normal(0, 40, CAMERAS)
points = ground[:POINTS] + random.normal(0, 8, (POINTS, 3))


def residuals(x):
    bias, turns, focal, moved = np.split(x, np.cumsum([3, 3 * CAMERAS, CAMERAS]))
    bias = Rotation.from_rotvec(bias * estimates_bias)
    now, moved = Rotation.from_rotvec(turns.reshape(-1, 3)) * means, moved.reshape(-1, 3)
    seen = [project(r, c, f, moved) - p[:POINTS] for r, c, f, p in zip(now, centres, focal, pixels)]
    ties = project(now[-1], centres[-1], focal[-1], ground[POINTS:]) - pixels[-1][POINTS:]
    return np.concatenate([
        np.ravel(seen), ties.ravel() / 2, robust((focal - focals)[:, None] / 20),
        robust(2 * (now * bias * means.inv()).as_quat()[:, :3] / angle_sigmas[[1, 0, 2]]),
        robust((moved - points)[:, 2:] / 5), 2 * bias.as_quat()[:3] / 0.05])


start = np.concatenate([np.zeros(3 + 3 * CAMERAS), focals, points.ravel()])
least = least_squares(residuals, start, x_scale="jac").fun[:-3]
print(CAMERAS, POINTS)
for table in (np.c_[centres, means.as_matrix().reshape(-1, 9), focals], points,
              np.array(pixels)[:, :POINTS], np.c_[pixels[-1][POINTS:], ground[POINTS:]]):
    print(*table.ravel())
print(least @ least)
