"""Properties, files, clocks and console output of a project with one camera."""

import os
import resource
import signal
import time
import unittest
from concurrent.futures import ThreadPoolExecutor

import harness
import numpy as np
from c3d_reader import C3D
from capture_file import Take, moving_pattern, write_capture
from PyFenraProcess import FenraProcess

DISTANCE = "TrackingParameters.TrackingDistance"
RADIUS = "BlobParameters.BlackMinRadius"
ROM_FRAME = "InitializeFromROM.ROMFrameIndex"


class EmptyProject(harness.TestCase):
    def test_has_nothing_and_does_nothing(self):
        project = FenraProcess()
        answers = [
            (None, "camera_name vesk_filename image_size aspect_ratio focal_length principal_point"
             " radial_distortion timecode timecode_string timecode_from_burn_in burn_in_from_index"
             " index_from_burn_in points_and_3d_for_frame frames_and_3d_for_point", [0]),
            (None, "track_data detections point_position", [0, 0]),
            (None, "index_from_timecode burn_in_from_timecode", [(1, 2, 3, 4, float("nan"))]),
            (None, "frame_rate", []),
            ((None, None), "camera_pose", [0, 0]),
            ((None, None), "stabilization_transform", [0]),
            (0, "n_cameras n_frames", []),
            (-1, "timecode_standard", []),
            ([], "points face_points brim_points", []),
            ("", "point_name", [3]),
            (False, "track is_jam_synced", []),
            (False, "import_vesk_files", [[str(self.folder / "missing"), 7]]),
            (False, "import_xcp", [self.folder]),
            (False, "initialize_from_ROM", [self.folder / "missing", 0, 0, False]),
        ]  # fmt: skip
        for expected, names, arguments in answers:
            for name in names.split():
                self.assertEqual(getattr(project, name)(*arguments), expected, name)

    def test_a_missing_project_is_named(self):
        for path in (self.folder, self.folder / "missing.fenra"):
            self.assertFails(f"no project file [{path}]", FenraProcess().open, path)

    def test_wrong_arguments_raise(self):
        project = FenraProcess()
        self.assertArgumentError(project.camera_name, "0")
        self.assertArgumentError(project.camera_pose_format, 0, 0)
        self.assertArgumentError(project.detect_blobs, [0])
        self.assertArgumentError(project.import_vesk_files, ("a.vesk",))
        self.assertArgumentError(project.open, None)
        self.assertArgumentError(FenraProcess.n_frames, None)
        self.assertRaises(OverflowError, project.track, 2**40)
        for timecode in ((1, 2, 3), (0,) * 6, (1, 2, 3, "4"), [1, 2, 3, 4, None]):
            with self.assertRaisesRegex(RuntimeError, "valid timecode"):
                project.index_from_timecode(timecode)

    def test_properties_keep_their_types(self):
        project = FenraProcess()
        flag = "TrackingParameters.RemoveOutliers3D"
        for name, value, accepted in (
            (DISTANCE, 2.0**31, True), (DISTANCE, 2**40, False), (DISTANCE, -5, False),
            (DISTANCE, 20.5, False), (DISTANCE, 20, True), (DISTANCE, "20", False),
            (RADIUS, np.nan, False), (RADIUS, np.inf, False), (RADIUS, np.float32(2.5), True),
            (ROM_FRAME, 5, True), (ROM_FRAME, "abc", False), (ROM_FRAME, 1.5, False),
            (ROM_FRAME, 2**40, False), (ROM_FRAME, 2**80, False),
            (flag, True, True), (flag, np.bool_(False), True), ("Unknown", 1, False),
        ):  # fmt: skip
            with self.subTest(name, value=value), harness.captured(harness.STDERR) as log:
                self.assertIs(project.set_property(name, value), accepted)
            self.assertEqual(f"[{name}]" in log.text, not accepted, "a refusal has its reason")
        values = project.get_properties()
        changed = [values[name] for name in (DISTANCE, ROM_FRAME, flag, RADIUS)]
        self.assertEqual(repr(changed), "[20.0, 5, False, 2.5]")
        self.assertNotIn("HeadBar.Plane_A", values)


