"""A performer with a four-camera head rig, rendered into capture files with known truth.

    rig = Rig(seed=1)
    files = rig.record(folder, "take", frames=60)
    truth = [rig.positions(frame) for frame in range(60)]

Lengths are millimetres in the brim's coordinates: y points up, and z towards the cameras.
"""

import re
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import cv2
import numpy as np
from scipy.spatial.transform import Rotation

from capture_file import Take, write_capture
from mesh_renderer import Surface, draw, expose
from performer import TEXELS, Performer, to_texels

WIDTH, HEIGHT = 1280, 720
MIDLINE = 148.0
FACE_ORIGIN = np.array([MIDLINE, -136, -6])  # of the performer's hairline
PLATE = np.array([[78, -130], [218, -72]])  # the brim's corners
PLATE_DOT_RADIUS = 1.7
BRIM_DRAWING = Path(__file__).parents[3] / "capture/commands/templates/HeadbarV2_0.svg"


def brim_positions():
    """The dots of the default brim, whose drawing is as wide as an A4 sheet is long."""
    arc = r'sodipodi:cx="([-.0-9]+)" sodipodi:cy="([-.0-9]+)"'
    x, y = np.array(re.findall(arc, BRIM_DRAWING.read_text()), float).T
    y = np.where(y < 0, y + 548.50394, y)  # The alignment holes' layer is moved down by that.
    return np.column_stack([x, -y, 0 * x]) * 297 / 1052.3622


