"""A moving face with black markers below a fixed brim, seen by four drifting head cameras.

Everything is a function of the frame number, in millimetres and pixels, and repeats after PERIOD
frames. Markers are numbered face first, then brim. Pixel centres lie at whole coordinates.

    truth = positions(frame)
    image = render(camera, frame)

As a program, `marker_face.py FILE FRAMES COLUMNS ROWS FIRST LAST [MARKER...]` writes the pictures to
FILE and the truth to the standard output. The face has that grid of markers, of which those listed
are hidden from frame FIRST to LAST.
"""

import sys

import numpy as np
from scipy.spatial.transform import Rotation

WIDTH, HEIGHT = 960, 880
FOCAL_LENGTH = 1100.0
CENTRE = np.array([WIDTH, HEIGHT]) / 2  # The principal point, and the centre of distortion.
K1, K2 = 1e-7, 5e-14  # What is seen at radius r would lie at r (1 + K1 r^2 + K2 r^4).
PERIOD = 60

MARKER_RADIUS = 1.2
CAMERA_DISTANCE = 210.0
CAMERA_ANGLES = [(-8, -18), (8, -18), (-8, 18), (8, 18)]  # Degrees about x and y.
CAMERAS = len(CAMERA_ANGLES)


def _grid(xs, ys):
    return [axis.ravel() for axis in np.meshgrid(xs, ys)]


def _face_at_rest(columns=10, rows=6):
    x, y = _grid(np.linspace(-60, 60, columns), np.linspace(-18, 50, rows))
    jitter = np.random.default_rng(1).uniform(-0.7, 0.7, (len(x), 3))
    return np.column_stack([x, y, x**2 / 400 + (y - 15) ** 2 / 300 - 5]) + jitter


def _brim():
    x, y = _grid(np.linspace(-60, 60, 6), [-62, -42])
    return np.column_stack([x, y, x**2 / 200 + np.where(y < -50, 15, -10)])


FACE_AT_REST = _face_at_rest()
BRIM = _brim()


def _phase(frame):
    return 2 * np.pi * frame / PERIOD


def positions(frame):
    """[marker, xyz]. The face slides under the helmet, opens its jaw and smiles."""
    phase = _phase(frame)
    x, y, _ = FACE_AT_REST.T
    face = FACE_AT_REST + np.array([6, 2, 3]) * np.sin(phase)
    face[:, 1] += 3 * (1 - np.cos(2 * phase)) * np.exp(-((x / 50) ** 2) - ((y - 50) / 40) ** 2)
    face[:, 0] += 0.04 * x * np.sin(3 * phase) * np.exp(-(((y - 25) / 25) ** 2))
    return np.vstack([face, BRIM])


def pose(camera, frame):
    """The rotation R and the centre C with which the camera sees X at R (X - C)."""
    rest = Rotation.from_euler("xy", CAMERA_ANGLES[camera], degrees=True)
    turn, shift = np.random.default_rng([2, camera]).uniform(-1, 1, (2, 3))
    sway = np.sin(_phase(frame) + camera) - np.sin(camera)
    rotation = Rotation.from_rotvec(np.radians(0.4) * sway * turn) * rest
    return rotation.as_matrix(), -CAMERA_DISTANCE * rest.as_matrix()[2] + sway * shift


def blobs(camera, frame):
    """[marker, (x, y, diameter)] in the camera's picture."""
    rotation, centre = pose(camera, frame)
    local = (positions(frame) - centre) @ rotation.T
    ideal = FOCAL_LENGTH * local[:, :2] / local[:, 2:]
    seen = ideal
    for _ in range(12):
        r2 = np.sum(seen**2, axis=1, keepdims=True)
        seen = ideal / (1 + K1 * r2 + K2 * r2**2)
    return np.column_stack([CENTRE + seen, 2 * MARKER_RADIUS * FOCAL_LENGTH / local[:, 2]])


def render(camera, frame, hidden=()):
    """[row, column] of bytes: shaded skin with sensor noise, without the markers in `hidden`."""
    shading = np.add.outer(np.linspace(0, 15, HEIGHT), np.linspace(150, 175, WIDTH))
    image = shading.astype(np.uint8)
    for marker, (x, y, diameter) in enumerate(blobs(camera, frame)):
        if marker in hidden:
            continue
        reach = int(diameter / 2) + 3
        window = np.s_[int(y) - reach : int(y) + reach + 1, int(x) - reach : int(x) + reach + 1]
        rows, columns = np.ogrid[window]
        cover = np.clip((diameter / 2 - np.hypot(columns - x, rows - y)) / 1.5 + 0.5, 0, 1)
        image[window] = np.rint(image[window] * (1 - cover) + 30 * cover)
    noise = np.random.default_rng([3, camera, frame % PERIOD]).bytes(image.size)
    return image + np.frombuffer(noise, np.uint8).reshape(image.shape) % 4


def main(path, frames, columns, rows, first_hidden, last_hidden, *markers):
    global FACE_AT_REST
    FACE_AT_REST = _face_at_rest(columns, rows)
    print(CAMERAS, len(FACE_AT_REST), len(BRIM), WIDTH, HEIGHT, FOCAL_LENGTH, *CENTRE, K1, K2)
    with open(path, "wb") as pictures:
        for frame in range(frames):
            hidden = markers if first_hidden <= frame <= last_hidden else []
            print(*positions(frame).ravel())
            for camera in range(CAMERAS):
                rotation, centre = pose(camera, frame)
                print(*rotation.ravel(), *centre, *blobs(camera, frame).ravel())
                pictures.write(render(camera, frame, hidden))


if __name__ == "__main__":
    main(sys.argv[1], *map(int, sys.argv[2:]))
