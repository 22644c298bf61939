"""A performer with a four-camera head rig, rendered into capture files with known truth.

    rig = Rig()
    rig.write_solved_rom(folder)
    files = rig.record(folder, "take", frames=60)

Lengths are millimetres in the brim's coordinates: y points up, and z towards the cameras.
"""

import tempfile
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

import h5py
import numpy as np
import PyFenraProcess
from scipy.spatial.transform import Rotation

from capture_file import Take, write_capture

WIDTH, HEIGHT = 1280, 720
MARKER_RADIUS = 1.7
GLOBAL_STRUCTURE, FACE_GROUP = 1000, 1000
ROWS, COLUMNS = 7, 6
FACE_NAMES = [f"R{row}C{column}" for row in range(ROWS) for column in range(COLUMNS)]
MIDLINE = 148.0


def brim_positions():
    """Those of the default brim, as a saved project has them."""
    with tempfile.TemporaryDirectory() as folder:
        project = PyFenraProcess.FenraProcess()
        require(project.initialize_default_calibration_brim() and project.save(f"{folder}/brim"))
        with h5py.File(f"{folder}/brim") as file:
            return file["HeadBarPoints/data"]["data"]


def face_positions(frame=None):
    """The face's markers in a frame of the performance, or at rest."""
    row, column = np.divmod(np.arange(ROWS * COLUMNS), COLUMNS)
    scatter = np.random.default_rng(1).uniform(-1, 1, (2, len(row)))
    across = 20.0 * (column - (COLUMNS - 1) / 2) + scatter[0]
    down = 21.0 * row + scatter[1]
    depth = 5 - 0.004 * across**2 - 0.002 * (down - 60) ** 2
    rest = np.column_stack([MIDLINE + across, -148 - down, depth])
    if frame is None:
        return rest

    seconds = frame / 30 + 0.1
    jaw = np.sin(2.6 * seconds) ** 2 * np.clip((down - 40) / 80, 0, 1)
    smile = np.sin(1.7 * seconds) ** 2 * np.exp(-(((down - 80) / 35) ** 2)) * across / 50
    brows = np.sin(4.1 * seconds) * np.exp(-((down / 30) ** 2))
    slip = np.sin([1.3 * seconds, 2.1 * seconds, 0.9 * seconds])  # of the helmet
    return rest + slip + np.column_stack([4 * smile, 3 * brows - 10 * jaw, -4 * jaw])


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
        """Pixel positions, and the markers' radii there."""
        local = (positions - self.position) @ self.rotation.T
        ideal = observed = self.focal_length * local[:, :2] / local[:, 2:]
        for _ in range(10):
            r2 = (observed**2).sum(axis=1, keepdims=True)
            observed = ideal / (1 + self.radial[0] * r2 + self.radial[1] * r2**2)
        return observed + self.principal_point, MARKER_RADIUS * self.focal_length / local[:, 2]

    def skin(self):
        y, x = np.mgrid[:HEIGHT, :WIDTH]
        shading = 170 + 25 * np.sin(x / 170 + self.channel) * np.cos(y / 130)
        return (shading + np.random.default_rng(self.channel).normal(0, 2, x.shape)).astype("u1")

    def render(self, skin, positions):
        picture = skin.copy()
        for (x, y), radius in zip(*self.project(positions)):
            rows, columns = np.ogrid[int(y) - 12 : int(y) + 13, int(x) - 12 : int(x) + 13]
            cover = np.clip(radius + 0.5 - np.hypot(columns - x, rows - y), 0, 1)
            picture[rows, columns] = np.rint(picture[rows, columns] * (1 - 0.8 * cover))
        return picture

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
    def __init__(self):
        self.cameras = [Camera(channel) for channel in range(4)]
        self.brim = brim_positions()

    def record(self, folder, name, frames, face=face_positions):
        """Writes a capture file for each camera, and returns their paths."""

        def record_channel(camera):
            path, skin = f"{folder}/{name}_{camera.channel}.vesk", camera.skin()
            take = Take(channel=camera.channel, frames=frames, qp=20)
            write_capture(path, take, lambda i: camera.render(skin, self._markers(face(i))))
            return path

        with ThreadPoolExecutor() as pool:
            return list(pool.map(record_channel, self.cameras))

    def write_solved_rom(self, folder):
        """Records the face at rest, and returns the path of a project with its first frame solved.

        No operation solves a range-of-motion trial, so the known answer is written into the file.
        """
        path, calibration = f"{folder}/rom.fenra", Path(folder, "rig.xcp")
        calibration.write_text(f"<Cameras>{''.join(c.xcp() for c in self.cameras)}</Cameras>")
        rom = PyFenraProcess.FenraProcess()
        require(rom.import_vesk_files(self.record(folder, "rom", 2, lambda _: face_positions())))
        require(rom.import_xcp(calibration))
        require(rom.initialize_default_calibration_brim())
        require(rom.detect_blobs([], 0, 0))
        rom.face_points()  # adds the face's motion group
        require(rom.save(path))
        with h5py.File(path, "r+") as file:
            self._add_solution(file, rom)
        return path

    def _markers(self, face):
        return np.vstack([self.brim, face])

    def _add_solution(self, file, rom):
        frame, sensors = (file["Sequences/data"][0][0],), file["Sensors/key"][:].tolist()
        brim = [(point,) for point in rom.brim_points()]
        face = [(1000 + i,) for i in range(len(FACE_NAMES))]
        rest = face_positions()

        append_rows(file, "Points", {point: (FACE_GROUP,) for point in face})
        append_rows(file, "PointLabels", dict(zip(face, FACE_NAMES)))
        append_rows(file, "Points3D", {
            (frame, (GLOBAL_STRUCTURE,), point): ((position,), 0, (0, 0, 0, 0))
            for point, position in zip(face, rest)
        })  # fmt: skip
        for camera, sensor in zip(self.cameras, sensors):
            found = rom.detections(camera.channel, 0)
            append_rows(file, "TrackData", {
                ((frame, sensor), point): (_nearest(found, pixel),)
                for point, pixel in zip(brim + face, camera.project(self._markers(rest))[0])
            })  # fmt: skip


def append_rows(file, table, rows):
    """Adds rows, given as {key: value} in nested tuples, to a table of an open project file."""
    for column, values in (("key", rows.keys()), ("data", rows.values())):
        path = f"{table}/{column}"
        stored, kind = file[path][:], file[path].dtype
        del file[path]
        joined = np.concatenate([stored, np.array(list(values), kind)])
        file.create_dataset(path, data=joined.astype(kind), dtype=kind)


def require(succeeded):
    if not succeeded:
        raise RuntimeError("the operation failed; the log says why")


def _nearest(detections, pixel):
    distance, index = min((np.hypot(*(blob[:2] - pixel)), i) for i, blob in detections.items())
    assert distance < 1, f"no marker was detected at {pixel}"
    return index


def _unit(vector):
    return vector / np.linalg.norm(vector)