class ImportedProject(harness.TestCase):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        # Two pictures for each timecode label.
        properties = {"system.framerate": "59.94"}
        markers, timing = [(640, 360)], (27_000_000, 450_450)
        take = Take(frames=4, timing=timing, properties=properties, markers=markers)
        cls.capture = str(cls.folder / "take.vesk")
        write_capture(cls.capture, take, moving_pattern(take))

    def setUp(self):
        self.project = FenraProcess()
        self.assertIs(self.project.import_vesk_files([7, self.capture]), True)

    def test_clocks_lead_back_to_their_frame(self):
        project = self.project
        self.assertEqual(project.n_frames(), 4)
        self.assertAlmostEqual(project.frame_rate(), 60000 / 1001, places=12)
        # Frame number 1001 is 500.5 labels, or 16 s and 20.5 labels, after 10:20:30:00.
        self.assertEqual(project.timecode(1), (10, 20, 46, 20, 0.5))
        self.assertRegex(project.timecode_string(1), r"^10:20:46:20\+ ?50")
        self.assertEqual(project.timecode(-1), (10, 20, 46, 19, 0.5))
        for index in (0, 1, 2, 5000):
            timecode, burn_in = project.timecode(index), project.burn_in_from_index(index)
            self.assertEqual(burn_in, 1000 + index)
            self.assertEqual(project.index_from_burn_in(burn_in), index)
            self.assertEqual(project.timecode_from_burn_in(burn_in), timecode)
            self.assertEqual(project.index_from_timecode(timecode), index)
            self.assertEqual(project.burn_in_from_timecode(list(timecode)), burn_in)

    def test_only_labels_that_exist_lead_to_a_frame(self):
        start = (10, 20, 46, 20)
        for fraction, index in ((0.45, 0), (0.5, 1), (0.95, 1), (1.0, 2), (-1.0, None)):
            self.assertEqual(self.project.index_from_timecode((*start, fraction)), index)
        for label in ((10, 20, 46, 30), (10, 20, 99, 0), (24, 0, 0, 0), (-1, 0, 0, 0), (267, 0, 0, 0)):
            self.assertIsNone(self.project.index_from_timecode(label), label)

    def test_clocks_lead_back_from_frames_of_no_whole_clock_ticks(self):
        properties = {"system.framerate": "47.94"}
        for ticks in (563_062, 563_063):
            capture = str(self.folder / "47.94.vesk")
            take = Take(size=(176, 48), timing=(27_000_000, ticks), properties=properties)
            write_capture(capture, take, lambda _: np.full((48, 176), 128, np.uint8))
            project = FenraProcess()
            self.assertTrue(project.import_vesk_files([capture]))
            for index in range(200):
                self.assertEqual(project.index_from_timecode(project.timecode(index)), index)
        self.assertEqual(project.index_from_timecode(project.timecode(10)[:4]), 10)

    def test_open_replaces_the_project_or_leaves_it_alone(self):
        project, path = self.project, self.folder / "empty.fenra"
        self.assertTrue(FenraProcess().save(path))
        project.initialize_default_calibration_brim()
        project.set_property(DISTANCE, 1)
        project.set_property(ROM_FRAME, 3)

        self.assertFails("Failed to read", project.open, self.capture)
        self.assertEqual((project.n_cameras(), len(project.brim_points())), (1, 24))

        self.assertTrue(project.open(path))
        self.assertEqual((project.n_cameras(), project.points()), (0, []))
        self.assertIsNone(project.timecode(0))
        defaults = FenraProcess().get_properties()
        self.assertEqual(project.get_properties(), defaults | {ROM_FRAME: 3})

    def test_a_full_disk_gives_false(self):
        self.project.initialize_default_calibration_brim()
        self.assertFails("Saved C3D file failed", self.project.export_c3d, "/dev/full", True, True)
        self.assertIs(self.project.export_c3d(self.folder / "no" / "a.c3d", True, True), False)
        export = self.folder / "a.c3d"
        self.assertIs(self.project.export_c3d(export, True, True), True)
        earlier = export.read_bytes()

        signal.signal(signal.SIGXFSZ, signal.SIG_IGN)
        limits = resource.getrlimit(resource.RLIMIT_FSIZE)
        self.addCleanup(resource.setrlimit, resource.RLIMIT_FSIZE, limits)
        resource.setrlimit(resource.RLIMIT_FSIZE, (4096, limits[1]))
        self.assertIs(self.project.save(self.folder / "full.fenra"), False)
        self.assertIs(self.project.export_c3d(export, True, True), False)
        self.assertEqual(export.read_bytes(), earlier)

    def test_nothing_is_exported_of_a_take_without_points(self):
        export = self.folder / "none.c3d"
        self.assertFails("no points to export", self.project.export_c3d, export, False, True)
        self.assertFalse(export.exists())

    def test_a_take_at_120_hz_keeps_its_rate_and_timecode(self):
        capture, export = str(self.folder / "120.vesk"), self.folder / "120.c3d"
        timing, properties = (27_000_000, 225_000), {"system.framerate": "120"}
        take = Take(frames=2, start=1001, size=(176, 48), timing=timing, properties=properties)
        write_capture(capture, take, lambda _: np.full((48, 176), 128, np.uint8))
        project = FenraProcess()
        self.assertTrue(project.import_vesk_files([capture]))
        self.assertTrue(project.initialize_default_calibration_brim())
        self.assertEqual(project.frame_rate(), 120)
        self.assertTrue(project.export_c3d(export, True, True))
        c3d = C3D(export)
        self.assertEqual(c3d.rate, 120)
        self.assertEqual(c3d.parameters["TIMECODE:TIMECODES"], [[10, 20, 38, 10]])
        self.assertEqual(c3d.parameters["TIMECODE:OFFSETS"], [[1]])

    def test_a_second_take_is_added_with_a_warning(self):
        with harness.captured(harness.STDERR) as log:
            self.assertTrue(self.project.import_vesk_files([self.capture]))
        self.assertIn("has a take already", log.text)
        self.assertEqual(self.project.n_cameras(), 2)

    def test_a_long_call_releases_the_interpreter(self):
        # The export waits for a reader of the pipe, and that needs the interpreter.
        self.project.initialize_default_calibration_brim()
        pipe = self.folder / "pipe"
        os.mkfifo(pipe)
        with ThreadPoolExecutor() as pool:
            exported = pool.submit(self.project.export_c3d, pipe, True, False)
            time.sleep(0.1)  # lets it get that far
            self.assertEqual(pipe.read_bytes()[1], 0x50)
        self.assertTrue(exported.result())

    def test_indices_out_of_range_give_false(self):
        for arguments in (([1], 0, 0), ([-1], 0, 0), ([], -1, 0), ([], 0, 4), ([], 0, 2**31 - 1)):
            self.assertFails("has no", self.project.detect_blobs, *arguments)

    def test_without_its_capture_nothing_is_detected(self):
        moved = self.capture + ".moved"
        os.rename(self.capture, moved)
        self.addCleanup(os.rename, moved, self.capture)
        self.assertFails("There are no pictures", self.project.detect_blobs)
        self.assertFails("has no takes", FenraProcess().detect_blobs)

    def test_progress_is_printed(self):
        bar, percentage = r"\n\[ {50}\]\r\[-+\]\n", r"\n\n\r0%(\r\d+%)*\r100%\r    \r"
        for arguments, pattern in (((), bar), (([0, "x", 1], 1, 1), percentage)):
            with harness.captured(harness.STDOUT) as console:
                self.assertIs(self.project.detect_blobs(*arguments), True)
            self.assertRegex(console.text, rf"\A{pattern}\Z")


if __name__ == "__main__":
    unittest.main()
