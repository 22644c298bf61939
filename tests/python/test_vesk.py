"""PyVesk, against the independent maker of capture files and against ffmpeg."""

import gc
import os
import random
import subprocess
import unittest
from concurrent.futures import ThreadPoolExecutor

import harness
import numpy as np
import PyVesk
from capture_file import Take, moving_pattern, write_capture

WIDTH, HEIGHT = 320, 180
POSITION_X = "hardware.fpga.framecount_burn_in.2.pos.x"


class VeskReader(harness.TestCase):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.video = cls.folder / "video.h264"
        cls.take, cls.path = cls.write("take", frames=24, video_path=cls.video)

    @classmethod
    def write(cls, name, **fields):
        take = Take(channel=2, size=(WIDTH, HEIGHT), burn_in=(180, 150), **fields)
        write_capture(cls.folder / name, take, moving_pattern(take))
        return take, cls.folder / name

    def opened(self, path, *patch_up):
        reader = PyVesk.VeskReader()
        self.assertIs(reader.open(path, *patch_up), True)
        return reader

    def assertReadsNothing(self, reader):
        for method in (reader.get_frame, reader.get_image, reader.get_frame_header,
                       reader.read_burn_in):  # fmt: skip
            self.assertIsNone(method(0))
        self.assertEqual(reader.get_properties(), {})
        header = reader.get_header()
        self.assertEqual((header.format_id, header.completed, header.uid), (101, 1, 0))

    def test_frames_in_random_order_from_several_threads(self):
        command = ["ffmpeg", "-v", "error", "-i", self.video, "-f", "rawvideo", "-pix_fmt", "gray"]
        decoded = subprocess.check_output(command + ["-"])
        records = np.frombuffer(decoded, np.uint8).reshape(-1, HEIGHT, WIDTH).astype(int)
        reader = self.opened(self.path)

        def check(index):
            image = reader.get_image(index)
            self.assertEqual((image.shape, image.dtype), ((HEIGHT, WIDTH), np.uint8))
            self.assertTrue(image.flags.owndata and image.flags.c_contiguous)
            self.assertLessEqual(np.abs(image - records[index + 2]).max(), 3)
            self.assertEqual(reader.read_burn_in(index), self.take.first + index)
            self.assertEqual(reader.get_frame(index).frame_number, self.take.first + index + 2)

        indices = range(-2, len(records) - 2)
        with ThreadPoolExecutor(3) as pool:
            list(pool.map(check, random.Random(1).sample(indices, len(indices))))
        for index in (-3, indices.stop, 2**31 - 1, -(2**31)):
            self.assertIsNone(reader.get_image(index))

    def test_headers(self):
        reader = self.opened(self.path)
        header = reader.get_header()
        self.assertEqual(
            (header.start_capture_frame_number, header.stop_capture_frame_number, header.uid),
            (self.take.start, self.take.stop, self.take.uid),
        )
        self.assertRaises(AttributeError, setattr, header, "format_id", 5)
        self.assertEqual(reader.get_properties()["system.framerate"], "30")
        for offset in (self.path.stat().st_size - 127, 2**33, 2**64 - 1):
            self.assertIsNone(reader.get_frame_header(offset))

        frame = reader.get_frame_header(header.first_frame_file_offset)
        self.assertEqual((frame.frame_number, frame.size_x), (self.take.first, WIDTH))
        self.assertEqual(bytes(PyVesk.logger_id(frame)).hex(), self.take.logger_id)
        timecode = frame.jamsync_timecode
        del frame
        gc.collect()
        self.assertEqual((timecode.hours, timecode.minutes, timecode.seconds), (10, 20, 30))
        self.assertArgumentError(PyVesk.logger_id, header)
        self.assertArgumentError(reader.get_image, "0")

    def test_a_failed_open_leaves_nothing_of_the_former_file(self):
        self.assertReadsNothing(PyVesk.VeskReader())
        reader = self.opened(self.path)
        self.assertIs(reader.open(self.folder / "missing"), False)
        self.assertReadsNothing(reader)

    def test_an_unfinished_file_is_patched_up_unless_told_otherwise(self):
        _, path = self.write("unfinished", finished=False)
        self.assertGreater(self.opened(path).get_header().last_frame_number, 1000)
        self.assertEqual(self.opened(path, False).get_header().last_frame_number, 0)

    def test_a_counter_that_cannot_be_located_is_none(self):
        channel = "this_capture.channel_number"
        for properties in ({POSITION_X: WIDTH - 127}, {POSITION_X: None}, {channel: "2x"}):
            with self.subTest(properties):
                _, path = self.write("odd", frames=2, properties=properties)
                self.assertIsNone(self.opened(path).read_burn_in(0))

    def test_text_that_is_not_utf8_passes_through(self):
        path = self.folder / os.fsdecode(b"caf\xe9")
        path.write_bytes(self.path.read_bytes().replace(b"\4\0\0\0take", b"\4\0\0\0t\xffke", 1))
        properties = self.opened(str(path)).get_properties()
        self.assertEqual(properties["this_capture.capture_name"], "t\udcffke")
        self.assertRaises(ValueError, PyVesk.VeskReader().open, f"{self.path}\0.txt")


if __name__ == "__main__":
    unittest.main()
