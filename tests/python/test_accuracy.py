"""How exactly the example's session follows faces and cameras that are hard to follow."""

import unittest
from unittest import mock

import harness  # sets the path for the imports below

import capture_session
import numpy as np
from c3d_reader import C3D
from capture_file import Take, write_capture
from head_rig import MIDLINE, Rig, brim_positions
from scipy.spatial.transform import Rotation
from solved_rom import write_rom


class Accuracy(harness.TestCase):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.rig = Rig()
        cls.names = list(cls.rig.labelled_dots())
        cls.rom = capture_session.record_rom(cls.rig, cls.folder)

    def test_a_face_that_moves_fast_is_followed(self):
        """It turns back between two pictures, from where dots lead further than they then move."""
        folder, moments = self.folder / "fast", range(0, 24, 4)
        folder.mkdir()
        for camera in self.rig.cameras:
            take = Take(channel=camera.channel, frames=len(moments), qp=20)
            pictures = [self.rig.render(camera, moment)[0] for moment in moments]
            write_capture(folder / f"{camera.channel}.vesk", take, pictures.__getitem__)

        with harness.captured(harness.STDERR) as log:
            capture_session.process(sorted(folder.glob("*.vesk")), self.rom, folder)
        self.assertLessEqual(self.largest_error(folder, map(self.rig.positions, moments)), 3)
        self.assertNotIn("taken for their neighbours", log.text)

    def largest_error(self, folder, truth):
        c3d = C3D(folder / "take.c3d")
        exported = c3d.points[:, [c3d.labels().index(f"Face:{name}") for name in self.names]]
        return np.linalg.norm(exported - list(truth), axis=2).max()

    def test_dots_are_told_apart_from_further_away(self):
        """One camera then sees the next dot, at a slant, within reach of one that it has missed."""
        folder, rig = self.folder / "far", Rig()
        folder.mkdir()
        for camera in rig.cameras:
            camera.position += (camera.position - [MIDLINE, -180, 0]) / 2
        with mock.patch.dict(capture_session.SETTINGS, {"BlobParameters.BlackMinRadius": 2}):
            rom = capture_session.record_rom(rig, folder)
            capture_session.process(rig.record(folder, "take", frames=1), rom, folder)
        self.assertLessEqual(self.largest_error(folder, [rig.positions(0)]), 1)

    def test_cameras_that_were_knocked_are_found_by_the_brim(self):
        folder, rig = self.folder / "knocked", Rig()
        folder.mkdir()
        turn = Rotation.from_euler("y", -1, degrees=True)
        for camera in rig.cameras[:2]:
            camera.position = camera.position + [7, -7, 3]
            camera.rotation = turn.as_matrix() @ camera.rotation
        capture_session.process(rig.record(folder, "take", frames=1), self.rom, folder)
        self.assertLessEqual(self.largest_error(folder, [rig.positions(0)]), 0.5)

    def test_half_of_the_brim_tells_where_knocked_cameras_are(self):
        left_to_right = sorted(brim_positions(), key=lambda dot: dot[0])
        folder, rig = self.folder / "half", Rig(brim=np.array(left_to_right[12:]))
        folder.mkdir()
        for camera in rig.cameras[:2]:
            camera.position = camera.position + [4, -4, 2]
        capture_session.process(rig.record(folder, "take", frames=1), self.rom, folder)
        self.assertLessEqual(self.largest_error(folder, [rig.positions(0)]), 0.5)

    def test_knocked_cameras_need_not_see_the_brim_if_others_do(self):
        """Neither in the take nor in its ROM."""
        folder, seen, hidden = self.folder / "hidden", Rig(), Rig(brim=np.empty((0, 3)))
        folder.mkdir()
        seen.cameras, hidden.cameras = seen.cameras[1:3], hidden.cameras[::3]
        record = lambda *how: sorted(f for rig in (seen, hidden) for f in rig.record(folder, *how))
        rom, dots = folder / "rom.fenra", self.rig.labelled_dots()
        captures = record("rom", 2, True)
        write_rom(rom, captures, self.folder / "rig.xcp", dots, capture_session.SETTINGS)
        for camera in hidden.cameras:
            camera.position = camera.position + [2, -2, 1]
        captures = record("take", 1)
        for start in (self.rom, rom):
            capture_session.process(captures, start, folder)
            self.assertLessEqual(self.largest_error(folder, [self.rig.positions(0)]), 0.5)

    def test_the_pictures_need_not_show_the_brim(self):
        folder, rig = self.folder / "bare", Rig(brim=np.empty((0, 3)))
        folder.mkdir()
        capture_session.process(rig.record(folder, "take", frames=1), self.rom, folder)
        self.assertLessEqual(self.largest_error(folder, [rig.positions(0)]), 0.5)

    def test_cameras_that_are_knocked_during_the_take_are_found_by_the_brim(self):
        """All of them at once, as their boom is, so that the others don't hold any in place."""
        folder, knocked = self.folder / "shaken", Rig()
        folder.mkdir()
        turn = Rotation.from_euler("xyz", [3, 1.5, 8], degrees=True)
        for camera in knocked.cameras:
            camera.position = camera.position + [3, -3, 1.5]
            camera.rotation = turn.as_matrix() @ camera.rotation
        for before, after in zip(self.rig.cameras, knocked.cameras):
            pictures = [self.rig.render(before, 0)[0], knocked.render(after, 1)[0]]
            take = Take(channel=before.channel, frames=2, qp=20)
            write_capture(folder / f"{before.channel}.vesk", take, pictures.__getitem__)
        capture_session.process(sorted(folder.glob("*.vesk")), self.rom, folder)
        self.assertLessEqual(self.largest_error(folder, map(self.rig.positions, range(2))), 0.5)


if __name__ == "__main__":
    unittest.main()
