"""A performer's face with painted dots, who speaks, blinks and once in a while touches it.

The skin is a sheet, unrolled into millimetres: u runs from the midline to the performer's left, and
v from the hairline down. In space x follows u, y points up, and z out of the face.
"""

import cv2
import numpy as np

from mesh_renderer import Surface

TEXELS = 5  # of the texture, in a millimetre
HALF_WIDTH, HEIGHT = 112.0, 240.0
EYES, MOUTH, NOSTRILS = (31.0, 62.0), 128.0, (7.0, 109.0)
RADIUS = 78.0  # of the head, around its vertical axis
DOT_SPACING = 10.2


def bump(u, v, u0, v0, su, sv):
    return np.exp(-0.5 * (((u - u0) / su) ** 2 + ((v - v0) / sv) ** 2))


def step(x, low, high):
    """From 0 at `low` to 1 at `high`."""
    t = np.clip((x - low) / (high - low), 0, 1)
    return t * t * (3 - 2 * t)


class Performer:
    """Everything about one depends on the seed alone."""

    def __init__(self, seed=1, dots=135):
        self.rng = np.random.default_rng(seed)
        self.build = self.rng.uniform(0.9, 1.1, 8)
        self.pace = self.rng.uniform(0.85, 1.15, 8)
        self.phase = self.rng.uniform(0, 2 * np.pi, 8)
        self.dots = self._place_dots(dots)
        self.radii = self.rng.uniform(1.0, 1.5, dots)
        # The mouth's edges lie on rows of their own, so that it opens between them.
        rows = np.arange(0, HEIGHT, 2.5)
        rows = np.sort(np.append(rows[abs(rows - MOUTH) > 1.2], [MOUTH - 0.5, MOUTH + 0.5]))
        self.grid_u, self.grid_v = np.meshgrid(np.arange(-HALF_WIDTH, HALF_WIDTH + 1, 2.5), rows)
        self.skin = self._paint()

    def positions(self, frame=None, rim=(0, 0)):
        """Where the dots' centres are, or a place that many radii along u and v from them.

        Without a frame the face is at rest.
        """
        u, v = (self.dots + np.outer(self.radii, rim)).T
        return self._surface(u, v, frame)

    def face(self, frame=None):
        points = self._surface(self.grid_u, self.grid_v, frame)
        return Surface(points, np.dstack(to_texels(self.grid_u, self.grid_v)))

    def texture(self, frame=None):
        """The skin's albedo, with the eyes as open as they are then."""
        texture = self.skin.copy()
        opening = 1.0 if frame is None else self._eye_opening(frame)
        for side in (-1, 1):
            self._paint_eye(texture, side, opening)
        return texture

    # The shape and its motion

    def _surface(self, u, v, frame):
        wide, deep, nose, brow, cheek, lip, chin, _ = self.build
        angle = u / RADIUS
        taper = 1 - 0.34 * step(v, 95, 185) - 0.12 * step(60 - v, 0, 60)
        x = 74 * wide * taper * np.sin(angle)
        z = 88 * deep * taper * (np.cos(angle) - 1)
        z = z - 0.0035 * np.maximum(55 - v, 0) ** 2 - 48 * step(v, 162, 205)
        bridge = 0.2 + 0.8 * step(v, 56, 98)
        ridge = np.exp(-0.5 * (u / (6 + 4 * step(v, 60, 100))) ** 2)
        z = z + 19 * nose * bridge * ridge * step(v, 44, 62) * (1 - step(v, 99, 113))
        for side in (-1, 1):
            z = z - 6 * bump(u, v, side * 29, 60, 12, 8) + 4 * bump(u, v, side * 31, 62, 9, 7)
            z = z + 3 * brow * bump(u, v, side * 27, 47, 17, 5)
            z = z + 5 * cheek * bump(u, v, side * 40, 92, 17, 16)
        z = z + 5 * lip * bump(u, v, 0, MOUTH, 19, 8) - 2 * bump(u, v, 0, MOUTH, 22, 1.5)
        z = z + 6 * chin * bump(u, v, 0, 158, 15, 9)
        points = np.stack([x, -v, z], axis=-1)
        return points if frame is None else points + self._expression(u, v, frame)

    def _swing(self, frame, index, hertz):
        return np.sin(2 * np.pi * hertz * self.pace[index] * frame / 30 + self.phase[index])

    def _expression(self, u, v, frame):
        """How far the skin has moved from rest."""
        talking = 0.5 + 0.5 * self._swing(frame, 0, 0.45)
        jaw = 7 * talking * (0.5 + 0.5 * self._swing(frame, 1, 3.2))
        smile = 5 * (0.5 + 0.5 * self._swing(frame, 2, 0.5))
        pout = 3 * self._swing(frame, 3, 1.1)
        brows = 3.5 * self._swing(frame, 4, 0.8)

        # Beside the mouth the skin stretches; at it the lips part.
        reach = 0.5 + 26 * step(abs(u), 19, 34)
        drop = jaw * step(v - MOUTH, -reach, reach) * (1 - 0.8 * step(abs(u), 45, 85))
        pull = smile * sum(bump(u, v, side * 30, MOUTH - 6, 14, 16) * side for side in (-1, 1))
        lift = 0.7 * abs(pull) + brows * bump(u, v, 0, 36, 45, 13)
        push = pout * bump(u, v, 0, MOUTH, 20, 13) - 0.35 * drop - 0.3 * abs(pull)
        slip = [self._swing(frame, i, hertz) for i, hertz in ((5, 0.3), (6, 0.4), (7, 0.25))]
        return np.stack([pull, lift - drop, push], axis=-1) + slip  # of the helmet

    def _eye_opening(self, frame):
        """A blink takes eight frames, every two seconds or so."""
        period = int(62 * self.pace[1])
        return float(np.clip(abs((frame - 14) % period - 4) / 3, 0.04, 1)) if frame >= 14 else 1.0

    # The dots

    def _place_dots(self, count):
        """Evenly spaced as seen from the front, and clear of eyes, brows, nostrils and lips."""
        column, row = np.meshgrid(np.arange(-7, 8), np.arange(-9, 9))
        across = (column + 0.5 * (row % 2)) * DOT_SPACING
        down = 98 + row * DOT_SPACING * 0.92
        grid = np.column_stack([across.ravel(), down.ravel()])
        grid += self.rng.uniform(-0.9, 0.9, grid.shape)
        u, v = abs(grid[:, 0]), grid[:, 1]
        eyes = np.hypot((u - EYES[0]) / 20, (v - EYES[1] + 1) / 10) < 1
        brows = (abs(v - 46) < 6.5) & (u > 8) & (u < 53)
        nostrils = np.hypot(u / 15, (v - NOSTRILS[1]) / 5) < 1
        mouth = (abs(v - MOUTH) < 4.5) & (u < 29)
        beside = u > 60
        grid = grid[~(eyes | brows | nostrils | mouth | beside)]
        reach = np.hypot(grid[:, 0] / 80, (grid[:, 1] - 94) / 72)
        grid = grid[np.argsort(reach)[:count]]
        grid[:, 0] = RADIUS * np.arcsin(grid[:, 0] / RADIUS)
        return grid

    # The skin

    def _paint(self):
        """The albedo of all but the eyes, as grey levels under full light."""
        rng, size = self.rng, (int(2 * HALF_WIDTH * TEXELS), int(HEIGHT * TEXELS))
        u, v = np.meshgrid(np.arange(size[0]) / TEXELS - HALF_WIDTH, np.arange(size[1]) / TEXELS)
        tone = np.ones(size[::-1], np.float32)
        for cell, depth in ((18, 0.05), (5, 0.03), (1.2, 0.035), (0.45, 0.05)):
            coarse = rng.standard_normal((int(HEIGHT / cell) + 3, int(2 * HALF_WIDTH / cell) + 3))
            blotches = cv2.resize(coarse.astype(np.float32), size, interpolation=cv2.INTER_CUBIC)
            tone *= 1 + depth * blotches
        skin = rng.uniform(135, 190) * tone

        lips = np.hypot(u / 26, (v - MOUTH) / (8 - 2 * np.cos(u / 4) * (v < MOUTH))) < 1
        skin *= 1 - 0.22 * cv2.GaussianBlur(lips.astype(np.float32), (0, 0), 4)
        for side in (-1, 1):  # the folds beside the nose, and the nostrils
            fold = bump(u - side * (16 + 0.45 * (v - 105)), v, 0, 116, 1.2, 13)
            skin *= 1 - 0.25 * fold
            nostril = np.hypot((u - side * NOSTRILS[0]) / 3.6, (v - NOSTRILS[1]) / 2.2)
            skin *= 0.12 + 0.88 * step(nostril, 0.75, 1.25)
        self._draw_hairs(skin)
        freckles = rng.uniform((-80, 5, 0.3), (80, 180, 1.1), (25, 3))
        for u0, v0, radius in freckles:
            around = _window(u0, v0, 3 * radius)
            spot = bump(u[around], v[around], u0, v0, radius, radius)
            skin[around] *= 1 - rng.uniform(0.1, 0.45) * spot
        for (u0, v0), radius in zip(self.dots, self.radii):
            around = _window(u0, v0, radius + 1)
            squash = rng.uniform(0.93, 1.07)  # a hand paints them
            edge = np.hypot((u[around] - u0) * squash, (v[around] - v0) / squash) - radius
            skin[around] *= 1 - rng.uniform(0.78, 0.9) * (1 - step(edge, -0.2, 0.2))
        skin[abs(v - MOUTH) < 0.5 * (abs(u) < 25)] = 22
        return skin.astype(np.float32)

    def _draw_hairs(self, skin):
        rng = self.rng

        def draw(roots, directions, lengths, gain, thickness=1):
            mask = np.zeros(skin.shape, np.uint8)
            for root, direction, length in zip(roots, directions, lengths):
                tip = root + length * np.array([np.cos(direction), np.sin(direction)])
                ends = np.rint(np.stack(to_texels(*np.stack([root, tip], axis=1)), 1) * 16)
                ends = [tuple(map(int, end)) for end in ends]
                cv2.line(mask, *ends, 255, thickness, cv2.LINE_AA, 4)
            skin[:] *= 1 - (1 - gain) * cv2.GaussianBlur(mask, (0, 0), 0.6) / 255

        thickness, darkness = int(rng.integers(1, 3)), rng.uniform(0.2, 0.5)
        for side in (-1, 1):
            along = rng.uniform(0, 1, 420 // thickness)
            u = 12 + 38 * along
            v = 48 - 7 * np.sin(np.pi * along**0.8)
            v += rng.normal(0, 1.7, along.size) * (1.2 - 0.7 * along)
            slant = np.where(side > 0, 0, np.pi) - side * rng.normal(0.5 - 0.7 * along, 0.25)
            lengths = rng.uniform(4, 8, along.size)
            draw(np.column_stack([side * u, v]), slant, lengths, darkness, thickness)
        hairline = np.column_stack([rng.uniform(-100, 100, 900), rng.uniform(-8, 4, 900)])
        draw(hairline, rng.normal(np.pi / 2, 0.4, 900), rng.uniform(4, 12, 900), 0.35)
        stubble = np.column_stack([rng.uniform(-75, 75, 5000), rng.uniform(112, 190, 5000)])
        draw(stubble, rng.normal(np.pi / 2, 0.5, 5000), rng.uniform(0.3, 0.8, 5000),
             rng.uniform(0.7, 1))

    def _paint_eye(self, texture, side, opening):
        """An almond between the lids, with iris, pupil and the lamp's reflection."""
        left, top = to_texels(side * EYES[0] - 19, EYES[1] - 12)
        rows = slice(int(top), int(top) + 24 * TEXELS)
        columns = slice(int(left), int(left) + 38 * TEXELS)
        u = np.arange(columns.start, columns.stop) / TEXELS - HALF_WIDTH - side * EYES[0]
        v = (np.arange(rows.start, rows.stop) / TEXELS - EYES[1])[:, None]
        arch = np.sqrt(np.maximum(1 - (u / 14.5) ** 2, 0))
        upper, lower = 3.5 * arch - 9.2 * opening * arch, 3.7 * arch
        iris = np.hypot(u - 0.5 * side, v + 0.8)
        ball = 150 - 60 * step(iris, 6.2, 5.6) - 62 * step(iris, 2.4, 2.0)
        ball = ball + 170 * step(np.hypot(u + 1.4, v + 2), 0.9, 0.5)
        ball = ball * (0.55 + 0.45 * step(v - upper, 0, 3))  # the lid's shade
        inside = step(v - upper, -0.2, 0.2) * step(lower - v, -0.2, 0.2) * (arch > 0)
        lashes = np.exp(-0.5 * ((v - upper + 0.5) / 0.7) ** 2) * (arch > 0.2)
        crease = np.exp(-0.5 * ((v + 8 * arch) / 0.6) ** 2) * (arch > 0.3)
        patch = texture[rows, columns]
        patch[:] = (patch * (1 - inside) + ball * inside) * (1 - 0.75 * lashes) * (1 - 0.2 * crease)


def to_texels(u, v):
    return (u + HALF_WIDTH) * TEXELS, v * TEXELS


def _window(u, v, reach):
    """The texture's rows and columns around a place."""
    column, row = np.rint(to_texels(u, v)).astype(int)
    reach = int(np.ceil(reach * TEXELS))
    return (slice(max(row - reach, 0), row + reach + 1),
            slice(max(column - reach, 0), column + reach + 1))
