"""Renders seeded pictures of dark markers, on skin among things that are not, and on faces.

The faces are those of the test suite's performers, each another one. They are turned, scaled, lit
and coded at random, so that the models learn faces and not their renderer.
"""

import io
import sys
from pathlib import Path
from typing import NamedTuple

import numpy as np
from PIL import Image
from scipy import ndimage
from scipy.spatial.transform import Rotation

sys.path.append(str(Path(__file__).resolve().parents[3] / "tests/support/capture"))
from head_rig import PLATE_DOT_RADIUS, Rig

SIDE = 384


class Marker(NamedTuple):
    x: float
    y: float
    major: float  # semi-axes, in pixels
    minor: float
    angle: float

    @property
    def radius(self):
        return (self.major * self.minor) ** 0.5


def log_uniform(rng, low, high):
    return float(np.exp(rng.uniform(np.log(low), np.log(high))))


def paint(image, shape, gain):
    """Multiplies the pixels that an ellipse covers by `gain`, with an anti-aliased edge."""
    reach = shape.major + 2
    rows = slice(max(int(shape.y - reach), 0), min(int(shape.y + reach) + 1, SIDE))
    columns = slice(max(int(shape.x - reach), 0), min(int(shape.x + reach) + 1, SIDE))
    y, x = np.ogrid[rows, columns]
    cos, sin = np.cos(shape.angle), np.sin(shape.angle)
    along = ((x - shape.x) * cos + (y - shape.y) * sin) / shape.major
    across = ((y - shape.y) * cos - (x - shape.x) * sin) / shape.minor
    level = np.hypot(along, across) + 1e-9
    slope = np.hypot(along / shape.major, across / shape.minor) / level + 1e-9
    coverage = np.clip(0.5 - (level - 1) / slope, 0, 1)
    image[rows, columns] *= 1 + (gain - 1) * coverage


def smooth_noise(rng, cell):
    cells = int(SIDE / cell) + 2
    coarse = Image.fromarray(rng.normal(size=(cells, cells)).astype(np.float32))
    return np.asarray(coarse.resize((SIDE, SIDE), Image.BICUBIC))


def skin(rng):
    """Shading at three scales: of the face, of its features and of its texture."""
    shading = sum(rng.uniform(0, depth) * smooth_noise(rng, cell)
                  for depth, cell in ((0.2, 160), (0.06, 30), (0.03, rng.uniform(3, 9))))
    return rng.uniform(70, 225) * np.exp(shading.astype(np.float64))


def add_distractors(rng, image):
    def scatter(most, major, minor, gain):
        for _ in range(rng.integers(most + 1)):
            x, y = rng.uniform(0, SIDE, 2)
            shape = Marker(x, y, rng.uniform(*major), rng.uniform(*minor), rng.uniform(0, np.pi))
            paint(image, shape, rng.uniform(*gain))

    scatter(10, major=(15, 90), minor=(0.6, 3), gain=(0.4, 0.9))  # wrinkles and hairs
    scatter(2, major=(150, 250), minor=(8, 120), gain=(0.5, 0.9))  # the edges of shadows
    scatter(40, major=(1.2, 1.8), minor=(0.6, 1.2), gain=(0.3, 0.9))  # pores and stubble
    scatter(8, major=(6, 14), minor=(3, 6), gain=(1.1, 1.6))  # highlights
    for _ in range(rng.integers(4)):
        add_tuft(rng, image)


def add_tuft(rng, image):
    """Hairs side by side, as in a brow."""
    x, y = rng.uniform(40, SIDE - 40, 2)
    slant, thickness, gain = rng.uniform(0, np.pi), rng.uniform(0.7, 2.8), rng.uniform(0.3, 0.8)
    length, spread = rng.uniform(5, 16), rng.uniform((15, 4), (60, 12))
    for along, across in rng.normal(0, 0.5, (rng.integers(10, 70), 2)) * spread:
        root = np.clip((x + along, y + across), 0, SIDE)
        hair = Marker(*root, length * rng.uniform(0.6, 1.2), thickness,
                      slant + rng.normal(0, 0.15))
        paint(image, hair, gain)


def place_markers(rng):
    markers = []
    for radius in sorted((log_uniform(rng, 3.5, 14 if i else 50) for i in rng.integers(4, size=36)),
                         reverse=True):
        stretch = rng.uniform(1, rng.choice([1.1, 2.0, 3.8])) ** 0.5
        x, y = rng.uniform(2 * radius, SIDE - 2 * radius, 2)
        new = Marker(x, y, radius * stretch, radius / stretch, rng.uniform(0, np.pi))
        if all(np.hypot(x - m.x, y - m.y) > 1.3 * (new.major + m.major) + 4 for m in markers):
            markers.append(new)
    return markers


def photograph(rng, image):
    """Blur, sensor noise and, for half of the pictures, the artefacts of a transform codec."""
    image = ndimage.gaussian_filter(image, rng.uniform(0.1, 1.3))
    image += rng.normal(0, rng.uniform(0.5, 6), image.shape)
    pixels = np.clip(np.rint(image), 0, 255).astype(np.uint8)
    if rng.random() < 0.5:
        return pixels
    coded = io.BytesIO()
    Image.fromarray(pixels).save(coded, "JPEG", quality=int(rng.integers(40, 95)))
    return np.array(Image.open(coded))


def flat_scene(rng):
    image = skin(rng)
    add_distractors(rng, image)
    markers = place_markers(rng)
    for marker in markers:
        paint(image, marker, rng.uniform(0.05, 0.7))
    return photograph(rng, image), markers


def outlines(centres, rims):
    """Ellipses from their centres and the ends of two conjugate radii, in pixels."""
    for (x, y), axes in zip(centres, np.stack([rim - centres for rim in rims], axis=2)):
        if np.isfinite(axes).all():
            directions, (major, minor), _ = np.linalg.svd(axes)
            yield Marker(x, y, major, minor, np.arctan2(*directions[::-1, 0]) % np.pi)


def face_markers(rig, camera, frame, pixels):
    """The dots of the face that show at these places, and those of the plate."""
    rims = [camera.project(rig.positions(frame, rim)) for rim in ((1, 0), (0, 1))]
    plate = [camera.project(rig.brim + PLATE_DOT_RADIUS * np.eye(3)[axis]) for axis in (0, 1)]
    return [*outlines(pixels, rims), *outlines(camera.project(rig.brim), plate)]


def face_scene(rng):
    x, y = np.meshgrid(np.arange(88, 210, 17), np.arange(-122, -75, 19))
    plate = np.column_stack([x.ravel(), y.ravel(), 0 * x.ravel()]) + rng.uniform(-2, 2, (24, 1))
    rig = Rig(int(rng.integers(2**31)), brim=plate * (1, 1, 0))
    camera, frame = rig.cameras[rng.integers(4)], int(rng.integers(200))
    camera.focal_length *= rng.uniform(0.8, 1.3)
    turn = Rotation.from_rotvec([0, 0, rng.uniform(0, 2 * np.pi)]).as_matrix()
    camera.rotation = turn @ camera.rotation
    picture, pixels = rig.render(camera, frame)
    tone = 255 * (picture / 255) ** rng.uniform(0.7, 1.3) * rng.uniform(0.7, 1.3)
    return photograph(rng, tone), face_markers(rig, camera, frame, pixels)


def render(seed, is_black):
    """A picture and its markers. White markers are the negative of black ones."""
    rng = np.random.default_rng(seed)
    pixels, markers = (face_scene if rng.random() < 0.5 else flat_scene)(rng)
    return (pixels if is_black else 255 - pixels), markers
