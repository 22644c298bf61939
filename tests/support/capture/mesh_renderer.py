"""Pictures of textured surfaces, as a camera with a lens, a sensor and a light beside it sees them.

A `Surface` is a grid of points with the texture's pixel at each. All surfaces of a scene share one
texture. Distances are in millimetres, and a pixel's centre lies at whole coordinates.
"""

from typing import NamedTuple

import cv2
import numpy as np

SUBPIXEL_BITS = 4
SUBSAMPLES = ((-0.25, -0.25), (0.25, -0.25), (-0.25, 0.25), (0.25, 0.25))


class Surface(NamedTuple):
    points: np.ndarray  # rows x columns x 3
    texels: np.ndarray  # rows x columns x 2


def draw(size, project, eye, surfaces, texture, light, background):
    """The light that reaches each pixel, as a float image, and the texture's pixel seen there.

    `project` maps points to pixels, `eye` is the camera's centre, and `light` gives the brightness
    of points from their places and unit normals. `background` is an image of the same size.
    """
    corners = np.concatenate([_triangles(surface, light) for surface in surfaces])
    pixels = project(corners[..., :3].reshape(-1, 3)).reshape(-1, 3, 2)
    depths = np.linalg.norm(corners[..., :3].mean(axis=1) - eye, axis=1)

    # Triangles that face the camera, the farthest first, so that the nearer ones cover them.
    edge1, edge2 = pixels[:, 1] - pixels[:, 0], pixels[:, 2] - pixels[:, 0]
    area = edge1[:, 0] * edge2[:, 1] - edge1[:, 1] * edge2[:, 0]
    order = np.argsort(-depths)
    order = order[area[order] > 1e-3]
    owner = np.full(size[::-1], -1, np.int32)
    rounded = np.rint(pixels[order] * 2**SUBPIXEL_BITS).astype(np.int32)
    for index, triangle in enumerate(rounded):
        cv2.fillConvexPoly(owner, triangle, index, cv2.LINE_8, SUBPIXEL_BITS)

    y, x = np.nonzero(owner >= 0)
    planes = _planes(pixels[order], corners[order, :, 3:]).astype(np.float32)
    at_pixel = planes[owner[y, x]]  # each pixel's three values, as a x + b y + c
    values = at_pixel[..., 0] * x[:, None] + at_pixel[..., 1] * y[:, None] + at_pixel[..., 2]
    seen = np.zeros(len(x), np.float32)
    for dx, dy in SUBSAMPLES:
        place = values[:, :2] + at_pixel[:, :2, 0] * dx + at_pixel[:, :2, 1] * dy
        seen += _sample(texture, place)
    picture = background.astype(np.float32)
    picture[y, x] = seen / len(SUBSAMPLES) * values[:, 2]
    texels = np.full((*picture.shape, 2), np.inf, np.float32)
    texels[y, x] = values[:, :2]
    return picture, texels


def expose(picture, rng, blur, noise):
    """What the sensor makes of that light: `noise` is its deviation at a grey level of 128."""
    picture = cv2.GaussianBlur(picture, (0, 0), blur)
    grain = rng.standard_normal((64, picture.shape[1]), np.float32)
    rows = rng.integers(64, size=picture.shape[0])
    shifts = rng.integers(picture.shape[1], size=picture.shape[0])
    grain = np.stack([np.roll(grain[row], shift) for row, shift in zip(rows, shifts)])
    picture = picture + grain * noise * np.sqrt(np.maximum(picture, 8) / 128)
    return np.clip(np.rint(picture), 0, 255).astype(np.uint8)


def _triangles(surface, light):
    """Two for each cell: each corner's place, texture pixel and brightness."""
    across = np.gradient(surface.points, axis=1)
    down = np.gradient(surface.points, axis=0)
    normals = np.cross(down, across)
    normals /= np.linalg.norm(normals, axis=2, keepdims=True) + 1e-9
    grid = np.dstack([surface.points, surface.texels, light(surface.points, normals)])
    a, b, c, d = grid[:-1, :-1], grid[:-1, 1:], grid[1:, :-1], grid[1:, 1:]
    return np.concatenate([np.stack(corners, axis=2).reshape(-1, 3, 6)
                           for corners in ((a, b, c), (b, d, c))])


def _planes(pixels, values):
    """For each triangle and value the a, b and c of a x + b y + c."""
    (x1, y1), (x2, y2) = ((pixels[:, i] - pixels[:, 0]).T[..., None] for i in (1, 2))
    rise1, rise2 = values[:, 1] - values[:, 0], values[:, 2] - values[:, 0]
    area = x1 * y2 - x2 * y1
    a, b = (rise1 * y2 - rise2 * y1) / area, (rise2 * x1 - rise1 * x2) / area
    return np.stack([a, b, values[:, 0] - a * pixels[:, 0, :1] - b * pixels[:, 0, 1:]], axis=2)


def _sample(texture, places):
    """cv2.remap takes only images of fewer than 32768 rows and columns."""
    width = 1024
    padded = np.zeros((-(-len(places) // width) * width, 2), np.float32)
    padded[: len(places)] = places
    maps = padded.reshape(-1, width, 2)
    return cv2.remap(texture, maps, None, cv2.INTER_LINEAR).ravel()[: len(places)]
