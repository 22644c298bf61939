"""What the modules' tests share. Importing it puts the fixture makers and examples on the path."""

import contextlib
import ctypes
import itertools
import locale
import os
import subprocess
import sys
import tempfile
import unittest
from pathlib import Path

import cv2

ROOT = Path(__file__).resolve().parents[2]
sys.path += [str(ROOT / name) for name in ("tests/support", "tests/support/capture", "examples")]

# A sanitizer's library is preloaded for interpreters alone, not for tools such as ffmpeg.
_INTERPRETER_ENVIRONMENT = dict(os.environ)
os.environ.pop("LD_PRELOAD", None)

STDOUT, STDERR = 1, 2


def process_settings():
    """What belongs to the whole process, so that a library must leave it alone."""
    variables = ctypes.POINTER(ctypes.c_char_p).in_dll(ctypes.CDLL(None), "environ")
    names = ("SigBlk", "SigIgn", "SigCgt", "Umask")
    status = Path("/proc/self/status").read_text().splitlines()
    return {
        "environment": list(itertools.takewhile(bool, variables)),
        "status": [line for line in status if line.startswith(names)],
        "folder": os.getcwd(),
        "locale": locale.setlocale(locale.LC_ALL),
        "rounding": ctypes.CDLL("libm.so.6").fegetround(),
        "denormals": float("1e-310") / 2 > 0,
        "threads": (
            ctypes.CDLL("libopenblas.so.0").openblas_get_num_threads(),
            cv2.getNumThreads(),
        ),
    }


SETTINGS_AT_START = process_settings()


class TestCase(unittest.TestCase):
    """`folder` is a temporary one that lasts for the class."""

    @classmethod
    def setUpClass(cls):
        cls.folder = Path(cls.enterClassContext(tempfile.TemporaryDirectory()))

    def assertArgumentError(self, method, *arguments):
        with self.assertRaisesRegex(TypeError, "did not match"):
            method(*arguments)

    def assertFails(self, message, method, *arguments):
        """The call returns False, with that text in the log."""
        with captured(STDERR) as log:
            self.assertIs(method(*arguments), False)
        self.assertIn(message, log.text)


def run_python(code, *arguments):
    """Runs the code in a new interpreter, which must succeed, and returns its standard output."""
    command = [sys.executable, "-c", code, *arguments]
    return subprocess.check_output(command, env=_INTERPRETER_ENVIRONMENT, text=True)


@contextlib.contextmanager
def captured(descriptor):
    """Yields an object whose `text` becomes what native code wrote to the descriptor."""
    saved = os.dup(descriptor)
    with tempfile.TemporaryFile() as file:
        os.dup2(file.fileno(), descriptor)
        try:
            yield file
        finally:
            os.dup2(saved, descriptor)
            os.close(saved)
            file.seek(0)
            file.text = file.read().decode(errors="replace")
