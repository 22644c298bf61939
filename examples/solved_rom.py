"""Writes the project that a take starts from: a range-of-motion trial with one solved frame.

No call solves a trial. With a calibrated rig one frame is enough, on which somebody has pointed at
each dot of the face:

    write_rom("rom.fenra", captures, "rig.xcp", {
        "nose tip": {0: (871, 350), 1: (905, 346), 3: (899, 372)},  # camera: pixel
        "left mouth corner": ...
    })
"""

import os
from pathlib import Path

import h5py
import numpy as np
import PyFenraExport
import PyFenraProcess

FIRST_FACE_POINT, FACE_GROUP, GLOBAL_STRUCTURE = 1000, 1000, 1000  # ids in a project file
REACH = 5  # pixels between a place that was pointed at and the dot's detection
DARK, ADDED_BY_USER, MEASURED = 1, 3, 1  # of a detection: its colour, method and state


def write_rom(path, captures, calibration, dots, settings=None):
    """Solves the first frame of the captures, one for each camera, and saves it.

    `calibration` is the rig's XCP file, with its poses in the coordinates of the default brim. The
    brim's own dots need no labels. `dots` maps each label to where at least two cameras see that
    dot; a place without a detection gets one. `settings` are those of the take.
    """
    rom = PyFenraProcess.FenraProcess()
    require(rom.import_vesk_files(captures))
    for name, value in (settings or {}).items():
        require(rom.set_property(name, value))
    require(rom.import_xcp(calibration))
    require(rom.initialize_default_calibration_brim())
    require(rom.detect_blobs([], 0, 0))
    rom.face_points()  # adds the face's motion group

    cameras = [Camera(rom, index) for index in range(rom.n_cameras())]
    links, positions = {}, {}  # (point, camera): detection, and point: place in space
    for point in rom.brim_points():
        for index, camera in enumerate(cameras):
            links[point, index] = camera.nearest(camera.project(rom.point_position(point, 0)))
    for point, (label, places) in enumerate(dots.items(), FIRST_FACE_POINT):
        if len(places) < 2:
            raise ValueError(f"the dot {label!r} needs two cameras")
        seen = {index: cameras[index].nearest_or_new(place) for index, place in places.items()}
        links.update({(point, index): found for index, found in seen.items()})
        positions[point] = meeting_point([cameras[i].ray(found) for i, found in seen.items()])

    path = Path(os.fsdecode(path))
    draft = path.with_name(path.name + ".draft")  # so that a failure leaves no half of a project
    try:
        require(rom.save(draft))
        add_points(draft, cameras, dots, links, positions)
        draft.replace(path)
    finally:
        draft.unlink(missing_ok=True)


def add_points(path, cameras, dots, links, positions):
    with h5py.File(path, "r+") as file:
        frame, sensors = (file["Sequences/data"][0][0],), file["Sensors/key"][:].tolist()
        append_rows(file, "Points", {(point,): (FACE_GROUP,) for point in positions})
        append_rows(file, "PointLabels", {(p,): label.encode() for p, label in zip(positions, dots)})
        append_rows(file, "Points3D", {
            (frame, (GLOBAL_STRUCTURE,), (point,)): ((tuple(place),), 0, (0, 0, 0, 0))
            for point, place in positions.items()
        })  # fmt: skip
        append_rows(file, f"Temporal/Frame_{frame[0]:06}/Detections", {
            ((frame, sensors[index]), (key,)): blob
            for index, camera in enumerate(cameras) for key, blob in camera.added.items()
        })  # fmt: skip
        append_rows(file, "TrackData", {
            ((frame, sensors[camera]), (point,)): (found,)
            for (point, camera), found in links.items() if found is not None
        })  # fmt: skip


class Camera:
    """What a project knows of one on its first frame."""

    def __init__(self, project, index):
        self.rotation, self.centre = map(np.array, project.camera_pose_format(index, 0, 1))
        self.focal_length = project.focal_length(index)
        self.principal_point = np.array(project.principal_point(index))
        coefficients, middle = project.radial_distortion(index)
        self.lens = (*coefficients, *middle)
        blobs = project.detections(index, 0)
        self.detections = {key: blob[:2] for key, blob in blobs.items()}
        self.dot_size = np.median([blob[2:4] for blob in blobs.values()])
        self.added = {}

    def project(self, position):
        x, y, z = self.rotation @ (np.array(position) - self.centre)
        ideal = self.principal_point + self.focal_length * np.array([x, y]) / z
        return PyFenraExport.pandrel_radial_distort(self.lens, tuple(ideal))

    def nearest(self, pixel):
        """The detection there, or None."""
        distances = {k: np.hypot(*np.subtract(p, pixel)) for k, p in self.detections.items()}
        best = min(distances, key=distances.get, default=None)
        return best if best is not None and distances[best] < REACH else None

    def nearest_or_new(self, pixel):
        key = self.nearest(pixel)
        if key is None:
            key = max(self.detections) + 1
            self.detections[key] = pixel
            shape = self.dot_size, self.dot_size, 0, 1  # the axes, their angle, and the score
            self.added[key] = (*pixel, *shape, DARK, ADDED_BY_USER, MEASURED)
        return key

    def ray(self, detection):
        """Its origin and direction."""
        ideal = PyFenraExport.pandrel_radial_correct(self.lens, self.detections[detection])
        x, y = (np.array(ideal) - self.principal_point) / self.focal_length
        direction = self.rotation.T @ [x, y, 1]
        return self.centre, direction / np.linalg.norm(direction)


def meeting_point(rays):
    """The point with the least squared distance from all of them."""
    across = [(np.eye(3) - np.outer(direction, direction), origin) for origin, direction in rays]
    return np.linalg.solve(sum(a for a, _ in across), sum(a @ origin for a, origin in across))


def append_rows(file, table, rows):
    """Adds rows, given as {key: value} in nested tuples, to a table of an open project file."""
    for column, values in (("key", rows.keys()), ("data", rows.values())) if rows else ():
        path = f"{table}/{column}"
        stored, kind = file[path][:], file[path].dtype
        del file[path]
        joined = np.concatenate([stored, np.array(list(values), kind)])
        file.create_dataset(path, data=joined.astype(kind), dtype=kind)


def require(succeeded):
    if not succeeded:
        raise RuntimeError("the operation failed; the log says why")