class Camera:
    """It lies on its side, as head cameras do, so the face's height runs along the rows."""

    def __init__(self, channel):
        self.channel = channel
        self.focal_length = 1190.0 + 8 * channel
        self.principal_point = np.array([WIDTH / 2 + 3 * channel, HEIGHT / 2 - 2 * channel])
        self.radial = (4e-8, 1e-14)
        target = np.array([MIDLINE, -180, 0])
        self.position = target + [(-70, 70)[channel // 2], (40, -40)[channel % 2], 270]

        forward = _unit(target - self.position)
        across_rows = _unit(np.cross(forward, [0, -1, 0]))
        self.rotation = np.array([np.cross(across_rows, forward), across_rows, forward])

    def project(self, positions):
        """Where the picture shows them, in pixels."""
        local = (positions - self.position) @ self.rotation.T
        ideal = observed = self.focal_length * local[:, :2] / local[:, 2:]
        for _ in range(10):
            r2 = (observed**2).sum(axis=1, keepdims=True)
            observed = ideal / (1 + self.radial[0] * r2 + self.radial[1] * r2**2)
        return observed + self.principal_point

    def xcp(self):
        attributes = {
            "FOCAL_LENGTH": [self.focal_length],
            "PRINCIPAL_POINT": self.principal_point,
            "POSITION": self.position,
            "ORIENTATION": Rotation.from_matrix(self.rotation).as_quat(),
            "PANDREL_RADIAL": self.radial,
            "IMAGE_ERROR": [0.1],
        }
        text = " ".join(f'{name}="{" ".join(map(str, v))}"' for name, v in attributes.items())
        key_frames = f"<KeyFrames><KeyFrame {text}/></KeyFrames>"
        return f'<Camera DEVICEID="{self.channel}">{key_frames}</Camera>'


class Rig:
    def __init__(self, seed=1, brim=None):
        """All but the positions of the plate's dots depends on the seed alone."""
        self.cameras = [Camera(channel) for channel in range(4)]
        self.performer = Performer(seed)
        self.brim = brim_positions() if brim is None else brim
        self.seed = seed
        rng = np.random.default_rng([seed, 1])
        self.blur, self.noise = rng.uniform(0.7, 1.1), rng.uniform(1.5, 3)
        self.lamp = np.array([MIDLINE, -180, 270]) + rng.uniform(-40, 40, 3)
        self.plate = self._paint_plate(rng)

    def positions(self, frame=None, rim=(0, 0)):
        """The face's dots in a frame of the performance, or at rest."""
        return self.performer.positions(frame, rim) + FACE_ORIGIN

    def record(self, folder, name, frames, at_rest=False):
        """Writes a capture file for each camera, and returns their paths."""

        def record_channel(camera):
            path = f"{folder}/{name}_{camera.channel}.vesk"
            take = Take(channel=camera.channel, frames=frames, qp=20)
            write_capture(path, take, lambda i: self.render(camera, None if at_rest else i)[0])
            return path

        with ThreadPoolExecutor() as pool:
            return list(pool.map(record_channel, self.cameras))

    def labelled_dots(self):
        """Where the cameras, by index, see each dot of the face at rest."""
        pictures = np.array([self.render(camera)[1] for camera in self.cameras])
        return {
            f"D{dot:03}": {i: tuple(pixel) for i, pixel in enumerate(seen) if pixel[0] > 0}
            for dot, seen in enumerate(pictures.swapaxes(0, 1), start=1)
        }

    def write_calibration(self, path):
        Path(path).write_text(f"<Cameras>{''.join(c.xcp() for c in self.cameras)}</Cameras>")

    def render(self, camera, frame=None):
        """A picture, and where it shows each of the face's dots: NaN where something hides it."""
        rng = np.random.default_rng([self.seed, camera.channel, 0 if frame is None else frame + 1])
        skin = self.performer.texture(frame)
        texture = np.vstack([skin, self.plate])
        surfaces = [self._face(frame), self._plate(len(skin))]
        if frame is not None and (finger := self._finger(frame)):
            surfaces.append(finger)
        picture, texels = draw((WIDTH, HEIGHT), camera.project, camera.position, surfaces, texture,
                               self._light, self._room(camera))

        pixels = camera.project(self.positions(frame))
        column, row = np.clip(np.rint(pixels).astype(int), 0, (WIDTH - 1, HEIGHT - 1)).T
        painted = np.column_stack(to_texels(*self.performer.dots.T))
        is_hidden = np.linalg.norm(texels[row, column] - painted, axis=1) > 2 * TEXELS
        pixels[is_hidden] = np.nan
        return expose(picture, rng, self.blur, self.noise), pixels

    # What the cameras see

    def _face(self, frame):
        face = self.performer.face(frame)
        return face._replace(points=face.points + FACE_ORIGIN)

    def _light(self, points, normals):
        """A lamp between the cameras, and what the room throws back."""
        path = self.lamp - points
        distance = np.linalg.norm(path, axis=-1)
        cosine = np.clip((path * normals).sum(axis=-1) / distance, 0, 1)
        return 0.3 + 0.85 * cosine * (270 / distance) ** 2 + 0.35 * cosine**12

    def _room(self, camera):
        coarse = np.random.default_rng([self.seed, camera.channel]).uniform(5, 45, (5, 8))
        return cv2.resize(coarse.astype(np.float32), (WIDTH, HEIGHT), interpolation=cv2.INTER_CUBIC)

    def _plate(self, first_row):
        x, y = np.meshgrid(np.linspace(*PLATE[:, 0], 15), np.linspace(*PLATE[::-1, 1], 7))
        texels = [(x - PLATE[0, 0]) * TEXELS, (PLATE[1, 1] - y) * TEXELS + first_row]
        return Surface(np.dstack([x, y, 0 * x]), np.dstack(texels))

    def _paint_plate(self, rng):
        """The plate's albedo, as wide as the skin's; what is left of its width is the finger's."""
        width, height = (PLATE[1] - PLATE[0]) * TEXELS
        x, y = np.meshgrid(np.arange(self.performer.skin.shape[1]), np.arange(height))
        paint = rng.uniform(150, 200) + rng.normal(0, 2, x.shape)
        for dot in self.brim:
            edge = np.hypot(x / TEXELS + PLATE[0, 0] - dot[0],
                            PLATE[1, 1] - y / TEXELS - dot[1]) - PLATE_DOT_RADIUS
            paint *= 1 - 0.85 * np.clip(0.5 - edge * 4, 0, 1)
        finger = rng.normal(150, 25, (height, x.shape[1] - width))
        paint[:, width:] = cv2.GaussianBlur(finger, (0, 0), 2)
        return paint.astype(np.float32)

    def _finger(self, frame):
        """It comes from the side, passes over the cheek, and leaves, every four seconds."""
        phase = (frame - 24) % 120
        if frame < 24 or phase > 24:
            return None
        nearness = np.sin(np.pi * phase / 24)
        tip = FACE_ORIGIN + [105 - 95 * nearness, -130 + 25 * nearness, 5 + 12 * nearness]
        axis, up = _unit(np.array([0.9, -0.35, 0.1])), np.array([0.0, 0, 1])
        side = _unit(np.cross(up, axis))
        round_tip = 8 * (1 - np.cos(np.linspace(0.05, np.pi / 2, 7)))
        along = np.append(round_tip, np.arange(12, 100, 4))
        radius = np.sqrt(64 - np.maximum(8 - along, 0) ** 2)
        turn, along = np.meshgrid(np.linspace(0, 2 * np.pi, 25), along)
        ring = np.cos(turn)[..., None] * side + np.sin(turn)[..., None] * np.cross(axis, side)
        points = tip + along[..., None] * axis + radius[:, None, None] * ring
        first = (PLATE[1, 0] - PLATE[0, 0]) * TEXELS + 10
        texels = [first + 60 * (1 + np.cos(turn)), len(self.performer.skin) + 5 + 2.5 * along]
        return Surface(points, np.dstack(texels))


def _unit(vector):
    return vector / np.linalg.norm(vector)
