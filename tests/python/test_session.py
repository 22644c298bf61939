"""The example's session, from capture files to C3D, against the rendered scene's truth."""

import contextlib
import csv
import os
import shutil
import threading
import unittest
from unittest import mock

import harness  # sets the path for the imports below

import capture_session
import h5py
import numpy as np
import performer
from c3d_reader import C3D
from capture_file import Take, write_capture
from head_rig import Rig
from numpy.testing import assert_allclose
from PyFenraExport import FenraExport
from PyFenraProcess import FenraProcess
from scipy.spatial.transform import Rotation
from solved_rom import write_rom

# The example's whole take, except under the sanitizers, where a frame takes many times as long.
FRAMES = 6 if "ASAN_OPTIONS" in os.environ else 60


def plain(value):
    """A record of h5py's as nested lists, without the wrappers around single values."""
    if isinstance(value, (tuple, np.void, np.ndarray)):
        return plain(value[0]) if len(value) == 1 else [plain(item) for item in value]
    return value.item() if isinstance(value, np.generic) else value


def rows(file, table):
    return zip(map(plain, file[f"{table}/key"][:]), map(plain, file[f"{table}/data"][:]))


class Session(harness.TestCase):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        capture_session.run(cls.folder, FRAMES)
        cls.rig, cls.rom = Rig(), cls.folder / "rom.fenra"
        cls.names = list(cls.rig.labelled_dots())
        cls.captures = sorted(cls.folder.glob("take_*.vesk"))
        cls.result = FenraExport()
        assert cls.result.open(cls.folder / "take.fenra")

    def imported(self, captures):
        project = FenraProcess()
        self.assertTrue(project.import_vesk_files(captures))
        return project

    def test_the_process_is_left_as_it_was(self):
        self.assertEqual(harness.process_settings(), harness.SETTINGS_AT_START)

    def test_every_frame_is_exported_where_the_truth_is(self):
        c3d = C3D(self.folder / "take.c3d")
        self.assertEqual((c3d.first_frame, c3d.last_frame, c3d.rate), (1, FRAMES, 30))
        with open(self.folder / "truth.csv") as file:
            errors = [
                c3d.points[int(row["frame"]) - 1, c3d.labels().index(row["label"])]
                - [float(row[axis]) for axis in "xyz"]
                for row in csv.DictReader(file)
            ]
        self.assertEqual(len(errors), FRAMES * len(self.names))
        errors = np.linalg.norm(errors, axis=1)
        self.assertGreaterEqual(np.isfinite(errors).mean(), 0.99)
        self.assertLessEqual(np.sqrt(np.nanmean(errors**2)), 0.3)

    def test_a_detector_setting_that_comes_too_late_warns(self):
        project = FenraProcess()
        self.assertTrue(project.open(self.folder / "take.fenra"))
        for radius, is_warned in ((3, False), (4, True)):  # 3 is the take's own
            with harness.captured(harness.STDERR) as log:
                self.assertTrue(project.set_property("BlobParameters.BlackMinRadius", radius))
            self.assertEqual("detect_blobs adds" in log.text, is_warned)

    def test_markers_are_linked_to_their_own_detections(self):
        points, right = self.result.brim_points() + self.result.face_points(), []
        brim = np.array([self.result.point_position(p, 0) for p in self.result.brim_points()])
        self.assertEqual([self.result.point_name(p) for p in points], [""] * 24 + self.names)
        for frame in range(0, FRAMES, 5):
            for index, camera in enumerate(self.rig.cameras):
                links = self.result.track_data(index, frame)
                blobs = self.result.detections(index, frame)
                seen = [*camera.project(brim), *self.rig.render(camera, frame)[1]]
                right += [
                    point in links and np.hypot(*(blobs[links[point]][:2] - pixel)) < 1
                    for point, pixel in zip(points, seen)
                    if np.isfinite(pixel[0])
                ]
        self.assertGreaterEqual(np.mean(right), 0.97)

    def test_numpy_integers_serve_as_indices(self):
        self.assertEqual(self.result.detections(*np.arange(2)), self.result.detections(0, 1))
        self.assertRaises(OverflowError, self.result.camera_name, np.int64(2**40))
        self.assertArgumentError(self.result.camera_name, np.float64(0))
        self.assertArgumentError(self.result.camera_name, np.arange(2))

    def test_a_moved_project_exports_the_same_bytes_in_a_new_process(self):
        moved = self.folder.with_name(self.folder.name + "-moved")
        self.folder.rename(moved)
        self.addCleanup(moved.rename, self.folder)
        code = """
import sys, PyFenraExport
project = PyFenraExport.FenraExport()
assert project.open(sys.argv[1] + "/take.fenra")
assert project.export_c3d(sys.argv[1] + "/again.c3d", False, True)
"""
        harness.run_python(code, moved)
        self.assertEqual((moved / "again.c3d").read_bytes(), (moved / "take.c3d").read_bytes())

    def test_a_project_finds_its_own_captures_from_any_folder(self):
        other = self.folder / "other take"
        other.mkdir()
        for index in range(4):
            shutil.copy(self.folder / f"rom_{index}.vesk", other / f"take_{index}.vesk")
        with contextlib.chdir(self.folder):
            project = self.imported([capture.name for capture in self.captures])
        self.assertEqual(project.vesk_filename(0), self.captures[0].name)
        self.assertTrue(project.detect_blobs([0], 0, 0))
        self.assertTrue(project.save(self.folder / "own.fenra"))
        shutil.copy(self.folder / "own.fenra", other)

        project = FenraProcess()
        with contextlib.chdir(other):
            for path in ("../own.fenra", "own.fenra"):
                self.assertTrue(project.open(path))
                self.assertEqual(os.path.realpath(project.vesk_filename(0)), str(self.captures[0]))
            moved = self.folder.rename(self.folder.with_name(self.folder.name + "-moved"))
            self.addCleanup(moved.rename, self.folder)
            self.assertTrue(project.open("own.fenra"))
            self.assertFails("There are no pictures", project.detect_blobs)

    def test_a_written_rom_is_whole_or_absent(self):
        captures = sorted(self.folder.glob("rom_*.vesk"))
        (_, places), *_ = self.rig.labelled_dots().items()
        for name, label, seen in (("\u00e9", "Br\u00e4ue", places), ("bad", "a", {0: places[0]})):
            path = self.folder / f"{name}.fenra"
            with contextlib.suppress(ValueError):
                write_rom(path, captures, self.folder / "rig.xcp", {label: seen})
            self.assertEqual(path.exists(), name != "bad")
        self.assertEqual(list(self.folder.glob("*.draft")), [])
        rom = FenraExport()
        self.assertTrue(rom.open(self.folder / "\u00e9.fenra"))
        self.assertEqual(rom.point_name(rom.face_points()[0]), "Br\u00e4ue")

    def test_accessors_give_what_h5py_reads(self):
        project = self.result
        file = self.enterContext(h5py.File(self.folder / "take.fenra"))
        frame_index = file["Sequences/data"][0].tolist().index
        camera_index = [sensor for sensor, _ in rows(file, "Sensors")].index
        self.assertEqual(project.points(), [point for point, _ in rows(file, "Points")])

        for camera, (_, (name, aspect, *size)) in enumerate(rows(file, "Sensors")):
            self.assertEqual(project.camera_name(camera), name.decode())
            self.assertEqual(project.vesk_filename(camera), str(self.captures[camera]))
            self.assertEqual(project.aspect_ratio(camera), aspect)
            self.assertEqual(project.image_size(camera), tuple(size))
        for camera, (_, lens) in enumerate(rows(file, "CameraIntrinsics")):
            radial, centre = project.radial_distortion(camera)
            found = (project.focal_length(camera), project.principal_point(camera), centre, radial)
            self.assertEqual(plain(found), lens)
        for ((frame, sensor), _), pose in rows(file, "CameraExtrinsics"):
            image = camera_index(sensor), frame_index(frame)
            self.assertEqual(plain(project.camera_pose_format(*image, 1)), pose)
            quaternion, _ = project.camera_pose(*image)
            assert_allclose(Rotation.from_quat(quaternion).as_matrix(), pose[0], atol=1e-12)
        for (frame, _, point), (position, *_) in rows(file, "Points3D"):
            index, position = frame_index(frame), tuple(position)
            self.assertEqual(project.point_position(point, index), position)
            self.assertEqual(project.points_and_3d_for_frame(index)[point], position)
            self.assertEqual(project.frames_and_3d_for_point(point)[index], position)
        for ((frame, sensor), point), blob in rows(file, "TrackData"):
            links = project.track_data(camera_index(sensor), frame_index(frame))
            self.assertEqual(links[point], blob)
        for ((frame, sensor), index), blob in rows(file, "Temporal/Frame_000001/Detections"):
            found = project.detections(camera_index(sensor), frame_index(frame))
            self.assertEqual(list(found[index]), blob[:5])

        self.assertEqual(len(project.points_and_3d_for_frame(0)), len(project.points()))
        self.assertEqual(project.stabilization_transform(0), ((0, 0, 0, 1), (0, 0, 0)))
        for camera, frame in ((-1, 0), (4, 0), (0, -1), (0, FRAMES)):
            self.assertEqual(project.camera_pose(camera, frame), (None, None))
            self.assertIsNone(project.detections(camera, frame))

    def test_a_failed_start_writes_nothing_and_tracking_runs_from_any_frame(self):
        project = self.imported(self.captures)
        self.assertFails("retrieve images", project.initialize_from_ROM, self.rom, 9, 0, False)
        self.assertFails("Cannot track", project.initialize_from_ROM, self.rom, 0, FRAMES, False)
        self.assertEqual((project.points(), project.focal_length(0)), ([], None))

        self.assertTrue(project.initialize_from_ROM(self.rom, 0, 2, False))
        self.assertEqual(len(project.brim_points()), 24)
        solved = lambda: sorted(project.frames_and_3d_for_point(project.face_points()[0]))
        self.assertTrue(project.track(2, 2, False))
        self.assertEqual(solved(), [1, 2])
        self.assertTrue(project.track(3, 1))
        self.assertEqual(solved(), [1, 2, 3])

        beyond = ((FRAMES,), (-1,), (4, FRAMES - 3), (4, 0), (4, -2), (3, 2**31 - 1, False))
        for arguments in beyond:
            self.assertFails("index [", project.track, *arguments)
        self.assertEqual(solved(), [1, 2, 3])
        with harness.captured(harness.STDERR) as log:
            self.assertTrue(project.export_c3d(self.folder / "a.c3d", False, True))
        self.assertIn("last call of track failed", log.text)

    def test_frames_that_all_cameras_dropped_are_passed_over(self):
        folder = self.folder / "dropped"
        folder.mkdir()
        for camera in self.rig.cameras:
            take = Take(channel=camera.channel, frames=3, dropped=[1], qp=20)
            render = lambda i, camera=camera: self.rig.render(camera, i)[0]
            write_capture(folder / f"{camera.channel}.vesk", take, render)
        project = self.imported(sorted(folder.glob("*.vesk")))
        for name, value in capture_session.SETTINGS.items():
            self.assertTrue(project.set_property(name, value))
        self.assertTrue(project.initialize_from_ROM(self.rom, 0, 0, False))
        for frame in (1, 2, 3):
            self.assertTrue(project.detect_blobs([], frame, frame))
            self.assertTrue(project.track(frame, 1))
        face = project.face_points()
        errors = [project.point_position(point, 2) for point in face] - self.rig.positions(2)
        self.assertLess(np.linalg.norm(errors, axis=1).max(), 0.5)
        self.assertGreater(np.isin(face, list(project.track_data(0, 2))).mean(), 0.9)
        self.assertTrue(project.track())
        with harness.captured(harness.STDOUT) as progress:
            self.assertTrue(project.track(2, 1))
        self.assertTrue(progress.text, "it is tracked anew")

    def test_a_rom_that_does_not_fit_is_refused(self):
        start = self.imported(self.captures[:3]).initialize_from_ROM
        self.assertFails("sames sensors", start, self.rom, 0, 0, False)

        project, copy = self.imported(self.captures), self.folder / "copy.fenra"
        self.assertTrue(project.save(copy))
        self.assertFails("valid data", project.initialize_from_ROM, copy, 0, 0, False)

        shutil.copy(self.rom, copy)
        with h5py.File(copy, "r+") as file:
            del file["CameraExtrinsics"]
        self.assertFails("solved cameras", project.initialize_from_ROM, copy, 0, 0, False)
        self.assertEqual(project.points(), [])

    def test_a_rom_whose_markers_lie_elsewhere_warns(self):
        other = self.folder / "elsewhere"
        other.mkdir()
        with mock.patch.object(performer, "DOT_SPACING", 12):
            elsewhere = capture_session.record_rom(Rig(), other)
        for rom, is_warned in ((self.rom, False), (elsewhere, True)):
            project = self.imported(self.captures)
            for name, value in capture_session.SETTINGS.items():
                self.assertTrue(project.set_property(name, value))
            with harness.captured(harness.STDERR) as log:
                self.assertTrue(project.initialize_from_ROM(rom, 0, 0, False))
            self.assertEqual("not laid out as in the ROM" in log.text, is_warned)

    def test_a_rig_file_with_swapped_cameras_is_refused(self):
        """The brim's dots are found by the other two, and the face's come out 6 mm off."""
        swapped, rig = self.folder / "swapped.fenra", Rig()
        rig.cameras[2:] = reversed(rig.cameras[2:])
        rig.write_calibration(self.folder / "swapped.xcp")
        captures = sorted(self.folder.glob("rom_*.vesk"))
        dots = self.rig.labelled_dots()
        write_rom(swapped, captures, self.folder / "swapped.xcp", dots, capture_session.SETTINGS)
        project = self.imported(self.captures)
        for name, value in capture_session.SETTINGS.items():
            self.assertTrue(project.set_property(name, value))
        self.assertFails("in the order of", project.initialize_from_ROM, swapped, 0, 0, False)
        self.assertEqual(project.points(), [])

    def test_projects_that_are_kept_hold_no_files_open(self):
        open_files, projects = lambda: len(os.listdir("/proc/self/fd")), []
        before = open_files()
        for _ in range(2):
            projects.append(self.imported(self.captures))
            self.assertTrue(projects[-1].detect_blobs([0], 0, 0))
        self.assertEqual(open_files(), before)

    def test_a_second_thread_waits_for_the_project(self):
        project = self.imported(self.captures)
        worker = threading.Thread(target=project.detect_blobs, args=([0], 0, 1))
        with harness.captured(harness.STDOUT) as console:
            worker.start()
            while console.tell() == 0:  # progress is printed from within the call
                pass
            found = len(project.detections(0, 1))
            worker.join()
        self.assertGreater(found, len(self.names))


if __name__ == "__main__":
    unittest.main()
